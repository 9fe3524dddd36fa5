#include "foundation/settings/development_settings.h"

#include "foundation/files.h"
#include "foundation/json.h"
#include "foundation/net/local_token.h"

namespace tessary {

DevelopmentSettings DevelopmentSettings::Load(const std::filesystem::path& path) {
    auto settings = TessaryJson::DeserializeObject<DevelopmentSettings>(ReadFile(path));
    if (settings.LocalDevelopmentSecret.empty())
        throw FormatException("The development settings lack LocalDevelopmentSecret.");
    return settings;
}

void DevelopmentSettings::DescribeJson(JsonRecord& json) {
    json("LocalDevelopmentSecret", LocalDevelopmentSecret)("LocalRoomSecret", LocalRoomSecret);
}

std::string MakeLocalToken(ConnectionType type) {
    return AuthToken::ForLocalDevelopment(type, DevelopmentSettings::Load().LocalDevelopmentSecret);
}

}  // namespace tessary

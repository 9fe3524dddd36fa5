/*
 * Reads the secrets for local development from a JSON file, and makes local tokens, each from a
 * fresh GUID.
 */
#include "foundation/settings/development_settings.h"

#include "foundation/files.h"
#include "foundation/json.h"
#include "foundation/net/local_token.h"
#include "foundation/random.h"

namespace tessary {

DevelopmentSettings DevelopmentSettings::Load(const std::filesystem::path& path) {
    DevelopmentSettings settings;
    try {
        TessaryJson::DeserializeObject(ReadFile(path), settings);
    } catch (const JsonException& error) {
        // Rethrown with the path, so that the message tells which file is malformed.
        throw FormatException(Format("{0}: {1}", path.string(), error.Message()));
    }
    // Only this secret is checked; an empty LocalRoomSecret is accepted.
    if (settings.LocalDevelopmentSecret.empty())
        throw FormatException(Format("{0}: LocalDevelopmentSecret is missing", path.string()));
    return settings;
}

void DevelopmentSettings::DescribeJson(JsonRecord& json) {
    json("LocalDevelopmentSecret", LocalDevelopmentSecret)("LocalRoomSecret", LocalRoomSecret);
}

std::string MakeLocalToken(ConnectionType type) { return AuthToken::ForLocalDevelopment(NewGuid(), type); }

}  // namespace tessary

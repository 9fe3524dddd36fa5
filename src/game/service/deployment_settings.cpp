/*
 * Loads the game server's settings from a JSON file and accepts them only as a whole. Load parses
 * the text into a local subtype whose DescribeJson checks each member right after reading it. The
 * first unfit one ends the load with an IOException that adds the file's path.
 */
#include "game/service/deployment_settings.h"

#include "foundation/files.h"
#include "foundation/json.h"
#include "foundation/platform.h"
#include "web/url.h"

namespace tessary::game {
namespace {

constexpr size_t longestPartition = 255;  // a row has room for little more beside the records

struct DeploymentFile : DeploymentSettings {
    void DescribeJson(JsonRecord& json) {
        for (const auto& [name, value] : {std::pair{"appClientId", &appClientId},
                                          {"APP_CLIENT_SECRET", &APP_CLIENT_SECRET},
                                          {"accessKeyId", &accessKeyId},
                                          {"CRED_SECRET", &CRED_SECRET}}) {
            json(name, *value);
            // These four have no default, so empty text counts as missing. The message names the
            // member but not its value, so no secret gets into the error.
            if (value->empty()) throw FormatException(Format("\"{0}\" is missing.", name));
        }
        for (const auto& [name, value] :
             {std::pair{"identityEndpoint", &identityEndpoint}, {"tableEndpoint", &tableEndpoint}}) {
            json(name, *value);
            const std::optional<Url> url = Url::Parse(*value);
            if (!url || !(url->isSecure || url->host == "localhost"))
                throw FormatException(Format("\"{0}\" must be an encrypted address, or one of localhost.", name));
        }
        json("tablePartition", tablePartition);
        if (tablePartition.empty() || tablePartition.size() > longestPartition)
            throw FormatException(Format("\"tablePartition\" must have 1 to {0} bytes.", longestPartition));
    }
};

}  // namespace

std::filesystem::path DeploymentSettings::DefaultPath() {
    return Platform::Current().persistentDataPath / "deployment.json";
}

DeploymentSettings DeploymentSettings::Load(const std::filesystem::path& file) {
    try {
        // DeploymentFile adds no fields, so converting it to the base type loses nothing.
        return TessaryJson::DeserializeObject<DeploymentFile>(ReadFile(file));
    } catch (const Exception& error) {
        throw IOException(Format("The game server needs its settings in {0}: {1}", file.string(), error.Message()));
    }
}

}  // namespace tessary::game

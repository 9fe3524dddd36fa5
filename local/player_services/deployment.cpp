/*
 * Brings the secrets from the file, or new ones, into a Deployment, and writes the file again if
 * its text has changed. The JSON object is kept beside the struct, so that entries which the
 * struct does not know survive the rewriting.
 */
#include "local/player_services/deployment.h"

#include <nlohmann/json.hpp>

#include "foundation/files.h"
#include "foundation/random.h"

namespace tessary::local {

Deployment Deployment::Load(const std::filesystem::path& file, const std::string& address) {
    const std::optional<std::string> stored = ReadFileIfExists(file);
    Json json{{"appClientId", NewGuid()},
              {"APP_CLIENT_SECRET", NewGuid()},
              {"accessKeyId", NewGuid()},
              {"CRED_SECRET", NewGuid()}};
    Deployment deployment;
    try {
        // This replaces all four new values at once, so a file that lacks one of them is refused
        // and does not get a new secret.
        if (stored) json = TessaryJson::DeserializeObject(*stored);
        ReadJson(json, deployment);
    } catch (const JsonException& error) {
        throw IOException(Format("{0}: {1}", file.string(), error.Message()));
    }
    json["identityEndpoint"] = address;
    json["tableEndpoint"] = address;
    const std::string text = json.dump(2) + "\n";
    if (text != stored) ReplaceFile(file, text);  // a full disk allows no change
    return deployment;
}

void Deployment::DescribeJson(JsonRecord& json) {
    for (const auto& [name, secret] : {std::pair{"appClientId", &appClientId},
                                       {"APP_CLIENT_SECRET", &APP_CLIENT_SECRET},
                                       {"accessKeyId", &accessKeyId},
                                       {"CRED_SECRET", &CRED_SECRET}}) {
        json(name, *secret);
        // When reading, the line above has to fill the secret first.
        if (secret->empty()) throw JsonException(Format("\"{0}\" is missing.", name));
    }
}

}  // namespace tessary::local

/*
 * Turns the command line of a dedicated game server into typed fields. The constructor first
 * collects every option in Args, then looks up the known ones there, and finally decodes the
 * key-value data from Base64 and JSON.
 */
#include "cloud/services/game_server_arguments.h"

#include "foundation/hash.h"
#include "foundation/json.h"
#include "foundation/log/log.h"

namespace tessary {

CommandLineArguments::CommandLineArguments(const std::vector<std::string>& args) {
    // For "--tessary-region eu --tessary-id", the first option gets "eu" and the second has no
    // value. The loop then passes over "eu" itself, as it has no dash. Because emplace keeps an
    // existing entry, a repeated option does not change the first value.
    for (size_t i = 0; i < args.size(); ++i) {
        const bool hasValue = i + 1 < args.size() && !args[i + 1].starts_with('-');
        if (args[i].starts_with('-')) Args.emplace(args[i], hasValue ? std::optional(args[i + 1]) : std::nullopt);
    }
    // Gives the same empty result for an option that is missing and for one without a value.
    const auto text = [this](const char* option) { return Args.contains(option) ? Args.at(option) : std::nullopt; };
    const auto port = [&](const char* option) { return ParseInteger<uint16_t>(text(option).value_or("")).value_or(0); };
    GamePort = port("--tessary-game-port");
    ApiPort = port("--tessary-api-port");
    AuthToken = text("--tessary-auth-token");
    PlayApiEndpoint = text("--tessary-play-api-endpoint");
    Region = text("--tessary-region");
    StateFile = text("--tessary-state-file");
    Id = text("--tessary-id");
    Tag = text("--tessary-tag");

    const auto kv = Args.find("--tessary-kv");
    // Returns from the constructor, so the initialization of any further field belongs above this
    // point.
    if (kv == Args.end()) return;
    try {
        KV = TessaryJson::DeserializeObject<decltype(KV)>(FromBase64(kv->second.value_or("")));
    } catch (const Exception& error) {
        // Bad data does not stop the server from starting: KV stays empty and the error is logged.
        Log::GetLogger("").Error(Error::RuntimeCloudCLIFailedToParseKV, {{"exception:", error.Message()}});
    }
}

}  // namespace tessary

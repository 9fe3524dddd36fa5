/*
 * Turns the stored settings and the command-line overrides into the values in use. OnEnable
 * registers the object, applies the overrides and then runs Init, in that order, because Init
 * derives webSocketEndpoint from the final playApiEndpoint. Init also rebuilds the combined schema
 * text, and can run again after a setter changes a field.
 */
#include "foundation/settings/runtime_settings.h"

#include "foundation/command_line.h"
#include "foundation/platform.h"
#include "foundation/text.h"

namespace tessary {
namespace {

// Continues after the inserted text, so a replacement that contains the pattern is not scanned
// again. The pattern must not be empty, or the loop would never end.
void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
        text.replace(at, from.size(), to);
}

}  // namespace

bool AdvancedSettings::Enabled() {
    static const bool enabled = ThreadResumerSettings::SteamDetected;
    return enabled;
}

bool RuntimeSettings::IsWebGL() { return Platform::Current().IsWebGL(); }

bool RuntimeSettings::OnEnable() {
    const bool isInstance = PreloadedSingleton::OnEnable();
    // Runs even when another object is already the instance, so a rejected duplicate is
    // initialized too.
    LoadCliOverrides();
    Init();
    return isInstance;
}

void RuntimeSettings::LoadCliOverrides() {
    // A full endpoint wins over a host, which gets the path appended. One trailing slash is
    // dropped first, so that the path does not start with two.
    if (const auto endpoint = CommandLine::FindValue("--tessary-play-api-endpoint")) {
        playApiEndpoint = *endpoint;
    } else if (auto host = CommandLine::FindValue("--tessary-play-endpoint")) {
        if (host->ends_with('/')) host->pop_back();
        playApiEndpoint = *host + "/api/v1";
    }
    // If both options hold a number, the second one wins. A value that does not parse leaves the
    // port as it was.
    for (const char* option : {"--tessary-http-server-port", "--tessary-multi-room-sim-port"}) {
        const auto port = ParseInteger<int32_t>(Trim(CommandLine::FindValue(option).value_or("")));
        if (port) localHttpServerPort = *port;
    }
    if (const auto host = CommandLine::FindValue("--tessary-multi-room-sim-host")) localHttpServerHost = *host;
}

void RuntimeSettings::Init() {
    if (playApiEndpoint.empty()) {
        playApiEndpoint = Constants::apiEndpoint;
    } else if (!playApiEndpoint.starts_with("http://localhost:")) {
        ReplaceAll(playApiEndpoint, "http://", "https://");
    }
    webSocketEndpoint = playApiEndpoint;
    ReplaceAll(webSocketEndpoint, "http://", "ws://");
    ReplaceAll(webSocketEndpoint, "https://", "wss://");
    // A path /play/api/v1 becomes /play/ws/v1, while the default path /v1/play becomes
    // /v1/play/ws.
    if (webSocketEndpoint.find("/play/api/v1") != std::string::npos) {
        ReplaceAll(webSocketEndpoint, "/play/api/v1", "/play/ws/v1");
    } else {
        webSocketEndpoint += "/ws";
    }
    CombinedSchemaText.clear();
    for (const SchemaAsset& schema : schemas) {
        // Comparing addresses finds the first element, so texts "a" and "b" are joined with one
        // newline between them and none in front.
        if (&schema != &schemas.front()) CombinedSchemaText += '\n';
        CombinedSchemaText += schema.raw;
    }
}

void RuntimeSettings::SetApiEndpoint(std::string_view endpoint) {
    if (endpoint.empty()) {
        playApiEndpoint = Constants::apiEndpoint;
    } else {
        SetAndInit(playApiEndpoint, endpoint);
    }
}

void RuntimeSettings::SetApiPort(int32_t port) {
    apiPort = port == 0 ? Constants::apiPort : port;
    if (port != 0) Init();
}

void RuntimeSettings::SetAndInit(std::string& field, std::string_view value) {
    if (value.empty()) return;
    field = value;
    Init();
}

void RuntimeSettings::Reset() {
    // A fresh object supplies the member initializers. It never becomes the instance, because only
    // OnEnable registers one.
    const RuntimeSettings defaults;
    localHost = defaults.localHost;
    localWorldUDPPort = defaults.localWorldUDPPort;
    localWorldWebPort = defaults.localWorldWebPort;
    localRoomsUDPPort = defaults.localRoomsUDPPort;
    localRoomsWebPort = defaults.localRoomsWebPort;
    apiPort = defaults.apiPort;
    remoteWebPort = defaults.remoteWebPort;
    playApiEndpoint = defaults.playApiEndpoint;
}

}  // namespace tessary

/*
 * Answers questions about the simulator's options from a map that is filled from the command line
 * on first use. The getters reach it through GetArgument and Options, and convert the text at each
 * call, so no converted value is cached. AddArgument extends the same map, and Reset discards it
 * together with the flag of SetIsSimulator. The shared state has no lock, which is why callers
 * must stay on one thread.
 */
#include "foundation/settings/simulator.h"

#include <optional>

#include "foundation/command_line.h"
#include "foundation/errors.h"
#include "foundation/hash.h"
#include "foundation/json.h"
#include "foundation/log/log.h"
#include "foundation/platform.h"
#include "foundation/text.h"

namespace tessary {
namespace {

constexpr std::string_view argumentPrefix = "--tessary";

using OptionMap = std::map<std::string, std::string>;

struct State {
    std::optional<OptionMap> options;  ///< absent until the command line is read
    bool wantsToBehaveAsSimulator = false;
};
// The object is deliberately never deleted, so it stays usable while other static objects are
// destroyed at exit.
State& TheState() {
    static State& state = *new State;
    return state;
}

// emplace does not overwrite, so the first value stays when an option is repeated. ReadCommandLine
// logs the exception, whereas AddArgument passes it on to its caller.
void Add(OptionMap& options, const std::string& option, const std::string& value) {
    if (!options.emplace(option, value).second)
        throw ArgumentException(Format("The option {0} has already been given.", option), "option");
}

// The next argument is stored as the value even if it is an option itself. With
// "--tessary-simulator --tessary-region eu", the first option gets the value "--tessary-region",
// and the region is still read as "eu" on its own turn.
OptionMap ReadCommandLine() {
    OptionMap options;
    CommandLine::ForEach([&](const std::string& argument, const std::string* next) {
        if (!argument.starts_with(argumentPrefix)) return;
        // Catching inside the callback lets the remaining arguments be read after a duplicate.
        try {
            Add(options, argument, next ? *next : "");
        } catch (const ArgumentException& error) {
            Log::GetLogger<SimulatorUtility>().Error(Error::SimulatorUtilityFailedToAddArgument,
                                                     {{"faultyArg", argument}, {"exception", error}});
        }
    });
    return options;
}

OptionMap& Options() {
    std::optional<OptionMap>& options = TheState().options;
    if (!options) options = ReadCommandLine();
    return *options;
}

// An absent option and one with an empty value look the same here. Where presence matters, use
// Options().contains.
std::string GetArgument(const std::string& option) {
    const auto found = Options().find(option);
    return found == Options().end() ? "" : found->second;
}

// Text that does not parse gives the same fallback as a missing option, so callers cannot tell the
// two apart.
template <class T>
T GetNumber(const std::string& option, T otherwise) {
    return ParseInteger<T>(Trim(GetArgument(option))).value_or(otherwise);
}

}  // namespace

// The comparison is exact: "world" selects World, but "World" gives Undefined.
SimulatorKind SimulatorUtility::SimulatorType() {
    const std::string type = GetArgument("--tessary-simulator-type");
    if (type == SimulatorTypeWorldParameter) return Type::World;
    return type == SimulatorTypeRoomsParameter ? Type::Rooms : Type::Undefined;
}

std::string SimulatorUtility::Region() {
    // The second option counts only if the first is absent or empty.
    const std::string region = GetArgument("--tessary-region");
    return region.empty() ? GetArgument("--tessary-play-region") : region;
}

std::string SimulatorUtility::Ip() { return GetArgument("--tessary-ip"); }
int32_t SimulatorUtility::Port() { return GetNumber<int32_t>("--tessary-port", 0); }
uint64_t SimulatorUtility::UniqueRoomId() { return GetNumber<uint64_t>("--tessary-unique-room-id", 0); }
uint64_t SimulatorUtility::WorldId() { return GetNumber<uint64_t>("--tessary-world-id", 0); }
int32_t SimulatorUtility::HttpServerPort() { return GetNumber<int32_t>("--tessary-http-server-port", -1); }
std::string SimulatorUtility::AuthToken() { return GetArgument("--tessary-auth-token"); }

int32_t SimulatorUtility::RoomId() {
    // Parsing as an unsigned 16-bit number keeps ids within 0 to 65535, so -1 cannot be mistaken
    // for a real one.
    const auto id = ParseInteger<uint16_t>(Trim(GetArgument("--tessary-room-id")));
    return id ? *id : -1;
}

std::vector<std::string> SimulatorUtility::RoomTags() {
    const std::string tags = FromBase64(GetArgument("--tessary-room-tags"));
    if (tags.empty()) return {};
    const auto pieces = Split(tags, ' ');
    // Copies the pieces into strings of their own, because the decoded text is gone after the
    // return. "red blue" gives two tags.
    return {pieces.begin(), pieces.end()};
}

std::map<std::string, std::string> SimulatorUtility::RoomKV() {
    const std::string json = FromBase64(GetArgument("--tessary-room-kv-json"));
    // An empty text is not a valid JSON document, so it must not reach the parser.
    if (json.empty()) return {};
    return TessaryJson::DeserializeObject<std::map<std::string, std::string>>(json);
}

// Only the presence of either option counts, not its value.
bool SimulatorUtility::HasSimulatorCommandLineParameter() {
    return Options().contains("--tessary-simulation-server") || Options().contains("--tessary-simulator");
}

bool SimulatorUtility::IsSimulator() {
    // Passing false to SetIsSimulator does not override an option on the command line.
    return TheState().wantsToBehaveAsSimulator || HasSimulatorCommandLineParameter();
}
void SimulatorUtility::SetIsSimulator(bool value) { TheState().wantsToBehaveAsSimulator = value; }
bool SimulatorUtility::IsInvokedInCommandLine() { return Platform::Current().isBatchMode; }

void SimulatorUtility::AddArgument(const std::string& option, const std::string& value) {
    // Options() reads the command line first if needed, so a clash with a real argument is
    // detected here.
    Add(Options(), option, value);
}

TransportType SimulatorUtility::EnsureCorrectCloudSimulatorTransport(const Logger& logger,
                                                                     TransportType transportType) {
    if (transportType != TransportType::UDPOnly)
        logger.Info(
            Format("Transport type was set to {0}, but cloud-hosted simulators support only UDP transport. "
                   "Defaulting to UDP transport.",
                   transportType));
    return TransportType::UDPOnly;
}

std::string SimulatorUtility::ToString() {
    return Format(
        "Type:{0} Region:{1} IP:{2} Port:{3} RoomId:{4} UniqueRoomId:{5} WorldId:{6} HttpsServerPort:{7} "
        "AuthToken:{8}",
        SimulatorType(), Region(), Ip(), Port(), RoomId(), UniqueRoomId(), WorldId(), HttpServerPort(),
        AuthToken().empty() ? "null" : "not null");
}

// Options added by AddArgument are lost too, and the flag returns to false.
void SimulatorUtility::Reset() { TheState() = {}; }

}  // namespace tessary

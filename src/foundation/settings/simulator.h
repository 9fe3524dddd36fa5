#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/enums.h"
#include "foundation/net/transport_type.h"

namespace tessary {

class Logger;

TESSARY_ENUM(SimulatorKind, int32_t, Undefined = 0, World = 1, Rooms = 2)

/// Reads the command-line options that tell a simulator where to connect. A simulator is an instance of the game that
/// runs the server-side game logic without a player. The options are parsed once, and a string option that was not
/// given is empty. Main thread only.
class SimulatorUtility {
public:
    using Type = SimulatorKind;
    static constexpr std::string_view LocalRegionParameter = "local";
    static constexpr std::string_view SimulatorTypeRoomsParameter = "rooms";
    static constexpr std::string_view SimulatorTypeWorldParameter = "world";

    static Type SimulatorType();
    static std::string Region();
    static std::string Ip();
    static int32_t Port();            ///< 0 if not given
    static int32_t RoomId();          ///< -1 if not given
    static uint64_t UniqueRoomId();   ///< 0 when not given
    static uint64_t WorldId();        ///< 0 when not given
    static int32_t HttpServerPort();  ///< -1 when not given
    static std::string AuthToken();
    static std::vector<std::string> RoomTags();          ///< throws if the option is invalid
    static std::map<std::string, std::string> RoomKV();  ///< fails when the option is damaged

    static bool HasSimulatorCommandLineParameter();
    /// Whether all cloud services of the process share the credentials that were passed on its command line.
    static bool UseSharedCloudCredentials() { return !AuthToken().empty(); }
    static bool IsCloudSimulator() { return UseSharedCloudCredentials() && Region() != LocalRegionParameter; }
    static bool IsSimulator();
    /// Makes the process behave as a simulator, even without the option.
    static void SetIsSimulator(bool value);
    static bool IsInvokedInCommandLine();

    /// Adds an option as if it were on the command line. Throws if it already is.
    static void AddArgument(const std::string& option, const std::string& value);
    /// Returns UDP, the only transport of the cloud's simulators. Logs a line if another one was requested.
    static TransportType EnsureCorrectCloudSimulatorTransport(const Logger& logger, TransportType transportType);
    /// Lists the options, without the token.
    static std::string ToString();

    /// Makes the next use parse the command line again, for tests.
    static void Reset();
};

}  // namespace tessary

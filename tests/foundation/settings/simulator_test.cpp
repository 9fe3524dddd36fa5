/*
 * Feeds command lines to the simulator options and checks the parsed values, their defaults and
 * the log output. Start replaces the arguments of the process and then resets the options, so that
 * they are parsed anew. The fixture collects console text through a process-wide sink, and on its
 * way out removes the sink and starts once more with the original arguments.
 */
#include "foundation/settings/simulator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/command_line.h"
#include "foundation/errors.h"
#include "foundation/log/console.h"
#include "foundation/log/log.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;

class SimulatorTest : public testing::Test {
protected:
    SimulatorTest() {
        EngineConsole::SetSink([this](const ConsoleEntry& entry) { console += std::string(entry.text) + '\n'; });
    }
    ~SimulatorTest() override {
        // The sink writes to a member of this object, so it has to go before the members are
        // destroyed.
        EngineConsole::SetSink({});
        Start(processArguments);
    }
    static void Start(std::vector<std::string> arguments) {
        CommandLine::SetArguments(std::move(arguments));
        // The reset comes after the new arguments are in place, so that nothing parsed from the
        // old ones remains.
        SimulatorUtility::Reset();
    }
    const std::vector<std::string> processArguments = CommandLine::Arguments();
    std::string console;
};

TEST_F(SimulatorTest, OptionsAndTheirDefaults) {
    // The token appears only as null or not null, so its value stays out of the text.
    constexpr std::string_view nothing =
        "Type:Undefined Region: IP: Port:0 RoomId:-1 UniqueRoomId:0 WorldId:0 HttpsServerPort:-1 AuthToken:null";
    Start({"game"});
    EXPECT_EQ(SimulatorUtility::ToString(), nothing);
    EXPECT_FALSE(SimulatorUtility::IsSimulator());
    EXPECT_THAT(SimulatorUtility::RoomTags(), ElementsAre());

    // Each value is unusable and leaves its default: an unknown type, a port that is no number, a
    // room id out of range, a negative number for an unsigned id, and a token option without a
    // value.
    Start({"--tessary-simulator-type", "World", "--tessary-port", "x", "--tessary-room-id", "70000",
           "--tessary-unique-room-id", "-1", "--tessary-auth-token"});
    EXPECT_EQ(SimulatorUtility::ToString(), nothing);

    // The type is matched without regard to case. The unique id is 2^64 - 1, the largest unsigned
    // 64-bit number, and would be lost in a signed type.
    Start({"--tessary-simulator-type", "rooms", "--tessary-play-region", "eu", "--tessary-ip", "10.0.0.1",
           "--tessary-port", "7000", "--tessary-room-id", "5", "--tessary-unique-room-id", "18446744073709551615",
           "--tessary-world-id", "6", "--tessary-http-server-port", "8", "--tessary-auth-token", "secret"});
    EXPECT_EQ(SimulatorUtility::ToString(),
              "Type:Rooms Region:eu IP:10.0.0.1 Port:7000 RoomId:5 UniqueRoomId:18446744073709551615 WorldId:6 "
              "HttpsServerPort:8 AuthToken:not null");
    EXPECT_TRUE(SimulatorUtility::IsCloudSimulator());

    // Given both options, the region comes from --tessary-region.
    Start({"--tessary-play-region", "eu", "--tessary-region", "us"});
    EXPECT_EQ(SimulatorUtility::Region(), "us");
}

TEST_F(SimulatorTest, ARepeatedOptionIsLoggedAndTheFirstValueStays) {
    Start({"--tessary-port", "7000", "--tessary-port", "8000"});
    EXPECT_EQ(SimulatorUtility::Port(), 7000);
    EXPECT_THAT(console, HasSubstr("Failed to add an argument."));
    EXPECT_THAT(console, HasSubstr("faultyArg=--tessary-port"));
    // On the command line a repeated option is logged and parsing goes on, but a direct call
    // throws to its caller.
    EXPECT_THROW(SimulatorUtility::AddArgument("--tessary-port", "1"), ArgumentException);
}

TEST_F(SimulatorTest, AValueMayLookLikeAnOption) {
    // The first option has no value of its own. The word after it must still count as an option,
    // or the region would be lost.
    Start({"--tessary-simulator", "--tessary-region", "local", "--tessary-auth-token", "token"});
    EXPECT_TRUE(SimulatorUtility::IsSimulator());
    EXPECT_EQ(SimulatorUtility::Region(), "local");
    EXPECT_TRUE(SimulatorUtility::UseSharedCloudCredentials());
    // A simulator with a token does not count as a cloud simulator here, where the region is
    // "local".
    EXPECT_FALSE(SimulatorUtility::IsCloudSimulator());
}

TEST_F(SimulatorTest, RoomTagsAndKeyValuesAreEncoded) {
    Start({"--tessary-room-tags", "YSAgYg==", "--tessary-room-kv-json", "eyJrIjoidiJ9"});
    // The empty tag between the other two is kept, not dropped.
    EXPECT_THAT(SimulatorUtility::RoomTags(), ElementsAre("a", "", "b"));
    EXPECT_THAT(SimulatorUtility::RoomKV(), ElementsAre(Pair("k", "v")));
    // Start accepts values that cannot be decoded; the error comes when the tags or the key values
    // are asked for.
    Start({"--tessary-room-tags", "?", "--tessary-room-kv-json", "YQ=="});
    EXPECT_THROW(SimulatorUtility::RoomTags(), FormatException);
    EXPECT_THROW(SimulatorUtility::RoomKV(), Exception);
}

TEST_F(SimulatorTest, TheCloudSupportsOnlyUdp) {
    const auto ensure = [](TransportType type) {
        return SimulatorUtility::EnsureCorrectCloudSimulatorTransport(Log::GetLogger("test"), type);
    };
    EXPECT_EQ(ensure(TransportType::UDPOnly), TransportType::UDPOnly);
    // The allowed type passes without a message; only a replaced one is logged.
    EXPECT_THAT(console, Not(HasSubstr("Transport type")));
    EXPECT_EQ(ensure(TransportType::TCPOnly), TransportType::UDPOnly);
    EXPECT_THAT(console, HasSubstr("Transport type was set to TCPOnly, but cloud-hosted simulators support only UDP "
                                   "transport. Defaulting to UDP transport."));
}

}  // namespace
}  // namespace tessary

#include "interop/interop_records.h"

#include <gmock/gmock.h>

#include <bit>

#include "foundation/errors.h"

namespace tessary {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(InteropRecordsTest, LayoutsAreFixed) {
    // For each field its offset and size, then the size of the record.
    constexpr std::array<int32_t, 166> expected = {
        4,  8,   0,  4,   4,  1,   6,   0,   4,  4,   1,   6,    0,   4,    4,   4,    8,   0,   4,   4,  4,
        8,  1,   12, 0,   4,  8,   8,   16,  4,  24,  8,   32,   4,   40,   8,   48,   1,   56,  0,   4,  4,
        4,  8,   4,  16,  8,  24,  4,   32,  8,  40,  4,   48,   0,   4,    8,   8,    16,  4,   24,  0,  8,
        8,  8,   16, 0,   4,  4,   4,   8,   4,  12,  0,   4,    4,   1,    8,   4,    12,  0,   12,  12, 4,
        16, 1,   20, 0,   2,  2,   1,   3,   1,  4,   0,   128,  128, 4,    132, 512,  644, 128, 772, 4,  776,
        8,  784, 8,  792, 32, 824, 128, 952, 32, 984, 128, 1112, 32,  1144, 1,   1152, 0,   8,   8,   8,  16,
        8,  24,  0,  4,   4,  4,   8,   4,   12, 0,   4,   4,    4,   8,    4,   12,   4,   16,  0,   4,  4,
        1,  5,   1,  6,   1,  7,   1,   8,   4,  12,  1,   13,   1,   16,   0,   8,    8,   4,   16,
    };
    const InteropStructSizes sizes = NativeWrapper::GetInteropStructSizes();
    EXPECT_EQ((std::bit_cast<std::array<int32_t, 166>>(sizes)), expected);
    EXPECT_EQ(sizes.EndpointData_AuthToken_Size, 512);
    EXPECT_EQ(sizes.TessaryContextInitResult_ErrorCode_Offset, 8);
}

TEST(InteropRecordsTest, EntitiesAndEventsConvert) {
    InteropEntity entity(Entity(12, 3, true));
    EXPECT_TRUE(entity.Into().Equals(Entity(12, 3, true)));
    EXPECT_EQ(ToText(entity), "12(3):r");
    entity.Type = static_cast<EntityIDType>(2);
    EXPECT_FALSE(entity.Into().IsAbsolute);

    struct Request {
        Entity entity;
        ClientID requester;
        AuthorityType authorityType;
    };
    const auto request =
        InteropAuthorityRequest{InteropEntity(Entity(1, 0, false)), InteropClientID(ClientID(7)), AuthorityType::State}
            .Into<Request>();
    EXPECT_EQ(request.requester, ClientID(7));
    EXPECT_EQ(request.authorityType, AuthorityType::State);
    EXPECT_TRUE((InteropPing{5, 2, 6}.Into().IsStable));
}

TEST(InteropRecordsTest, ConnectionSettingsConvert) {
    ConnectionSettings settings;
    settings.Mtu = 500;
    settings.UseDebugStreams = true;
    settings.Ping = {4, 5, 6};
    const struct {
        float milliseconds;
        uint32_t expected;
    } rows[] = {{2999.9f, 2999}, {1e20f, UINT32_MAX}, {std::numeric_limits<float>::quiet_NaN(), 0}};
    for (const auto& row : rows) {
        settings.SetDisconnectTimeoutMilliseconds(row.milliseconds);
        EXPECT_EQ(InteropConnectionSettings(settings).DisconnectTimeoutMilliseconds, row.expected);
    }
    settings.SetDisconnectTimeoutMilliseconds(2000);
    const InteropConnectionSettings packed(settings);
    EXPECT_EQ(ToText(packed),
              "[Ping: [MinSamplesForStability: 4, MaxStableDeviation: 5, MaxSamples: 6], "
              "DisconnectTimeoutMilliseconds: 2000, UseDebugStreams: 1]");
    const ConnectionSettings again = packed.Into();
    EXPECT_EQ(again.Mtu, 1280);
    EXPECT_TRUE(again.UseDebugStreams);
    EXPECT_EQ(again.DisconnectTimeoutMilliseconds(), 2000);
    EXPECT_EQ(again.Ping.MaxStablePingDeviation, 5);
}

TEST(InteropRecordsTest, EndpointsConvert) {
    const EndpointData endpoint{.host = "127.0.0.1",
                                .port = 70000,
                                .authToken = "the token",
                                .runtimeKey = "the key",
                                .roomId = 7,
                                .uniqueRoomId = 8,
                                .worldId = 9,
                                .region = std::string(30, 'r') + "é",
                                .schemaId = "schema",
                                .simulatorType = "room",
                                .roomSecret = "the secret",
                                .rsVersion = "1.2",
                                .customLocalToken = true};
    InteropEndpointData packed(endpoint);
    EXPECT_EQ(packed.Port, 4464u);
    packed.RoomId += 65536;
    std::ranges::fill(packed.RSVersion.octets, 'v');
    const EndpointData again = packed.Into();
    EXPECT_EQ(again.roomId, 7);
    EXPECT_EQ(again.authToken, "the token");
    EXPECT_EQ(again.roomSecret, "the secret");
    EXPECT_EQ(again.region, std::string(30, 'r')) << "cut between characters";
    EXPECT_EQ(again.rsVersion, std::string(32, 'v')) << "a missing zero octet";
    EXPECT_TRUE(again.customLocalToken);

    EXPECT_THAT(ToText(InteropEndpointData(endpoint)),
                testing::AllOf(HasSubstr("[Host: 127.0.0.1, Port: 4464, RoomId: 7, "), Not(HasSubstr("the "))));
    EXPECT_NO_THROW(InteropEndpointData({.authToken = std::string(511, 't')}));
    EXPECT_THROW(InteropEndpointData({.authToken = std::string(512, 't')}), ArgumentException);
}

}  // namespace
}  // namespace tessary

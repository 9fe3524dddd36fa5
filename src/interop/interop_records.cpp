/*
 * Converts the client's connection settings, endpoints and network conditions to fixed-layout
 * records, and settings and endpoints back again. Constructors fill a record from the client's
 * type, and Into does the reverse, so a new member has to be handled in both. On the way numbers
 * change width or sign, booleans become octets, and texts are cut to fit their arrays. The last
 * function reports the compiled layout of the records.
 */
#include "interop/interop_records.h"

#include <cstddef>

#include "foundation/errors.h"
#include "foundation/numbers.h"
#include "wire/transports/transport_conditioner.h"

namespace tessary {

// The casts wrap instead of failing: -1 is stored as 4294967295, and Into turns it back into -1.
InteropPingSettings::InteropPingSettings(const tessary::PingSettings& settings)
    : MinSamplesForStability(static_cast<uint32_t>(settings.MinSamplesForStability)),
      MaxStableDeviation(static_cast<uint32_t>(settings.MaxStablePingDeviation)),
      MaxSamples(static_cast<uint32_t>(settings.MaxSamples)) {}

tessary::PingSettings InteropPingSettings::Into() const {
    return {static_cast<int32_t>(MinSamplesForStability), static_cast<int32_t>(MaxStableDeviation),
            static_cast<int32_t>(MaxSamples)};
}

std::string InteropPingSettings::ToString() const {
    return Format("[MinSamplesForStability: {0}, MaxStableDeviation: {1}, MaxSamples: {2}]", MinSamplesForStability,
                  MaxStableDeviation, MaxSamples);
}

// The timeout is saturated instead of wrapped, so that a huge one does not turn into a short one.
InteropConnectionSettings::InteropConnectionSettings(const ConnectionSettings& settings)
    : PingSettings(settings.Ping),
      DisconnectTimeoutMilliseconds(SaturateCast<uint32_t>(settings.DisconnectTimeoutMilliseconds())),
      UseDebugStreams(settings.UseDebugStreams) {}

ConnectionSettings InteropConnectionSettings::Into() const {
    // Starts from the defaults, so a setting that the record lacks keeps its default value.
    ConnectionSettings settings;
    settings.UseDebugStreams = UseDebugStreams != 0;
    // A float holds whole numbers exactly up to 16777216, so a timeout of 16777217 ms becomes
    // 16777216.
    settings.SetDisconnectTimeoutMilliseconds(static_cast<float>(DisconnectTimeoutMilliseconds));
    settings.Ping = PingSettings.Into();
    return settings;
}

std::string InteropConnectionSettings::ToString() const {
    return Format("[Ping: {0}, DisconnectTimeoutMilliseconds: {1}, UseDebugStreams: {2}]", PingSettings,
                  DisconnectTimeoutMilliseconds, UseDebugStreams);
}

InteropEndpointData::InteropEndpointData(const EndpointData& endpoint)
    : Host(endpoint.host),
      Port(static_cast<uint16_t>(endpoint.port)),
      AuthToken(endpoint.authToken),
      RuntimeKey(endpoint.runtimeKey),
      RoomId(endpoint.roomId),
      UniqueRoomId(endpoint.uniqueRoomId),
      WorldId(endpoint.worldId),
      Region(endpoint.region),
      SchemaId(endpoint.schemaId),
      SimulatorType(endpoint.simulatorType),
      RoomSecret(endpoint.roomSecret),
      RSVersion(endpoint.rsVersion),
      CustomLocalToken(endpoint.customLocalToken) {
    // InteropText has already cut its copy, so the check reads the original token. The zero octet
    // takes one place: 511 bytes pass, 512 throw. The other texts are cut without an error.
    if (endpoint.authToken.size() >= AuthTokenMaxLength)
        throw ArgumentException(Format("The auth token is too long. Max size: {0} bytes.", AuthTokenMaxLength - 1),
                                "endpoint");
}

EndpointData InteropEndpointData::Into() const {
    EndpointData endpoint;
    endpoint.host = Host.Into();
    endpoint.port = static_cast<int32_t>(Port);
    endpoint.authToken = AuthToken.Into();
    endpoint.runtimeKey = RuntimeKey.Into();
    endpoint.roomId = static_cast<uint16_t>(RoomId);
    endpoint.uniqueRoomId = UniqueRoomId;
    endpoint.worldId = WorldId;
    endpoint.region = Region.Into();
    endpoint.schemaId = SchemaId.Into();
    endpoint.simulatorType = SimulatorType.Into();
    endpoint.roomSecret = RoomSecret.Into();
    endpoint.rsVersion = RSVersion.Into();
    endpoint.customLocalToken = CustomLocalToken != 0;
    return endpoint;
}

std::string InteropEndpointData::ToString() const {
    return Format(
        "[Host: {0}, Port: {1}, RoomId: {2}, UniqueRoomId: {3}, WorldId: {4}, Region: {5}, SchemaId: {6}, "
        "SimulatorType: {7}, RSVersion: {8}, CustomLocalToken: {9}]",
        Host.Into(), Port, RoomId, UniqueRoomId, WorldId, Region.Into(), SchemaId.Into(), SimulatorType.Into(),
        RSVersion.Into(), CustomLocalToken);
}

InteropNetworkConditions::InteropNetworkConditions(const Condition& condition)
    : SendDelaySec(condition.sendDelaySec),
      SendDropRate(condition.sendDropRate),
      ReceiveDelaySec(condition.receiveDelaySec),
      ReceiveDropRate(condition.receiveDropRate) {}

InteropStructSizes NativeWrapper::GetInteropStructSizes() {
    // Each FIELD expands to two values and each SIZE to one, and they fill InteropStructSizes by
    // position. Its members come from the same list, so both expansions must keep the order of
    // offset, then size.
    return {
#define FIELD(type, record, field) offsetof(type, field), sizeof(type::field),
#define SIZE(type, record) sizeof(type),
#include "interop/struct_layout.inc"
#undef FIELD
#undef SIZE
    };
}

}  // namespace tessary

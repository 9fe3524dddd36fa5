#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "foundation/net/connection_settings.h"
#include "foundation/net/endpoint.h"
#include "foundation/net/entity.h"
#include "foundation/net/ids.h"
#include "foundation/net/simulation_frame.h"
#include "foundation/text.h"
#include "foundation/vectors.h"

/// The fixed-layout structs in which this client exchanges data with a native replication core. A boolean is one byte,
/// and any value but 0 means true. Pointers belong to the side that filled in the struct, and are valid for one call.
namespace tessary {

struct Condition;

TESSARY_ENUM(EntityIDType, uint8_t, Relative = 0, Absolute = 1)
TESSARY_ENUM(InteropTransportError, uint8_t, Unknown = 0, Timeout = 1)
TESSARY_ENUM(TessaryContextInitError, uint32_t, Ok = 0, InvalidSchema = 1)

/// Refers to a text or to the elements of a byte array.
struct ByteArray {
    const uint8_t* Data;
    int64_t Length;
};

struct InteropClientID {
    uint32_t Id = 0;

    InteropClientID() = default;
    explicit InteropClientID(ClientID id) : Id(id.value) {}
    ClientID Into() const { return ClientID(Id); }
};

struct InteropAbsoluteSimulationFrame {
    int64_t Frame = 0;

    InteropAbsoluteSimulationFrame() = default;
    explicit InteropAbsoluteSimulationFrame(AbsoluteSimulationFrame frame) : Frame(frame.Frame) {}
    AbsoluteSimulationFrame Into() const { return Frame; }
};

struct InteropEntity {
    uint16_t Index = 0;
    uint8_t Version = 0;
    EntityIDType Type = EntityIDType::Relative;

    InteropEntity() = default;
    explicit InteropEntity(Entity entity)
        : Index(entity.Index),
          Version(entity.Version),
          Type(entity.IsAbsolute ? EntityIDType::Absolute : EntityIDType::Relative) {}
    Entity Into() const { return {Index, Version, Type == EntityIDType::Absolute}; }
    std::string ToString() const { return Format("{0}({1}):r", Index, Version); }
};

// The events of the client. Into converts to the client's own record, which has the same members.

struct InteropAuthorityRequestRejection {
    InteropEntity ID;
    AuthorityType AuthType;
    template <class T>
    T Into() const {
        return {ID.Into(), AuthType};
    }
};

struct InteropAuthorityChange {
    InteropEntity ID;
    AuthorityType AuthType;
    template <class T>
    T Into() const {
        return {ID.Into(), AuthType};
    }
};

struct InteropSceneIndexChange {
    InteropEntity EntityId;
    int32_t SceneIndex;
    template <class T>
    T Into() const {
        return {EntityId.Into(), SceneIndex};
    }
};

struct InteropAuthorityRequest {
    InteropEntity ID;
    InteropClientID RequesterID;
    AuthorityType AuthType;
    template <class T>
    T Into() const {
        return {ID.Into(), RequesterID.Into(), AuthType};
    }
};

struct InteropEntityWithMeta {
    InteropEntity EntityId;
    uint8_t HasMeta;
    uint8_t HasStateAuthority;
    uint8_t HasInputAuthority;
    uint8_t IsOrphan;
    uint32_t LOD;
    EntityOperation Operation;
    tessary::DestroyReason DestroyReason;
    template <class T>
    T Into() const {
        return {EntityId.Into(), HasMeta != 0, HasStateAuthority != 0, HasInputAuthority != 0, IsOrphan != 0, LOD,
                Operation,       DestroyReason};
    }
};

// Components, commands and inputs. Data points to a packed record.

struct ComponentDataContainer {
    uint32_t ComponentID;
    uint32_t FieldMask;
    uint32_t StoppedMask;
    const uint8_t* Data;
    int32_t DataSize;
    const InteropAbsoluteSimulationFrame* SimFrames;
    int32_t SimFrameCount;
};

struct EntityMessageContainer {
    InteropEntity Entity;
    const uint8_t* Data;
    int32_t DataSize;
};

struct InteropOutgoingEntityUpdate {
    InteropEntity ID;
    const ComponentDataContainer* Components;
    int32_t ComponentCount;
    const uint32_t* DestroyedComponents;
    int32_t DestroyedCount;
    int64_t Priority;
    EntityOperation Operation;
};

// The connection.

struct InteropPingSettings {
    uint32_t MinSamplesForStability = 0;
    uint32_t MaxStableDeviation = 0;
    uint32_t MaxSamples = 0;

    InteropPingSettings() = default;
    explicit InteropPingSettings(const tessary::PingSettings& settings);
    tessary::PingSettings Into() const;
    std::string ToString() const;
};

struct InteropPing {
    int32_t AverageLatencyMs;
    uint8_t IsStable;
    int32_t LatestLatencyMs;
    Ping Into() const { return {AverageLatencyMs, IsStable != 0, LatestLatencyMs}; }
};

struct InteropConnectionSettings {
    InteropPingSettings PingSettings;
    uint32_t DisconnectTimeoutMilliseconds = 0;
    uint8_t UseDebugStreams = 0;

    InteropConnectionSettings() = default;
    explicit InteropConnectionSettings(const ConnectionSettings& settings);
    ConnectionSettings Into() const;  ///< without the packet size, which this record lacks
    std::string ToString() const;
};

/// A text that ends with a zero octet, in an array of fixed size.
template <size_t Size>
struct InteropText {
    char octets[Size]{};

    InteropText() = default;
    /// Cuts a text that is too long, at a character boundary.
    explicit InteropText(std::string_view text) {
        size_t length = std::min(text.size(), Size - 1);
        while (length < text.size() && length > 0 && !BeginsCharacter(text[length])) --length;
        text.copy(octets, length);
    }
    /// Returns the text up to the zero octet or, if that is missing, to the end of the array.
    std::string Into() const { return std::string(octets, strnlen(octets, Size)); }
};

struct InteropEndpointData {
    static constexpr int32_t HostMaxLength = 128, AuthTokenMaxLength = 512, RuntimeKeyMaxLength = 128,
                             RegionMaxLength = 32, SchemaIdMaxLength = 128, SimulatorTypeMaxLength = 32,
                             RoomSecretMaxLength = 128, RsVersionMaxLength = 32;
    InteropText<HostMaxLength> Host;
    uint32_t Port = 0;
    InteropText<AuthTokenMaxLength> AuthToken;
    InteropText<RuntimeKeyMaxLength> RuntimeKey;
    uint32_t RoomId = 0;
    uint64_t UniqueRoomId = 0;
    uint64_t WorldId = 0;
    InteropText<RegionMaxLength> Region;
    InteropText<SchemaIdMaxLength> SchemaId;
    InteropText<SimulatorTypeMaxLength> SimulatorType;
    InteropText<RoomSecretMaxLength> RoomSecret;
    InteropText<RsVersionMaxLength> RSVersion;
    uint8_t CustomLocalToken = 0;

    InteropEndpointData() = default;
    /// Throws if the token is too long, because a part of it would be useless.
    explicit InteropEndpointData(const EndpointData& endpoint);
    EndpointData Into() const;     ///< port and room have 16 bits
    std::string ToString() const;  ///< without the secrets
};

struct InteropNetworkConditions {
    float SendDelaySec = 0;
    float SendDropRate = 0;
    float ReceiveDelaySec = 0;
    float ReceiveDropRate = 0;

    InteropNetworkConditions() = default;
    explicit InteropNetworkConditions(const Condition& condition);
};

// Vectors.

struct InteropVector3d {
    double X = 0, Y = 0, Z = 0;

    InteropVector3d() = default;
    explicit InteropVector3d(const Vector3d& v) : X(v.x), Y(v.y), Z(v.z) {}
    Vector3d Into() const { return {X, Y, Z}; }
};

struct InteropVector3f {
    float X = 0, Y = 0, Z = 0;

    InteropVector3f() = default;
    explicit InteropVector3f(const Vector3& v) : X(v.x), Y(v.y), Z(v.z) {}
    Vector3 Into() const { return {X, Y, Z}; }
};

struct TessaryContext;
struct TessaryContextInitResult {
    TessaryContext* Context;
    TessaryContextInitError ErrorCode;
};

/// Lists the offset and size of each field of these records, so that the native side can compare them with its own
/// layout: "EndpointData_Host_Offset", "EndpointData_Host_Size" and, after the fields, "EndpointData_Size".
struct InteropStructSizes {
#define FIELD(type, record, field) int32_t record##_##field##_Offset, record##_##field##_Size;
#define SIZE(type, record) int32_t record##_Size;
#include "interop/struct_layout.inc"
#undef FIELD
#undef SIZE
};

struct NativeWrapper {
    static constexpr std::string_view DLL_PATH = "tessary-core-33069cdb";
    static InteropStructSizes GetInteropStructSizes();
};

}  // namespace tessary

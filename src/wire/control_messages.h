#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "foundation/net/ids.h"
#include "wire/streams/octet_streams.h"

/// The control messages with which client and server open, maintain and close their connection. A packet in OobMode
/// carries one of them after its headers.
namespace tessary {

/// The octet after the reliable-delivery header. Every value except OobMode counts as normal.
TESSARY_ENUM(Mode, uint8_t, NormalMode = 1, OobMode = 2)
struct KestinHeader {
    tessary::Mode Mode = tessary::Mode::NormalMode;
    void Serialize(OutOctetStream& stream) const { stream.WriteUint8(static_cast<uint8_t>(Mode)); }
    static KestinHeader Deserialize(InOctetStream& stream) { return {static_cast<tessary::Mode>(stream.ReadUint8())}; }
    std::string ToString() const { return Format("Mode: {0}", Mode); }
};

TESSARY_ENUM(OobMessageType, uint8_t, ChangeSendFrequencyRequest = 1, KeepAlive = 2, ConnectRequest = 7,
             ConnectResponse = 8, DisconnectRequest = 9, Ack = 11)

struct Version {
    // Protocol versions: the current one, and the first ones whose messages contain certain parts.
    static constexpr uint32_t CurrentVersion = 4, VersionIncludesChannelID = 4, VersionIncludesEndOfMessagesMarker = 3,
                              VersionIncludesConnectInfoMTU = 2;

    uint16_t Major = 0, Minor = 0, Patch = 0;
    std::string Prerelease;
    std::string ToString() const;  ///< "1.2.3-beta"
};

/// The contents of a connect request: the room to join, and the client's credentials and parameters.
struct ConnectInfo {
    uint32_t ProtocolVersion = Version::CurrentVersion;
    uint64_t RoomUid = 0;
    std::string SchemaId;
    std::string AuthToken;
    std::string RoomSecret;  ///< empty for none
    bool IsSimulator = false;
    uint32_t Scene = 0;
    std::string RSVersion;  ///< the server version that the client expects
    uint16_t MTU = 1280;    ///< packet size in octets that the client proposes

    /// Throws if a text is too long for its length field. Writing the message does this too.
    void Validate() const;
    std::string ToString() const;  ///< shows neither token nor secret
};

struct ChangeSendFrequencyRequest {
    static constexpr OobMessageType Type = OobMessageType::ChangeSendFrequencyRequest;
    uint8_t sendFrequency = 0;  ///< packets per second
    bool IsReliable = true;
    std::string ToString() const;
};
struct KeepAlive {
    static constexpr OobMessageType Type = OobMessageType::KeepAlive;
    bool IsReliable = false;
    std::string ToString() const { return "KeepAlive"; }
};
struct ConnectRequest {
    static constexpr OobMessageType Type = OobMessageType::ConnectRequest;
    ConnectInfo Info;
    bool IsReliable = false;
    std::string ToString() const;
};
struct ConnectResponse {
    static constexpr OobMessageType Type = OobMessageType::ConnectResponse;
    tessary::ClientID ClientID;
    uint8_t SendFrequency = 0;  ///< packets per second
    uint64_t SimulationFrame = 0;
    uint16_t MTU = 1280;  ///< packet size in octets that the server allows
    bool IsReliable = false;
    std::string ToString() const;
};
struct DisconnectRequest {
    static constexpr OobMessageType Type = OobMessageType::DisconnectRequest;
    ConnectionCloseReason Reason = ConnectionCloseReason::Unknown;
    bool IsReliable = false;
    std::string ToString() const;
};
/// An empty message. Its header acknowledges the received packets.
struct Ack {
    static constexpr OobMessageType Type = OobMessageType::Ack;
    bool IsReliable = true;
    std::string ToString() const { return "Ack"; }
};

using OobMessage =
    std::variant<ChangeSendFrequencyRequest, KeepAlive, ConnectRequest, ConnectResponse, DisconnectRequest, Ack>;
OobMessageType TypeOf(const OobMessage& message);
bool IsReliable(const OobMessage& message);
void AppendText(std::string& out, const OobMessage& message);

/// Writes the type, then the fields. Protocol version 1 has no packet size.
void SerializeOobMessage(OutOctetStream& stream, OobMessage message,
                         uint32_t protocolVersion = Version::CurrentVersion);
OobMessage DeserializeOobMessage(InOctetStream& stream, uint32_t protocolVersion = Version::CurrentVersion);

/// The name and version of a program. No control message contains one.
struct NameVersion {
    tessary::Version Version;
    std::string Name;

    /// Throws, and writes nothing, if a text has more than 255 octets.
    void Serialize(OutOctetStream& stream) const;
    static NameVersion Deserialize(InOctetStream& stream);
    std::string ToString() const { return Format("{0} {1}", Name, Version); }
};

}  // namespace tessary

#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "foundation/enums.h"
#include "foundation/text.h"

/// The ids and enumerations that all network layers share: clients, channels, message types and authority.
namespace tessary {

/// The id that the replication server gives a connection; 0 is the server itself.
struct ClientID {
    uint32_t value = 0;
    static const ClientID Server;

    constexpr ClientID() = default;
    constexpr explicit ClientID(uint32_t id) : value(id) {}
    constexpr explicit operator uint32_t() const { return value; }
    friend constexpr auto operator<=>(ClientID, ClientID) = default;
    std::string ToString() const { return ToText(value); }
};
inline constexpr ClientID ClientID::Server{0};

/// The channel a message travels on.
struct ChannelID {
    uint8_t value = 0;
    static constexpr uint8_t MinValue = 0, MaxValue = 14, EndOfChannels = 15;
    static const ChannelID Default, Ordered;

    constexpr ChannelID() = default;
    constexpr explicit ChannelID(uint8_t id) : value(id) {}
    constexpr explicit operator uint8_t() const { return value; }
    constexpr bool IsValid() const { return value <= MaxValue; }
    friend constexpr auto operator<=>(ChannelID, ChannelID) = default;
    std::string ToString() const { return ToText(value); }
};
inline constexpr ChannelID ChannelID::Default{0};
inline constexpr ChannelID ChannelID::Ordered{1};

TESSARY_ENUM(MessageType, int32_t, EcsWorldUpdate = 8, Command = 17, Input = 19, EndOfMessages = 255)
/// Returns the member's name. Throws for an unknown value.
std::string_view AsString(MessageType messageType);

/// Selects the peers that run a command.
TESSARY_ENUM(MessageTarget, uint8_t, AuthorityOnly = 0, All = 1, Other = 2)

/// The role in which a peer connects.
TESSARY_ENUM(ConnectionType, uint8_t, Client = 0, Simulator = 1, Replicator = 2, Persistence = 3)

TESSARY_ENUM(ConnectionCloseReason, uint8_t, Unknown = 0, InvalidChallenge = 1, ServerError = 2, MaxEntitiesReached = 3,
             RoomFull = 4, GracefulClose = 5, InvalidData = 6, Timeout = 7, RoomNotFound = 8,
             ReceiveFrequencyExceeded = 9, PersistenceNotReady = 10, VersionIncompatible = 11, ServerHighLoad = 12,
             SocketClosedByPeer = 13)

/// Flags for the kinds of authority that a peer has over an entity.
TESSARY_ENUM(AuthorityType, uint8_t, None = 0, State = 1, Input = 2, Full = 3)

constexpr bool ControlsState(AuthorityType a) { return a == AuthorityType::State || a == AuthorityType::Full; }
constexpr bool ControlsInput(AuthorityType a) { return a == AuthorityType::Input || a == AuthorityType::Full; }
constexpr bool Contains(AuthorityType a, AuthorityType b) {
    return a == b || (a == AuthorityType::Full && (b == AuthorityType::State || b == AuthorityType::Input));
}
/// Whether a peer with authority a may transfer authority b.
constexpr bool CanTransfer(AuthorityType a, AuthorityType b) {
    return a != AuthorityType::None && (a == b || ControlsState(a));
}
/// Returns a without the authority in b.
AuthorityType Subtract(AuthorityType a, AuthorityType b);
constexpr AuthorityType GetAuthorityType(bool hasState, bool hasInput) {
    return static_cast<AuthorityType>((hasState ? 1 : 0) | (hasInput ? 2 : 0));
}

}  // namespace tessary

template <>
struct std::hash<tessary::ClientID> {
    size_t operator()(tessary::ClientID id) const noexcept { return std::hash<uint32_t>()(id.value); }
};
template <>
struct std::hash<tessary::ChannelID> {
    size_t operator()(tessary::ChannelID id) const noexcept { return id.value; }
};

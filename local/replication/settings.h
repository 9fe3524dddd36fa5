#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "foundation/text.h"

namespace tessary::local {

/// What a replication server is started with.
struct ServerSettings {
    bool ServesRooms = false;  ///< many rooms, made over HTTP; otherwise one world, room 0
    std::string Bind = "127.0.0.1";
    uint16_t UdpPort = 0;  ///< TCP listens on the same number; 0 lets the system choose
    uint16_t ApiPort = 0;
    uint8_t SendFrequency = 20;     ///< packets per second to each client
    uint8_t ReceiveFrequency = 20;  ///< packets per second that a client may send
    TimeSpan DisconnectTimeout = std::chrono::seconds(6);
    bool DebugStreams = false;                    ///< payloads to clients carry tags
    std::optional<TimeSpan> AutoShutdownTimeout;  ///< end after this time without a client
    std::string SchemaId;
    std::string Secret;  ///< shared with the clients, who sign their tokens with it; also opens the HTTP API
};

/// What a room is made with.
struct RoomSettings {
    uint16_t Id = 0;        ///< in front of every datagram
    uint64_t UniqueId = 0;  ///< what clients ask for
    int32_t MaxClients = 1000;
    int32_t MaxEntities = 32767;
    std::string Secret;
    TimeSpan DisconnectTimeout = std::chrono::seconds(6);
    bool DebugStreams = false;
    std::optional<TimeSpan> CleanupTimeout;  ///< goes after this time without a client

    // Only kept, for those who look for a room.
    std::string SchemaName, ProjectId;
    std::map<std::string, std::string> KeyValues;
    std::vector<std::string> Tags;
};

}  // namespace tessary::local

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "foundation/text.h"
#include "schema/definition.h"

namespace tessary::local {

/// The start-up settings of a replication server.
struct ServerSettings {
    bool servesRooms = false;  ///< many rooms, created over HTTP; otherwise one world as room 0
    std::string bind = "127.0.0.1";
    uint16_t udpPort = 0;  ///< TCP listens on the same number; 0 lets the system choose
    uint16_t apiPort = 0;
    uint8_t sendFrequency = 20;       ///< packets per second to each client
    uint8_t maxExtraFrequency = 100;  ///< more packets per second to a client whose changes do not fit into these
    uint8_t receiveFrequency = 20;    ///< packets per second that a client may send
    /// The same for a simulator: one packet for each of its frames, because it owns what all players see.
    uint8_t simulatorFrequency = 60;
    TimeSpan disconnectTimeout = std::chrono::seconds(6);
    bool debugStreams = false;                    ///< whether payloads to clients contain debugging tags
    std::optional<TimeSpan> autoShutdownTimeout;  ///< the server ends after this time without a client
    Definition definition;                        ///< the game that the server serves
    std::string secret;  ///< clients sign their tokens with it; also grants access to the HTTP API
};

/// The settings with which a room is created.
struct RoomSettings {
    uint16_t id = 0;        ///< at the start of every datagram
    uint64_t uniqueId = 0;  ///< sent by clients to choose the room
    int32_t maxClients = 1000;
    int32_t maxEntities = 32767;
    std::string secret;
    TimeSpan disconnectTimeout = std::chrono::seconds(6);
    bool debugStreams = false;
    std::optional<TimeSpan> cleanupTimeout;  ///< the room is removed after this time without a client

    // Only stored, for clients that search for a room.
    std::string schemaName, projectId;
    std::map<std::string, std::string> keyValues;
    std::vector<std::string> tags;
};

}  // namespace tessary::local

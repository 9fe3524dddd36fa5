/*
 * Defines the plain data that GameServersService exchanges with the cloud: options go out as a
 * JSON body or, for a listing, as a query, and results come back as JSON. The structs hold no
 * logic beyond that conversion.
 */
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "foundation/tasks/gcc12_guard.h"

/// The request and response bodies for the dedicated game servers that the cloud hosts.
namespace tessary {

class JsonRecord;

using GameServerKV = std::map<std::string, std::string>;

// An optional field distinguishes a value that was not given from an empty string. The guard is
// not part of the JSON.
struct GameServerDeployOptions {
    std::optional<GameServerKV> KV;
    int32_t MaxPlayers = 0;
    std::optional<std::string> Region, Size, Slug, Tag;
    Gcc12Guard guard{};
    void DescribeJson(JsonRecord& json);
};

struct GameServerMatchOptions {
    int32_t MaxPlayers = 0;
    std::optional<std::string> Region, Size, Slug, Tag;
    Gcc12Guard guard{};
    void DescribeJson(JsonRecord& json);
};

struct GameServerStateOptions {
    bool Suspended = false;
    // Filled by GameServersService from the secrets it remembers; empty if that service did not
    // deploy the server.
    std::optional<std::string> Secret;
    void DescribeJson(JsonRecord& json);
};

struct GameServerDeleteOptions {
    std::optional<std::string> Secret;
    void DescribeJson(JsonRecord& json);
};

// Uses plain strings instead of optionals, because the filters become query text and not a JSON
// body.
struct GameServerListOptions {
    int32_t Limit = 0, MaxPlayers = 0;
    std::string Region, Size, Slug;
    bool Suspended = false;
    std::string Tag;
    Gcc12Guard guard{};
    std::string QueryParams() const;
};

struct GameServerDeployResult {
    // DeployAsync treats 0 as an answer without a server.
    uint64_t Id = 0;
    std::string Secret;
    void DescribeJson(JsonRecord& json);
};

struct GameServerData {
    uint64_t Id = 0;
    std::string Region, Slug, Tag;
    GameServerKV KV;
    std::string Size;
    int32_t MaxPlayers = 0, ConnectedPlayers = 0;
    bool Suspended = false;
    std::string Ip;
    int32_t Port = 0;
    int32_t CreatedAt = 0, LastStartedAt = 0;  ///< Unix time in seconds
    void DescribeJson(JsonRecord& json);
    bool operator==(const GameServerData&) const = default;
};

struct OptionalGameServerData {
    // The type is qualified because the member has the same name, which would otherwise hide it
    // within the struct.
    std::optional<tessary::GameServerData> GameServerData;
    void DescribeJson(JsonRecord& json);
};

}  // namespace tessary

#pragma once

#include <memory>
#include <optional>
#include <string>

#include "cloud/services/cloud_call.h"
#include "cloud/services/rooms_service.h"

namespace tessary {

/// The request that creates a room on a local replication server.
struct LocalRoomCreationRequest {
    int32_t UniqueID = 0, MaxClients = 0, MaxEntities = 0, OutStatsFreq = 1, LogStatsFreq = 1;
    std::string SchemaName;
    int32_t SchemaTimeout = 60;
    std::vector<std::string> SchemaUrls, Schemas;
    int32_t DisconnectTimeout = 6000;
    bool DebugStreams = false;
    int32_t Frequency = 0;
    float MinQueryDistance = 0.1f;
    bool WebSupport = true;
    int32_t CleanupTimeout = 0;
    std::string ProjectID;
    std::map<std::string, std::string> KeyValues;
    std::vector<std::string> Tags;
    std::string Secret;
    void DescribeJson(JsonRecord& json);
};

struct SelfHostedRoomCreationOptions : RoomCreationOptions {
    /// Reads the development settings.
    SelfHostedRoomCreationOptions();
    static SelfHostedRoomCreationOptions Default() { return {}; }
    static SelfHostedRoomCreationOptions FromRoomCreationOptions(const RoomCreationOptions& options);
    LocalRoomCreationRequest ToRequest() const;

    int32_t UniqueId;             ///< a new random number for each options object
    int32_t CleanupTimeout = 60;  ///< seconds without a client until the room is removed
    int32_t MaxEntities = 1000;
    std::string Secret;
    std::string ProjectId = "local";
    std::vector<std::string> Schemas;
    bool UseDebugStreams;
};

/// Manages the rooms of a replication server on the developer's machine or network through that server's own API,
/// without cloud or login. Only CreateRoomAsync honours FindOrCreate, and removing a room needs no secret.
class ReplicationServerRoomsService final : public IRoomsService {
public:
    /// The ip and the port default to those of the settings, and the settings to the preloaded ones.
    explicit ReplicationServerRoomsService(std::string ip = {}, std::optional<int32_t> apiPort = {},
                                           std::shared_ptr<RequestFactory> requestFactory = nullptr,
                                           const RuntimeSettings* settings = nullptr);
    ~ReplicationServerRoomsService() override;

    Task<bool> IsOnline() const;
    void Dispose() override;

private:
    struct Address {
        std::string ip;
        int32_t apiPort;
        std::string ToString() const { return Format("http://{0}:{1}", ip, apiPort); }
    };
    ReplicationServerRoomsService(const RuntimeSettings& settings, std::string ip, std::optional<int32_t> apiPort,
                                  std::shared_ptr<RequestFactory> requestFactory);
    static Address AddressOf(const RuntimeSettings& settings, const std::string& ip, std::optional<int32_t> apiPort);

    void SendRemove(uint64_t uniqueID, const std::string& secret, Reply<std::string> reply) override;
    void SendCreate(const RoomCreationOptions& options, Reply<RoomData> reply) override;
    void SendFetch(const Tags& tags, Reply<Rooms> reply) override;
    void SendAdd(const SelfHostedRoomCreationOptions& options, Reply<RoomData> reply);
    template <class T>
    void Call(const CloudCall& call, std::string_view path, std::string body, Reply<T> reply, ReadAnswer<T> read);

    const Address address_;
    const RoomHostData host_;  ///< the host of all its rooms
    const bool ownsRequests_;
    const std::shared_ptr<RequestFactory> requests_;
    AnswerReader reader_;
};

}  // namespace tessary

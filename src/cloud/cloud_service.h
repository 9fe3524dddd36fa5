#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "cloud/core/credentials_pair.h"
#include "cloud/core/waits.h"

namespace tessary {

class AnalyticsClient;
class CloudRooms;
class GameServersService;
class GameServices;
class WorldsService;

/// The entry point of the cloud client. It owns all services, which share one credentials pair. A bridge has one; a
/// program without an engine creates its own and drains the main-thread queue. Include the header of each service that
/// you use. Main thread only.
class CloudService : public std::enable_shared_from_this<CloudService> {
public:
    static constexpr std::string_view RequestIDHeader = CloudHeaders::RequestId;
    static constexpr std::string_view ClientVersionHeader = CloudHeaders::ClientVersion;
    static constexpr std::string_view SchemaIdHeader = CloudHeaders::SchemaId;
    static constexpr std::string_view RSVersionHeader = CloudHeaders::RSVersion;

    // Null stands for the preloaded settings. With an empty project id, the service opens no connection.
    static std::shared_ptr<CloudService> ForClient(const RuntimeSettings* settings = nullptr, std::string uniqueId = {},
                                                   bool autoLoginAsGuest = false);
    static std::shared_ptr<CloudService> ForSimulator(const RuntimeSettings* settings = nullptr);
    ~CloudService();  ///< calls Dispose

    /// Returns the service of the main bridge, or null if there is none.
    static std::shared_ptr<CloudService> FromMasterBridge();
    static void SetCloudServiceFromMasterBridgeGetter(std::function<std::shared_ptr<CloudService>()> getter);

    tessary::GameServices& GameServices() const { return *gameServices_; }
    CloudRooms& Rooms() const { return *rooms_; }
    WorldsService& Worlds() const { return *worlds_; }
    GameServersService& GameServers() const { return *gameServers_; }
    tessary::AnalyticsClient& AnalyticsClient() const { return *analyticsClient_; }

    const CloudCredentialsPair& Credentials() const { return credentials_; }
    tessary::RequestFactory& RequestFactory() const { return *credentials_.requestFactory; }
    tessary::AuthClient& AuthClient() const { return *credentials_.authClient; }
    const RuntimeSettings& Settings() const { return settings_; }

    bool IsConnectedToCloud() const { return RequestFactory().IsReady(); }
    bool IsLoggedIn() const { return credentials_.IsLoggedIn(); }

    // For engine routines to wait for. The waits also end if the service is destroyed.
    WaitForPredicate WaitForCloudConnection() const { return WaitFor(&CloudService::IsConnectedToCloud); }
    WaitForPredicate WaitForLogin() const { return WaitFor(&CloudService::IsLoggedIn); }
    WaitForPredicate WaitForCloudServiceLoginRoutine() const { return WaitForLogin(); }
    /// Returns true once the player is logged in. Disposing the service cancels the task. Without a delay, it polls
    /// once a frame.
    Task<bool> WaitForCloudServiceLoginAsync(int32_t millisecondsPollDelay = 0);

    void Dispose();
    /// The task keeps the service alive.
    Task<> DisposeAsync(bool waitForOngoingOperationsToFinish);

private:
    CloudService(const RuntimeSettings& settings, CloudCredentialsPair credentials, bool ownsCredentials);
    WaitForPredicate WaitFor(bool (CloudService::*condition)() const) const;

    const RuntimeSettings settings_;
    const CloudCredentialsPair credentials_;
    bool ownsCredentials_;
    // In the order of their creation.
    const std::unique_ptr<tessary::GameServices> gameServices_;
    const std::unique_ptr<CloudRooms> rooms_;
    const std::unique_ptr<WorldsService> worlds_;
    const std::unique_ptr<tessary::AnalyticsClient> analyticsClient_;
    const std::unique_ptr<GameServersService> gameServers_;
    TaskOwner tasks_;
};

}  // namespace tessary

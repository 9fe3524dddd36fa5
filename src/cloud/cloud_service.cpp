#include "cloud/cloud_service.h"

#include "cloud/core/analytics_client.h"
#include "cloud/game_services.h"
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/game_servers_service.h"
#include "cloud/services/worlds_service.h"
#include "foundation/settings/simulator.h"

namespace tessary {
namespace {

std::function<std::shared_ptr<CloudService>()>& MasterBridgeGetter() {
    // Never destroyed, because the bridge clears it during shutdown.
    static auto& getter = *new std::function<std::shared_ptr<CloudService>()>;
    return getter;
}

}  // namespace

std::shared_ptr<CloudService> CloudService::ForClient(const RuntimeSettings* settings, std::string uniqueId,
                                                      bool autoLoginAsGuest) {
    if (!settings) settings = &RuntimeSettings::Instance();
    return std::shared_ptr<CloudService>(new CloudService(
        *settings, CloudCredentialsFactory::ForClient(*settings, std::move(uniqueId), autoLoginAsGuest), true));
}

std::shared_ptr<CloudService> CloudService::ForSimulator(const RuntimeSettings* settings) {
    if (!settings) settings = &RuntimeSettings::Instance();
    return std::shared_ptr<CloudService>(new CloudService(*settings, CloudCredentialsFactory::ForSimulator(*settings),
                                                          !SimulatorUtility::UseSharedCloudCredentials()));
}

CloudService::CloudService(const RuntimeSettings& settings, CloudCredentialsPair credentials, bool ownsCredentials)
    : settings_(settings),
      credentials_(std::move(credentials)),
      ownsCredentials_(ownsCredentials),
      gameServices_(std::make_unique<tessary::GameServices>(credentials_)),
      rooms_(std::make_unique<CloudRooms>(credentials_, &settings_)),
      worlds_(std::make_unique<WorldsService>(credentials_, &settings_)),
      analyticsClient_(std::make_unique<tessary::AnalyticsClient>(credentials_)),
      gameServers_(std::make_unique<GameServersService>(credentials_, &settings_)) {}

CloudService::~CloudService() { Dispose(); }

void CloudService::Dispose() {
    const auto self = weak_from_this().lock();  // a lobby's listener may release the last reference
    tasks_.DropTasks();
    gameServices_->Dispose();
    rooms_->Dispose();
    worlds_->Dispose();
    if (std::exchange(ownsCredentials_, false)) credentials_.Dispose();
}

Task<> CloudService::DisposeAsync(bool waitForOngoingOperationsToFinish) {
    const auto self = shared_from_this();
    if (ownsCredentials_) AuthClient().BeginDisposal();
    const Task<> gameServices = gameServices_->DisposeAsync(waitForOngoingOperationsToFinish);
    rooms_->Dispose();
    worlds_->Dispose();
    co_await gameServices;
    Dispose();
}

std::shared_ptr<CloudService> CloudService::FromMasterBridge() {
    return MasterBridgeGetter() ? MasterBridgeGetter()() : nullptr;
}

void CloudService::SetCloudServiceFromMasterBridgeGetter(std::function<std::shared_ptr<CloudService>()> getter) {
    MasterBridgeGetter() = std::move(getter);
}

WaitForPredicate CloudService::WaitFor(bool (CloudService::*condition)() const) const {
    return WaitForPredicate([weak = weak_from_this(), condition] {
        const auto service = weak.lock();
        return !service || std::invoke(condition, *service);
    });
}

Task<bool> CloudService::WaitForCloudServiceLoginAsync(int32_t millisecondsPollDelay) {
    co_await OwnedBy(tasks_);
    while (!IsLoggedIn()) {
        const Task<> pause =
            millisecondsPollDelay > 0 ? Delay(std::chrono::milliseconds(millisecondsPollDelay)) : Yield();
        co_await pause;
    }
    co_return true;
}

User User::Get(const CloudService* cloudService) { return cloudService ? cloudService->AuthClient().User() : None; }

User User::Main() { return Get(CloudService::FromMasterBridge().get()); }

}  // namespace tessary

#include "cloud/game_services.h"

namespace tessary {

GameServices::GameServices(const CloudCredentialsPair& credentials)
    : authClient_(credentials.authClient), matchmaker_(credentials) {}

GameServices::~GameServices() = default;

void GameServices::Dispose() {}

Task<> GameServices::DisposeAsync(bool /*waitForOngoingOperationsToFinish*/) { co_return; }

}  // namespace tessary

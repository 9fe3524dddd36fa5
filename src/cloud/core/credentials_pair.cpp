#include "cloud/core/credentials_pair.h"

#include "foundation/platform.h"
#include "foundation/settings/simulator.h"

namespace tessary {
namespace {

std::optional<CloudCredentialsPair>& SharedSimulatorPair() {
    static auto& pair = *new std::optional<CloudCredentialsPair>;  // outlives every service of the process
    return pair;
}

}  // namespace

void CloudCredentialsPair::SendRequest(CloudRequest request, Reply<std::string> reply) const {
    request.sessionToken = authClient->SessionToken().Serialize();
    const bool isTask = reply.isTask;
    const auto onAnswer = [client = std::weak_ptr(authClient), userId = authClient->UserId(),
                           reply = std::move(reply)](const TextResponse& response) {
        const auto auth = client.lock();
        if (userId.empty() || !auth || auth->UserId() == userId) return reply(response);
        reply({RequestOutcome::Failure(RequestException(StatusCodes::Unauthorized, "Another player has logged in"))});
    };
    requestFactory->SendRequest(request, {onAnswer, isTask});
}

Task<std::string> CloudCredentialsPair::SendRequestAsync(CloudRequest request) const {
    return AsTask<std::string>([&](Reply<std::string> reply) { SendRequest(std::move(request), std::move(reply)); });
}

void CloudCredentialsPair::Dispose() const {
    const CloudCredentialsPair held = *this;  // disposing the first may destroy the owner of this pair
    held.authClient->Dispose();
    held.requestFactory->Dispose();
}

CloudCredentialsPair CloudCredentialsFactory::ForClient(const RuntimeSettings& settings, std::string uniqueId,
                                                        bool autoLoginAsGuest) {
    const auto requests = std::make_shared<RequestFactory>(settings, Platform::Current().hasWebSocket);
    return {AuthClient::ForPlayer(requests, settings.projectID, std::move(uniqueId), autoLoginAsGuest), requests};
}

CloudCredentialsPair CloudCredentialsFactory::ForSimulator(const RuntimeSettings& settings) {
    if (SharedSimulatorPair()) return *SharedSimulatorPair();
    const auto requests = std::make_shared<RequestFactory>(settings, /*useWebSocket*/ true);
    const CloudCredentialsPair pair{AuthClient::ForSimulator(requests, settings.projectID), requests};
    if (SimulatorUtility::UseSharedCloudCredentials()) SharedSimulatorPair() = pair;
    return pair;
}

void CloudCredentialsFactory::Reset() {
    if (const auto pair = std::exchange(SharedSimulatorPair(), {})) pair->Dispose();
}

}  // namespace tessary

#include "cloud/services/lobbies/lobby_action.h"

namespace tessary {

void SendLobbyAction(const CloudCredentialsPair& credentials, const CloudCall& call, CloudRequest request,
                     Reply<bool> reply, std::function<void()> onSuccess) {
    request.method = call.method;
    request.requestName = call.Name(reply.isTask);
    const TextCallback onAnswer = [reply = std::move(reply), onSuccess = std::move(onSuccess)](const auto& response) {
        if (response.IsSuccess() && onSuccess) onSuccess();
        reply({response, response.IsSuccess()});
    };
    credentials.SendRequest(std::move(request), onAnswer);
}

}  // namespace tessary

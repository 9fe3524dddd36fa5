/*
 * Sends a member's request, reduces its outcome to true or false, and recognises refusals that
 * mean the membership is over.
 */
#include "cloud/services/lobbies/lobby_action.h"

namespace tessary {

void SendLobbyAction(const CloudCredentialsPair& credentials, const CloudCall& call, CloudRequest request,
                     const Reply<bool>& reply, std::function<void()> onSuccess) {
    request.method = call.method;
    request.requestName = call.Name(reply.isTask);
    // Copies the reply, since the answer may arrive after the caller's reference has gone.
    const auto onAnswer = [reply, onSuccess = std::move(onSuccess)](const TextResponse& response) {
        if (response.IsSuccess() && onSuccess) onSuccess();
        reply({response, response.IsSuccess()});
    };
    credentials.SendRequest(std::move(request), {onAnswer, reply.isTask});
}

bool SaysNoMember(const RequestOutcome& outcome) {
    const auto* refusal = outcome.FailureAs<RequestException>();
    // Failures of another type leave refusal null and never count as lost membership.
    return refusal &&
           (refusal->ErrorCode == ErrorCode::LobbyActionNotAllowed || refusal->ErrorCode == ErrorCode::LobbyNotFound);
}

}  // namespace tessary

#pragma once

#include "cloud/services/cloud_call.h"

namespace tessary {

/// Sends a request from a lobby's member or owner, whose only result is success or failure. Unlike a service call, it
/// replies even if its sender has ended in the meantime, because any push may end a session or replace its owner
/// actions. onSuccess runs before the reply, to apply the effects of the request.
void SendLobbyAction(const CloudCredentialsPair& credentials, const CloudCall& call, CloudRequest request,
                     const Reply<bool>& reply, std::function<void()> onSuccess = nullptr);

/// Whether the cloud has refused an action because the player is not in the lobby, or the lobby no longer exists.
bool SaysNoMember(const RequestOutcome& outcome);

}  // namespace tessary

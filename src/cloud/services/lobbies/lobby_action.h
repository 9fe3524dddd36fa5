#pragma once

#include "cloud/services/cloud_call.h"

namespace tessary {

/// Sends a request of a lobby's member or owner, whose result is only whether it has succeeded. Unlike the call of a
/// service it is answered also when its sender has ended meanwhile, for any push may end a session or replace its owner
/// actions. Before the reply, onSuccess does what follows from it.
void SendLobbyAction(const CloudCredentialsPair& credentials, const CloudCall& call, CloudRequest request,
                     Reply<bool> reply, std::function<void()> onSuccess = nullptr);

}  // namespace tessary

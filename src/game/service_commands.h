#pragma once

#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

/// Returns true for a remote copy whose entity has been destroyed. Its object remains for one more frame.
inline bool HasLeftTheNetwork(const TessarySync& sync) {
    return sync.IsSynchronizedWithNetwork() && !sync.TessaryBridge();
}

/// Sends a command to the peer with authority over a trainer, a creature or the player service. The command is ordered,
/// so an older value never arrives after a newer one. Returns false and sends nothing if the receiver is destroyed or
/// not networked.
template <auto command, class... Arguments>
bool SendToAuthority(const CommandSender::ReceiverOf<command>& receiver, Arguments&&... arguments) {
    const auto sync = receiver ? receiver->GetObject().template Get<TessarySync>() : nullptr;
    return sync && !HasLeftTheNetwork(*sync) &&
           sync->template SendOrderedCommand<command>(receiver, MessageTarget::AuthorityOnly,
                                                      std::forward<Arguments>(arguments)...);
}

/// The message to a player if an external service has failed. The log contains the cause.
inline constexpr char cloudFailure[] = "The cloud has failed. Press Play again.";

}  // namespace tessary::game

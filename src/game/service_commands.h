#pragma once

#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

/// True for a remote copy whose entity has ended. Its object stays for one more frame.
inline bool HasLeftTheNetwork(const TessarySync& sync) {
    return sync.IsSynchronizedWithNetwork() && !sync.TessaryBridge();
}

/// Tells the holder of a trainer, a creature or the player service something: in order, so that an older value never
/// arrives behind a newer one. False, and nothing, for a receiver that is gone or not networked.
template <auto command, class... Arguments>
bool TellHolder(const CommandSender::ReceiverOf<command>& receiver, Arguments&&... arguments) {
    const auto sync = receiver ? receiver->GetObject().template Get<TessarySync>() : nullptr;
    return sync && !HasLeftTheNetwork(*sync) &&
           sync->template SendOrderedCommand<command>(receiver, MessageTarget::AuthorityOnly,
                                                      std::forward<Arguments>(arguments)...);
}

}  // namespace tessary::game

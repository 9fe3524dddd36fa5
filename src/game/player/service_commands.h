#pragma once

#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

/// Tells the holder of a trainer, a creature or the player service something: in order, so that an older value never
/// arrives behind a newer one. False, and nothing, for a receiver that is gone or not networked.
template <auto command, class... Arguments>
bool TellHolder(const CommandSender::ReceiverOf<command>& receiver, Arguments&&... arguments) {
    const auto sync = receiver ? receiver->GetObject().template Get<TessarySync>() : nullptr;
    return sync && sync->template SendOrderedCommand<command>(receiver, MessageTarget::AuthorityOnly,
                                                              std::forward<Arguments>(arguments)...);
}

}  // namespace tessary::game

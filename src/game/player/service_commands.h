#pragma once

#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

/// How the player service tells the holder of a trainer or creature something: in order, so that an older value never
/// arrives behind a newer one. Nothing for a receiver that is gone or not networked.
template <auto command, class... Arguments>
void TellHolder(const CommandSender::ReceiverOf<command>& receiver, Arguments&&... arguments) {
    if (const auto sync = receiver ? receiver->GetObject().template Get<TessarySync>() : nullptr)
        sync->template SendOrderedCommand<command>(receiver, MessageTarget::AuthorityOnly,
                                                   std::forward<Arguments>(arguments)...);
}

}  // namespace tessary::game

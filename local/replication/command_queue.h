#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>

#include "core/incoming/receive_buffer.h"

namespace tessary::local {

/// The server's queue of commands for one client. A command waits until its entities have reached the client and a
/// packet has space. Each sender has its own queue and an equal share of the space, so a flood does not delay others.
class CommandQueue {
public:
    static constexpr size_t Capacity = 5000;  ///< much more than a network outage piles up

    /// Passes a command on and returns its size in bits, or none when it has to wait.
    using Send = std::function<std::optional<uint32_t>(const CommandRecord&)>;
    struct Dropped {
        ClientID sender;
        size_t count;
    };

    bool IsEmpty() const { return count_ == 0; }
    bool IsFull() const { return count_ >= Capacity; }
    void Add(CommandRecord command, DateTime now);
    /// Drops the queued commands of the client that sent the most.
    Dropped DropLoudestSender();
    /// Offers commands until about so many bits are used; an ordered one never before an earlier one of its sender.
    /// Those of clients are dropped when they still cannot go after five seconds.
    void Release(size_t bitCount, DateTime now, const Send& send);

private:
    using Line = std::deque<ExpirableMessage>;
    void Release(Line& line, size_t bitCount, DateTime now, const Send& send);

    std::map<ClientID, Line> bySender_;  // none is empty
    size_t count_ = 0;
};

}  // namespace tessary::local

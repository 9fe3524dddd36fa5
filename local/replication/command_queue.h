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
    static constexpr size_t Capacity = 5000;  ///< far more commands than wait during a network outage

    /// Sends a command and returns its size in bits, or returns none if the command has to wait.
    using Send = std::function<std::optional<uint32_t>(const CommandRecord&)>;
    struct Dropped {
        ClientID sender;
        size_t count;
    };

    bool IsEmpty() const { return count_ == 0; }
    bool IsFull() const { return count_ >= Capacity; }
    /// Adds a command, which is dropped if it cannot be sent before it expires. Those of the server never expire.
    void Add(CommandRecord command, DateTime expires);
    /// Drops the queued commands of the client that sent the most.
    Dropped DropLoudestSender();
    /// Sends commands until about bitCount bits are used. Ordered commands of one sender never overtake each other.
    void Release(size_t bitCount, DateTime now, const Send& send);

private:
    using Line = std::deque<ExpirableMessage>;
    void Release(Line& line, size_t bitCount, DateTime now, const Send& send);

    std::map<ClientID, Line> bySender_;  // no queue in it is empty
    size_t count_ = 0;
};

}  // namespace tessary::local

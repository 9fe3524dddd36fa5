/*
 * Keeps a line of waiting commands for each sender and splits the space evenly among the lines. A
 * pass offers commands oldest first and closes the gaps left by sent or expired ones. count_ must
 * equal the total of all lines.
 */
#include "local/replication/command_queue.h"

#include <algorithm>

namespace tessary::local {

void CommandQueue::Add(CommandRecord command, DateTime expires) {
    const ClientID sender(command.Sender);
    bySender_[sender].push_back({std::move(command), sender == ClientID::Server ? DateTime::max() : expires});
    ++count_;
}

CommandQueue::Dropped CommandQueue::DropLoudestSender() {
    // The queue must not be empty, because the result is dereferenced.
    const auto loudest = std::ranges::max_element(bySender_, {}, [](const auto& entry) { return entry.second.size(); });
    const Dropped dropped{loudest->first, loudest->second.size()};
    count_ -= dropped.count;
    bySender_.erase(loudest);
    return dropped;
}

void CommandQueue::Release(size_t bitCount, DateTime now, const Send& send) {
    // Shares are rounded up: 1000 bits for three senders give 334 each, and even 1 bit lets each
    // line try a command.
    for (auto& [sender, line] : bySender_)
        Release(line, (bitCount + bySender_.size() - 1) / bySender_.size(), now, send);
    std::erase_if(bySender_, [](const auto& entry) { return entry.second.empty(); });
}

void CommandQueue::Release(Line& line, size_t bitCount, DateTime now, const Send& send) {
    count_ -= line.size();
    bool isOrderedBlocked = false;
    auto kept = line.begin(), next = line.begin();
    for (size_t used = 0; next != line.end() && used < bitCount; ++next) {
        const bool isOrdered = next->command.ChannelID == ChannelID::Ordered;
        if (const auto size = isOrdered && isOrderedBlocked ? std::nullopt : send(next->command)) {
            used += *size;
            continue;
        }
        // Checked before the line is marked as blocked, so an expired ordered command does not
        // hold back later ones.
        if (next->HasExpired(now)) continue;
        isOrderedBlocked |= isOrdered;
        if (kept != next) *kept = std::move(*next);
        ++kept;
    }
    while (next != line.end() && next->HasExpired(now)) ++next;
    line.erase(kept, next);
    count_ += line.size();
}

}  // namespace tessary::local

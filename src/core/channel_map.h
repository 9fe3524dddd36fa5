/*
 * Keeps channels in a vector sorted by id, so iteration visits them in ascending order and look-up
 * is a linear scan.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "foundation/errors.h"
#include "foundation/net/ids.h"

namespace tessary {

/// Contains the channels of one direction, ordered by id.
template <class Channel>
class ChannelMap {
public:
    struct Entry {
        ChannelID id;
        std::shared_ptr<Channel> channel;
    };

    void Add(ChannelID id, std::shared_ptr<Channel> channel) {
        if (!channel) throw ArgumentNullException("channel", "channel must not be null");
        if (!id.IsValid())
            throw ArgumentException(Format("Invalid ChannelID {0}, only channels {1}-{2} are supported", id,
                                           ChannelID::MinValue, ChannelID::MaxValue));
        // Because an existing id is refused before anything is inserted, an id occurs at most once
        // and a failed add leaves the map unchanged.
        if (Find(id)) throw Exception(Format("Failed to add channel, duplicate ChannelID {0}", id));
        // With ids 1, 4 and 7 present, 5 goes in front of 7.
        const auto place = std::ranges::upper_bound(entries_, id, {}, &Entry::id);
        entries_.insert(place, {id, std::move(channel)});
    }
    // The map keeps ownership; an unknown id gives null.
    Channel* Find(ChannelID id) const {
        for (const Entry& entry : entries_)
            if (entry.id == id) return entry.channel.get();
        return nullptr;
    }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

private:
    std::vector<Entry> entries_;
};

}  // namespace tessary

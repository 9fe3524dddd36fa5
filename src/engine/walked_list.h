#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace tessary::engine {

/// The position of an item in a WalkedList. An item needs one for each list that it can be in at the same time.
class ListPlace {
public:
    ListPlace() = default;
    ListPlace(const ListPlace&) = delete;  // the list knows its address
    ListPlace& operator=(const ListPlace&) = delete;

    bool IsListed() const { return index_ != Nowhere; }

private:
    template <class T>
    friend class WalkedList;
    static constexpr uint32_t Nowhere = UINT32_MAX;
    uint32_t index_ = Nowhere;
};

/// A list in insertion order that may be changed during iteration. A removed item leaves a gap, and an added item is
/// first visited by the next walk; both operations take constant time. The list does not own its items, so remove an
/// item before destroying it.
///
///     senders.Add(sync, sync.placeInSenders);
///     senders.Walk([](Sync& sync) { sync.Send(); });
///     senders.Remove(sync.placeInSenders);
template <class T>
class WalkedList {
public:
    /// Does nothing if the item is already listed.
    void Add(T& item, ListPlace& place) {
        if (place.IsListed()) return;
        CloseGaps();
        place.index_ = static_cast<uint32_t>(items_.size());
        items_.push_back(&item);
        places_.push_back(&place);
    }
    /// Does nothing if the item is not listed.
    void Remove(ListPlace& place) {
        if (!place.IsListed()) return;
        items_[place.index_] = nullptr;
        place.index_ = ListPlace::Nowhere;
        ++gaps_;
    }

    size_t Count() const { return items_.size() - gaps_; }

    /// Calls visit(item) for each item that is listed now and still is when its turn comes. The visitor may add and
    /// remove items, start another walk, and throw, but must not destroy the list.
    template <class Visit>
    void Walk(Visit&& visit) {
        CloseGaps();
        const Walking walking(walks_);
        for (size_t i = 0, end = items_.size(); i < end; ++i)
            if (T* const item = items_[i]) visit(*item);
    }

private:
    struct Walking {
        explicit Walking(int& walks) : walks(++walks) {}
        ~Walking() { --walks; }
        int& walks;
    };

    void CloseGaps() {
        if (walks_ > 0 || gaps_ * 2 <= items_.size()) return;  // rarely, so that removing stays cheap on average
        uint32_t count = 0;
        for (size_t i = 0; i < items_.size(); ++i) {
            if (!items_[i]) continue;
            items_[count] = items_[i];
            places_[count] = places_[i];
            places_[count]->index_ = count;
            ++count;
        }
        items_.resize(count);
        places_.resize(count);
        gaps_ = 0;
    }

    std::vector<T*> items_;           ///< with a null in each gap
    std::vector<ListPlace*> places_;  ///< apart from the items, so that a walk reads no more than it needs
    size_t gaps_ = 0;
    int walks_ = 0;  ///< the number of running walks
};

}  // namespace tessary::engine

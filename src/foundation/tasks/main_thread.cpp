/*
 * Carries work from any thread to the one that calls Drain. Post appends to posted_, and PostAfter
 * sorts into delayed_. Drain moves what is due into a local batch under lock_, then runs it
 * without the lock, so that entries can post again.
 */
#include "foundation/tasks/main_thread.h"

#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "foundation/log/unhandled.h"
#include "foundation/numbers.h"

namespace tessary {

MainThreadQueue& MainThreadQueue::Instance() {
    // Never destroyed, because other threads post until the process exits.
    static MainThreadQueue& instance = *new MainThreadQueue;
    return instance;
}

void MainThreadQueue::Post(std::function<void()> entry, std::stop_token cancellation) {
    const std::lock_guard guard(lock_);
    posted_.push_back({std::move(entry), std::move(cancellation)});
}

void MainThreadQueue::PostAfter(TimeSpan delay, std::function<void()> entry, std::stop_token cancellation) {
    const std::lock_guard guard(lock_);
    // The sum saturates, so a huge delay means a very late time and not an overflow into the past.
    const DateTime due(TimeSpan(SaturateAdd(UtcNow().time_since_epoch().count(), delay.count())));
    // upper_bound places the entry behind those with the same due time: a new 8 in 5, 8, 9 goes
    // between 8 and 9, and equal times run in the order of posting.
    const auto place = std::upper_bound(delayed_.begin(), delayed_.end(), due,
                                        [](DateTime time, const DelayedEntry& other) { return time < other.due; });
    delayed_.insert(place, {due, {std::move(entry), std::move(cancellation)}});
}

size_t MainThreadQueue::Drain() {
    std::vector<Entry> batch = std::move(spare_);  // an entry may call Drain itself, which then uses another batch
    {
        const std::lock_guard guard(lock_);
        if (delayed_.empty()) {
            batch.swap(posted_);
        } else {
            TakeDueEntries(batch);
        }
    }
    size_t count = 0;
    for (Entry& posted : batch) {
        const Entry entry = std::exchange(posted, {});  // destroyed before the next entry runs
        // A cancelled entry is destroyed without a call and is not counted.
        if (entry.cancellation.stop_requested()) continue;
        ++count;
        GuardedCall("MainThreadQueue", entry.run);
    }
    // clear keeps the capacity, which the next drain reuses through spare_.
    batch.clear();
    spare_ = std::move(batch);
    return count;
}

// Needs lock_ to be held. Due entries go in front of the posted ones, and later ones stay.
void MainThreadQueue::TakeDueEntries(std::vector<Entry>& batch) {
    const DateTime now = UtcNow();
    auto next = delayed_.begin();
    for (; next != delayed_.end() && next->due <= now; ++next) batch.push_back(std::move(next->entry));
    delayed_.erase(delayed_.begin(), next);
    std::move(posted_.begin(), posted_.end(), std::back_inserter(batch));
    posted_.clear();
}

void MainThreadQueue::Clear() {
    std::vector<Entry> posted;
    std::vector<DelayedEntry> delayed;
    const std::lock_guard guard(lock_);  // declared after the entries, so that their destructors may call Post
    posted.swap(posted_);
    delayed.swap(delayed_);
}

void MainThreadQueue::SetClock(const IDateTimeProvider* clock) {
    const std::lock_guard guard(lock_);
    clock_ = clock;
}

// Takes no lock, because PostAfter and TakeDueEntries call it while they hold lock_, which is not
// recursive.
DateTime MainThreadQueue::UtcNow() const {
    return clock_ ? clock_->UtcNow() : SystemDateTimeProvider::Instance()->UtcNow();
}

}  // namespace tessary

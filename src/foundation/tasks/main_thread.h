#pragma once

#include <functional>
#include <mutex>
#include <stop_token>
#include <vector>

#include "foundation/text.h"

namespace tessary {

class IDateTimeProvider;

/// What other threads hand to the main thread. Entries run in posting order when the main thread drains the queue, once
/// a frame; never inside Post. What is posted during a drain runs at the next one. An entry that throws is logged, and
/// the next one runs.
class MainThreadQueue {
public:
    /// The queue of the process. Tests drain it by hand.
    static MainThreadQueue& Instance();

    /// Any thread. An entry whose token is stopped by the time it would run is dropped.
    void Post(std::function<void()> entry, std::stop_token cancellation = {});
    /// The same for the first drain after the delay, ahead of what was posted without one.
    void PostAfter(TimeSpan delay, std::function<void()> entry, std::stop_token cancellation = {});
    /// Main thread only. Returns how many entries ran.
    size_t Drain();
    void Clear();

    /// Replaces the clock of the delays, for tests; null restores the system's. The clock stays the caller's.
    void SetClock(const IDateTimeProvider* clock);
    /// The time that delays go by. Main thread only.
    DateTime UtcNow() const;

private:
    struct Entry {
        std::function<void()> run;
        std::stop_token cancellation;
    };
    struct DelayedEntry {
        DateTime due;
        Entry entry;
    };
    void TakeDueEntries(std::vector<Entry>& batch);

    std::mutex lock_;
    std::vector<Entry> posted_;
    std::vector<DelayedEntry> delayed_;  ///< by due time
    const IDateTimeProvider* clock_ = nullptr;
    std::vector<Entry> spare_;  ///< main thread only; keeps the room of the last drain
};

}  // namespace tessary

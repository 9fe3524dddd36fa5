#pragma once

#include <functional>
#include <mutex>
#include <stop_token>
#include <vector>

#include "foundation/text.h"

namespace tessary {

class IDateTimeProvider;

/// The queue through which other threads pass work to the main thread. The main thread drains it once a frame and runs
/// the entries in the order in which they were posted; Post never runs one itself. An entry posted during a drain runs
/// in the next drain. If an entry throws, the exception is logged and the next entry runs.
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

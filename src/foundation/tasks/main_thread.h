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
    /// Returns the queue of the process. Tests drain it explicitly.
    static MainThreadQueue& Instance();

    /// Posts an entry. Thread-safe. The entry is dropped if the token has been stopped before its turn.
    void Post(std::function<void()> entry, std::stop_token cancellation = {});
    /// Posts an entry for the first drain after the delay. It runs before entries that were posted without a delay.
    void PostAfter(TimeSpan delay, std::function<void()> entry, std::stop_token cancellation = {});
    /// Runs the entries and returns their number. Main thread only.
    size_t Drain();
    void Clear();

    /// Replaces the clock for delays, for tests. Null restores the system's clock. The caller keeps ownership.
    void SetClock(const IDateTimeProvider* clock);
    /// Returns the time on which delays are based. Main thread only.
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
    std::vector<DelayedEntry> delayed_;  ///< sorted by due time
    const IDateTimeProvider* clock_ = nullptr;
    std::vector<Entry> spare_;  ///< keeps the memory of the last drain; main thread only
};

}  // namespace tessary

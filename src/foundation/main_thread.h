#pragma once

#include <functional>
#include <mutex>
#include <stop_token>
#include <vector>

namespace tessary {

/// What other threads hand to the main thread. Entries run in posting order when the main thread drains the queue, once
/// a frame; never inside Post. What is posted during a drain runs at the next one. An entry that throws is logged, and
/// the next one runs.
class MainThreadQueue {
public:
    /// The queue of the process. Tests drain it by hand.
    static MainThreadQueue& Instance();

    /// Any thread. An entry whose token is stopped by the time it would run is dropped.
    void Post(std::function<void()> entry, std::stop_token cancellation = {});
    /// Main thread only. Returns how many entries ran.
    size_t Drain();
    void Clear();

private:
    struct Entry {
        std::function<void()> run;
        std::stop_token cancellation;
    };
    std::mutex lock_;
    std::vector<Entry> posted_;
    std::vector<Entry> running_;
};

}  // namespace tessary

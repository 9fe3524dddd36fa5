#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <stop_token>
#include <thread>
#include <vector>

#include "foundation/log/log.h"
#include "foundation/settings/runtime_settings.h"

namespace tessary {

/// Resumes the threads of a local replication server that another program has suspended, as an overlay does while it
/// hooks into a process that it mistakes for the game. It searches on its own thread until it is destroyed.
class ThreadResumer {
public:
    /// Starts the searches if settings.Enabled is true. Fails if the search interval is 0.
    ThreadResumer(int32_t processId, const ThreadResumerSettings& settings);

    /// Changes the settings for the next search. Only the constructor uses Enabled.
    void SetSettings(const ThreadResumerSettings& settings);

    /// Resumes the threads that this search and the one before found suspended. Returns how many this one found.
    int32_t FindAndResumeSuspendedThreads();

    /// Sets ThreadResumerSettings::SteamDetected if the program has loaded a Steam integration.
    static void DetectSteam();

private:
    void Run(const std::stop_token& cancellation);
    ThreadResumerSettings Settings() const;

    const int32_t processId_;
    Logger logger_;
    std::vector<uint64_t> suspendedThreads_;  ///< found by the last search

    mutable std::mutex lock_;
    ThreadResumerSettings settings_;
    std::condition_variable_any cancelled_;
    std::jthread thread_;
};

}  // namespace tessary

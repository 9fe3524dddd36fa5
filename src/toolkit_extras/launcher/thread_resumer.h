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
    /// Fails when the settings have no search interval. Without Enabled, no search starts by itself.
    ThreadResumer(int32_t processId, const ThreadResumerSettings& settings);

    /// What the next search goes by. Enabled counts only for the constructor.
    void SetSettings(const ThreadResumerSettings& settings);

    /// Resumes the threads that this search and the one before found suspended. Returns how many this one found.
    int32_t FindAndResumeSuspendedThreads();

    /// Sets ThreadResumerSettings::SteamDetected when the program has loaded a Steam integration.
    static void DetectSteam();

private:
    void Run(const std::stop_token& cancellation);
    ThreadResumerSettings Settings() const;

    const int32_t processId_;
    Logger logger_;
    std::vector<uint64_t> suspendedThreads_;  ///< those of the last search

    mutable std::mutex lock_;
    ThreadResumerSettings settings_;
    std::condition_variable_any cancelled_;
    std::jthread thread_;
};

}  // namespace tessary

/*
 * Searches the threads of a process through /proc at an interval and sends SIGCONT to those that
 * two searches in a row found stopped. The constructor can start a background thread, which
 * repeats search and wait until the jthread's destructor requests a stop and joins it. Settings
 * are shared with that thread under lock_, and each search works on its own copy.
 */
#include "toolkit_extras/launcher/thread_resumer.h"

#include <link.h>
#include <signal.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>

#include "foundation/errors.h"

namespace tessary {
namespace {

namespace fs = std::filesystem;

constexpr size_t maxThreads = 128;  // per search

bool IsSuspended(const fs::path& task) {
    std::ifstream file(task / "stat");
    std::string stat;
    std::getline(file, stat, '\0');
    // The state letter follows the last closing parenthesis: in 12 (a) b) T 1 that is the one
    // after b. An unreadable file leaves the string empty, which counts as not suspended.
    const size_t nameEnd = stat.rfind(')');  // the name may contain any characters
    return nameEnd != std::string::npos && stat.compare(nameEnd, 3, ") T") == 0;
}

std::vector<uint64_t> FindSuspendedThreads(int32_t processId) {
    std::vector<uint64_t> found;
    std::error_code failure;
    // If the process is gone, failure is set instead of an exception thrown and the iterator
    // equals the end, so the result is empty.
    fs::directory_iterator task(Format("/proc/{0}/task", processId), failure);
    for (; task != fs::directory_iterator() && found.size() < maxThreads; task.increment(failure)) {
        const auto id = ParseInteger<uint64_t>(task->path().filename().native());
        if (id && IsSuspended(task->path())) found.push_back(*id);
    }
    return found;
}

}  // namespace

ThreadResumer::ThreadResumer(int32_t processId, const ThreadResumerSettings& settings)
    : processId_(processId), logger_(Log::GetLogger<ThreadResumer>()), settings_(settings) {
    if (settings.SearchIntervalMs == 0) {
        throw ArgumentException(Format("Search interval must be at least 1 ms. Was {0}.", settings.SearchIntervalMs));
    }
    if (settings.Enabled) thread_ = std::jthread([this](const std::stop_token& cancellation) { Run(cancellation); });
}

void ThreadResumer::SetSettings(const ThreadResumerSettings& settings) {
    const std::lock_guard guard(lock_);
    settings_ = settings;
}

ThreadResumerSettings ThreadResumer::Settings() const {
    const std::lock_guard guard(lock_);
    return settings_;
}

void ThreadResumer::Run(const std::stop_token& cancellation) {
    while (!cancellation.stop_requested()) {
        FindAndResumeSuspendedThreads();
        std::unique_lock guard(lock_);
        const std::chrono::milliseconds interval(std::max(settings_.SearchIntervalMs, 1u));
        // Releases the lock while waiting; the predicate is never true, so only the timeout or a
        // stop request ends the wait.
        cancelled_.wait_for(guard, cancellation, interval, [] { return false; });
    }
}

int32_t ThreadResumer::FindAndResumeSuspendedThreads() {
    const ThreadResumerSettings settings = Settings();
    const auto start = std::chrono::steady_clock::now();
    std::vector<uint64_t> found = FindSuspendedThreads(processId_);
    const std::chrono::duration<double, std::milli> duration = std::chrono::steady_clock::now() - start;

    for (const uint64_t id : found) {
        // A thread found stopped for the first time is only remembered: if 41 is found now and
        // again next time, the second search resumes it.
        if (std::find(suspendedThreads_.begin(), suspendedThreads_.end(), id) == suspendedThreads_.end()) continue;
        if (settings.WarnOnSuspension) logger_.Warning(Warning::ThreadResumerSuspendedThreadFound, {{"threadId", id}});
        tgkill(processId_, static_cast<pid_t>(id), SIGCONT);
    }
    suspendedThreads_ = std::move(found);

    const auto timeMs = static_cast<uint64_t>(duration.count());
    if (settings.LongSearchWarnThresholdMs != 0 && timeMs > settings.LongSearchWarnThresholdMs)
        logger_.Warning(Warning::ThreadResumerLongSearch, {{"timeMs", timeMs}});
    return static_cast<int32_t>(suspendedThreads_.size());
}

/// Only searches the loaded libraries, because loading a library runs its code.
void ThreadResumer::DetectSteam() {
    const auto visit = [](dl_phdr_info* library, size_t, void*) {
        const std::string name = fs::path(library->dlpi_name).filename();
        return name.starts_with("libsteam_api.so") || name.starts_with("libSteamSample.so") ? 1 : 0;
    };
    // The iteration stops at the first library for which visit returns 1, and returns that value.
    if (dl_iterate_phdr(visit, nullptr) != 0) ThreadResumerSettings::SteamDetected = true;
}

}  // namespace tessary

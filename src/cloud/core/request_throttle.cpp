#include "cloud/core/request_throttle.h"

#include "cloud/core/request.h"
#include "cloud/core/updater.h"
#include "web/url.h"

namespace tessary {
namespace {

constexpr TimeSpan pathMemory = std::chrono::minutes(1), pathSweepInterval = std::chrono::seconds(5);

std::string ThrottleKey(std::string_view path, std::string_view method) {
    return std::string(method).append(" ").append(path);
}

}  // namespace

TimeSpan RequestThrottle::RequestCooldown(std::string_view path, std::string_view method) const {
    const std::string key = ThrottleKey(path, method);
    TimeSpan cooldown{};
    for (auto entry = entries_.lower_bound(key); entry != entries_.end() && entry->first.starts_with(key); ++entry)
        if (PathOf(entry->first).size() == key.size() || entry->first == key)
            cooldown = std::max(cooldown, entry->second.admittedAt + RequestInterval - Updater::UtcNow());
    return cooldown;
}

bool RequestThrottle::HandleTooManyRequests(const CloudRequest& request) {
    ForgetOldPaths();
    const DateTime now = Updater::UtcNow();
    Entry& entry = entries_[ThrottleKey(request.path, request.method)];
    const bool hasCooldown = now < entry.admittedAt + RequestInterval;
    const bool isNewSession = entry.sessionToken != request.sessionToken;
    if (hasCooldown && !(isNewSession && request.method == "GET")) return true;
    if (isNewSession) entry = {.sessionToken = request.sessionToken};
    entry.admittedAt = now;
    return false;
}

Task<> RequestThrottle::WaitForCooldown(std::string path, std::string method, std::stop_token cancellation) {
    co_await OwnedBy(tasks_);
    for (TimeSpan left; (left = RequestCooldown(path, method)) > TimeSpan::zero();) co_await Delay(left);
    if (cancellation.stop_requested()) throw OperationCanceledException("The operation was canceled.");
}

void RequestThrottle::KeepAnswer(const CloudRequest& request, std::string answer) {
    const auto found = entries_.find(ThrottleKey(request.path, request.method));
    if (found == entries_.end() || found->second.sessionToken != request.sessionToken) return;
    found->second.answer = std::move(answer);
}

void RequestThrottle::ForgetAnswer(std::string_view path, std::string_view method) {
    if (const auto found = entries_.find(ThrottleKey(path, method)); found != entries_.end())
        found->second.answer.reset();
}

std::optional<std::string> RequestThrottle::KeptAnswer(const CloudRequest& request) const {
    return entries_.at(ThrottleKey(request.path, request.method)).answer;
}

void RequestThrottle::ForgetPath(std::string_view path, std::string_view method) {
    const std::string key = ThrottleKey(path, method);
    std::erase_if(entries_, [&](const auto& entry) { return PathOf(entry.first) == key; });
}

void RequestThrottle::ForgetOldPaths() {
    const DateTime now = Updater::UtcNow();
    if (now < nextSweep_) return;
    nextSweep_ = now + pathSweepInterval;
    std::erase_if(entries_, [&](const auto& entry) {
        return now - entry.second.admittedAt >= std::max(pathMemory, RequestInterval);
    });
}

}  // namespace tessary

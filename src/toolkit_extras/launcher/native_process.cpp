#include "toolkit_extras/launcher/native_process.h"

#include <algorithm>
#include <chrono>

#include "foundation/errors.h"
#include "foundation/log/log.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;

constexpr TimeSpan timeToDie = 1s;  // a killed process takes longer only if the system blocks it

}  // namespace

NlProcess::NlProcess(ProcessStart start)
    : start_(std::move(start)), output_([this](std::string_view line) { lines_.push_back(ToValidUtf8(line)); }) {
    start_.outputTo = output_.WriteEnd();
}

NlProcess::~NlProcess() {
    if (child_) child_->Kill();  // otherwise its next write to the closed pipe would kill it
}

bool NlProcess::Start() {
    try {
        child_ = std::make_unique<ChildProcess>(start_);
    } catch (const IOException& error) {
        Log::GetLogger<NlProcess>().Error(Error::NlFailedToStartProcess, {{"error", error.Message()}});
        return false;
    }
    output_.CloseWriteEnd();
    return true;
}

bool NlProcess::HasExited() const { return child_ && child_->Wait(TimeSpan::zero()); }

void NlProcess::ReadOutput(size_t most) {
    const bool hasExited = HasExited();  // checked first, because after the exit no output can follow
    const size_t available = output_.Available();
    Read(hasExited ? available : std::min(available, most));
    if (hasExited) output_.Flush();
}

void NlProcess::Read(size_t count) {
    for (size_t portion; count > 0; count -= portion) {
        portion = std::min(count, OctetsPerFrame);
        output_.Read(portion);
    }
}

std::optional<std::string> NlProcess::TakeLine() {
    if (lines_.empty()) return std::nullopt;
    std::string line = std::move(lines_.front());
    lines_.pop_front();
    return line;
}

bool NlProcess::Terminate(int32_t timeoutMs) {
    if (!child_) return true;
    child_->RequestExit();
    if (WaitForExit(std::chrono::milliseconds(timeoutMs))) return true;
    child_->Kill();
    return WaitForExit(timeToDie);
}

/// Reads meanwhile, because a process that cannot write its output does not exit.
bool NlProcess::WaitForExit(TimeSpan timeout) {
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    while (!child_->Wait(10ms)) {
        Read(output_.Available());
        if (std::chrono::steady_clock::now() >= deadline) return false;
    }
    return true;
}

}  // namespace tessary

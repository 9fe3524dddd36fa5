#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "foundation/tasks/line_reader.h"
#include "foundation/tasks/process.h"

namespace tessary {

/// A child process that the main thread polls once per frame, to read some of its output and check whether it has
/// exited. Destroying this object ends the process if it is still running.
class NlProcess {
public:
    static constexpr size_t OctetsPerFrame = 1024;

    /// Does not start the process yet. `start.onOutput` is not called, because this object reads the output.
    explicit NlProcess(ProcessStart start);
    ~NlProcess();

    /// Returns false and logs an error if the process cannot be run.
    bool Start();
    int32_t Id() const { return child_ ? child_->Id() : -1; }

    bool HasExited() const;
    int32_t ExitCode() const { return child_->ExitCode(); }  ///< never negative; fails while the process runs

    /// Reads at most this many octets of output; call it once per frame. If the process has exited, reads all that is
    /// left. A process that writes faster than this is blocked.
    void ReadOutput(size_t most = OctetsPerFrame);
    /// Returns the next line that was read, or none.
    std::optional<std::string> TakeLine();

    /// Asks the process to exit, and kills it after the timeout. Returns false if it still runs then.
    bool Terminate(int32_t timeoutMs);

private:
    void Read(size_t count);
    bool WaitForExit(TimeSpan timeout);

    ProcessStart start_;
    std::deque<std::string> lines_;
    LineReader output_;
    std::unique_ptr<ChildProcess> child_;
};

}  // namespace tessary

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
    /// Nothing runs yet. The handlers in the record are left alone.
    explicit NlProcess(ProcessStart start);
    ~NlProcess();

    /// False, with a log entry, when the process cannot be run.
    bool Start();
    int32_t Id() const { return child_ ? child_->Id() : -1; }

    bool HasExited() const;
    int32_t ExitCode() const { return child_->ExitCode(); }  ///< never negative; fails while the process runs

    /// Reads once, for a frame. When the process has ended, this takes all that it left.
    void ReadOutput();
    /// The lines that were read, one by one; none when there is no further one.
    std::optional<std::string> TakeLine();

    /// Asks the process to end and kills it when the time is over. False when even then it still runs.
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

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "foundation/event.h"
#include "foundation/tasks/process.h"
#include "foundation/tasks/task.h"

namespace tessary {

class NlProcess;
class ThreadResumer;

/// A replication server that runs as a separate process on this machine. The launcher creates it, and destroying it
/// ends the process. Main thread only. Drain the main thread's queue to receive the server's output and its exit.
class ReplicationServer : public std::enable_shared_from_this<ReplicationServer> {
public:
    explicit ReplicationServer(ProcessStart start);
    ~ReplicationServer();

    Event<std::string_view> OnLog;  ///< every line that the server writes, without the empty ones
    Event<int32_t> OnExit;          ///< the exit code, once, behind the last line; a signal n gives 128 + n

    /// False, with a log entry, when the server cannot be run, or has already ended. A running one runs on.
    bool Start();
    /// Asks the server to end, kills it when the time is over, and reports what there is to report. False when it still
    /// runs; then it can be stopped again.
    bool Stop(int32_t timeoutMs);

private:
    Task<> Forward();
    bool Update();

    std::shared_ptr<NlProcess> process_;  ///< none once the exit was reported
    std::unique_ptr<ThreadResumer> threadResumer_;
    TaskOwner tasks_;
};

}  // namespace tessary

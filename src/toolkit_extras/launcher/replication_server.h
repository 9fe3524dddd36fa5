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

    Event<std::string_view> OnLog;  ///< each line that the server writes, except empty ones
    Event<int32_t> OnExit;          ///< raised once after the last line, with the exit code, or 128 + n for signal n

    /// Returns false and logs an error if the server cannot be run or has already exited. Does nothing if it is
    /// running.
    bool Start();
    /// Asks the server to exit, kills it after the timeout, and reports its last output and its exit. Returns false if
    /// it still runs then. You may then call this again.
    bool Stop(int32_t timeoutMs);

private:
    Task<> Forward();
    bool Update();

    std::shared_ptr<NlProcess> process_;  ///< null once the exit was reported
    std::unique_ptr<ThreadResumer> threadResumer_;
    TaskOwner tasks_;
};

}  // namespace tessary

#include "toolkit_extras/launcher/replication_server.h"

#include "foundation/log/log.h"
#include "foundation/settings/runtime_settings.h"
#include "toolkit_extras/launcher/native_process.h"
#include "toolkit_extras/launcher/thread_resumer.h"

namespace tessary {
namespace {

/// Tools may run a server without any settings.
ThreadResumerSettings CurrentResumerSettings() {
    const RuntimeSettings* settings = RuntimeSettings::InstanceUnsafe();
    return settings ? settings->advancedSettings.ThreadResumer : ThreadResumerSettings{};
}

}  // namespace

ReplicationServer::ReplicationServer(ProcessStart start) : process_(std::make_shared<NlProcess>(std::move(start))) {}

ReplicationServer::~ReplicationServer() = default;

bool ReplicationServer::Start() {
    if (!process_ || (process_->Id() < 0 && !process_->Start())) {
        Log::GetLogger<ReplicationServer>().Error(Error::ReplicationServerFailedToStart);
        return false;
    }
    if (threadResumer_) return true;  // null if bad settings made an earlier call fail before it read the output
    threadResumer_ = std::make_unique<ThreadResumer>(process_->Id(), CurrentResumerSettings());
    static_cast<void>(Forward());
    return true;
}

Task<> ReplicationServer::Forward() {
    co_await OwnedBy(tasks_);
    do {
        co_await Yield();
    } while (Update());
}

/// Reports the server's output and, after the last line, its exit. Returns false once the exit was reported.
bool ReplicationServer::Update() {
    if (!process_) return false;
    const auto self = shared_from_this();  // a handler may release the server, or stop it
    const auto process = process_;

    if (threadResumer_) threadResumer_->SetSettings(CurrentResumerSettings());
    const bool hasExited = process->HasExited();
    process->ReadOutput();
    while (const auto line = process->TakeLine())
        if (!line->empty()) GuardedCall("ReplicationServer", [&] { OnLog.Raise(*line); });
    if (!hasExited || !process_) return process_ != nullptr;

    process_.reset();
    threadResumer_.reset();
    GuardedCall("ReplicationServer", [&] { OnExit.Raise(process->ExitCode()); });
    return false;
}

bool ReplicationServer::Stop(int32_t timeoutMs) {
    if (!process_ || process_->Id() < 0) return true;
    if (!process_->Terminate(timeoutMs)) return false;
    Update();
    return true;
}

}  // namespace tessary

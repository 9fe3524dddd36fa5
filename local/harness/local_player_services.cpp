/*
 * Starts a Node program as a child process and learns from its output which port it serves.
 * Callbacks from the process write into a shared ServicesStart, on which the constructor blocks
 * until a port, an exit or the passing of a minute settles the start. The destructor stops the
 * process again.
 */
#include "local/harness/local_player_services.h"

#include <condition_variable>
#include <mutex>

#include "foundation/errors.h"
#include "foundation/platform.h"

namespace tessary::game {
namespace {

/// The result of the start, set by the thread that watches the process.
struct ServicesStart {
    // The greeting followed by 64004 sets port to 64004. Each line replaces lastWords, so a
    // failure reports the latest one.
    void Hear(std::string_view line) {
        const std::string_view greeting = LocalPlayerServices::Greeting;
        const std::lock_guard guard(lock);
        if (line.starts_with(greeting)) port = ParseInteger<uint16_t>(line.substr(greeting.size()));
        lastWords = line;
        changed.notify_all();
    }
    void HearEnd() {
        const std::lock_guard guard(lock);
        hasEnded = true;
        changed.notify_all();
    }
    std::pair<std::optional<uint16_t>, std::string> Await() {
        std::unique_lock guard(lock);
        changed.wait_for(guard, std::chrono::minutes(1), [&] { return port || hasEnded; });
        return {port, lastWords};
    }

    std::mutex lock;
    std::condition_variable changed;
    std::optional<uint16_t> port;
    std::string lastWords;
    bool hasEnded = false;
};

}  // namespace

ProcessStart LocalPlayerServices::Command(const std::filesystem::path& dataFolder, uint16_t port) {
    const auto program = Platform::Current().contentPath.parent_path() / "local/player_services/main.js";
    return {.executable = "node", .arguments = {program, "--port", ToText(port), "--data", dataFolder}};
}

LocalPlayerServices::LocalPlayerServices(std::filesystem::path dataFolder, uint16_t port)
    : dataFolder_(std::move(dataFolder)) {
    // Ownership is shared because the callbacks can still run after the constructor has returned.
    const auto start = std::make_shared<ServicesStart>();
    ProcessStart command = Command(dataFolder_, port);
    command.onOutput = [start](std::string_view line) { start->Hear(line); };
    command.onErrors = command.onOutput;
    command.onExit = [start](int) { start->HearEnd(); };
    process_ = std::make_unique<ChildProcess>(std::move(command));
    const auto [servedPort, lastWords] = start->Await();
    if (!servedPort) {
        // The destructor does not run when a constructor throws, so the child is ended here.
        Stop();
        throw IOException("The local player services did not start. " + lastWords);
    }
    port_ = *servedPort;
}

LocalPlayerServices::~LocalPlayerServices() { Stop(); }

void LocalPlayerServices::Stop() {
    process_->RequestExit();
    // The program gets five seconds to exit by itself before it is killed.
    if (!process_->Wait(std::chrono::seconds(5))) process_->Kill();
}

std::string LocalPlayerServices::AccountEndpoint() const { return Format("http://localhost:{0}/accounts", port_); }

}  // namespace tessary::game

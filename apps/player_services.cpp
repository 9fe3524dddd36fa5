// Runs the services behind the player service of a game server: the accounts and the player records.

#include "local/player_services/player_services.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <thread>

#include "foundation/output.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "foundation/tasks/main_thread.h"

using namespace tessary;
using Clock = std::chrono::steady_clock;

namespace {

std::atomic<bool> isTerminated = false;  // set by SIGTERM

}  // namespace

int main() {
    SendMarkedConsoleToOutput();
    uint16_t port = local::PlayerServices::DefaultPort;
    std::string data = Platform::Current().persistentDataPath / "player_services";
    Program program("Runs the services behind the player service: the accounts and the player records.");
    program.Option("--port N", "the port, on this machine alone; with 0 the system chooses it", port)
        .Option("--data FOLDER", "where everything is stored", data)
        .CatchStopSignals();
    std::signal(SIGTERM, [](int) { isTerminated = true; });
    return program.Run([&] {
        const local::PlayerServices services(data, port);
        Say("serving the player services at http://localhost:{0}", services.Port());
        auto end = Clock::time_point::max();
        while (Clock::now() < end) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            MainThreadQueue::Instance().Drain();
            // A shutdown, Ctrl+C or a closed terminal reaches a game server at the same moment, which then needs the
            // table for its last snapshot. After SIGTERM it has only a moment, because the program that started both
            // sends that signal when the game server has already ended.
            if (isTerminated) end = std::min(end, Clock::now() + std::chrono::milliseconds(300));
            if (Program::IsStopping() && end == Clock::time_point::max())
                end = Clock::now() + std::chrono::seconds(isatty(STDOUT_FILENO) ? 0 : 7);
        }
        return 0;
    });
}

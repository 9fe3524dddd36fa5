// uses: game

// The smallest thing to play: a local cloud, a game server, two players, and a window in the terminal on their world.

#include <list>
#include <thread>

#include "apps/grovlin/outing.h"
#include "apps/terminal_map.h"
#include "cloud/services/endpoint_records.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "foundation/settings/runtime_settings.h"
#include "game/creatures/grovlin_controller.h"
#include "game/start.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit_extras/native_process.h"

using namespace tessary;
using namespace tessary::engine;

namespace {

/// The programs that the playground has started. They end with it, the youngest first.
class Cast {
public:
    ~Cast() {
        for (Member& member : members_) member.process->Terminate(2000);
    }

    void Start(std::string role, const std::string& program, ProcessStart start = {}) {
        start.executable = Platform::Current().applicationPath / program;
        auto process = std::make_unique<NlProcess>(std::move(start));
        if (!process->Start()) throw Exception(Format("{0} cannot be started.", role));
        members_.push_front({std::move(role), std::move(process)});
    }

    /// Throws, with its last words, when one has ended.
    void Hear(const std::function<void(const std::string& line)>& onLine) {
        for (Member& member : members_) {
            const bool hasEnded = member.process->HasExited();
            member.process->ReadOutput();
            while (const auto line = member.process->TakeLine()) onLine(member.lastWords = *line);
            if (hasEnded && !Program::IsStopping())
                throw Exception(Format("{0} has ended too early. {1}", member.role, member.lastWords));
        }
    }

private:
    struct Member {
        std::string role;
        std::unique_ptr<NlProcess> process;
        std::string lastWords;
    };
    std::list<Member> members_;
};

/// One more client, which only looks: what it draws are the objects of its own scene.
class Playground {
public:
    Playground() {
        game::Start(engine_);
        RuntimeSettings::Instance().projectID.clear();  // an onlooker needs no account
        engine_.scenes.Create("Playground");
        bridge_ = engine_.Create("Bridge").Add<TessaryBridge>();
    }

    void Run(double seconds) {
        cast_.Start("The cloud", "cloud-server");
        RunUntil([&] { return isServing_; });
        if (!isServing_) return;
        bridge_->JoinWorld(WorldData::GetLocalWorld(RuntimeSettings::Instance().localHost));
        cast_.Start("The game server", "grovlin", {.arguments = {"--scene", "World"}});
        const double start = engine_.clock.UnscaledTime();
        StartPlayer("Anna");
        RunUntil([&] { return engine_.clock.UnscaledTime() >= start + std::min(2.0, seconds / 4); });
        StartPlayer("Ben");
        RunUntil([&] { return engine_.clock.UnscaledTime() >= start + seconds; });
    }

private:
    /// With a data folder of his own, each finds his own account again.
    void StartPlayer(const std::string& name) {
        const std::string folder = Platform::Current().persistentDataPath / "players" / name;
        cast_.Start(name, "grovlin", {.arguments = {"--name", name}, .environment = {{"XDG_DATA_HOME", folder}}});
    }

    void RunUntil(const std::function<bool()>& isOver) {
        while (!Program::IsStopping() && !isOver()) {
            std::this_thread::sleep_until(lastFrame_ + std::chrono::microseconds(16'667));
            const auto now = std::chrono::steady_clock::now();
            engine_.RunFrame(std::chrono::duration<double>(now - std::exchange(lastFrame_, now)).count());
            cast_.Hear([this](const std::string& line) { Tell(line); });
            if (engine_.clock.FrameCount() % 6 == 0) map_.Draw(Marks());
        }
    }

    void Tell(const std::string& line) {
        isServing_ |= line.find("serving the cloud") != std::string::npos;
        const bool isOfTheLog = line.find("(tessary)") != std::string::npos;
        if (!isOfTheLog || line.find("logId=") != std::string::npos) map_.Say(line);  // of the log, only trouble
    }

    /// Later ones cover earlier ones.
    std::vector<TerminalMap::Mark> Marks() const {
        std::vector<TerminalMap::Mark> marks;
        const auto add = [&](const Component& thing, const std::string& name, char sign) {
            const Vector3 place = thing.GetTransform().Position() - outing::middle;
            marks.push_back({name, place.x, place.z, sign});
        };
        for (const auto& item : engine_.scenes.FindAll<game::GrovlinItem>())
            add(*item, item->itemName, item->itemId == "coin1" ? '$' : 'o');
        for (const auto& creature : engine_.scenes.FindAll<game::GrovlinController>())
            add(*creature, outing::NameOf(*creature), 's');
        for (const auto& trainer : engine_.scenes.FindAll<game::MPlayerController>())
            add(*trainer, outing::NameOf(*trainer), 0);
        return marks;
    }

    TerminalMap map_{"Grovlin: Anna and Ben walk through a world on this machine. Ctrl-C ends it.", outing::reach + 1};
    Cast cast_;
    bool isServing_ = false;
    Engine engine_{{.content = Platform::Current().contentPath}};
    Ref<TessaryBridge> bridge_;
    std::chrono::steady_clock::time_point lastFrame_ = std::chrono::steady_clock::now();
};

}  // namespace

int main() {
    double seconds = 30;
    Program program("Starts a local cloud, a game server and two players, and shows their world.");
    program.Option("--seconds N", "how long", seconds);
    return program.CatchStopSignals().Run([&] {
        Playground().Run(seconds);
        Say("Everything that was started has ended.");
        return 0;
    });
}

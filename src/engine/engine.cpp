/*
 * Runs a game from construction to its end: it reads the project, builds the default frame loop,
 * runs it frame by frame and tears everything down. RunFrame begins the clock's frame, then walks
 * the tree of steps, whose lambdas lead into the scenes, the lifecycle and the main thread's
 * queue. A request to quit only sets a flag, on which RunFrame acts after the last step. The
 * destructor calls End as well, which does nothing the second time.
 */
#include "engine/engine.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <thread>

#include "engine/class_info.h"
#include "engine/lifecycle.h"
#include "foundation/files.h"
#include "foundation/log/unhandled.h"
#include "foundation/platform.h"
#include "foundation/tasks/main_thread.h"

namespace tessary::engine {
namespace {

int runningEngines = 0;  ///< for Platform::isGameRunning

// Searches nested lists too. A step named FixedUpdate without repeatWhile does not count, because
// it runs once a frame without asking the clock.
bool HasFixedSteps(const FrameLoop& steps) {
    return std::ranges::any_of(steps, [](const FrameStep& step) {
        return (step.name == FrameSteps::FixedUpdate && step.repeatWhile) || HasFixedSteps(step.steps);
    });
}

}  // namespace

/// The contents of content/project.json.
struct Engine::Project {
    std::vector<std::string> scenes, preloaded;

    explicit Project(const std::string& content) {
        const std::string file = content + "/project.json";
        // Without a folder or project file, both lists stay empty and the engine still starts.
        if (content.empty() || !std::filesystem::exists(file)) return;
        LoadAt("file", file, [&] { TessaryJson::DeserializeObject(ReadFile(file), *this); });
    }
    void DescribeJson(JsonRecord& json) { json("scenes", scenes)("preloaded", preloaded); }
};

Engine::Engine(EngineSettings settings) : Engine(settings, Project(settings.content)) {}

// Members are built in the order of the class, so scenes and assets get the engine before
// lifecycle_ exists and must not use it in their constructors. The default loop may be built last
// because its lambdas read lifecycle_ only when they run.
Engine::Engine(const EngineSettings& settings, Project project)
    : clock(settings.fixedTimeStep, settings.maximumDeltaTime),
      scenes(*this, std::move(project.scenes)),
      assets(*this, settings.content, std::move(project.preloaded)),
      lifecycle_(std::make_unique<Lifecycle>(*this)),
      frameLoop_(std::make_shared<FrameLoop>(DefaultFrameLoop())) {
    RegisterClasses(
        {&Object::Class(), &SceneObject::Class(), &Component::Class(), &Transform::Class(), &Asset::Class()});
    Platform::Current().isGameRunning = ++runningEngines > 0;
}

Engine::~Engine() {
    End();
    // Each service leaves the list before its destructor runs, so Find cannot return one that is
    // half destroyed. If a destructor creates another service, the loop takes that one next.
    while (!services_.empty()) {
        const Service youngest = std::move(services_.back());  // its destructor may use older ones
        services_.pop_back();
    }
}

// The lambdas capture this engine, so the loop belongs to it alone. Input, Physics and Drawing
// have no work here and only mark places in the order.
FrameLoop Engine::DefaultFrameLoop() {
    using namespace FrameSteps;
    using Wait = RoutineWait::Step;
    const auto call = [this](ComponentStep step) { return [this, step] { lifecycle_->steps.Run(step); }; };
    const auto resume = [this](Wait step) { return [this, step] { lifecycle_->routines.Run(step); }; };
    const auto load = [this] { scenes.ContinueLoads(); };
    const auto destroy = [this] {
        scenes.FinishUnloads();
        lifecycle_->DestroyDue();
    };

    FrameStep start(FrameStart);
    start.steps = {{Input}, {PostedWork, [] { MainThreadQueue::Instance().Drain(); }}, {SceneLoading, load}};
    FrameStep fixed(FixedUpdate);
    // Asked before each pass, so a frame can have no fixed step or several.
    fixed.repeatWhile = [this] { return clock.NextFixedStep(); };
    fixed.steps = {{ComponentFixedUpdate, call(ComponentStep::FixedUpdate)},
                   {Physics},
                   {DelayedFixedWork, resume(Wait::DelayedFixedWork)}};
    FrameStep update(Update);
    update.steps = {{ComponentUpdate, call(ComponentStep::Update)}, {DelayedTasks, resume(Wait::DelayedTasks)}};
    FrameStep late(PreLateUpdate);
    late.steps = {{ComponentLateUpdate, call(ComponentStep::LateUpdate)}};
    FrameStep end(FrameEnd);
    end.steps = {{Drawing}, {EndOfFrameWaits, resume(Wait::EndOfFrame)}, {Destruction, destroy}};
    return {start, fixed, update, late, end};
}

void Engine::SetFrameLoop(FrameLoop loop) { frameLoop_ = std::make_shared<FrameLoop>(std::move(loop)); }

SceneObject& Engine::Create(std::string name) {
    // Asked first, so that nothing has been created if it throws.
    const Scene& scene = scenes.ForNewObjects();
    SceneObject& object = lifecycle_->CreateObject(std::move(name));
    lifecycle_->Attach(object, nullptr, scene);
    lifecycle_->Refresh(object);
    return object;
}

bool Engine::RunFrame(double seconds) {
    if (lifecycle_->IsInCallback()) throw InvalidOperationException("A frame cannot run within a frame.");
    if (!isRunning_) return false;
    const CallbackScope scope(*lifecycle_);
    // Keeps the running list alive when a step calls SetFrameLoop, which replaces frameLoop_.
    const std::shared_ptr<const FrameLoop> loop = frameLoop_;
    clock.BeginFrame(seconds);
    if (!HasFixedSteps(*loop)) clock.SkipFixedSteps();
    RunSteps(*loop);
    if (isQuitting_) End();
    return isRunning_;
}

void Engine::RunSteps(const FrameLoop& steps) {
    for (const FrameStep& step : steps) {
        if (!step.repeatWhile) {
            RunStep(step);
        } else {
            // The guard surrounds the loop and not each check, so an exception from repeatWhile
            // leaves the loop instead of repeating it.
            GuardedCall(step.name, [&] {
                while (step.repeatWhile()) RunStep(step);
            });
        }
    }
}

// A step's own work comes before its nested steps, and repeatWhile repeats both together.
void Engine::RunStep(const FrameStep& step) {
    if (step.run) GuardedCall(step.name, step.run);
    RunSteps(step.steps);
}

void Engine::Run() {
    using std::chrono::steady_clock;
    auto last = steady_clock::now();
    while (isRunning_) {
        const auto now = steady_clock::now();
        // Measures from one frame's start to the next, so work and sleep are both included. The
        // first frame gets almost 0.
        RunFrame(std::chrono::duration<double>(now - std::exchange(last, now)).count());
        const int32_t frameRate = Platform::Current().targetFrameRate;
        // Counts from the start of the frame, so its work is not added to the wait: at 50 frames
        // per second the interval is 20,000,000 ns, and after 15 ms of work 5 ms of sleep remain.
        // A rate of 0 or less means no wait.
        if (frameRate > 0) std::this_thread::sleep_until(now + std::chrono::nanoseconds(std::nano::den / frameRate));
    }
}

void Engine::End() {
    if (!isRunning_) return;
    const CallbackScope scope(*lifecycle_);
    // OnQuit runs while the objects still exist. DestroyDue then frees their memory before the
    // destructor reaches the services, and isRunning_ changes last, so these callbacks still see a
    // running game.
    lifecycle_->Quit(scenes.FindAll<SceneObject>(Inactive::Include));
    scenes.DestroyAll();
    assets.DestroyAll();
    lifecycle_->DestroyDue();
    isRunning_ = false;
    // With two engines, the first to end leaves the count at 1 and the flag set. The second clears
    // it.
    Platform::Current().isGameRunning = --runningEngines > 0;
}

SceneObject& Instantiate(const Ref<SceneObject>& source, const Placement& placement) {
    Lifecycle& lifecycle = source->GetLifecycle();
    Transform* const parent = placement.parent.OrNull();
    Scenes& scenes = lifecycle.engine.scenes;
    if (!parent) scenes.ForNewObjects();  // throws before the copy is made if the game has ended
    SceneObject& copy = lifecycle.Copy(*source);
    // A setter may have destroyed the copy or its parent, or unloaded a scene.
    if (parent && !parent->IsAlive()) DestroyNow(copy);
    // The reference stays valid for now, because destroyed objects keep their memory until
    // DestroyDue.
    if (!copy.IsAlive()) return copy;
    // Asks for the scene again, because a setter may have unloaded the earlier one.
    lifecycle.Attach(copy, parent, parent ? parent->GetObject().GetScene() : scenes.ForNewObjects());
    if (placement.position) copy.GetTransform().SetPosition(*placement.position);
    if (placement.rotation) copy.GetTransform().SetRotation(*placement.rotation);
    // Comes last, so that OnWake already sees the final parent and placement.
    lifecycle.Refresh(copy);
    return copy;
}

}  // namespace tessary::engine

#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <map>

#include "engine/describe.h"
#include "engine/engine.h"

namespace tessary::engine {

/// A component that logs its callbacks to the test's list ("Lamb wake") and runs the actions planned for them.
class Probe : public Component {
public:
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Probe, Component>("Test.Probe");
        return info;
    }
    static inline std::vector<std::string>* calls = nullptr;
    using Plan = std::map<std::string, std::function<void(Probe&)>>;

    void OnWake() override { Note("wake"); }
    void OnEnabled() override { Note("enable"); }
    void OnStart() override { Note("start"); }
    void OnFixedUpdate() override { Note("fixed"); }
    void OnUpdate() override { Note("update"); }
    void OnLateUpdate() override { Note("late"); }
    void OnDisabled() override { Note("disable"); }
    void OnDestroyed() override { Note("destroy"); }
    void OnQuit() override { Note("quit"); }

    Plan plan;

private:
    void Note(const std::string& callback) {
        calls->push_back(Name() + " " + callback);
        if (const auto planned = plan.find(callback); planned != plan.end()) planned->second(*this);
    }
};

/// A fixture with an engine, an empty scene and its own content folder. It captures the console output.
class EngineTest : public testing::Test {
protected:
    EngineTest() : folder_(std::filesystem::path(testing::TempDir()) / ("engine-" + std::to_string(getpid()))) {
        std::filesystem::create_directories(folder_ / "scenes");
        Probe::calls = &calls;
        EngineConsole::SetSink([this](const ConsoleEntry& entry) { console.emplace_back(entry.text); });
        Restart();
    }
    ~EngineTest() override {
        engine.reset();
        EngineConsole::SetSink({});
        std::filesystem::remove_all(folder_);
    }

    /// Creates a new engine, which can load the content files written so far.
    void Restart() {
        engine.reset();
        engine = std::make_unique<Engine>(EngineSettings{.content = folder_});
        engine->scenes.Create("Test");
        calls.clear();
    }
    void WriteContent(const std::string& path, const std::string& json) {
        std::filesystem::create_directories((folder_ / path).parent_path());
        std::ofstream(folder_ / (path + ".json")) << json;
    }

    /// Creates an active object with a probe, whose plan is set before it wakes.
    Ref<Probe> AddProbe(const std::string& name, Probe::Plan plan = {}, const Ref<Transform>& parent = {}) {
        SceneObject& object = engine->Create(name);
        object.SetActive(false);
        Probe& probe = object.Add<Probe>();
        probe.plan = std::move(plan);
        object.GetTransform().SetParent(parent);
        object.SetActive(true);
        return probe;
    }
    /// Runs frames. By default they are too short for a fixed step.
    void RunFrames(int count = 1, double seconds = 0.001) {
        while (count-- > 0) engine->RunFrame(seconds);
    }
    /// Returns the calls since the last TakeCalls.
    std::vector<std::string> TakeCalls() { return std::exchange(calls, {}); }

    std::vector<std::string> calls;
    std::vector<std::string> console;
    std::unique_ptr<Engine> engine;

private:
    std::filesystem::path folder_;
};

}  // namespace tessary::engine

/*
 * Plays a small scene for two frames and returns the callbacks of its components as text. The
 * components write to one Log through a global pointer, which Run sets before it loads the scene.
 * Steps added to the engine's frame loop tell the same Log which part of the frame begins, so each
 * callback lands behind the right name.
 */
#pragma once

#include <iomanip>
#include <sstream>
#include <string>

#include "engine/describe.h"
#include "engine/engine.h"

/// A small game whose components record every callback that they receive, in the order in which the engine calls them.
namespace trace {

using namespace tessary::engine;

/// One line for each component in turn, behind the name of the part of the frame: "load     Pen.Group wake, enable".
class Log {
public:
    // Forgets the last component too, so the next callback starts a line even if the same
    // component wrote last. A part without callbacks leaves no trace, because the next name
    // replaces it.
    void Begin(std::string_view part) {
        part_ = part;
        last_ = {};
    }
    void Write(const Component& component, std::string_view callback) {
        const std::string who = component.Name() + "." + std::string(component.GetClass().ShortName());
        // Compares with the previous writer and stores the new one in a single step. "Pen.Group"
        // with wake and then enable gives one line with both.
        if (who == std::exchange(last_, who)) {
            text_ << ", " << callback;
        } else {
            // The name of the part fills nine columns, so "load" gets five spaces. It is emptied
            // once printed, and later lines of the part start with nine spaces. The line break
            // goes in front of each line but the first.
            text_ << (text_.tellp() > 0 ? "\n" : "") << std::left << std::setw(9) << std::exchange(part_, "") << who
                  << ' ' << callback;
        }
    }
    std::string Text() const { return text_.str() + "\n"; }

private:
    std::ostringstream text_;
    std::string part_, last_;
};
// Null until Run sets it. The callbacks use it without a check, so these components can live only
// during a Run.
inline Log* log = nullptr;

struct Bridge : Component {
    static const ClassInfo& Class() {
        // The orders -1000, -955 and -900 place Group between Bridge and Sync. Script sets none.
        static const ClassInfo info = Describe<Bridge, Component>("Trace.Bridge").ExecutionOrder(-1000);
        return info;
    }
    void OnWake() override { log->Write(*this, "wake"); }
    void OnStart() override { log->Write(*this, "start"); }
    void OnQuit() override { log->Write(*this, "quit"); }
    void OnDestroyed() override { log->Write(*this, "destroy"); }
};

struct Sync : Component {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Sync, Component>("Trace.Sync").ExecutionOrder(-900);
        return info;
    }
    void OnWake() override { log->Write(*this, "wake"); }
    void OnEnabled() override { log->Write(*this, "enable"); }
    void OnDisabled() override { log->Write(*this, "disable"); }
    void OnDestroyed() override { log->Write(*this, "destroy"); }
};

/// Holds another component back for one frame.
struct Group : Component {
    static const ClassInfo& Class() {
        static const ClassInfo info =
            Describe<Group, Component>("Trace.Group").ExecutionOrder(-955).Field<&Group::delayed>("delayed");
        return info;
    }
    void OnWake() override { log->Write(*this, "wake"); }
    // Switches the other component off in the same call that enables this one, and leaves it to
    // the routine to switch it on again. The scene must set the reference, as nothing checks it
    // here.
    void OnEnabled() override {
        log->Write(*this, "enable");
        delayed->SetEnabled(false);
        StartRoutine(EnableLater());
    }
    Routine EnableLater() {
        co_await NextFrame();
        delayed->SetEnabled(true);
    }
    Ref<Sync> delayed;
};

struct Script : Component {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Script, Component>("Trace.Script")
                                          .Field<&Script::destroysItself>("destroysItself")
                                          .Field<&Script::breeds>("breeds");
        return info;
    }
    void OnWake() override {
        log->Write(*this, "wake");
        // Asks for its own destruction while still waking, so the trace shows which callbacks such
        // an object still gets.
        if (destroysItself) Destroy(GetObject());
    }
    void OnEnabled() override { log->Write(*this, "enable"); }
    void OnStart() override { log->Write(*this, "start"); }
    void OnFixedUpdate() override { log->Write(*this, "fixed"); }
    void OnUpdate() override {
        log->Write(*this, "update");
        // Empties the field before copying, so later updates find null and make no second copy.
        if (const auto source = std::exchange(breeds, nullptr)) Instantiate(source).SetActive(true);
    }
    void OnLateUpdate() override { log->Write(*this, "late"); }
    void OnDisabled() override { log->Write(*this, "disable"); }
    void OnDestroyed() override { log->Write(*this, "destroy"); }
    void OnQuit() override { log->Write(*this, "quit"); }

    bool destroysItself = false;
    Ref<SceneObject> breeds;  ///< copied in the first update
};

/// Puts a step that names the part of the frame in front of another step.
inline void Announce(FrameLoop& loop, std::string_view subLoop, std::string_view step, std::string part) {
    // The steps are changed in place, inside the caller's loop. The part of the loop must exist,
    // because the result of the search is used unchecked.
    FrameLoop& steps = FindStep(loop, subLoop)->steps;
    steps.insert(FindStep(steps, step), {"Announce", [part] { log->Begin(part); }});
}

/// A scene, a frame with two fixed steps, a frame with none, and the end.
inline std::string Run(const std::string& content) {
    // Declared before the engine and so destroyed after it: callbacks during the engine's
    // destruction still find a Log. They are missing from the result, which is taken earlier.
    Log written;
    log = &written;
    RegisterClasses({&Bridge::Class(), &Sync::Class(), &Group::Class(), &Script::Class()});
    Engine engine({.content = content, .fixedTimeStep = 0.02});

    FrameLoop loop = engine.GetFrameLoop();
    Announce(loop, FrameSteps::FixedUpdate, FrameSteps::ComponentFixedUpdate, "fixed");
    Announce(loop, FrameSteps::Update, FrameSteps::ComponentUpdate, "update");
    Announce(loop, FrameSteps::Update, FrameSteps::DelayedTasks, "tasks");
    Announce(loop, FrameSteps::PreLateUpdate, FrameSteps::ComponentLateUpdate, "late");
    Announce(loop, FrameSteps::FrameEnd, FrameSteps::Destruction, "end");
    // Stands behind all other steps, so callbacks after the end of the loop count as "quit". In
    // the first frame the name is simply replaced when the next frame announces its parts.
    loop.push_back({"Announce", [] { log->Begin("quit"); }});
    // The steps were added to a copy, which takes effect only here, before the first frame.
    engine.SetFrameLoop(loop);

    written.Begin("load");
    engine.scenes.LoadNow("Trace");
    // With steps of 0.02, a frame of 0.05 holds two and leaves 0.01. The next frame brings that to
    // 0.015, too little for another.
    engine.RunFrame(0.05);
    // Comes before the last frame, so that this frame runs with the request to quit already made.
    engine.Quit();
    engine.RunFrame(0.005);
    return written.Text();
}

}  // namespace trace

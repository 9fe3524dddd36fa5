/*
 * Plays a random game and lets its callbacks interfere with the engine from within. World::Play
 * mixes frames with single deeds, and both can make the engine call actors, which report to the
 * model and then call World::Act, so deeds nest inside callbacks. One generator supplies the
 * random choices, so that a seed repeats its game. Content has to exist before a World, because it
 * registers the classes and writes the files that the worlds load. Actors find their World through
 * Current.
 */
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <random>

#include "engine/describe.h"
#include "foundation/tasks/main_thread.h"
#include "tests/soak/lives/model.h"

namespace tessary::engine::lives {

/// Receives the story of a world line by line.
using Teller = std::function<void(const std::string& line)>;

TESSARY_EXCEPTION(Mischief, Exception);

/// Runs one game from start to end, with every event determined by a seed. Only one World may exist at a time.
class World {
public:
    World(uint32_t seed, const std::string& content, Teller tell);
    ~World();
    static World& Current() { return *current_; }

    /// Plays the game. Returns the first rule that was broken, or an empty string.
    std::string Play();

    /// What a deed may do in the callback that it runs in.
    enum class Licence { Anything, NoThrow, CleanUp };
    /// Called by each piece of game code, to do a few random deeds there, mostly to objects near the actor.
    void Act(const Object* actor, std::string_view occasion, Licence licence = Licence::Anything);
    // The count must not be 0. Each call uses up one random number, so an added or removed call
    // changes what a seed plays.
    size_t Below(size_t count) { return random_() % count; }
    bool OneIn(size_t count) { return Below(count) == 0; }

    Model model;
    int inMemory = 0;  ///< counts components, and the keepsakes of routines, handlers and tasks

private:
    /// The targets of a deed. Each deed uses only some of them.
    struct Cast {
        SceneObject& object;
        SceneObject& other;
        Component& component;  ///< on the object; its transform if it has no other
        Scene scene, otherScene;
    };
    struct Deed {
        std::string_view text;  ///< {0} to {4} are the members of the cast
        size_t weight;
        void (*run)(World& world, const Cast& cast);
    };
    static const std::vector<Deed>& Deeds();

    void DoDeed(const Object* actor);
    const Deed& PickDeed();
    SceneObject& PickObject(const Object* near);
    Scene PickScene(const SceneObject& near);
    SceneObject& Create();
    void Attach(SceneObject& object, const Ref<Transform>& parent);
    void TryFrame();
    void RunFrame();
    void Quit() {
        model.CondemnAll();
        engine_.Quit();
    }
    void HearConsole(std::string_view text);
    template <class... Values>
    void Tell(std::string_view text, const Values&... values) const {
        if (tell_ && model.Fault().empty()) tell_(std::string(2 * depth_, ' ') + Format(text, values...));
    }

    static inline World* current_ = nullptr;
    std::mt19937 random_;
    Teller tell_;
    // Calls Below, so it must be declared after random_. The result lies between 2 and 11.
    const size_t calm_ = 2 + Below(10);  ///< one in this many callbacks does deeds
    int deedsLeft_ = 0;                  ///< limits the deeds of a turn, so that it ends
    size_t depth_ = 0;
    int names_ = 0;
    Event<> bell_;
    std::vector<RoutineHandle> routines_;
    // Declared last and so destroyed first: callbacks during its destruction still find the model,
    // the generator and the bell.
    Engine engine_;
};

/// Owned by a routine, a handler or a task. Its destructor is one more callback that acts.
class Keepsake {
public:
    explicit Keepsake(Component& owner) : owner_(owner) { ++World::Current().inMemory; }
    Keepsake(const Keepsake&) = delete;
    // An exception must not leave a destructor, hence the licence CleanUp, which also rules out
    // trying a frame. The owner may have gone already; Act then gets null and picks objects from
    // the whole world.
    ~Keepsake() {
        --World::Current().inMemory;
        World::Current().Act(owner_.OrNull(), "clean-up", World::Licence::CleanUp);
    }

private:
    Ref<Component> owner_;
};

/// Reports every callback to the model, and then acts.
class Actor : public Component {
public:
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Actor, Component>("Lives.Actor")
                                          .Property<&Actor::Kind, &Actor::SetKind>("kind")
                                          .Stored()
                                          .Field<&Actor::partner_>("partner");
        return info;
    }
    Actor() { ++world_.inMemory; }
    ~Actor() override { --world_.inMemory; }

    void OnWake() override {
        try {
            Hear(Call::Wake, "wake");
        } catch (...) {
            // Noted before the exception goes on to the engine, because from now on the model
            // forbids enabling this component instead of demanding it.
            life_.hasFailed = true;
            throw;
        }
    }
    void OnEnabled() override { Hear(Call::Enable, "enable"); }
    void OnStart() override { Hear(Call::Start, "start"); }
    void OnFixedUpdate() override { Hear(Call::Fixed, "fixed"); }
    void OnUpdate() override { Hear(Call::Update, "update"); }
    void OnLateUpdate() override { Hear(Call::Late, "late"); }
    void OnDisabled() override { Hear(Call::Disable, "disable"); }
    void OnDestroyed() override {
        Hear(Call::Destroy, "destroy");
        world_.model.Check(IsAlive(), *this, "gone before its OnDestroyed is over");
    }
    void OnQuit() override { Hear(Call::Quit, "quit"); }
    void OnBeforeSerialize() { Act("before storing"); }
    void OnAfterDeserialize() { Act("after loading"); }

    Routine Wander() {
        // Lives in the frame of the coroutine, so it also does its clean-up when the routine is
        // stopped at one of the waits below.
        const Keepsake keepsake(*this);
        while (!world_.OneIn(6)) {
            world_.model.Check(GetObject().IsActive(), *this, "its routine runs on an inactive object");
            Act("routine");
            const size_t wait = world_.Below(4);
            if (wait == 0) co_await NextFrame();
            if (wait == 1) co_await NextFixedStep();
            if (wait == 2) co_await EndOfFrame();
            if (wait == 3) {
                co_await Until([this] {
                    Act("condition");
                    return world_.OneIn(2);
                });
            }
        }
    }
    Task<> Work() {
        co_await OwnedBy(GetTaskOwner());
        const Keepsake keepsake(*this);
        while (!world_.OneIn(6)) {
            co_await Yield();
            // The deed that starts a task discards its result, so nobody waits there to catch an
            // exception.
            Act("task", World::Licence::NoThrow);
        }
    }
    void ListenTo(Event<>& bell) {
        // The shared pointer makes the lambda copyable, which a Keepsake is not. All copies of the
        // handler count as one, and the clean-up comes when the last copy goes.
        Listen(bell, [this, keepsake = std::make_shared<Keepsake>(*this)] { Act("handler"); });
    }

private:
    int32_t Kind() const { return GetClass().executionOrder; }
    void SetKind(int32_t kind) {
        // A stored kind must equal the execution order of the class that reads it: -1 for Early, 0
        // for Actor, 1 for Only. An Early that is given 0 has received the values of an Actor.
        world_.model.Check(kind == Kind(), *this, "it has got the values of another");
        Act("setter");
    }
    void Hear(Call call, std::string_view occasion) {
        world_.model.Hear(life_, *this, call);
        Act(occasion);
    }
    void Act(std::string_view occasion, World::Licence licence = World::Licence::Anything) {
        world_.model.Check(IsAlive(), *this, "its code runs after its end");
        // Makes objects known that no deed has announced, such as those from a loaded scene or the
        // children of a copy.
        world_.model.Know(GetObject());
        world_.Act(this, occasion, licence);
    }

    World& world_ = World::Current();
    Life& life_ = world_.model.Know(*this);
    Ref<Actor> partner_;
};

struct Early : Actor {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Early, Actor>("Lives.Early").ExecutionOrder(-1);
        return info;
    }
};

struct Only : Actor {
    static const ClassInfo& Class() {
        static const ClassInfo info =
            Describe<Only, Actor>("Lives.Only").ExecutionOrder(1).OnePerObject().Requires<Early>();
        return info;
    }
};

struct Charm : Asset {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Charm, Asset>("Lives.Charm");
        return info;
    }
    Charm() { World::Current().model.Know(*this); }
    void OnEnabled() override { World::Current().Act(this, "enable"); }
    void OnDestroyed() override { World::Current().Act(this, "destroy"); }
    void OnReleaseMemory() override { World::Current().Act(this, "release"); }
};

/// The scene, the template and the asset of all worlds, in a folder that is deleted with this object.
class Content {
public:
    Content() {
        RegisterClasses({&Actor::Class(), &Early::Class(), &Only::Class(), &Charm::Class()});
        std::filesystem::create_directories(folder_ / "scenes");
        std::ofstream(folder_ / "Charm.json") << R"({"class": "Lives.Charm"})";
        std::ofstream(folder_ / "Pair.json") << R"({"name": "Pair",
            "components": [{"class": "Lives.Only", "kind": 1, "partner": "Pair/Half"}],
            "children": [{"name": "Half", "components": [{"class": "Lives.Actor", "kind": 0}]}]})";
        // Ear and Fox name each other as partners, so one of the two references points to an
        // object further down in the file.
        std::ofstream(folder_ / "scenes/Field.json") << R"({"objects": [
            {"name": "Hare", "components": [{"class": "Lives.Actor", "kind": 0}, {"class": "Lives.Early"}],
             "children": [{"name": "Ear", "components": [{"class": "Lives.Actor", "partner": "Fox"}]}]},
            {"name": "Fox", "components": [{"class": "Lives.Early", "kind": -1, "partner": "Hare/Ear"}]}]})";
    }
    ~Content() { std::filesystem::remove_all(folder_); }
    std::string Folder() const { return folder_; }

private:
    std::filesystem::path folder_ = std::filesystem::temp_directory_path() / Format("lives-{0}", getpid());
};

// The weights are relative to the 14 in PickDeed. A deed that destroys at once must call Condemn
// first, because the farewells are heard before DestroyNow returns. Condemn merely permits an end,
// but Doom demands it; a component is therefore doomed after Destroy, so that nothing is demanded
// if Destroy throws. Copying stops at 80 in memory, since copies of whole trees would otherwise
// multiply.
inline const std::vector<World::Deed>& World::Deeds() {
    using C = const Cast&;
    // The component may be a transform, and then the deed does nothing. Being static, this helper
    // needs no capture, so the deeds that use it still convert to plain function pointers.
    static constexpr auto asActor = [](C c, auto deed) {
        if (auto* const actor = dynamic_cast<Actor*>(&c.component)) deed(*actor);
    };
    // clang-format off
    static const std::vector<Deed> deeds = {
        {"creates an object", 6, [](World& w, C) { w.Create().Add<Actor>(); }},
        {"creates an object below {0}", 12, [](World& w, C c) { SceneObject& made = w.Create(); w.Attach(made, c.object.GetTransform()); made.Add<Actor>(); }},
        {"copies {0}", 3, [](World& w, C c) { if (w.inMemory < 80) w.model.Know(Instantiate(c.object)); }},
        {"copies {0} below {1}", 4, [](World& w, C c) { if (w.inMemory < 80) w.model.Know(Instantiate(c.object, {.parent = c.other.GetTransform()})); }},
        {"copies the template", 3, [](World& w, C) { w.model.Know(Instantiate(w.engine_.assets.Load<SceneObject>("Pair"))); }},
        {"destroys {0}", 8, [](World& w, C c) { w.model.Condemn(c.object); DestroyNow(c.object); w.model.Check(w.depth_ > 1 || !c.object.IsAlive(), c.object, "it survives"); }},
        {"dooms {0}", 4, [](World& w, C c) { w.model.Doom(c.object); Destroy(c.object); }},
        {"dooms {0} for later", 1, [](World& w, C c) { w.model.Condemn(c.object); Destroy(c.object, 0.05); }},
        {"removes {2}", 4, [](World& w, C c) { w.model.Condemn(c.component); DestroyNow(c.component); }},
        {"dooms {2}", 1, [](World& w, C c) { Destroy(c.component); w.model.Doom(c.component); }},
        {"adds an early actor to {0}", 3, [](World&, C c) { c.object.Add<Early>(); }},
        {"adds the only one to {0}", 4, [](World&, C c) { c.object.Add<Only>(); }},
        {"activates {0}", 7, [](World&, C c) { c.object.SetActive(true); }},
        {"deactivates {0}", 5, [](World&, C c) { c.object.SetActive(false); }},
        {"switches {2}", 4, [](World&, C c) { c.component.SetEnabled(!c.component.IsEnabled()); }},
        {"attaches {0} to {1}", 14, [](World& w, C c) { w.Attach(c.object, c.other.GetTransform()); }},
        {"detaches {0}", 5, [](World& w, C c) { w.Attach(c.object, nullptr); }},
        {"hides {0}", 1, [](World&, C c) { c.object.hideFlags = 61; }},
        {"keeps {0}", 2, [](World& w, C c) { w.model.BeforeMove(c.object); w.engine_.scenes.KeepAcrossLoads(c.object); }},
        {"moves {0} to {4}", 3, [](World& w, C c) { w.model.BeforeMove(c.object); w.engine_.scenes.Move(c.object, c.otherScene); }},
        {"merges {3} into {4}", 2, [](World& w, C c) { for (const auto& root : c.scene.Roots()) w.model.BeforeMove(*root); w.engine_.scenes.Merge(c.scene, c.otherScene); }},
        {"creates a scene", 2, [](World& w, C) { w.model.Know(w.engine_.scenes.Create(Format("Scene {0}", ++w.names_))); }},
        {"makes {3} the active scene", 1, [](World& w, C c) { w.engine_.scenes.SetActive(c.scene); }},
        {"loads a scene", 3, [](World& w, C) { w.model.Know(w.engine_.scenes.Load("Field", {.mode = LoadMode(w.Below(2)), .activate = !w.OneIn(3)})); }},
        {"lets all loads go on", 1, [](World& w, C) { for (SceneOperation load : w.model.Operations()) load.Activate(); }},
        {"unloads {3}", 3, [](World& w, C c) { w.model.Know(w.engine_.scenes.Unload(c.scene, UnloadOptions(w.Below(2)))); }},
        {"starts a routine of {2}", 5, [](World& w, C c) { asActor(c, [&](Actor& a) { w.routines_.push_back(a.StartRoutine(a.Wander())); }); }},
        {"stops a routine", 1, [](World& w, C) { if (!w.routines_.empty()) RoutineHandle(w.routines_[w.Below(w.routines_.size())]).Stop(); }},
        {"starts a task of {2}", 3, [](World&, C c) { asActor(c, [](Actor& a) { (void)a.Work(); }); }},
        {"lets {2} listen", 3, [](World& w, C c) { asActor(c, [&](Actor& a) { a.ListenTo(w.bell_); }); }},
        {"rings", 2, [](World& w, C) { w.bell_.Raise(); }},
        {"makes an asset", 1, [](World& w, C) { w.engine_.assets.Create<Charm>("Made"); }},
        {"loads an asset", 1, [](World& w, C) { w.engine_.assets.Load<Charm>("Charm"); }},
        {"may quit", 1, [](World& w, C) { if (w.OneIn(8)) w.Quit(); }},
    };
    // clang-format on
    return deeds;
}

inline World::World(uint32_t seed, const std::string& content, Teller tell)
    : random_(seed), tell_(std::move(tell)), engine_({.content = content}) {
    current_ = this;
    EngineConsole::SetSink([this](const ConsoleEntry& entry) { HearConsole(entry.text); });
}

inline World::~World() { EngineConsole::SetSink({}); }

inline std::string World::Play() {
    // PickScene draws from the known scenes and needs at least one, so this must come before the
    // first deed.
    model.Know(engine_.scenes.Create("First"));
    for (int turn = 0; turn < 150 && engine_.IsRunning() && model.Fault().empty(); ++turn) {
        deedsLeft_ = 25;
        if (OneIn(5)) {
            RunFrame();
        } else {
            // Deeds from outside run at depth 1, those in callbacks at 2 or more. The deed that
            // destroys an object relies on this: at depth 1 the object must be gone at once, while
            // deeper down it may survive for now.
            ++depth_;
            DoDeed(nullptr);
            --depth_;
        }
        model.CheckAtRest();
    }
    deedsLeft_ = model.Fault().empty() ? 40 : 0;
    Quit();
    RunFrame();
    // Lets work that is still queued for the main thread finish, so that its keepsakes are gone
    // before the counts are checked.
    MainThreadQueue::Instance().Drain();
    model.CheckAtRest();
    model.CheckNothingIsLeft();
    model.Check(inMemory == 0, "memory is held after the end");
    model.Check(!bell_.HasHandlers(), "a handler has outlived the game");
    return model.Fault();
}

inline void World::RunFrame() {
    Tell("frame {0}", engine_.clock.FrameCount() + 1);
    model.BeginFrame();
    engine_.RunFrame(0.015);
    model.EndFrame();
}

inline void World::Act(const Object* actor, std::string_view occasion, Licence licence) {
    ++depth_;
    // A shared pointer calls its deleter even for null, so the depth is restored on every way out,
    // including the exception at the end.
    const std::shared_ptr<void> leave(nullptr, [this](void*) { --depth_; });
    if (actor) Tell("{0} {1}", *actor, occasion);
    const bool isStep = occasion == "fixed" || occasion == "update" || occasion == "late";
    // Steps come every frame, so they act eight times more rarely: with a calm_ of 5, one wake in
    // 5 acts but one update in 40. An acting callback adds 2 to the depth, so at most six nested
    // callbacks do deeds.
    if (depth_ > 12 || !OneIn(isStep ? 8 * calm_ : calm_)) return;
    ++depth_;
    for (size_t count = 1 + Below(3); count > 0 && deedsLeft_-- > 0; --count) DoDeed(actor);
    if (licence != Licence::CleanUp && OneIn(20)) TryFrame();
    --depth_;
    if (licence == Licence::Anything && OneIn(12)) throw Mischief("mischief");
}

inline void World::DoDeed(const Object* actor) {
    try {
        SceneObject& object = PickObject(actor);
        SceneObject& other = PickObject(actor);
        const std::vector<Component*>& components = object.Components();
        // Component 0 is the transform, chosen only if it is alone. With 3 components, 1 +
        // Below(2) gives 1 or 2.
        Component& component = *components[components.size() > 1 ? 1 + Below(components.size() - 1) : 0];
        const Cast cast{object, other, component, PickScene(object), PickScene(other)};
        const Deed& deed = PickDeed();
        Tell(deed.text, cast.object.Name(), cast.other.Name(), cast.component, cast.scene, cast.otherScene);
        deed.run(*this, cast);
    } catch (const Exception& refusal) {
        Tell("fails: {0}", refusal);
        // A refused deed is normal, but loading a file may fail only because a setter in it has
        // thrown on purpose.
        const bool isFromFile = dynamic_cast<const ContentException*>(&refusal);
        if (isFromFile) model.Check(refusal.Message().ends_with("mischief"), refusal.Message());
    }
}

inline const World::Deed& World::PickDeed() {
    // Draws a deed evenly and keeps it with a chance of its weight in 14, or else draws again.
    // Weight 14 is always kept and weight 1 once in 14 draws; a weight above 14 would gain
    // nothing.
    for (;;)
        if (const Deed& deed = Deeds()[Below(Deeds().size())]; Below(14) < deed.weight) return deed;
}

inline SceneObject& World::PickObject(const Object* near) {
    const auto* const component = dynamic_cast<const Component*>(near);
    // Two times in three the choice stays near the actor. If its object has a parent and a child,
    // then the parent, one of the children and the object itself get a third each.
    if (component && component->GetObject().IsAlive() && !OneIn(3)) {
        Transform& own = component->GetTransform();
        if (own.Parent() && OneIn(3)) return own.Parent()->GetObject();
        if (own.ChildCount() > 0 && OneIn(2)) return own.Child(Below(own.ChildCount())).GetObject();
        return own.GetObject();
    }
    const std::vector<Ref<SceneObject>>& all = model.Objects();
    return all.empty() ? Create() : *all[Below(all.size())];
}

inline Scene World::PickScene(const SceneObject& near) {
    if (OneIn(3)) return near.GetScene();
    if (engine_.scenes.Count() > 0 && !OneIn(8)) return engine_.scenes.At(Below(engine_.scenes.Count()));
    // The model also remembers scenes that have been unloaded, so now and then a deed is tried on
    // one that is gone.
    return model.Scenes()[Below(model.Scenes().size())];
}

inline SceneObject& World::Create() {
    SceneObject& object = engine_.Create(Format("Object {0}", ++names_));
    model.Know(object);
    return object;
}

inline void World::Attach(SceneObject& object, const Ref<Transform>& parent) {
    // BeforeMove must see the old ancestors, which may be condemned, and ExcuseDoomed the new
    // ones, which may be doomed.
    model.BeforeMove(object);
    object.GetTransform().SetParent(parent);
    model.ExcuseDoomed();
}

inline void World::TryFrame() {
    try {
        if (OneIn(2)) {
            // Calls the engine directly, because World::RunFrame would call BeginFrame and
            // overwrite what the model expects of the frame in progress. The engine must refuse
            // with an InvalidOperationException.
            engine_.RunFrame(0.015);
        } else {
            engine_.scenes.LoadNow("Field");
        }
        model.Check(false, "a frame has run within a callback");
    } catch (const InvalidOperationException&) {
    }
}

inline void World::HearConsole(std::string_view text) {
    Tell("console: {0}", text);
    const auto says = [&](std::string_view words) { return text.find(words) != text.npos; };
    // Any other console text is a failure, and the text itself becomes the broken rule. The first
    // words match the message thrown in Act, so the two must change together.
    model.Check(says("mischief") || says("cannot be attached to") || says("cannot start a routine"), text);
}

}  // namespace tessary::engine::lives

#pragma once

#include "engine/scene_object.h"
#include "schema/definition.h"

namespace tessary {

/// Holds the components that exist once per engine. They are on one hidden object, which outlives all scenes and is
/// destroyed with the last of these components. Get it with engine.Get<SharedInstances>().
class SharedInstances {
public:
    static constexpr int32_t SharedGameObjectHideFlags = 61;

    explicit SharedInstances(engine::Engine& engine) : engine_(engine) {}

    /// Returns the instance, which is created on first use. Returns null once the game is ending.
    template <class T>
    engine::Ref<T> SharedInstance() {
        return static_cast<T*>(FindOrCreate(engine::ClassOf<T>()));
    }
    /// Does nothing if there is no T.
    template <class T>
    void DisposeSharedInstance(bool immediate) {
        Dispose(engine::ClassOf<T>(), immediate);
    }

    bool applicationIsQuitting = false;
    Definition definition;  ///< of the game; set by Toolkit::Start

private:
    engine::Component* FindOrCreate(const engine::ClassInfo& type);
    void Dispose(const engine::ClassInfo& type, bool immediate);
    engine::Component* Find(const engine::ClassInfo& type) const;

    engine::Engine& engine_;
    engine::Ref<engine::SceneObject> object_;
    std::vector<engine::Ref<engine::Component>> instances_;  ///< excludes those with a pending destruction
};

/// Runs routines for code that is not a component, or whose object may be deactivated before the routine ends.
class RoutineRunner final : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    /// Does not start the routine once the game is ending. The returned handle is then done.
    static engine::RoutineHandle StartRoutine(engine::Engine& engine, engine::Routine routine);
};

}  // namespace tessary

#pragma once

#include "engine/scene_object.h"

namespace tessary {

/// Holds the components that exist once per engine. They are on one hidden object, which outlives all scenes and is
/// destroyed with the last of these components. Get it with engine.Get<SharedInstances>().
class SharedInstances {
public:
    static constexpr int32_t SharedGameObjectHideFlags = 61;

    explicit SharedInstances(engine::Engine& engine) : engine_(engine) {}

    /// Made when it is first asked for; none once the game is ending.
    template <class T>
    engine::Ref<T> SharedInstance() {
        return static_cast<T*>(FindOrCreate(engine::ClassOf<T>()));
    }
    /// Does nothing when there is no T.
    template <class T>
    void DisposeSharedInstance(bool immediate) {
        Dispose(engine::ClassOf<T>(), immediate);
    }

    bool applicationIsQuitting = false;

private:
    engine::Component* FindOrCreate(const engine::ClassInfo& type);
    void Dispose(const engine::ClassInfo& type, bool immediate);
    engine::Component* Find(const engine::ClassInfo& type) const;

    engine::Engine& engine_;
    engine::Ref<engine::SceneObject> object_;
    std::vector<engine::Ref<engine::Component>> instances_;  ///< without those that wait for their destruction
};

/// Runs routines for code that is no component, or whose object may be deactivated before the routine ends.
class RoutineRunner final : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    /// Starts nothing once the game is ending; the handle then reads as done.
    static engine::RoutineHandle StartRoutine(engine::Engine& engine, engine::Routine routine);
};

}  // namespace tessary

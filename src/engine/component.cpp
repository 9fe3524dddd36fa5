/*
 * Guards what a component may do in each state of its life. Much of it depends on object_, which
 * is null until the constructor has ended, and changes that concern callbacks or routines are
 * handed to the lifecycle.
 */
#include "engine/component.h"

#include <utility>

#include "engine/describe.h"
#include "engine/lifecycle.h"

namespace tessary::engine {

const ClassInfo& Component::Class() {
    static const ClassInfo info = Describe<Component, Object>("OrvelEngine.Component")
                                      .Property<&Component::IsEnabled, &Component::SetEnabled>("enabled")
                                      .Stored()
                                      .Method<&Component::SetEnabled>("SetEnabled", "enabled");
    return info;
}

SceneObject& Component::GetObject() const {
    if (object_) return *object_;
    throw InvalidOperationException("A component has no object before its constructor has ended.");
}

Transform& Component::GetTransform() const { return GetObject().GetTransform(); }

const std::string& Component::Name() const {
    static const std::string none;
    return object_ ? object_->Name() : none;
}

void Component::SetEnabled(bool enabled) {
    // Setting the same value again does nothing. Before the component is awake, only the flag
    // changes and the lifecycle is not told.
    if (std::exchange(isEnabled_, enabled) == enabled) return;
    if (wakeState_ == WakeState::Awake && IsAlive()) GetLifecycle().Refresh(*this);
}

bool Component::IsActive() const { return isEnabled_ && object_ && object_->IsActive() && !isDying_; }

// Unlike IsActive, this ignores isEnabled_ but also refuses a pending destruction. It uses object_
// unchecked, so the component must already have its object.
bool Component::MayBegin() const {
    return object_->IsActive() && !isDying_ && !isDestroyPending_ && !object_->IsDoomed();
}

RoutineHandle Component::StartRoutine(Routine routine) {
    // isEnabled_ is not tested, so a disabled component on an active object can still start
    // routines. A refusal is logged and gives an empty handle instead of an exception.
    if (isDying_ || !object_ || !object_->IsActive()) {
        const std::string text = Format("{0} is not active and cannot start a routine", *this);
        EngineConsole::Write({ConsoleEntryType::Error, text, AsLogContext()});
        return {};
    }
    hasWork_ = true;
    return GetLifecycle().routines.Start(*this, std::move(routine));
}

}  // namespace tessary::engine

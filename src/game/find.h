#pragma once

#include <string_view>

#include "engine/engine.h"

namespace tessary::engine {
struct TextLabel;
}

/// Helpers with which the game's scripts find each other and use content references, which may be empty.
namespace tessary::game {

namespace detail {
template <class T>
struct LastFound {
    explicit LastFound(engine::Engine&) {}
    engine::Ref<T> component;
};
}  // namespace detail

/// Finds the component that a scene has only one of, active or not; none if there is none. The result is cached until
/// it is destroyed, so looking up an existing component is cheap.
template <class T>
engine::Ref<T> FindOne(engine::Engine& engine) {
    engine::Ref<T>& found = engine.Get<detail::LastFound<T>>().component;
    if (!found) found = engine.scenes.FindFirst<T>(engine::Inactive::Include);
    return found;
}

/// On the object itself, else below it, else above it. None for no object.
template <class T>
engine::Ref<T> FindAround(const engine::Ref<engine::SceneObject>& object) {
    if (!object) return nullptr;
    if (const engine::Ref<T> below = object->Get<T>(engine::Where::Children, engine::Inactive::Include)) return below;
    return object->Get<T>(engine::Where::Parents, engine::Inactive::Include);
}

/// The object at that path of names below another one; none when either is missing.
engine::Ref<engine::SceneObject> ChildAt(const engine::Ref<engine::SceneObject>& object, std::string_view path);

/// The T on the object itself. None for no object.
template <class T>
engine::Ref<T> PartOf(const engine::Ref<engine::SceneObject>& object) {
    return object ? object->Get<T>() : nullptr;
}

// These accept none, and write only what is new.
void Show(const engine::Ref<engine::SceneObject>& object, bool isShown);
void Enable(const engine::Ref<engine::Component>& component, bool isEnabled);
void SetText(const engine::Ref<engine::TextLabel>& label, std::string_view text);
void SetText(const engine::Ref<engine::SceneObject>& labelled, std::string_view text);

/// Plays the clip of that path once, at the audio source on the object or above it. Nothing when any is missing.
void PlaySound(const engine::Ref<engine::SceneObject>& object, std::string_view path);

}  // namespace tessary::game

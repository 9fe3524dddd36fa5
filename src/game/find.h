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

/// Returns the scene's only component of this type, active or not, or none. The result is cached until it is destroyed,
/// so looking up an existing component is cheap.
template <class T>
engine::Ref<T> FindOne(engine::Engine& engine) {
    engine::Ref<T>& found = engine.Get<detail::LastFound<T>>().component;
    if (!found) found = engine.scenes.FindFirst<T>(engine::Inactive::Include);
    return found;
}

/// Returns the T on the object itself, on a descendant or on an ancestor, in this order, or none. The object may be
/// none.
template <class T>
engine::Ref<T> FindAround(const engine::Ref<engine::SceneObject>& object) {
    if (!object) return nullptr;
    if (const engine::Ref<T> below = object->Get<T>(engine::Where::Children, engine::Inactive::Include)) return below;
    return object->Get<T>(engine::Where::Parents, engine::Inactive::Include);
}

/// Returns the descendant at a path of names, or none if it does not exist. The object may be none.
engine::Ref<engine::SceneObject> ChildAt(const engine::Ref<engine::SceneObject>& object, std::string_view path);

/// Returns the T on the object itself, or none. The object may be none.
template <class T>
engine::Ref<T> PartOf(const engine::Ref<engine::SceneObject>& object) {
    return object ? object->Get<T>() : nullptr;
}

// The first argument of these may be none. They write only values that have changed.
void Show(const engine::Ref<engine::SceneObject>& object, bool isShown);
void Enable(const engine::Ref<engine::Component>& component, bool isEnabled);
void SetText(const engine::Ref<engine::TextLabel>& label, std::string_view text);
void SetText(const engine::Ref<engine::SceneObject>& labelled, std::string_view text);

/// Plays the clip at this path once, with the audio source on the object or an ancestor. Does nothing if the object,
/// the source or the clip is missing.
void PlaySound(const engine::Ref<engine::SceneObject>& object, std::string_view path);

}  // namespace tessary::game

/*
 * Looks up and changes parts of scene objects that may be missing, so that callers need no checks
 * of their own. Where an object, component or asset is absent, the call returns null or has no
 * effect.
 */
#include "game/find.h"

#include "engine_extras/screen/text_label.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

Ref<SceneObject> ChildAt(const Ref<SceneObject>& object, std::string_view path) {
    const Ref<engine::Transform> child = object ? object->GetTransform().Find(path) : nullptr;
    return child ? &child->GetObject() : nullptr;
}

// Compares the object's own flag, which can be set even while a parent is inactive.
void Show(const Ref<SceneObject>& object, bool isShown) {
    if (object && object->IsActiveSelf() != isShown) object->SetActive(isShown);
}

void Enable(const Ref<engine::Component>& component, bool isEnabled) {
    if (component) component->SetEnabled(isEnabled);
}

// Assigns only a different text, so repeated calls leave the label untouched.
void SetText(const Ref<engine::TextLabel>& label, std::string_view text) {
    if (label && label->text != text) label->text = text;
}

void SetText(const Ref<SceneObject>& labelled, std::string_view text) {
    SetText(PartOf<engine::TextLabel>(labelled), text);
}

// Loads the clip only once a source is found among the parents.
void PlaySound(const Ref<SceneObject>& object, std::string_view path) {
    const Ref<engine::AudioSource> source = object ? object->Get<engine::AudioSource>(engine::Where::Parents) : nullptr;
    if (!source) return;
    if (const auto clip = object->GetEngine().assets.Load<engine::AudioClip>(path)) source->PlayOnce(clip);
}

}  // namespace tessary::game

/*
 * Switches the avatar room between the view of all characters and that of one, and animates its
 * controls. CameraMover reacts to the toggles and the close button by showing and hiding objects
 * and by setting currentLoation, which OnUpdate then follows with the camera. Each change walks
 * the whole data list, so that nothing of a former selection stays behind. SelectedToggle and
 * HighlightButton work on their own, each with the control of its object.
 */
#include "game/world/avatar_room.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/particle_system.h"
#include "engine_extras/screen/elements.h"
#include "game/find.h"
#include "game/screen/motion.h"

namespace tessary::game {
namespace {

using engine::Ref;
using engine::SceneObject;

// A share of 0.75 per second makes the opening fade last 1 / 0.75, about 1.33 seconds.
constexpr float roomFadePerSecond = 0.75f, swellPerSecond = 20;

void ShowCharacter(const CameraMover::Data& entry, bool isShown) {
    const Ref<SceneObject> character = entry.Character();
    // A character that is already in the wanted state is left alone, so its particle plays only on
    // a real change.
    if (!character || character->IsActiveSelf() == isShown) return;
    if (entry.particle) entry.particle->Play();
    character->SetActive(isShown);
}

void AnimateSelection(const CameraMover::Data& entry, bool isSelected) {
    if (entry.animator) entry.animator->Set(engine::HashName(CameraMover::selection), isSelected);
}

}  // namespace

const engine::ClassInfo& CameraMover::Data::Class() {
    static const engine::ClassInfo info = engine::Describe<Data>("Brannock.Avatar.CameraMover.Data")
                                              .Field<&Data::toggle>("toggle")
                                              .Field<&Data::location>("location")
                                              .Field<&Data::animator>("animator")
                                              .Field<&Data::particle>("particle")
                                              .Field<&Data::ui>("ui")
                                              .Field<&Data::objectGroup>("objectGroup");
    return info;
}

Ref<SceneObject> CameraMover::Data::Character() const {
    const Ref<engine::Transform> parent = animator ? animator->GetTransform().Parent() : nullptr;
    return parent ? Ref(parent->GetObject()) : nullptr;
}

const engine::ClassInfo& CameraMover::Class() {
    static const engine::ClassInfo info = engine::Describe<CameraMover, Component>("Brannock.Avatar.CameraMover")
                                              .Field<&CameraMover::closeBtn>("closeBtn")
                                              .Field<&CameraMover::controlGroup>("controlGroup")
                                              .Field<&CameraMover::selectedParticle>("selectedParticle")
                                              .Field<&CameraMover::gridCanvas>("gridCanvas")
                                              .Field<&CameraMover::mainRoomCamera>("mainRoomCamera")
                                              .Field<&CameraMover::startLocaton>("startLocaton")
                                              .Field<&CameraMover::toggleGroup>("toggleGroup")
                                              .Field<&CameraMover::canvasBlock>("canvasBlock")
                                              .Field<&CameraMover::data>("data")
                                              .Field<&CameraMover::cameraSpeed>("cameraSpeed")
                                              .Method<&CameraMover::ShowAllCharacters>("ShowAllCharacters");
    return info;
}

void CameraMover::OnWake() {
    Cover(1);
    for (const Data& entry : data)
        if (entry.toggle) Listen(entry.toggle->onChanged, [this, entry](bool isOn) { OnToggled(entry, isOn); });
    if (closeBtn) Listen(closeBtn->onClicked, [this] { ShowAllCharacters(); });
    ShowAllCharacters();
    // A share of 1 puts the camera on the start place at once. ShowAllCharacters has to run first,
    // because it sets currentLoation.
    MoveCamera(1);
}

void CameraMover::OnStart() { StartRoutine(FadeIn()); }

engine::Routine CameraMover::FadeIn() {
    // Waiting a frame before the first Advance keeps the delta time of the frame in which the
    // routine begins out of the fade.
    co_await engine::NextFrame();
    for (Motion fade(1 / roomFadePerSecond); fade.Advance(GetEngine().clock.DeltaTime());) {
        Cover(1 - fade.Share());
        co_await engine::NextFrame();
    }
}

void CameraMover::Cover(float alpha) const {
    if (!canvasBlock) return;
    canvasBlock->alpha = alpha;
    // Input stays blocked during the whole fade and is let through only when alpha is down to 0.
    canvasBlock->blocksInput = alpha > 0;
}

void CameraMover::OnUpdate() { MoveCamera(std::clamp(GetEngine().clock.DeltaTime() * cameraSpeed, 0.0f, 1.0f)); }

void CameraMover::MoveCamera(float share) const {
    if (!mainRoomCamera || !currentLoation) return;
    engine::Transform& eye = mainRoomCamera->GetTransform();
    eye.SetPosition(glm::mix(eye.Position(), currentLoation->Position(), share));
    eye.SetRotation(glm::normalize(glm::slerp(eye.Rotation(), currentLoation->Rotation(), share)));
}

void CameraMover::OnToggled(const Data& entry, bool isOn) {
    // Only switching on changes the view. Switching off gives this entry its clicks and its
    // default layer back, while the return to all characters is the work of ShowAllCharacters.
    if (isOn) SelectCharacter(entry);
    // The selected toggle ignores clicks. Otherwise a click would switch it off, and leave the panels open without a
    // selected character.
    if (const auto group = entry.toggle ? entry.toggle->GetObject().Get<engine::CanvasGroup>() : nullptr)
        group->blocksInput = !isOn;
    SetLayerChilds(entry.Character(), isOn ? "TransparentFX" : "Default");
}

void CameraMover::SelectCharacter(const Data& entry) {
    ShowControls(true);
    // All flags go off before the chosen one goes on below, so an animator shared by two entries
    // still ends up selected.
    ClearAnimations();
    currentLoation = entry.location;
    SetCharacters(false, entry.Character());
    SetUI(entry);
    ShowCharacter(entry, true);
    AnimateSelection(entry, true);
}

void CameraMover::ShowAllCharacters() {
    ClearUI();
    SetCharacters(true, nullptr);
    ClearAnimations();
    if (toggleGroup) toggleGroup->SwitchAllOff();
    ShowControls(false);
    currentLoation = startLocaton;
}

void CameraMover::ShowControls(bool isShown) const {
    for (const Ref<SceneObject>& object : {gridCanvas, controlGroup, selectedParticle}) Show(object, isShown);
}

void CameraMover::SetCharacters(bool value, const Ref<SceneObject>& selected) {
    // With an empty selected, as ShowAllCharacters passes it, the test leaves out only entries
    // without a character, which ShowCharacter would skip anyway.
    for (const Data& entry : data)
        if (entry.Character() != selected) ShowCharacter(entry, value);
}

void CameraMover::SetUI(const Data& entry) {
    // Hiding everything first matters when entries share an object: it is hidden for all of them
    // and then shown for this one.
    ClearUI();
    Show(entry.ui, true);
    Show(entry.objectGroup, true);
}

void CameraMover::ClearUI() {
    for (const Data& entry : data) {
        Show(entry.ui, false);
        Show(entry.objectGroup, false);
    }
}

void CameraMover::ClearAnimations() {
    for (const Data& entry : data) AnimateSelection(entry, false);
}

void CameraMover::SetLayerChilds(const Ref<SceneObject>& character, std::string_view value) {
    if (!character) return;
    // Inactive parts are included, so that parts shown later are already on the right layer.
    for (const auto& part : character->GetAll<engine::Transform>(engine::Where::Children, engine::Inactive::Include))
        part->GetObject().layer = value;
}

const engine::ClassInfo& SelectedToggle::Class() {
    static const engine::ClassInfo info = engine::Describe<SelectedToggle, Component>("Brannock.Avatar.SelectedToggle")
                                              .Field<&SelectedToggle::unselects>("unselects")
                                              .Field<&SelectedToggle::selects>("selects")
                                              .Method<&SelectedToggle::SetSelect>("SetSelect", "isOn");
    return info;
}

void SelectedToggle::OnWake() {
    if (const auto toggle = GetObject().Get<engine::Toggle>())
        Listen(toggle->onChanged, [this](bool isOn) { SetSelect(isOn); });
}

void SelectedToggle::SetSelect(bool isOn) {
    for (const Ref<SceneObject>& object : selects) Show(object, isOn);
    for (const Ref<SceneObject>& object : unselects) Show(object, !isOn);
}

const engine::ClassInfo& HighlightButton::Class() {
    static const engine::ClassInfo info = engine::Describe<HighlightButton, Component>("Brannock.Utils.HighlightButton")
                                              .Field<&HighlightButton::_scale>("_scale");
    return info;
}

void HighlightButton::OnWake() {
    // The target size is computed from this scale rather than the current one, so repeated presses
    // do not add up.
    _localScale = GetTransform().LocalScale();
    selectable = GetObject().Get<engine::Control>();
}

void HighlightButton::OnLateUpdate() {
    if (!selectable) return;
    // A control that is disabled while pressed shrinks back without waiting for the release.
    if (!selectable->isInteractable) isPointer = false;
    // Unscaled time keeps the effect running while game time is slowed or stopped. At 60 frames
    // per second the share is about 0.33, so a press takes a scale of 1 to 1.067 and then 1.11 on
    // the way to 1.2. A frame of 0.05 seconds or more gets there at once.
    const float share = std::min(1.0f, GetEngine().clock.UnscaledDeltaTime() * swellPerSecond);
    GetTransform().SetLocalScale(glm::mix(GetTransform().LocalScale(), _localScale * (isPointer ? _scale : 1), share));
}

}  // namespace tessary::game

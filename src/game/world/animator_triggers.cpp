/*
 * Turns an animal's state and mode events into animator triggers, and carries the input axis from
 * the peer with input authority to the others. OnStart looks up the components on the same object,
 * and the later methods test each one before use, so an object that lacks some of them is left
 * alone. On a peer without state authority, OnUpdate hands the animator to the replay in every
 * frame.
 */
#include "game/world/animator_triggers.h"

#include "engine/describe.h"
#include "engine_extras/looks/animator.h"
#include "packages/animals/animal_controller.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary::game {

const engine::ClassInfo& Tessary_AnimatorTriggers::Class() {
    using Self = Tessary_AnimatorTriggers;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("Tessary_AnimatorTriggers")
                                              .Method<&Self::HandleStateOn>("HandleStateOn", "o", "b", "l")
                                              .Method<&Self::HandleModeOn>("HandleModeOn", "o", "b", "l")
                                              .Method<&Self::StateOn>("StateOn")
                                              .Method<&Self::StateOnTrigger>("StateOnTrigger")
                                              .Method<&Self::ModeOn>("ModeOn")
                                              .Method<&Self::ModeOnTrigger>("ModeOnTrigger")
                                              .Method<&Self::SetInputAxis>("SetInputAxis", "input")
                                              .Method<&Self::SetInputAxisTrigger>("SetInputAxisTrigger", "input");
    return info;
}

void Tessary_AnimatorTriggers::OnStart() {
    tessarySync = GetObject().Get<TessarySync>();
    animator = GetObject().Get<engine::Animator>();
    animal = GetObject().Get<engine::AnimalController>();
}

void Tessary_AnimatorTriggers::OnUpdate() {
    if (tessarySync && !tessarySync->HasStateAuthority() && animator) replay_.Update(*animator);
}

void Tessary_AnimatorTriggers::HandleStateOn(engine::Ref<engine::Object>, bool, int64_t) {
    if (Name().find("Trainer") != std::string::npos) EngineConsole::Log("calling StateOn");
    if (animator) animator->SetTrigger(TriggerReplay::StateOn);
}

void Tessary_AnimatorTriggers::HandleModeOn(engine::Ref<engine::Object>, bool, int64_t) {
    if (animator) animator->SetTrigger(TriggerReplay::ModeOn);
}

void Tessary_AnimatorTriggers::SetInputAxis(const Vector2& input) {
    // The command runs SetInputAxisTrigger on the other peers. It does not set the sender's own
    // inputAxis.
    if (tessarySync && tessarySync->HasInputAuthority())
        tessarySync->SendCommand<&Tessary_AnimatorTriggers::SetInputAxisTrigger>(*this, MessageTarget::Other, input);
}

void Tessary_AnimatorTriggers::SetInputAxisTrigger(const Vector2& input) {
    // The sum is not finite when either part is NaN or infinite, even for infinity plus minus
    // infinity, which gives NaN. One test thus keeps such values out of inputAxis, which then
    // holds its last input.
    if (animal && std::isfinite(input.x + input.y)) animal->inputAxis = input;
}

}  // namespace tessary::game

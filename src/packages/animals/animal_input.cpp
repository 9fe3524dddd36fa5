/*
 * Turns held keys and the stick into a world direction and writes it to the inputAxis of the
 * animal on the same object. This happens on each update, so a value that other code set earlier
 * is replaced, while one set later in the frame wins. Typing or talking yields a zero axis and
 * also blocks the mode key.
 */
#include "packages/animals/animal_input.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/input.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/screen/event_system.h"
#include "packages/animals/animal_controller.h"
#include "packages/dialogue/dialogue.h"

namespace tessary::engine {

const ClassInfo& AnimalInput::Class() {
    static const ClassInfo info = Describe<AnimalInput, Component>("OrvelEngine.AnimalInput")
                                      .ExecutionOrder(-20)  // before AIControl, which may override the player's input
                                      .Field<&AnimalInput::modeKey>("modeKey")
                                      .Field<&AnimalInput::mode>("mode");
    return info;
}

void AnimalInput::OnUpdate() {
    const Vector3 right = Right();
    const Vector2 axis = ReadAxis();
    // The second vector is the right direction turned by 90 degrees, away from the camera. With a
    // heading of 0, right is (-1, 0) and away is (0, 1), along z.
    Steer(Vector2(right.x, right.z) * axis.x + Vector2(right.z, -right.x) * axis.y);
    if (modeKey == Key::None || !GetEngine().Get<Input>().keys.WentDown(modeKey) || IsBusy()) return;
    const Ref<AnimalController> animal = GetObject().Get<AnimalController>();
    const AnimalMode* const playing = animal ? animal->PlayingMode() : nullptr;
    if (animal && !(playing && playing->id == mode)) animal->ActivateMode(mode);
}

// The animal keeps its last inputAxis, so without this it would walk on.
void AnimalInput::OnDisabled() { Steer({0, 0}); }

bool AnimalInput::IsBusy() const {
    const Dialogue* const dialogue = GetEngine().Find<Dialogue>();
    const Ref<EventSystem> events = EventSystem::Current(GetEngine());
    return (dialogue && dialogue->IsTalking()) || (events && events->IsTyping());
}

Vector3 AnimalInput::Right() const {
    const Ref<Camera> camera = Camera::Main(GetEngine());
    if (camera && !heading) return camera->Right();
    return FromEulerAngles({0, heading.value_or(0), 0}) * Vector3(-1, 0, 0);
}

Vector2 AnimalInput::ReadAxis() const {
    if (IsBusy()) return {0, 0};
    const Buttons<Key>& keys = GetEngine().Get<Input>().keys;
    // Opposite keys cancel out. W and D together give (1, 1), which the controller cuts to length
    // 1, so diagonals are no faster.
    const auto held = [&](Key letter, Key arrow) { return keys.IsHeld(letter) || keys.IsHeld(arrow); };
    return stick + Vector2(held(Key::D, Key::RightArrow) - held(Key::A, Key::LeftArrow),
                           held(Key::W, Key::UpArrow) - held(Key::S, Key::DownArrow));
}

void AnimalInput::Steer(const Vector2& axis) {
    if (const Ref<AnimalController> animal = GetObject().Get<AnimalController>()) animal->inputAxis = axis;
}

}  // namespace tessary::engine

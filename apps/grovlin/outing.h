#pragma once

#include "engine/engine.h"
#include "engine_extras/screen/text_label.h"
#include "game/player/grovlin_item.h"
#include "game/player/trainer.h"
#include "packages/animals/animal_controller.h"
#include "toolkit/sync/tessary_sync.h"

/// What the small scripts share that stand in for the rules of the game: an outing on the hill where trainers arrive.
namespace tessary::outing {

inline constexpr Vector3 middle{420, 2, 465};
inline constexpr float reach = 7;  ///< nothing lies farther from the middle

inline TessarySync& SyncOf(const engine::Component& component) { return *component.GetObject().Get<TessarySync>(); }

/// The name over the head of a trainer or a creature.
inline std::string& NameOf(const engine::Component& figure) {
    return figure.GetObject().Get<engine::TextLabel>(engine::Where::Children, engine::Inactive::Include)->text;
}

/// Over the ground, in x and z.
inline Vector2 Way(const engine::Component& from, const Vector3& to) {
    const Vector3 way = to - from.GetTransform().Position();
    return {way.x, way.z};
}
inline float Distance(const engine::Component& from, const engine::Component& to) {
    return glm::length(Way(from, to.GetTransform().Position()));
}

/// Steers toward the goal, at a share of the full speed, and stops so far before it.
inline void WalkToward(const engine::Component& figure, const Vector3& goal, float pace, float gap) {
    const Vector2 way = Way(figure, goal);
    const float length = glm::length(way);
    figure.GetObject().Get<engine::AnimalController>()->inputAxis = length > gap ? way / length * pace : Vector2(0, 0);
}

}  // namespace tessary::outing

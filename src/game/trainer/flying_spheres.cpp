/*
 * Flies pooled spheres from a point in the world to a control on the screen.
 * CreateTravelingSpheres fills the pool if necessary and starts one routine for each sphere. The
 * routine takes a sphere from pool_, moves it under the canvas, places it anew in each frame, then
 * returns it to the pool and raises the trainer's event.
 */
#include "game/trainer/flying_spheres.h"

#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/screen.h"
#include "game/find.h"
#include "game/screen/motion.h"
#include "game/trainer/trainer.h"
#include "packages/dice.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

namespace {

/// Returns a random offset in x and y, each of up to `reach` in either direction.
Vector3 Scattered(IRandom& random, float reach) {
    // Maps each number from 0 to 1 onto -1 to 1: 0.75 becomes 0.5, which is 0.25 for a reach of
    // 0.5.
    const double x = random.NextDouble(), y = random.NextDouble();
    return Vector3(2 * x - 1, 2 * y - 1, 0) * reach;
}

}  // namespace

void FlyingSpheres::FillPool() {
    // The parent doubles as the mark that the pool has been filled, so repeated calls cost
    // nothing.
    if (poolParent_ || !trainer_.spherePrefab) return;
    poolParent_ = trainer_.GetEngine().Create("SpherePool").GetTransform();
    poolParent_->SetParent(trainer_.GetTransform(), engine::Transform::Keep::LocalValues);
    for (int32_t i = 0; i < trainer_.poolSize; ++i)
        Show(pool_.emplace_back(Instantiate(trainer_.spherePrefab, {.parent = poolParent_})), false);
}

void FlyingSpheres::CreateTravelingSpheres(const Vector3& worldPosition, const Ref<SceneObject>& targetUI,
                                           int32_t count) {
    FillPool();
    if (!targetUI || !poolParent_) return;
    // The spheres start a tenth of a second apart: three of them wait 0, 0.1 and 0.2 seconds.
    for (int32_t i = 0; i < count; ++i) trainer_.StartRoutine(MoveSphereToUI(worldPosition, targetUI, 0.1f * i));
}

/// Moves a sphere across the screen. Its path is computed in the world, where it ends a metre in front of the camera,
/// and each point is projected onto the screen.
engine::Routine FlyingSpheres::MoveSphereToUI(Vector3 from, Ref<SceneObject> targetUI, float delay) {
    co_await engine::Seconds(delay);
    engine::Engine& game = trainer_.GetEngine();
    const Ref<SceneObject> canvas = game.scenes.FindByName("Canvas");
    const Ref<engine::Camera> camera = engine::Camera::Main(game);
    const Ref<engine::Rectangle> target = PartOf<engine::Rectangle>(targetUI);
    if (!canvas || !camera || !target) co_return;
    // When all spheres are in flight, another is created. It joins the pool after its flight, so
    // the pool grows to the largest number in use at once.
    if (pool_.empty()) pool_.emplace_back(Instantiate(trainer_.spherePrefab, {.parent = poolParent_}));
    const Ref<SceneObject> sphere = pool_.back();
    pool_.pop_back();
    sphere->GetTransform().SetParent(canvas->GetTransform(), engine::Transform::Keep::LocalValues);
    sphere->SetActive(true);
    Enable(sphere->Get<engine::Renderer>(), true);
    Enable(sphere->Get<engine::Image>(), true);

    engine::Screen& screen = game.Get<engine::Screen>();
    // Computed anew whenever it is needed, because the camera and the control may move during the
    // flight.
    const auto goal = [&] { return camera->ScreenToWorld(Vector3(screen.BoxOf(*target).middle, 1)); };
    const Vector3 start = from + Scattered(game.Get<engine::Dice>(), 0.5f);
    const Vector3 middle = (start + goal()) / 2.0f + Scattered(game.Get<engine::Dice>(), 1);
    for (Motion flight(trainer_.sphereTravelTime);
         sphere && camera && target && flight.Advance(game.clock.DeltaTime());) {
        const float eased = 1 - std::pow(1 - flight.Share(), 3.0f), turn = 10 * flight.Elapsed();
        // The limit keeps the first half from running past the middle: at a share of 0.4, eased is
        // 0.784 and its double 1.568.
        const Vector3 place = flight.Share() < 0.5f ? glm::mix(start, middle, std::min(2 * eased, 1.0f))
                                                    : glm::mix(middle, goal(), 2 * eased - 1);
        const Vector3 point = camera->WorldToScreen(place + Vector3(std::sin(turn), std::cos(turn), 0) * 0.1f);
        // The sphere shrinks as it flies. A point behind the camera has no valid place on the
        // screen, so the sphere gets a scale of 0 there and is not moved.
        sphere->GetTransform().SetLocalScale(Vector3(point.z > 0 ? 1 - eased : 0));
        if (const auto rectangle = sphere->Get<engine::Rectangle>(); rectangle && point.z > 0)
            screen.MoveTo(*rectangle, Vector2(point));
        co_await engine::NextFrame();
    }
    // A destroyed sphere neither returns to the pool nor raises the event. If only the camera or
    // the control has disappeared, the flight ends early but both still happen.
    if (!sphere) co_return;
    sphere->SetActive(false);
    sphere->GetTransform().SetParent(poolParent_, engine::Transform::Keep::LocalValues);
    pool_.push_back(sphere);
    trainer_.OnFloatingSpheresReceived.Raise();
}

}  // namespace tessary::game

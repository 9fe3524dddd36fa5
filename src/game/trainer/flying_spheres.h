#pragma once

#include <vector>

#include "engine/scene_object.h"

namespace tessary::game {

class MPlayerController;

/// The spheres that carry experience to a control on the screen. It owns their pool, because a sphere must return to it
/// after each flight. The trainer has the settings, and ends the flights when it is destroyed.
class FlyingSpheres {
public:
    explicit FlyingSpheres(MPlayerController& trainer) : trainer_(trainer) {}
    FlyingSpheres(const FlyingSpheres&) = delete;

    /// Creates the spheres in advance. Does nothing if they exist or the trainer has no template for them.
    void FillPool();
    void CreateTravelingSpheres(const Vector3& worldPosition, const engine::Ref<engine::SceneObject>& targetUI,
                                int32_t count);

private:
    engine::Routine MoveSphereToUI(Vector3 from, engine::Ref<engine::SceneObject> targetUI, float delay);

    MPlayerController& trainer_;
    engine::Ref<engine::Transform> poolParent_;
    std::vector<engine::Ref<engine::SceneObject>> pool_;
};

}  // namespace tessary::game

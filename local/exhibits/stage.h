#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/engine.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/looks/light.h"
#include "game/world/land.h"

/// The gallery's views of the world, and the stage that shows them. The display tests and benchmarks use them too.
///
///     Stage stage(engine);
///     stage.Show(Meadow("dusk", 18.2f, 202));
namespace tessary::gallery {

/// The values of an animator's parameters "State" and "Mode". The default is the resting pose.
struct Act {
    int32_t state = 0, mode = 0;
};

/// An object that a view puts on the ground.
struct Actor {
    std::string body;  ///< a template in looks/
    float x, z, turn;
    Act act;
    float size = 1;
};

/// Describes one picture: the land, the time of day, the camera and at least one actor.
struct View {
    std::string name, land;
    float hour, sunTurn;
    Vector3 eye, aim;  ///< relative to the ground under the first actor
    float fieldOfView;
    std::vector<Actor> actors;
    bool hasFarGrass = true, hasNearGrass = true;
    std::optional<float> level;  ///< the height of the ground, if the ground is not the terrain
};

/// Returns all views, in the order in which the gallery shows them.
std::vector<View> Views();
/// The trainer and the companion in the gallery's own meadow.
View Meadow(std::string name, float hour, float sunTurn, bool hasFarGrass = true, bool hasNearGrass = true);
/// The trainer and the companion in the game's land. `placeAndTurn` holds x, z and the heading in degrees.
View InTheLand(std::string name, float hour, Vector3 placeAndTurn);
/// Rows of creatures and trainers in their poses.
View Poses();

/// Shows one view at a time. It creates the camera and the sun, and replaces the land and the actors for each view.
class Stage {
public:
    explicit Stage(engine::Engine& engine);

    /// Runs frames until the grass has grown and all actors are in their poses.
    void Show(const View& view);

    // These two need a view to be shown.
    Vector3 Ground(float x, float z) const;
    void SetHour(float hour);

    engine::Camera& camera;
    engine::Light& sun;
    engine::Ref<game::Land> land;
    std::vector<engine::Ref<engine::SceneObject>> actors;

private:
    engine::SceneObject& Copy(const std::string& path, const engine::Placement& placement = {});
    void Build(const std::string& name);
    void Put(const Actor& actor);

    engine::Engine& engine_;
    engine::Ref<engine::SceneObject> grass_;
    std::string landName_;
    float sunTurn_ = 0;
    std::optional<float> level_;
};

}  // namespace tessary::gallery

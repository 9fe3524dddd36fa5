/*
 * Describes pictures of the world as plain data and puts them on a stage one at a time. Views
 * lists them, and helpers such as Walk and InTheLand derive the camera and the shared actors from
 * a place and a heading. Stage::Show rebuilds land and grass only when the land's name changes,
 * then sets light and camera, replaces the actors and runs frames until the picture has settled.
 * The camera is placed relative to the first actor, so the order of a view's actors matters.
 */
#include "local/exhibits/stage.h"

#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/figure.h"
#include "engine_extras/looks/material.h"
#include "game/world/grass.h"

namespace tessary::gallery {
namespace {

// Each pair is state, then mode. Attacking, casting and hurt share state 0 with resting and differ
// only in the mode.
constexpr Act resting{0, 0}, walking{1, 0}, attacking{0, 1}, casting{0, 2}, hurt{0, 3}, fallen{10, 0};

/// Returns a view of trainer and companion, over the trainer's shoulder.
View Walk(std::string name, std::string land, float hour, float sunTurn, Vector3 placeAndTurn,
          std::vector<Actor> others) {
    // `placeAndTurn` is not a point: its y is the world's z, and its z is the heading in degrees.
    const Quaternion turn = engine::FromEulerAngles({0, placeAndTurn.z, 0});
    // The companion's offset turns with the heading. In Meadow, with x 1.53 and heading 0, it
    // stands at x 2.88 and z 0.9.
    const Vector3 beside = turn * Vector3(1.35f, 0, 0.9f);
    // The pair goes to the front because Show measures the camera from the first actor, here the
    // trainer.
    others.insert(others.begin(),
                  {{"bodies/trainer", placeAndTurn.x, placeAndTurn.y, placeAndTurn.z + 8},
                   {"bodies/sprig", placeAndTurn.x + beside.x, placeAndTurn.y + beside.z, placeAndTurn.z - 30}});
    // Eye and aim turn with the heading too, so the pair is framed alike whichever way it faces.
    return {name, land, hour, sunTurn, turn * Vector3(1.3f, 2.5f, -6.6f), turn * Vector3(0, 1.55f, 3), 44, others};
}

/// Rows of the wild creatures that live beyond the first meadow, in their poses.
View WildPoses() {
    View view{"wild_poses", "gallery/Parade", 10, 165, {0, 6.6f, -10.4f}, {0, 0.4f, 2.8f}, 33};
    // Column 0 comes first so that the camera is centred on the first burdock, at x 0. The first
    // element also spells out std::pair, from which the type of the braced ones is deduced.
    for (const auto& [column, act] :
         {std::pair(0.0f, attacking), {-2.0f, fallen}, {-1.0f, hurt}, {1.0f, walking}, {2.0f, resting}}) {
        // The rows get wider with distance: the fallen column, at -2, stands at x -3.4, -4.6 and
        // -5.8 from front to back.
        view.actors.push_back({"bodies/burdock", 1.7f * column, -2.6f, 215, act});
        view.actors.push_back({"bodies/russet", 2.3f * column, 1.4f, 225, act});
        view.actors.push_back({"bodies/cairn", 2.9f * column, 5.8f, 215, act});
    }
    return view;
}

View Island() {
    View view = Walk("island", "templates/Land", 10, 60, {203, 15.5f, 0}, {});
    // Replaces the terrain's height for the camera and the actors alike, so the trainer stands at
    // -300 and the eye is at -297.5.
    view.level = -300;
    return view;
}

}  // namespace

View Meadow(std::string name, float hour, float sunTurn, bool hasFarGrass, bool hasNearGrass) {
    // The places of these actors are absolute, so they stay put if the trainer is moved.
    View view = Walk(name, "gallery/Meadow", hour, sunTurn, {1.53f, 0, 0},
                     {{"bodies/mossback", 6.5f, 6.4f, 200},
                      {"bodies/apple", 4.5f, 3, 20},
                      {"bodies/coin", 2.2f, 4.2f, 30},
                      {"bodies/coin", 2.4f, 5.3f, 55},
                      {"bodies/coin", 2.6f, 6.4f, 80}});
    view.hasFarGrass = hasFarGrass;
    view.hasNearGrass = hasNearGrass;
    return view;
}

// The other inhabitants stand at the same places in all these views; only the trainer, the
// companion and the camera move.
View InTheLand(std::string name, float hour, Vector3 placeAndTurn) {
    return Walk(name, "templates/Land", hour, 60, placeAndTurn,
                {{"bodies/guide", 429.2f, 461.7f, 290},
                 {"bodies/mark", 429.2f, 461.7f, 0},
                 {"bodies/keeper", 452, 480.4f, 200},
                 {"bodies/mossback", 500, 463, 250},
                 {"bodies/mossback", 581, 466, 270, resting, 1.5f},
                 {"bodies/burdock", 499, 513, 200},
                 {"bodies/russet", 510, 404, 350},
                 {"bodies/cairn", 352, 322, 30},
                 {"bodies/blowball", 436, 456, 60},
                 {"bodies/blowball", 445, 454, 200},
                 {"bodies/apple", 517.5f, 477.5f, 0}});
}

View Poses() {
    // The first actor is the sprig at x -0.1, so an eye offset of 0.1 puts the camera at x 0.
    View view{"poses", "gallery/Parade", 10, 165, {0.1f, 5.4f, -9.6f}, {0.1f, 0.85f, 2.8f}, 30.5f};
    float i = 0;
    for (const Act act : {fallen, hurt, attacking, walking, resting}) {
        view.actors.push_back({"bodies/sprig", -0.1f + 1.12f * i, -1.9f, 215, act});
        view.actors.push_back({"bodies/mossback", -5.3f + 2.65f * i, 3.1f, 225, act});
        // Trainers appear only in the last three poses, at x -4.25, -3 and -1.75, which keeps them
        // to the left of the sprigs that start at -0.1 in the same row.
        if (i >= 2) view.actors.push_back({"bodies/trainer", -6.75f + 1.25f * i, -1.9f, 215, act});
        ++i;
    }
    return view;
}

// In the views written out here, eye and aim are offsets from the first actor. In "fight" that is
// the sprig at x 9.65 and z 0.9, so the camera is at x 9.5 and z -4.4.
std::vector<View> Views() {
    // clang-format off
    return {
        Meadow("day", 9, 70),
        Meadow("dusk", 18.2f, 202),
        Meadow("night", 22, 70),
        {"fight", "gallery/Meadow", 15.5f, 70, {-0.15f, 1.75f, -5.3f}, {-0.8f, 1, 0.1f}, 39,
         {{"bodies/sprig", 9.65f, 0.9f, -122, attacking}, {"bodies/mossback", 7.45f, 1.15f, 128, hurt},
          {"bodies/trainer", 11.3f, 2.2f, -125, attacking}, {"effects/spark", 7.45f, 1.15f, 100}}},
        {"creatures", "gallery/Clearing", 10, 165, {0.25f, 1.45f, -6.65f}, {0.25f, 1, 0.55f}, 27,
         {{"bodies/sprig", -0.25f, -0.55f, 182}, {"bodies/trainer", -1.75f, 0, 172}, {"bodies/mossback", 1.65f, 0.2f, 200},
          {"bodies/coin", 0.55f, -1.5f, 200}, {"bodies/apple", -1, -1.45f, 180}, {"bodies/gem", -2.3f, -1.3f, 0}}},
        {"stonefall", "templates/Land", 15.5f, 60, {-0.6f, 1.75f, -5.6f}, {0.9f, 1, 0.1f}, 39,
         {{"bodies/sprig", 350.6f, 321.6f, 80, hurt}, {"bodies/cairn", 353.4f, 322, 262, casting},
          {"effects/stone", 350.1f, 320.6f, 20}, {"effects/stone", 351.4f, 321, 80}, {"effects/stone", 350.9f, 322.6f, 50}}},
        {"finds", "gallery/Clearing", 10, 165, {0, 1.1f, -4}, {0, 0.35f, 0}, 30,
         {{"bodies/armor", 0.1f, -1.5f, 195}, {"bodies/greenleaf", -1.3f, -1.5f, 180}, {"bodies/shinyleaf", -0.65f, -1.5f, 180},
          {"bodies/blueprint", 0.75f, -1.5f, 180}, {"bodies/booster", 1.4f, -1.5f, 180}}},
        Poses(),
        WildPoses(),
        InTheLand("arrival", 12, {420, 465, 90}),
        InTheLand("shop", 22, {448.7f, 475, 8}),
        InTheLand("home", 18.2f, {512, 470.3f, 270}),
        InTheLand("warning", 14, {539, 461.5f, 90}),
        InTheLand("pond", 16.5f, {513, 460, 170}),
        InTheLand("crossroads", 11, {483, 466, 80}),
        InTheLand("burr_patch", 10, {498.5f, 501, 0}),
        InTheLand("den", 17, {506, 414, 165}),
        InTheLand("stone_ring", 21, {351, 335, 180}),
        InTheLand("dawn", 6.3f, {338, 270, 15}),
        Island(),
        Meadow("grass_without", 9, 70, false, false),
        Meadow("grass_far", 9, 70, true, false),
        Meadow("grass_near", 9, 70, false, true)};
    // clang-format on
}

// Camera and sun are created once and serve all views. They use the parameter because `engine_` is
// declared after them and is not bound yet.
Stage::Stage(engine::Engine& engine)
    : camera(engine.Create("Camera").Add<engine::Camera>()),
      sun(engine.Create("Sun").Add<engine::Light>()),
      engine_(engine) {}

void Stage::Show(const View& view) {
    if (view.land != landName_) Build(view.land);
    // Set for each view, because views of one land share the same grass and the previous one may
    // have switched it off.
    grass_->Get<game::InstancedIndirectGrassRenderer>()->SetEnabled(view.hasFarGrass);
    grass_->Get<game::Near_InstancedIndirectGrassRenderer>()->SetEnabled(view.hasNearGrass);
    // Turn and level must be stored before SetHour and Ground, which read them.
    sunTurn_ = view.sunTurn;
    level_ = view.level;
    SetHour(view.hour);
    const Vector3 ground = Ground(view.actors.front().x, view.actors.front().z);
    camera.GetTransform().SetPosition(ground + view.eye);
    camera.LookAt(ground + view.aim);
    camera.fieldOfView = view.fieldOfView;

    // The exchange empties the member first, so `actors` does not hold objects that are being
    // destroyed.
    for (const engine::Ref<engine::SceneObject>& actor : std::exchange(actors, {})) engine::DestroyNow(actor);
    for (int i = 0; i < 12; ++i) engine_.RunFrame(0.25);  // so that the fireflies appear
    // Actors are added after the three seconds of frames above, so that those do not advance their
    // poses. The 0.14 seconds below are for the actors.
    for (const Actor& actor : view.actors) Put(actor);
    for (int i = 0; i < 7; ++i) engine_.RunFrame(0.02);
}

// Tests whether a level is set and not its value, so a level of 0 counts too.
Vector3 Stage::Ground(float x, float z) const { return level_ ? Vector3(x, *level_, z) : land->At(x, z); }

void Stage::SetHour(float hour) {
    sun.SetHour(hour, sunTurn_);
    // Both limits belong to the night: the dusk views at 18.2 have their lights on, and the dawn
    // view at 6.3 does not.
    const bool isNight = hour >= 18 || hour <= 5.5f;
    land->nightlights->SetActive(isNight);
    // The material comes from the assets and not from the land, so it keeps its keyword between
    // views and must be switched both ways.
    engine_.assets.Load<engine::Material>("looks/palette/lamp")->keywords.assign(isNight, "_EMISSION");
}

engine::SceneObject& Stage::Copy(const std::string& path, const engine::Placement& placement) {
    return engine::Instantiate(engine_.assets.Load<engine::SceneObject>(path), placement);
}

void Stage::Build(const std::string& name) {
    engine::DestroyNow(grass_);
    // There is no land before the first view.
    if (land) engine::DestroyNow(land->GetObject());
    grass_ = Copy("templates/Grass");
    // Stores the name as well, so that Show skips the next build for the same land.
    land = Copy(landName_ = name).Get<game::Land>();
    // Frames of zero length let the grass finish its work without moving time on. The loop also
    // ends when RunFrame returns false.
    for (const auto& renderer : grass_->GetAll<game::GrassRenderer>())
        while (!renderer->IsIdle() && engine_.RunFrame(0)) continue;
}

void Stage::Put(const Actor& actor) {
    engine::SceneObject& object =
        Copy("looks/" + actor.body, {Ground(actor.x, actor.z), engine::FromEulerAngles({0, actor.turn, 0})});
    object.GetTransform().SetLocalScale(Vector3(actor.size));
    auto& animator = object.Add<engine::Animator>();
    // Both parameters are set before the figure advances, so that its first pose is already the
    // requested one.
    animator.Add("State", actor.act.state);
    animator.Add("Mode", actor.act.mode);
    if (const auto figure = object.Get<engine::Figure>()) figure->Advance();  // so that its pose begins now
    // Show destroys what is listed here before it places the next view's actors.
    actors.push_back(object);
}

}  // namespace tessary::gallery

/*
 * Turns lists of numbers into scene objects once, on wake. Each list has a Put method that
 * computes places and angles; most things then pass through FindKind, which loads the template,
 * and Put, which creates the instance under this object. Grass takes another path: PutGrass only
 * configures a tile, which scatters its own positions. Nothing here uses a random generator;
 * variation comes from sines, fractions and the seeds in the rows.
 */
#include "game/world/land.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/looks/light.h"
#include "foundation/numbers.h"
#include "game/world/grass_tile.h"

namespace tessary::game {
namespace {

using engine::Ref;
using engine::SceneObject;

constexpr float wallHeight = 200, wallThickness = 2;
// Rails have a scale of 1 at a span of fenceLength. longestFence limits hedges too, so that one
// wrong corner cannot create a huge number of objects.
constexpr float fenceLength = 2.4f, longestFence = 2000, hedgeLength = 5;
constexpr float islandGrassRadius = 12.6f;
constexpr float largestPatchCount = 1000;

}  // namespace

const engine::ClassInfo& Land::Class() {
    static const engine::ClassInfo info = engine::Describe<Land, Component>("Land")
                                              .Requires<engine::Terrain>()
                                              .Field<&Land::hasOnlySolids>("hasOnlySolids")
                                              .Field<&Land::nightlights>("nightlights")
                                              .Field<&Land::bounds>("bounds")
                                              .Field<&Land::fences>("fences")
                                              .Field<&Land::grass>("grass")
                                              .Field<&Land::things>("things")
                                              .Field<&Land::patches>("patches")
                                              .Field<&Land::islands>("islands")
                                              .Field<&Land::islandThings>("islandThings");
    return info;
}

// Gets the terrain from the object instead of terrain_, so it does not depend on OnWake.
Vector3 Land::At(float x, float z) const { return {x, GetObject().Get<engine::Terrain>()->Height(x, z), z}; }

void Land::OnWake() {
    // PutPatch and PutGrass read terrain_, so it must be set before the lists are processed.
    terrain_ = GetObject().Get<engine::Terrain>();
    if (!bounds.empty() && IsWhole(bounds, 4, "bounds")) PutWalls();
    // Neighbouring runs share a corner: a row of 6 numbers gives 2 runs, and a row of fewer than 4
    // gives none. Writing i + 3 avoids a subtraction from the unsigned size, which would wrap
    // around for a short row.
    for (const Row& fence : fences)
        for (size_t i = 0; i + 3 < fence.size(); i += 2)
            PutFence({fence[i], fence[i + 1]}, {fence[i + 2], fence[i + 3]});
    PutThings(things, {});
    for (const auto& [name, rows] : patches)
        if (const Ref<SceneObject> kind = FindKind(name))
            for (const Row& patch : rows)
                if (IsWhole(patch, 6, name)) PutPatch(kind, patch);
    for (const Row& tile : grass)
        if (IsWhole(tile, 5, "grass")) PutGrass({tile[0], 0, tile[1]}, {tile[2], 0, tile[3]}, tile[4], true);
    for (const Row& island : islands) {
        if (!IsWhole(island, 3, "islands")) continue;
        // reach has no height, so the island's grass is flat at the y of its top.
        const Vector3 top(island[0], island[1], island[2]), reach(islandGrassRadius, 0, islandGrassRadius);
        PutThings(islandThings, top);
        PutGrass(top - reach, top + reach, 1, false);
    }
}

bool Land::IsWhole(const Row& row, size_t length, std::string_view list) const {
    if (row.size() < length)
        EngineConsole::Warning(
            Format("{0}: a row of \"{1}\" needs {2} numbers, and is left out", Name(), list, length));
    return row.size() >= length;
}

SceneObject& Land::AddChild(std::string name) const {
    SceneObject& child = GetEngine().Create(std::move(name));
    child.GetTransform().SetParent(GetTransform());
    return child;
}

/// Returns the template of a kind of thing. Returns none if there is no such template, or if hasOnlySolids is set and
/// it has no collider.
Ref<SceneObject> Land::FindKind(const std::string& kind) const {
    const Ref<SceneObject> found = GetEngine().assets.Load<SceneObject>("looks/bodies/" + kind);
    if (!found) EngineConsole::Warning(Format("{0}: there is no template \"looks/bodies/{1}\"", Name(), kind));
    // Inactive children count as well. If hasOnlySolids is set, a kind without a collider becomes
    // null without a warning, and Put then ignores it.
    const bool isSolid = found && found->Get<engine::Collider>(engine::Where::Children, engine::Inactive::Include);
    return isSolid || !hasOnlySolids ? found : nullptr;
}

void Land::Put(const Ref<SceneObject>& kind, const Vector3& place, const Vector3& angles, const Vector3& size) const {
    if (!kind) return;
    SceneObject& thing = engine::Instantiate(kind, {place, engine::FromEulerAngles(angles), GetTransform()});
    thing.GetTransform().SetLocalScale(size);
    if (!nightlights) return;
    for (const Ref<engine::Light>& lamp :
         thing.GetAll<engine::Light>(engine::Where::Children, engine::Inactive::Include))
        lamp->GetTransform().SetParent(nightlights->GetTransform());
}

void Land::PutWalls() const {
    const Vector3 least(bounds[0], 0, bounds[1]), greatest(bounds[2], 0, bounds[3]), inside = greatest - least;
    for (const Vector3 side : {Vector3(-1, 0, 0), Vector3(1, 0, 0), Vector3(0, 0, -1), Vector3(0, 0, 1)}) {
        engine::Collider& wall = AddChild("Wall").Add<engine::Collider>();
        // If the bounds go from -50 to 50 both ways, the wall at the minimum x has its centre at x
        // = -51 and is 2 thick, so its inner face is exactly at -50. It is 104 long in z, so that
        // the walls overlap at the corners. With its centre at y = 0, it reaches 100 up and 100
        // down.
        wall.center = (least + greatest + side * (inside + wallThickness)) / 2.0f;
        wall.size = glm::mix(inside + 2 * wallThickness, Vector3(wallThickness), glm::abs(side));
        wall.size.y = wallHeight;
        const Vector3 halfLength = (Vector3(1, 0, 1) - glm::abs(side)) * wall.size / 2.0f;
        PutHedge(wall.center - halfLength, wall.center + halfLength);
    }
}

void Land::PutHedge(const Vector3& from, const Vector3& to) const {
    const float length = glm::distance(from, to), count = std::ceil(length / hedgeLength);
    // The negated comparison also refuses NaN. A length of 0 gives a count of 0, so the loop does
    // not run and foot never divides by it.
    if (!(length < longestFence)) return;
    const Ref<SceneObject> hedge = FindKind("hedge");
    // The z difference is reversed because a positive turn about y carries the x axis towards -z.
    // A hedge that runs towards +z gets a turn of -90.
    const float turn = glm::degrees(std::atan2(from.z - to.z, to.x - from.x));
    const auto foot = [&](float i) { return At(glm::mix(from.x, to.x, i / count), glm::mix(from.z, to.z, i / count)); };
    for (float i = 0; i < count; ++i) {
        const float slope = glm::degrees(std::atan2(foot(i + 1).y - foot(i).y, length / count));
        Put(hedge, foot(i + 0.5f), {0, turn, slope}, {1, 1 + 0.2f * std::sin(i * 2.4f), 1});
    }
}

/// Creates a fence. The rails, whose model is aligned with x, follow the slope. The posts between them are upright.
void Land::PutFence(const Vector2& from, const Vector2& to) const {
    // A length of 10 gives 4 spans of 2.5. A length of 1 would round to 0 spans; the minimum of 1
    // prevents a division by zero.
    const float length = glm::distance(from, to), count = std::max(std::round(length / fenceLength), 1.0f);
    if (!(length > 0 && length < longestFence)) return;
    const Ref<SceneObject> post = FindKind("post"), rails = FindKind("rails");
    const auto foot = [&](float i) { return At(glm::mix(from.x, to.x, i / count), glm::mix(from.y, to.y, i / count)); };
    const float turn = glm::degrees(std::atan2(from.y - to.y, to.x - from.x));
    // Includes i == count, because the last span needs a post at its end too. The posts lean by at
    // most 2 degrees.
    for (float i = 0; i <= count; ++i) Put(post, foot(i), {0, turn, 2 * std::sin(i * 2.4f)}, Vector3(1));
    for (float i = 0; i < count; ++i) {
        const Vector3 way = foot(i + 1) - foot(i);
        const float slope = glm::degrees(std::atan2(way.y, length / count));
        // Places the rails midway between the two feet, not on the ground at mid-span, so that
        // they line up with both posts even over a bump. A level span of 2.5 stretches them by 2.5
        // / 2.4, about 1.04.
        Put(rails, foot(i) + way / 2.0f, {0, turn, slope}, {glm::length(way) / fenceLength, 1, 1});
    }
}

void Land::PutThings(const RowsByKind& all, const std::optional<Vector3>& island) const {
    for (const auto& [name, rows] : all) {
        const Ref<SceneObject> kind = FindKind(name);
        for (const Row& row : rows) {
            // Rows are checked even if the kind is null, so their warnings still appear.
            if (!IsWhole(row, 4, name)) continue;
            // On an island the height is that of its top, not of the terrain below it.
            Vector3 place = island ? *island + Vector3(row[0], 0, row[1]) : At(row[0], row[1]);
            if (row.size() > 4) place.y = row[4];
            Put(kind, place, {0, row[2], 0}, Vector3(row[3]));
        }
    }
}

/// Arranges things in a spiral like the seeds of a sunflower. It is even, has no visible pattern, and is the same on
/// every peer.
void Land::PutPatch(const Ref<SceneObject>& kind, const Row& patch) const {
    const float count = std::min(patch[3], largestPatchCount), seed = patch[4];
    for (float i = 0; i < count; ++i) {
        const float h = glm::fract(0.618034f * (i + 1) + 0.37f * seed),
                    g = glm::fract(0.754878f * (i + 1) + 0.21f * seed);
        // The square root keeps the density even: about a quarter of the things are within half
        // the radius. Since h is below 1, the distance never exceeds the radius.
        const float angle = 2.4f * i + seed, distance = patch[2] * std::sqrt((i + h) / count);
        const float x = patch[0] + distance * std::sin(angle), z = patch[1] + distance * std::cos(angle);
        const float size = patch[5] * (0.8f + 0.4f * g);
        // Larger things stay farther from paths: a size of 1 asks for 1.36, which is raised to
        // 1.7. The upper limit is below FarFromPaths, so a thing at least that far away is not
        // refused. Refused things are not replaced, so a patch can have fewer than count.
        const float room = std::clamp(1.36f * size, 1.7f, engine::Terrain::FarFromPaths - 0.1f);
        if (terrain_->DistanceToPath(x, z) >= room) Put(kind, At(x, z), {0, 360 * g, 0}, Vector3(size));
    }
}

void Land::PutGrass(const Vector3& least, const Vector3& greatest, float seed, bool isOnTerrain) const {
    if (hasOnlySolids) return;
    SceneObject& object = AddChild("Grass tile");
    object.SetActive(false);  // because a tile passes its grass to the renderers when it is enabled
    auto& tile = object.Add<InstancedIndirectGrassPosDefine>();
    tile.terrain = isOnTerrain ? terrain_ : nullptr;
    tile.maxMins = {least.x, least.y, least.z, greatest.x, greatest.y, greatest.z};
    // With a seed of 0 the tile stays empty, because it gets no stored positions either.
    tile.seed = SaturateCast<int32_t>(seed);
    object.SetActive(true);
}

}  // namespace tessary::game

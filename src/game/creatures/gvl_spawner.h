#pragma once

#include "engine/stored_event.h"
#include "game/items/grovlin_item.h"

namespace tessary::game {

/// Where a wild creature comes from. It stands in the scene of the game server; each creature that dies asks for the
/// next one.
class GvlSpawner : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    /// One creature at this place, with full Health and Mana.
    void Spawn();

    engine::Ref<engine::SceneObject> templateToSpawn;
    int32_t level = 1;
    engine::Ref<engine::SceneObject> wayPoint1;  ///< where their patrol begins
    std::vector<GvlItem> items;                  ///< their drop table
};

/// Lets a scene say what happens in its first frame, such as the first Spawn.
struct SceneStart : engine::Component {
    static const engine::ClassInfo& Class();
    void OnStart() override { onStarted.Raise(); }

    engine::StoredEvent<> onStarted;
};

}  // namespace tessary::game

#pragma once

#include "engine/stored_event.h"
#include "game/items/grovlin_item.h"

namespace tessary::game {

/// Spawns wild creatures. It is part of the game server's scene; each creature that dies requests the next one.
class GvlSpawner : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    /// Creates a creature at the spawner's position, with full Health and Mana.
    void Spawn();

    engine::Ref<engine::SceneObject> templateToSpawn;
    int32_t level = 1;
    engine::Ref<engine::SceneObject> wayPoint1;  ///< the first way point of the creatures' patrol
    std::vector<GvlItem> items;                  ///< the drop table of the creatures
};

/// Raises an event in a scene's first frame, for actions such as the first Spawn.
struct SceneStart : engine::Component {
    static const engine::ClassInfo& Class();
    void OnStart() override { onStarted.Raise(); }

    engine::StoredEvent<> onStarted;
};

}  // namespace tessary::game

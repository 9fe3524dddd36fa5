#include "game/start.h"

#include "engine/engine.h"
#include "game/classes.h"
#include "game/templates.h"
#include "game_schema/definition.h"
#include "interpolation/interpolation_settings.h"
#include "toolkit/templates/sync_config_registry.h"
#include "toolkit/toolkit.h"

namespace tessary::game {

void Start(engine::Engine& engine) {
    RegisterGameClasses();
    Toolkit::Start(engine, game_schema::definition);
    // The project file does not preload them, because the servers read it too, and have no classes of the game.
    engine.assets.LoadOrThrow<StoredSyncConfigs>("configs/registry");
    engine.Get<TessarySyncConfigRegistry>().RegisterStored();

    BakedRows rows = TemplateRows();
    rows.positionInterpolation = engine.assets.LoadOrThrow<InterpolationSettings>("settings/position_interpolation");
    rows.otherInterpolation = engine.assets.LoadOrThrow<InterpolationSettings>("settings/interpolation");
    engine.Get<BakedScripts>().Register(rows);
}

}  // namespace tessary::game

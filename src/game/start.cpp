#include "game/start.h"

#include "engine/engine.h"
#include "game/classes.h"
#include "game/templates.h"
#include "game_schema/definition.h"
#include "interpolation/interpolation_settings.h"
#include "toolkit/templates/sync_config_registry.h"
#include "toolkit/toolkit.h"

namespace tessary::game {
namespace {

template <class T>
engine::Ref<T> LoadNeeded(engine::Engine& engine, const std::string& path) {
    if (const engine::Ref<T> asset = engine.assets.LoadOrThrow<T>(path)) return asset;
    throw engine::ContentException(Format("The content has no \"{0}\".", path));
}

}  // namespace

void Start(engine::Engine& engine) {
    RegisterGameClasses();
    Toolkit::Start(engine, game_schema::definition);
    // The project file does not preload them, because the servers read it too, and have no classes of the game.
    LoadNeeded<StoredSyncConfigs>(engine, "configs/registry");
    engine.Get<TessarySyncConfigRegistry>().RegisterStored();

    BakedRows rows = TemplateRows();
    rows.positionInterpolation = LoadNeeded<InterpolationSettings>(engine, "settings/position_interpolation");
    rows.otherInterpolation = LoadNeeded<InterpolationSettings>(engine, "settings/interpolation");
    engine.Get<BakedScripts>().Register(rows);
}

}  // namespace tessary::game

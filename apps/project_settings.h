#pragma once

#include "engine/class_info.h"
#include "engine/engine.h"
#include "foundation/platform.h"
#include "toolkit/runtime_settings_asset.h"

namespace tessary {

/// The runtime settings, content/settings/runtime.json, for programs that have no scenes. They are an asset, so while
/// this lives it keeps an engine for them, which runs no frames.
class ProjectSettings {
public:
    ProjectSettings() {
        engine::RegisterClasses({&RuntimeSettingsAsset::Class()});
        engine_.assets.Preload();
    }
    const RuntimeSettings& Get() const { return RuntimeSettings::Instance(); }

private:
    engine::Engine engine_{{.content = Platform::Current().contentPath}};
};

}  // namespace tessary

#pragma once

#include "engine/engine.h"
#include "foundation/platform.h"
#include "foundation/settings/runtime_settings.h"
#include "toolkit/toolkit.h"

namespace tessary {

/// Loads the runtime settings (content/settings/runtime.json) for programs that have no scenes. The settings are an
/// asset, so this object keeps an engine alive for them, which runs no frames.
class ProjectSettings {
public:
    /// The program announces itself with the schema id of the settings, which is that of its definition.
    explicit ProjectSettings(const Definition& definition) { Toolkit::Start(engine_, definition); }
    const RuntimeSettings& Get() const { return RuntimeSettings::Instance(); }

private:
    engine::Engine engine_{{.content = Platform::Current().contentPath}};
};

}  // namespace tessary

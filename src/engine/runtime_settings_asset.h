#pragma once

#include "engine/asset.h"
#include "foundation/runtime_settings.h"

namespace engine {

/// The runtime settings as an asset of the content folder, "settings/runtime". Of several the first one counts, and the
/// others destroy themselves.
class RuntimeSettingsAsset final : public Asset, public tessary::RuntimeSettings {
public:
    static const ClassInfo& Class();

    void OnEnabled() override;
    void OnDisabled() override { RuntimeSettings::OnDisable(); }
};

}  // namespace engine

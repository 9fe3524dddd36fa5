#pragma once

#include "engine/asset.h"
#include "foundation/settings/runtime_settings.h"

namespace tessary {

/// The runtime settings as the content asset "settings/runtime". If there are several, the first is used and the others
/// destroy themselves.
class RuntimeSettingsAsset final : public engine::Asset, public RuntimeSettings {
public:
    static const engine::ClassInfo& Class();

    void OnEnabled() override;
    void OnDisabled() override { RuntimeSettings::OnDisable(); }
};

}  // namespace tessary

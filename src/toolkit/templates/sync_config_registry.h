#pragma once

#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/asset.h"
#include "schema/network_id.h"

namespace tessary {

class TessaryBridge;
class TessarySyncConfig;

/// Holds the configs of all object templates of one engine. Get it with engine.Get<TessarySyncConfigRegistry>().
class TessarySyncConfigRegistry {
public:
    using Config = engine::Ref<TessarySyncConfig>;

    explicit TessarySyncConfigRegistry(engine::Engine&) {}

    /// Returns false if the config has no id, or if its id or network id is taken.
    bool Register(const Config& config);
    /// Returns false if this is not the config that is registered under its id.
    bool Deregister(const Config& config);
    bool Deregister(std::string_view assetId) { return Deregister(TryGetFromAssetId(assetId)); }
    void DeregisterAll();

    std::vector<Config> storedConfigs;  ///< the configs that the preloaded asset lists
    void RegisterStored();
    void Store() { storedConfigs = configs_; }
    void ClearStore() { storedConfigs.clear(); }

    // In the order of registration.
    size_t Count() const { return configs_.size(); }
    Config GetAt(size_t index) const { return configs_.at(index); }
    auto begin() const { return configs_.begin(); }
    auto end() const { return configs_.end(); }

    // These return null if there is none.
    Config TryGetFromAssetId(std::string_view assetId) const;
    Config GetFromNetworkId(int32_t networkId) const;

    void WarmUp(TessaryBridge& bridge);
    /// Notifies all instantiators and providers that the game is ending. It may be called more than once.
    void CleanUp();

private:
    std::vector<Config> configs_;
    std::unordered_map<int32_t, Config> byNetworkId_;
};

/// The asset that lists the configs of a game; content/project.json preloads it.
class StoredSyncConfigs final : public engine::Asset {
public:
    static const engine::ClassInfo& Class();

    void OnEnabled() override;

    std::vector<engine::Ref<TessarySyncConfig>> storedConfigs;
};

}  // namespace tessary

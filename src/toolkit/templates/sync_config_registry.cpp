/*
 * Keeps configs in a vector, in order of registration, and in a map keyed by the network id
 * derived from their asset id. Register and Deregister change both together, and a lookup by asset
 * id goes through the map. Assets put their lists into storedConfigs when they are enabled, and
 * these configs cannot be looked up until RegisterStored has passed them to Register.
 */
#include "toolkit/templates/sync_config_registry.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "foundation/log/console.h"
#include "toolkit/templates/sync_config.h"

namespace tessary {

bool TessarySyncConfigRegistry::Register(const Config& config) {
    // Registering the same config again is refused without an error in the log.
    if (!config || TryGetFromAssetId(config->ID()) == config) return false;
    // A failed emplace leaves the earlier entry in place, so a rejected config reaches neither
    // container.
    if (config->ID().empty() || !byNetworkId_.emplace(NetworkIdOf(config->ID()), config).second) {
        // Its objects would appear on other peers as those of the other config.
        EngineConsole::Error(Format("The config {0} cannot be used: its id \"{1}\" is empty or already taken.",
                                    config->Name(), config->ID()));
        return false;
    }
    configs_.push_back(config);
    return true;
}

bool TessarySyncConfigRegistry::Deregister(const Config& config) {
    if (!config || !std::erase(configs_, config)) return false;
    // Searches by config, not by id, so the entry goes even if the id has changed since
    // registration.
    std::erase_if(byNetworkId_, [&](const auto& entry) { return entry.second == config; });
    return true;
}

void TessarySyncConfigRegistry::DeregisterAll() {
    configs_.clear();
    byNetworkId_.clear();
}

void TessarySyncConfigRegistry::RegisterStored() {
    for (const Config& config : storedConfigs) Register(config);
}

TessarySyncConfigRegistry::Config TessarySyncConfigRegistry::TryGetFromAssetId(std::string_view assetId) const {
    const Config config = GetFromNetworkId(NetworkIdOf(assetId));
    // Two asset ids can lead to the same network id, so the full id is compared before the config
    // counts as found.
    return config && config->ID() == assetId ? config : nullptr;
}

TessarySyncConfigRegistry::Config TessarySyncConfigRegistry::GetFromNetworkId(int32_t networkId) const {
    const auto found = byNetworkId_.find(networkId);
    return found == byNetworkId_.end() ? nullptr : found->second;
}

// Both iterate over a copy, because instantiators and providers may be game code.

void TessarySyncConfigRegistry::WarmUp(TessaryBridge& bridge) {
    for (const Config& config : std::vector(configs_))
        if (config && config->Instantiator() && config->Provider())
            config->Instantiator()->WarmUpInstantiator(bridge, *config, *config->Provider());
}

void TessarySyncConfigRegistry::CleanUp() {
    for (const Config& config : std::vector(configs_)) {
        if (config && config->Instantiator()) config->Instantiator()->OnApplicationQuit();
        if (config && config->Provider()) config->Provider()->OnApplicationQuit();
    }
}

const engine::ClassInfo& StoredSyncConfigs::Class() {
    static const engine::ClassInfo info =
        engine::Describe<StoredSyncConfigs, Asset>("Tessary.Toolkit.TessarySyncConfigRegistry")
            .Field<&StoredSyncConfigs::storedConfigs>("storedConfigs");
    return info;
}

void StoredSyncConfigs::OnEnabled() {
    auto& stored = GetEngine().Get<TessarySyncConfigRegistry>().storedConfigs;
    // Appends, so the lists of several assets add up.
    stored.insert(stored.end(), storedConfigs.begin(), storedConfigs.end());
}

}  // namespace tessary

#include "toolkit/templates/sync_config_registry.h"

#include <bit>

#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/templates/sync_config.h"

namespace tessary {
namespace {

/// The text must be valid.
std::u16string ToUtf16(std::string_view text) {
    std::u16string units;
    for (size_t at = 0; at < text.size();) {
        const auto lead = static_cast<uint8_t>(text[at++]);
        const int length = std::countl_one(lead);
        uint32_t point = lead & (0x7Fu >> length);
        for (int i = 1; i < length; ++i) point = point << 6 | (static_cast<uint8_t>(text[at++]) & 0x3Fu);
        if (point > 0xFFFF) units += static_cast<char16_t>(0xD7C0 + (point >> 10));
        units += static_cast<char16_t>(point > 0xFFFF ? 0xDC00 + (point & 0x3FF) : point);
    }
    return units;
}

}  // namespace

int32_t NetworkIdOf(std::string_view assetId) {
    const std::u16string units = ToUtf16(ToValidUtf8(assetId));
    uint32_t sums[2] = {5381, 5381};
    for (size_t i = 0; units[i] != 0; ++i) sums[i % 2] = sums[i % 2] * 33 ^ units[i];
    return static_cast<int32_t>(sums[0] + sums[1] * 1566083941u);
}

bool TessarySyncConfigRegistry::Register(const Config& config) {
    if (!config || config->ID().empty() || !byNetworkId_.emplace(NetworkIdOf(config->ID()), config).second)
        return false;
    configs_.push_back(config);
    return true;
}

bool TessarySyncConfigRegistry::Deregister(const Config& config) {
    if (!config || !std::erase(configs_, config)) return false;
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
    return config && config->ID() == assetId ? config : nullptr;
}

TessarySyncConfigRegistry::Config TessarySyncConfigRegistry::GetFromNetworkId(int32_t networkId) const {
    const auto found = byNetworkId_.find(networkId);
    return found == byNetworkId_.end() ? nullptr : found->second;
}

// Both walk a copy: instantiators and providers are game code.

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
    stored.insert(stored.end(), storedConfigs.begin(), storedConfigs.end());
}

}  // namespace tessary

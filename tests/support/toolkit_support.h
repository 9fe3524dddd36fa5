#pragma once

#include "tests/support/network_fixture.h"
#include "tests/support/seed_count.h"
#include "toolkit/templates/object_instantiators.h"

/// Helpers that the tests of the bridge, entities and templates share, in addition to their fixture.
namespace tessary {

/// The provider of a config whose template is loaded only when the test calls Deliver.
class LateProvider final : public INetworkObjectProvider {
public:
    /// Replaces the config's provider.
    static LateProvider& Install(TessarySyncConfig& config);

    engine::Ref<TessarySync> LoadAsset(const std::string&) override { return prefab_; }
    void LoadAsset(const std::string&, SyncCallback onLoaded) override { waiting.push_back(std::move(onLoaded)); }
    void Deliver();

    std::vector<SyncCallback> waiting;

private:
    engine::Ref<TessarySync> prefab_;
};

/// The default instantiator, with callbacks for the test.
class HookedInstantiator final : public DefaultInstantiator {
public:
    static HookedInstantiator& Install(TessarySyncConfig& config);

    engine::Ref<TessarySync> Instantiate(const SpawnInfo& spawnInfo) override;
    void Destroy(TessarySync& object) override;

    std::function<void(TessarySync&)> beforeWake;  ///< for listeners that must not miss an event of a new object
    std::function<void(TessarySync&)> beforeDestroy;
};

/// Appends the name of each event to the list when the object raises it.
void RecordEvents(TessarySync& sync, std::vector<std::string>& events, Subscriptions& subscriptions);

/// An entity of a template, for clients without a bridge.
struct PlainEntity {
    std::string assetId;
    Vector3 position{0, 0, 0};
    Entity parent;
    std::string uniqueId;
    bool isFromGroup = false;
};
Entity CreatePlain(local::TestClient& client, const PlainEntity& entity);

/// Matches a line of TakeProblems by its log event.
inline auto Logged(const std::string& event) { return testing::HasSubstr("logId=" + event); }

}  // namespace tessary

#pragma once

#include "tests/support/network_fixture.h"
#include "tests/support/seed_count.h"
#include "toolkit/templates/object_instantiators.h"

/// Helpers that the tests of the bridge, entities and templates share, in addition to their fixture.
namespace tessary {

/// The provider of a config, for templates that load when the test says so.
class LateProvider final : public INetworkObjectProvider {
public:
    /// Takes the place of the config's provider.
    static LateProvider& Install(TessarySyncConfig& config);

    engine::Ref<TessarySync> LoadAsset(const std::string&) override { return prefab_; }
    void LoadAsset(const std::string&, SyncCallback onLoaded) override { waiting.push_back(std::move(onLoaded)); }
    void Deliver();

    std::vector<SyncCallback> waiting;

private:
    engine::Ref<TessarySync> prefab_;
};

/// The default instantiator, with game code around it.
class HookedInstantiator final : public DefaultInstantiator {
public:
    static HookedInstantiator& Install(TessarySyncConfig& config);

    engine::Ref<TessarySync> Instantiate(const SpawnInfo& spawnInfo) override;
    void Destroy(TessarySync& object) override;

    std::function<void(TessarySync&)> beforeWake;  ///< the place to listen to a new object
    std::function<void(TessarySync&)> beforeDestroy;
};

/// Writes the names of the object's events into the list, from now on.
void RecordEvents(TessarySync& sync, std::vector<std::string>& events, Subscriptions& subscriptions);

/// The entity of a template, made by a client that has no bridge.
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

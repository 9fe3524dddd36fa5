/*
 * Finds the bridge that serves an object or scene, and gives the cloud service access to the
 * master bridge. A lookup asks the caller's resolver first, then the BridgeResolve handler, then a
 * bridge that is currently instantiating an object, then the scene's own entry, and last the
 * master bridge. Scene entries are keyed by the scene's handle.
 */
#include "toolkit/bridge/bridge_store.h"

#include "cloud/cloud_service.h"
#include "foundation/log/log.h"
#include "toolkit/bridge/tessary_bridge.h"

namespace tessary {
namespace {

// The store constructed last, whose getter the cloud service holds.
const TessaryBridgeStore* storeOfTheCloud = nullptr;

}  // namespace

TessaryBridgeStore::TessaryBridgeStore(engine::Engine&) {
    storeOfTheCloud = this;
    CloudService::SetCloudServiceFromMasterBridgeGetter(
        [this] { return masterBridge_ ? masterBridge_->CloudService() : nullptr; });
}

TessaryBridgeStore::~TessaryBridgeStore() {
    // The getter captures this, so it must not outlive the store. An older store leaves the getter
    // of a newer one in place.
    if (storeOfTheCloud == this) CloudService::SetCloudServiceFromMasterBridgeGetter({});
}

// The first master fills masterBridge_ and gets no scene entry. A further master is entered under
// its scene like an ordinary bridge.
void TessaryBridgeStore::RegisterBridge(const Bridge& bridge, const engine::Scene& scene, bool isMaster) {
    (isMaster && !masterBridge_ ? masterBridge_ : bridges_[scene.Handle()]) = bridge;
}

// Drops the bridge from every scene it serves, but does not touch masterBridge_.
void TessaryBridgeStore::DeregisterBridge(const Bridge& bridge) {
    std::erase_if(bridges_, [&](const auto& entry) { return entry.second.InstanceId() == bridge.InstanceId(); });
}

void TessaryBridgeStore::DeregisterBridge(const engine::Scene& scene) { bridges_.erase(scene.Handle()); }

bool TessaryBridgeStore::IsReplaced(const Bridge& bridge, const engine::Scene& scene) const {
    const auto found = bridges_.find(scene.Handle());
    // An empty entry, the same bridge or the master does not count as a replacement.
    return found != bridges_.end() && found->second && found->second != bridge && found->second != masterBridge_;
}

TessaryBridgeStore::Bridge TessaryBridgeStore::TryGetBridge(const engine::Scene& scene) const {
    // Return this bridge even if it was destroyed meanwhile, because its object must not join another connection.
    if (instantiating.bridge.InstanceId() != 0) return instantiating.bridge;
    const auto found = bridges_.find(scene.Handle());
    return found == bridges_.end() ? masterBridge_ : found->second;
}

TessaryBridgeStore::Bridge TessaryBridgeStore::TryGetBridge(const engine::Scene& scene,
                                                            const TessaryBridgeResolver& resolver,
                                                            engine::Component& component) const {
    Bridge bridge = resolver ? resolver(component) : nullptr;
    if (!bridge) bridgeResolve_.Raise(component, bridge);
    return bridge ? bridge : TryGetBridge(scene);
}

Subscription TessaryBridgeStore::SetBridgeResolve(TessaryBridgeResolver resolver) {
    // Each handler assigns the answer, so a second one would overwrite the first.
    if (bridgeResolve_.HasHandlers()) {
        Log::GetLogger<TessaryBridgeStore>().Error(Error::ToolkitBridgeStoreBridgeResolveTooManyCallbacks,
                                                   "BridgeResolve can have only one callback");
        return {};
    }
    return bridgeResolve_.Subscribe([resolver](engine::Component& asker, Bridge& answer) { answer = resolver(asker); });
}

}  // namespace tessary

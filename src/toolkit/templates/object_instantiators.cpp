/*
 * Creates and removes the scene objects of networked entities, and describes the instantiator
 * classes to the engine. DefaultInstantiator works on the whole scene object, while
 * TessarySyncInstantiator inherits its creation and removes or disables only the sync component.
 */
#include "toolkit/templates/object_instantiators.h"

#include <algorithm>

#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {

const engine::ClassInfo& INetworkObjectInstantiator::Class() {
    static const engine::ClassInfo info =
        engine::Describe<INetworkObjectInstantiator>("Tessary.Toolkit.INetworkObjectInstantiator");
    return info;
}

const engine::ClassInfo& DefaultInstantiator::Class() {
    static const engine::ClassInfo info =
        engine::Describe<DefaultInstantiator, INetworkObjectInstantiator>("Tessary.Toolkit.DefaultInstantiator");
    return info;
}

engine::Ref<TessarySync> DefaultInstantiator::Instantiate(const SpawnInfo& spawnInfo) {
    const engine::Placement placement{spawnInfo.position, spawnInfo.rotation.value_or(engine::noRotation)};
    return engine::Instantiate(spawnInfo.prefab->GetObject(), placement).Get<TessarySync>();
}

// An object that outlives its entity is deactivated and kept, and others are destroyed.
void DefaultInstantiator::Destroy(TessarySync& object) {
    if (!object.OutlivesItsEntity()) return engine::Destroy(object.GetObject());
    object.GetObject().SetActive(false);
    // Deactivating can run game code that destroys the object, so it is checked before further
    // use.
    if (!object.IsAlive()) return;
    const auto carriers = object.GetObject().GetAll<TessarySync>(engine::Where::Parents, engine::Inactive::Include);
    // One parent sync that does not outlive its entity is enough to make the object leave its
    // networked parent.
    if (!std::ranges::all_of(carriers, [](const auto& carrier) { return carrier->OutlivesItsEntity(); }))
        object.LeaveNetworkedParent();  // or it would be destroyed with the carrier
}

const engine::ClassInfo& TessarySyncInstantiator::Class() {
    static const engine::ClassInfo info =
        engine::Describe<TessarySyncInstantiator, DefaultInstantiator>("Tessary.Toolkit.TessarySyncInstantiator")
            .Field<&TessarySyncInstantiator::onDestroyBehaviour>("onDestroyBehaviour");
    return info;
}

void TessarySyncInstantiator::Destroy(TessarySync& object) {
    if (onDestroyBehaviour == OnDestroyBehaviour::Disable) {
        object.SetEnabled(false);
    } else {
        engine::Destroy(object);
    }
}

}  // namespace tessary

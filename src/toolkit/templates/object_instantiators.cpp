#include "toolkit/templates/object_instantiators.h"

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

void DefaultInstantiator::Destroy(TessarySync& object) {
    if (object.IsUnique() && !object.ManualUniqueId().empty()) {
        object.GetObject().SetActive(false);
        if (object.IsAlive()) object.LeaveNetworkedParent();  // or it would be destroyed with the parent
    } else {
        engine::Destroy(object.GetObject());
    }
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

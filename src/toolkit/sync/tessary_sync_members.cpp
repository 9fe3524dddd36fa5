/*
 * Connects a networked object to the components beside it, its baked script and its bindings.
 * WakeMembers stores the components and then settles whether a baked script or reflection is used,
 * a choice that later lookups rely on. The remaining functions find bindings and interpolators,
 * set the observed LOD, and translate between scene objects, entities and their syncs.
 */
#include "engine/engine.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/physics/rigidbody_2d.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/input/tessary_input.h"
#include "toolkit/sync/baked_script.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_node.h"
#include "toolkit/sync/tessary_sync.h"

// How a networked object gets its script and its bindings, and the functions that the bindings call.
namespace tessary {

void TessarySync::WakeMembers() {
    node_ = GetObject().Get<TessaryNode>();
    input_ = GetObject().Get<TessaryInput>();
    syncRigidbody_ = GetObject().Get<engine::Rigidbody>();
    syncRigidbody2D_ = GetObject().Get<engine::Rigidbody2D>();
    UpdateBakedScriptReference();
    bindings.AddRequired(GetObject());
}

// Settles the choice once. After a success bakedScript_ is set, and after a failure
// usingReflection stays true, so later calls return the same answer without another search or a
// repeated warning.
bool TessarySync::UpdateBakedScriptReference() {
    if (bakedScript_ || usingReflection) return bakedScript_ != nullptr;
    usingReflection = true;  // unless all steps below succeed
    if (bakedScriptType.empty()) {
        GetLogger().Warning(
            Warning::ToolkitSyncBakedScriptNoTypeStored,
            Format("Couldn't load baked script for '{0}' (no type stored). Reimport the prefab to store "
                   "baked script type information. Falling back to reflection.",
                   Name()));
        return false;
    }
    const TessarySyncBaked* const script = GetEngine().Get<BakedScripts>().Find(bakedScriptType);
    if (!script) {
        GetLogger().Warning(
            Warning::ToolkitSyncBakedScriptMissingType,
            Format("Couldn't load baked script for '{0}'.\nCheck the TessarySync Inspector of this Scene "
                   "Object for possible troubleshooting.\nType not found: {1}\nFalling back to reflection.",
                   Name(), bakedScriptType));
        return false;
    }
    try {
        script->BakeBindings(*this);
    } catch (...) {
        GetLogger().Error(
            Error::ToolkitSyncInstantiationException,
            Format("Encountered issues while instantiating the Baked Script of {0}. If you have made changes "
                   "to the networked data of the Prefab, you have to Bake from the menu item "
                   "tessary/Bake.\n\n{1}",
                   Name(), CurrentException()->Message()));
        return false;
    }
    // Stored only after BakeBindings has returned, so an exception there leaves the script null
    // and the object on reflection.
    bakedScript_ = script;
    usingReflection = false;
    return true;
}

// Resolves the script itself if that hasn't happened yet, so it doesn't depend on WakeMembers
// having run. Returns null without a script or a match.
const Binding* TessarySync::GetBakedValueBinding(const engine::ValueType& type, std::string_view bindingName) {
    if (!UpdateBakedScriptReference()) {
        GetLogger().Warning(Warning::ToolkitSyncBakedBindingNoScript, {{"prefab", Name()}});
        return nullptr;
    }
    for (const auto& binding : bindings) {
        // Bindings without a baked record are passed over, and the value type must be the very
        // same description object. An empty name accepts the first binding of that type.
        if (!binding->bakedRecord || binding->GetDescriptor()->typeData->valueType != &type) continue;
        if (bindingName.empty() || binding->Name() == bindingName) return binding.get();
    }
    return nullptr;
}

// Null if there is no binding, if the updater has no value binding for it, or if that one has no
// interpolator of the given type.
const void* TessarySync::FindInterpolator(const Binding* binding, const std::type_info& type) const {
    const ValueBinding* const value = binding ? updater_->Members().Find(*binding) : nullptr;
    return value ? value->Interpolator(type) : nullptr;
}

void TessarySync::SetObservedLodLevel(int32_t lod) {
    // For an entity without LODs the call changes nothing and only logs the requested level.
    if (UsesLODsAtRuntime()) return archetype.SetObservedLodLevel(lod);
    GetLogger().Warning(Warning::ToolkitSyncSetLODNoLODSupport,
                        "The method 'SetObservedLodLevel' was called, but this entity doesn't use LODs.",
                        {{"LOD", lod}});
}

engine::Component* TessarySync::SyncOn(const engine::SceneObject& object) const {
    return object.Get<TessarySync>().OrNull();
}

engine::Component* TessarySync::SyncOf(Entity entity) const {
    return bridge_ ? bridge_->EntityIdToTessarySync(entity).OrNull() : nullptr;
}

// The component must be a TessarySync, because the cast is not checked.
Entity TessarySync::EntityOf(const engine::Component& sync) const {
    // On another bridge, the same id refers to another entity.
    const auto& other = static_cast<const TessarySync&>(sync);
    return other.bridge_ == bridge_ ? other.EntityID() : Entity::InvalidRelative;
}

}  // namespace tessary

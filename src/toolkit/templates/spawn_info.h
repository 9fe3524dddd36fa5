#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "engine/math.h"
#include "engine/scene.h"
#include "engine/value_type.h"
#include "foundation/net/entity.h"
#include "foundation/net/ids.h"

namespace tessary {

class ComponentChanges;
class TessaryBridge;
class TessarySync;

/// Describes the object that an instantiator is to create, either for a received entity or for game code that requested
/// it from a config.
struct SpawnInfo {
    std::string assetId;  ///< empty if game code requested the object
    bool isFromGroup = false;
    Vector3 position{0, 0, 0};
    std::optional<Quaternion> rotation;
    Entity connectedEntity;            ///< the parent, or the invalid entity
    std::optional<ClientID> clientId;  ///< with connectionType, for the entity of a client's connection
    std::string uniqueId;
    std::optional<ConnectionType> connectionType;
    engine::Ref<TessarySync> prefab;
    engine::Ref<TessaryBridge> bridge;
    std::shared_ptr<const ComponentChanges> ComponentUpdates;  ///< received with the entity, or null

    /// Returns the received initial value of a member of the template's script; for a reference, its Entity. Throws if
    /// there is no such member, or no value for it.
    template <class T>
    T GetBindingValue(std::string_view bindingName) const {
        T value{};
        ReadBindingValue(bindingName, engine::valueType<T>, &value);
        return value;
    }
    void ReadBindingValue(std::string_view bindingName, const engine::ValueType& type, void* value) const;
};

/// The place at which game code requests an object: GetInstance({.scene = yard, .position = gate}).
struct SpawnPlace {
    engine::Scene scene;  ///< by default, the bridge's instantiation scene, or the active one without a bridge
    engine::Ref<TessaryBridge> bridge;  ///< by default, the bridge of the scene
    Vector3 position{0, 0, 0};
    Quaternion rotation = engine::noRotation;
};

/// Receives the requested template or object, or null if there is none.
using SyncCallback = std::function<void(engine::Ref<TessarySync>)>;

}  // namespace tessary

#pragma once

#include <deque>
#include <string>
#include <unordered_map>

#include "foundation/log/log.h"
#include "toolkit/templates/spawn_info.h"

namespace tessary {

/// Tracks which object has each unique id on one bridge, whether or not it is active or has an entity. A second object
/// with the same id is destroyed, and a received entity with that id gets the existing object. The bridge owns it.
class UniquenessManager {
public:
    explicit UniquenessManager(const Logger& logger) : logger_(logger.With<UniquenessManager>()) {}

    /// Registers an id for the next unique object that joins the bridge. Ignores an empty id.
    void RegisterUniqueId(std::string uniqueId);
    /// Removes the oldest registered id and returns it, or returns an empty one if none is left.
    std::string GetUniqueId();

    engine::Ref<TessarySync> TryGetUniqueObject(const std::string& uniqueId) const;
    /// Registers the object with its id. If another active object has the id, destroys this object and returns true. If
    /// the other object is inactive, destroys that one instead.
    bool RegisterUniqueTessarySyncAndDestroyIfDuplicate(TessarySync& sync, const std::string& uniqueId);
    /// Returns true if an existing object with the entity's template and unique id binds to it, so that none has to be
    /// created. Destroys an existing object that cannot be reused.
    bool FindUniqueObjectForNewRemoteNetworkEntity(const SpawnInfo& info);
    /// Called when the object is destroyed or takes another id. Does nothing if the id belongs to another object.
    void OnUniqueObjectDestroyed(const TessarySync& sync, const std::string& uniqueId);

private:
    std::unordered_map<std::string, engine::Ref<TessarySync>> holders_;
    std::deque<std::string> registeredUniqueIds_;
    const Logger logger_;
};

}  // namespace tessary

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

    /// The next unique object that joins the bridge takes this id. An empty one is ignored.
    void RegisterUniqueId(std::string uniqueId);
    /// The oldest of those ids; empty when none is left.
    std::string GetUniqueId();

    engine::Ref<TessarySync> TryGetUniqueObject(const std::string& uniqueId) const;
    /// True when another, active object holds the id and this one was destroyed. An inactive holder gives way.
    bool RegisterUniqueTessarySyncAndDestroyIfDuplicate(TessarySync& sync, const std::string& uniqueId);
    /// True when an object of the entity's template holds its id: that one binds again, and nothing has to be made. An
    /// object that cannot serve again is destroyed.
    bool FindUniqueObjectForNewRemoteNetworkEntity(const SpawnInfo& info);
    /// The object goes, or takes another id. Does nothing unless it is the holder of this one.
    void OnUniqueObjectDestroyed(const TessarySync& sync, const std::string& uniqueId);

private:
    std::unordered_map<std::string, engine::Ref<TessarySync>> holders_;
    std::deque<std::string> registeredUniqueIds_;
    const Logger logger_;
};

}  // namespace tessary

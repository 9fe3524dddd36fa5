#pragma once

#include <deque>
#include <string>
#include <unordered_map>

#include "foundation/log/log.h"
#include "toolkit/templates/spawn_info.h"

namespace tessary {

/// Knows which object holds each unique id on one bridge, with or without an entity, active or not. So a second object
/// with that id is destroyed, and an entity that arrives with it gets the object that is there. Owned by the bridge.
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
    /// True when an object of the entity's template holds its id: that one binds again, and nothing has to be made.
    bool FindUniqueObjectForNewRemoteNetworkEntity(const SpawnInfo& info);
    /// The object goes, or takes another id. Does nothing unless it is the holder of this one.
    void OnUniqueObjectDestroyed(const TessarySync& sync, const std::string& uniqueId);

private:
    std::unordered_map<std::string, engine::Ref<TessarySync>> holders_;
    std::deque<std::string> registeredUniqueIds_;
    const Logger logger_;
};

}  // namespace tessary

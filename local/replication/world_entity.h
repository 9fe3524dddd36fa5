#pragma once

#include <bitset>

#include "core/component_changes.h"
#include "foundation/ids.h"
#include "foundation/vectors.h"
#include "schema/definition.h"
#include "schema/registry.h"

namespace tessary::local {

/// One entity of a room, with the latest of each component. Entity ids in it are the room's own, the absolute kind.
struct WorldEntity {
    Entity Id;
    std::string UniqueId;  ///< of which the room has only one; empty for most
    ComponentChanges State;
    Vector3d Position;                  ///< of WorldPosition, without any client's floating origin
    ClientID StateHolder, InputHolder;  ///< the server's id for nobody
    bool IsOrphan = false;
    bool IsConnection = false;  ///< stands for a client; made by the server

    /// Drops changes of further components once the entity has had as many as one update can name. What has piled up
    /// for a slow client always fits into an update then.
    void LimitComponents(ComponentChanges& changes) {
        const auto isTooMany = [this](uint32_t type) {
            if (!types_[type] && types_.count() == MaxComponentCount) return true;
            types_.set(type);
            return false;
        };
        for (size_t i = changes.Updates().size(); i-- > 0;)
            if (const uint32_t type = changes.Updates()[i].GetComponentType(); isTooMany(type)) changes.Drop(type);
        for (size_t i = changes.Destroys().size(); i-- > 0;)
            if (const uint32_t type = changes.Destroys()[i]; type >= types_.size() || !types_[type]) changes.Drop(type);
    }

    /// Its position counts from the parent then.
    bool HasParent() const {
        const ComponentRecord* link = State.Find(FindComponent("ConnectedEntity").id);
        return link && Definition::ExtractConnectedEntityID(*link).IsValid();
    }
    AuthorityType AuthorityOf(ClientID client) const {
        return GetAuthorityType(StateHolder == client, InputHolder == client);
    }
    void SetHolder(AuthorityType authority, ClientID client) {
        if (ControlsState(authority)) StateHolder = client;
        if (ControlsInput(authority)) InputHolder = client;
    }

private:
    static constexpr size_t MaxComponentCount = 31;
    std::bitset<componentTypes.size()> types_;  // that it has or had
};

}  // namespace tessary::local

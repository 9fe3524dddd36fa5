#pragma once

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
};

}  // namespace tessary::local

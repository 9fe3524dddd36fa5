#pragma once

#include <set>
#include <string>
#include <vector>

#include "core/component_changes.h"
#include "core/entity_map.h"
#include "foundation/net/ids.h"
#include "foundation/vectors.h"

namespace tessary::local {

/// One entity of a room. It stores the latest value of each component and when it changed, because each client is
/// updated later, when its next packet has space. All entity ids in it are the room's absolute ids.
class WorldEntity {
public:
    Entity id;
    std::string uniqueId;             ///< unique in the room; empty for most entities
    Vector3d position;                ///< from WorldPosition, without any client's floating origin
    ClientID stateOwner, inputOwner;  ///< the server's id means no owner
    ClientID maker;
    Entity trainer = Entity::InvalidAbsolute;  ///< of a companion; the trainer's owner may command it (SentBy::Master)
    bool isOfSimulatorOrHost = false;          ///< whether its creator is or was one
    bool isOrphan = false;
    bool isReferenced = false;  ///< whether an entity has referred to it
    bool isConnection = false;  ///< represents a client; created by the server
    bool isGlobal = false;      ///< whether it has the component Global
    /// Which clients have requested which authority. A request stays until its client has been sent the answer.
    std::set<std::pair<ClientID, AuthorityType>> requests;

    const ComponentChanges& State() const { return state_; }
    /// Applies a sender's changes. `time` is the room's change count. Removals of components that the entity does not
    /// have are dropped from the changes.
    void Apply(ComponentChanges& changes, const Vector3d& origin, ClientID sender, uint64_t time);
    uint64_t LastChange() const { return lastChange_; }
    /// Calls visit(const ComponentRecord&, uint32_t fields) for each component that clients other than `except` have
    /// changed after `time`, with the mask of the changed fields.
    template <class Visit>
    void VisitChanges(uint64_t time, ClientID except, Visit visit) const {
        for (const ComponentRecord& record : state_.Updates()) {
            uint32_t fields = 0;
            bool hasChanged = false;
            for (const Change& change : changes_) {
                if (change.componentType != record.GetComponentType() || change.time <= time || change.sender == except)
                    continue;
                fields |= change.fields;
                hasChanged = true;
            }
            if (hasChanged) visit(record, fields);
        }
    }

    /// Returns the parent in the entity's link, which may no longer exist, or the invalid entity without a link.
    Entity LinkedEntity() const;
    /// Whether it has a parent, which may no longer exist. Its position is then relative to the parent.
    bool HasParent() const { return hasParent_; }
    /// Returns null if there is no parent or it was destroyed.
    const WorldEntity* Parent() const { return parent_; }
    const EntitySet& Children() const { return children_; }
    void SetParent(WorldEntity* parent);
    /// Removes a parent that is about to be destroyed, and stores its placement.
    void LoseParent();
    /// Whether it has a link to a parent that no longer exists. Each peer may then place the entity differently.
    bool IsLinkBroken() const;
    /// Returns changes that remove the link and keep the entity's placement in the world.
    ComponentChanges ChangesToUnlink() const;
    ComponentChanges ChangesToLeaveGroup() const;
    /// Returns the position of its topmost parent, or its own.
    const Vector3d& TopPosition() const;
    /// Whether it represents a networked object inside the template of its parent.
    bool IsFromGroup() const;

    AuthorityType AuthorityOf(ClientID client) const {
        return GetAuthorityType(stateOwner == client, inputOwner == client);
    }
    void SetOwner(AuthorityType authority, ClientID client) {
        if (ControlsState(authority)) stateOwner = client;
        if (ControlsInput(authority)) inputOwner = client;
    }

private:
    /// The limit for following parents. Links come from clients, so a chain may have any length or be a cycle.
    static constexpr int MaxDepth = 128;

    struct Place {
        Vector3d position;
        Quaternion rotation{1, 0, 0, 0};
        Vector3 scale{1, 1, 1};
    };
    Place PlaceInWorld(int depth = 0) const;

    /// The last change of some fields of a component.
    struct Change {
        uint64_t time;
        uint32_t componentType, fields;
        ClientID sender;
    };

    ComponentChanges state_;
    std::vector<Change> changes_;  // each field of a component is in at most one of them
    uint64_t lastChange_ = 0;
    bool hasParent_ = false;
    WorldEntity* parent_ = nullptr;
    EntitySet children_;
    Place endedParent_;
};

}  // namespace tessary::local

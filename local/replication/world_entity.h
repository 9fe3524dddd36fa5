#pragma once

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
    std::string uniqueId;               ///< of which the room has only one; empty for most
    Vector3d position;                  ///< of WorldPosition, without any client's floating origin
    ClientID stateHolder, inputHolder;  ///< the server's id means no owner
    ClientID maker;
    Entity trainer = Entity::InvalidAbsolute;  ///< of a companion; its holder may give orders (SentBy::Master)
    bool isOfSimulatorOrHost = false;          ///< its maker, which may have left, is one
    bool isOrphan = false;
    bool isReferenced = false;  ///< some entity has referred to it
    bool isConnection = false;  ///< stands for a client; made by the server

    const ComponentChanges& State() const { return state_; }
    /// Takes over what a client says, at a time that counts the changes of the room. Removals of what the entity
    /// does not have are dropped from the changes.
    void Apply(ComponentChanges& changes, const Vector3d& origin, ClientID sender, uint64_t time);
    uint64_t LastChange() const { return lastChange_; }
    /// Calls visit(const ComponentRecord&, uint32_t fields) for each component of which others than this client have
    /// changed something after that time, with the mask of the fields.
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

    /// The entity that its link names, which may have ended; the invalid one without a link.
    Entity LinkedEntity() const;
    /// Its position counts from the parent then.
    bool HasParent() const { return LinkedEntity().IsValid(); }
    /// None once the parent has ended.
    const WorldEntity* Parent() const { return parent_; }
    const EntitySet& Children() const { return children_; }
    void SetParent(WorldEntity* parent);
    /// Its parent is about to end. It remembers where that is.
    void LoseParent();
    /// It has a link, but no parent any more. Each peer has made its own sense of its place.
    bool IsLinkBroken() const;
    /// Changes that remove the link and leave the entity where it is in the world.
    ComponentChanges ChangesToUnlink() const;
    ComponentChanges ChangesToLeaveGroup() const;
    /// The position of its topmost parent, or its own.
    const Vector3d& TopPosition() const;
    /// It stands for a networked object inside the template of its parent.
    bool IsFromGroup() const;

    AuthorityType AuthorityOf(ClientID client) const {
        return GetAuthorityType(stateHolder == client, inputHolder == client);
    }
    void SetHolder(AuthorityType authority, ClientID client) {
        if (ControlsState(authority)) stateHolder = client;
        if (ControlsInput(authority)) inputHolder = client;
    }

private:
    /// Links come from clients, so a chain may be of any length, or a circle.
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
    std::vector<Change> changes_;  // no field of a component is in two of them
    uint64_t lastChange_ = 0;
    WorldEntity* parent_ = nullptr;
    EntitySet children_;
    Place endedParent_;
};

}  // namespace tessary::local

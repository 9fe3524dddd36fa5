#pragma once

#include <optional>

#include "engine/transform.h"
#include "foundation/net/entity.h"

namespace tessary {

class ComponentRecord;
class TessarySync;

/// Syncs the parent entity of one networked object. With state authority it detects the object's parent and reports it
/// to the server; on a remote copy it attaches the object to the received parent. Under a parent entity, position and
/// rotation are local, so each change also converts their samples to the new space. It is part of the object's updater.
///
/// One rule governs parenting: a remote copy lives exactly as long as its entity, and only its owner chooses its
/// parent. A copy is therefore never destroyed with its parent's object. It is detached and stays in place until its
/// owner sends an update.
class ParentLink {
public:
    /// A remote copy postpones a link that would make the hierarchy deeper, because the engine's work grows with the
    /// depth.
    static constexpr int MaxLevels = 128;

    explicit ParentLink(TessarySync& sync) : sync_(sync) {}

    const engine::Ref<TessarySync>& ConnectedEntity() const { return connected_; }
    /// Whether a received change has not been applied yet.
    bool ChangedConnection() const { return isPending_; }
    /// Returns the parent entity as the server knows it, even if it is not applied yet, or the invalid entity.
    Entity LinkedEntity() const { return linked_.value_or(Entity::InvalidRelative); }
    /// Whether its parent is networked but cannot be sent, for instance because it has no entity.
    bool HasUnknownParent() const;

    /// Forgets the link. Called after the object was bound or unbound.
    void Reset();
    void OnStateGained();
    void OnStateLost();
    void SetParent(const engine::Ref<engine::Transform>& parent);
    /// Detaches the object from an ancestor that is being disabled or destroyed. It keeps its place in the world.
    void Detach(const engine::Transform& ending);

    // With state authority.

    void SendConnectedEntity();

    // On a remote copy.

    /// Stores the received record of the link, or null for its removal, until Apply.
    void Receive(const ComponentRecord* link);
    /// Applies the received link once the parent has an object on this peer, and the hierarchy would have neither a
    /// cycle nor too many levels.
    void Apply();
    /// Whether Apply or Detach has changed the parent since the last call.
    bool TakeDidChangeParent() { return std::exchange(didChangeParent_, false); }
    /// Logs a warning, once for each parent, if local code has changed the parent.
    void ValidateConnectedEntity();

private:
    /// The placement of the object's direct parent relative to the parent entity's object. Position and scale are
    /// differences of the world values.
    struct Relative {
        Vector3 position{0, 0, 0};
        Quaternion rotation = engine::noRotation;
        Vector3 scale{0, 0, 0};
    };

    engine::Ref<engine::Transform> TransformParent() const;
    /// Returns the transform to which position and rotation are relative, or null for the world.
    engine::Ref<engine::Transform> Space() const { return connected_ ? TransformParent() : nullptr; }
    /// Returns the nearest networked ancestor, or null if a link cannot refer to it. It may not have an entity yet.
    engine::Ref<TessarySync> NetworkedParent() const;
    void WarnOfUnsupportedParent() const;
    void Relink(const engine::Ref<TessarySync>& parent);
    Relative MeasureRelative() const;
    void SendRecord(bool isNewParent);
    void Attach(const engine::Ref<engine::Transform>& oldSpace);
    void TransformSamplesCoordinateSystem(const engine::Ref<engine::Transform>& oldSpace,
                                          const engine::Ref<engine::Transform>& newSpace, bool lastSampleToo);

    TessarySync& sync_;
    engine::Ref<TessarySync> connected_;
    /// The parent entity of the link, or none without a link. It is the invalid entity if the parent no longer exists.
    /// The owner must then send where the object is.
    std::optional<Entity> linked_;
    engine::Ref<engine::Transform> linkedParent_;  ///< the object's parent when the link was last sent or applied
    Relative lastSent_;

    // On a remote copy.
    bool isPending_ = false;
    bool didChangeParent_ = false;
    bool hasShownSamples_ = false;  ///< if false, the received samples are already relative to the received parent
    engine::Ref<engine::Transform> lastReceivedParent_;  ///< the parent that ValidateConnectedEntity expects
    std::optional<engine::Ref<engine::Transform>> lastValidatedParent_;
};

}  // namespace tessary

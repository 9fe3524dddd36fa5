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
    /// A copy waits with a link that would make the hierarchy deeper, for the engine's work grows with the depth.
    static constexpr int MaxLevels = 128;

    explicit ParentLink(TessarySync& sync) : sync_(sync) {}

    const engine::Ref<TessarySync>& ConnectedEntity() const { return connected_; }
    /// A received change is not applied yet.
    bool ChangedConnection() const { return isPending_; }
    /// The entity that the server has as the parent, applied here or not; invalid for none.
    Entity LinkedEntity() const { return linked_.value_or(Entity::InvalidRelative); }
    /// It hangs on a networked object of which the other peers are not told, for instance one without an entity.
    bool HasUnknownParent() const;

    /// The object was bound or unbound.
    void Reset();
    void OnStateGained();
    void OnStateLost();
    void SetParent(const engine::Ref<engine::Transform>& parent);
    /// An object above it is about to go, and this one stays where it is in the world.
    void Detach(const engine::Transform& ending);

    // With state authority.

    void SendConnectedEntity();

    // On a remote copy.

    /// The record of the link; null for its removal.
    void Receive(const ComponentRecord* link);
    /// Applies what was received, as soon as the parent has an object here and that makes no circle and no deep chain.
    void Apply();
    /// Whether Apply has moved the object since the last question.
    bool TakeDidChangeParent() { return std::exchange(didChangeParent_, false); }
    /// Warns once when local code has hung the object elsewhere.
    void ValidateConnectedEntity();

private:
    /// The object's direct parent as seen from the parent entity's object. The position is not rotated, and the scale
    /// is a difference.
    struct Relative {
        Vector3 position{0, 0, 0};
        Quaternion rotation = engine::noRotation;
        Vector3 scale{0, 0, 0};
    };

    engine::Ref<engine::Transform> TransformParent() const;
    /// What position and rotation are measured from; none for the world.
    engine::Ref<engine::Transform> Space() const { return connected_ ? TransformParent() : nullptr; }
    /// The networked object above it that a link can name. That may still lack an entity.
    engine::Ref<TessarySync> NetworkedParent() const;
    void WarnOfUnsupportedParent() const;
    void Relink(const engine::Ref<TessarySync>& parent);
    Relative MeasureRelative() const;
    void SendRecord(bool isNewParent);
    void Hang(const engine::Ref<engine::Transform>& oldSpace);
    void TransformSamplesCoordinateSystem(const engine::Ref<engine::Transform>& oldSpace,
                                          const engine::Ref<engine::Transform>& newSpace, bool lastSampleToo);

    TessarySync& sync_;
    engine::Ref<TessarySync> connected_;
    /// None without a link. The invalid entity when it named a parent that is gone: the holder must then tell the
    /// place.
    std::optional<Entity> linked_;
    engine::Ref<engine::Transform> linkedParent_;  ///< where the object hung when the link was last sent or applied
    Relative lastSent_;

    // On a remote copy.
    bool isPending_ = false;
    bool didChangeParent_ = false;
    bool hasShownSamples_ = false;  ///< before that, all that has arrived belongs to the parent that came with it
    engine::Ref<engine::Transform> lastReceivedParent_;  ///< hanging there is no fault of the local game
    std::optional<engine::Ref<engine::Transform>> lastValidatedParent_;
};

}  // namespace tessary

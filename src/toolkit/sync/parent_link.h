#pragma once

#include <optional>

#include "engine/transform.h"
#include "foundation/net/entity.h"

namespace tessary {

class ComponentRecord;
class TessarySync;

/// The parent entity of one networked object. With state authority it finds out where the object hangs and tells the
/// server; on a remote copy it hangs the object where the server says. Under a parent entity, position and rotation are
/// local ones, so each change also carries their samples into the new space. A part of the object's updater.
class ParentLink {
public:
    explicit ParentLink(TessarySync& sync) : sync_(sync) {}

    const engine::Ref<TessarySync>& ConnectedEntity() const { return connected_; }
    /// A received change is not applied yet.
    bool ChangedConnection() const { return isPending_; }
    /// The entity that the server has as the parent, applied here or not; invalid for none.
    Entity LinkedEntity() const { return linked_; }

    /// The object was bound or unbound.
    void Reset();
    void OnStateGained();
    /// Wherever the object hangs now, that is no fault of the local game.
    void AcceptParent() { lastReceivedParent_ = TransformParent(); }
    void SetParent(const engine::Ref<engine::Transform>& parent);
    /// The parent is about to go and the object stays, where it is in the world.
    void Detach();

    // With state authority.

    void SendConnectedEntity();

    // On a remote copy.

    /// The record of the link; null for its removal.
    void Receive(const ComponentRecord* link);
    /// Applies what was received, as soon as the parent has an object here that does not itself hang below this one.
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
    engine::Ref<TessarySync> FindNetworkedParent() const;
    Entity EntityOfCandidate() const;
    void Relink();
    Relative MeasureRelative() const;
    void SendRecord(bool isNewParent);
    void Hang(const engine::Ref<engine::Transform>& oldSpace);
    void TransformSamplesCoordinateSystem(const engine::Ref<engine::Transform>& oldSpace,
                                          const engine::Ref<engine::Transform>& newSpace, bool lastSampleToo);

    TessarySync& sync_;
    engine::Ref<TessarySync> connected_;
    Entity linked_;
    /// The link named a parent that is gone. Each peer has made its own sense of the place, so the holder must tell it.
    bool isBroken_ = false;

    engine::Ref<engine::Transform> lastSentParent_;
    engine::Ref<TessarySync> candidate_;  ///< the networked object above it, which may still lack an entity
    Relative lastSent_;

    bool isPending_ = false;
    bool didChangeParent_ = false;
    bool hasShownSamples_ = false;  ///< before that, all that has arrived belongs to the parent that came with it
    engine::Ref<engine::Transform> lastReceivedParent_;
    std::optional<engine::Ref<engine::Transform>> lastValidatedParent_;
};

}  // namespace tessary

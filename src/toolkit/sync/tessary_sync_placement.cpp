#include <limits>

#include "engine_extras/physics/body.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/physics/rigidbody_2d.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/scoped_flag.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"

// The placement of a networked object, and how a shift of the floating origin changes it.
namespace tessary {
namespace {

Quaternion RotationAboutZ(float degrees) { return engine::FromEulerAngles({0, 0, degrees}); }

/// Whether a move is far enough to be a teleport. Without a binding or interpolation, it never is.
template <class T>
bool IsTeleport(const ValueBinding* binding, const T& from, const T& to) {
    return binding && binding->IsBeyondTeleportDistance(from, to);
}

}  // namespace

TessarySync::Self TessarySync::ConnectedEntity() const { return updater_->Parent().ConnectedEntity(); }

bool TessarySync::HasParentWithTessarySync() const {
    return updater_->Parent().ConnectedEntity() || updater_->Parent().ChangedConnection();
}

void TessarySync::SetParent(const engine::Ref<engine::Transform>& parent) { updater_->Parent().SetParent(parent); }

bool TessarySync::UsesPhysics() const {
    return RigidbodyUpdateMode != RigidbodyMode::Direct && (syncRigidbody_ || syncRigidbody2D_);
}

/// Setting the position of a body is not interpolated, and cancels a move that was requested before.
void TessarySync::PlaceAt(const Vector3& position) {
    GetTransform().SetPosition(position);  // also for a 2D body, which keeps its z
    if (syncRigidbody_) syncRigidbody_->SetPosition(position);
    if (syncRigidbody2D_) syncRigidbody2D_->SetPosition(Vector2(position));
}

Vector3 TessarySync::TessaryPosition() const {
    const bool isLocal = HasParentWithTessarySync() && !UsesPhysics();
    return isLocal ? GetTransform().LocalPosition() : GetTransform().Position();
}

void TessarySync::SetTessaryPosition(const Vector3& position) {
    if (resettingInterpolation_ || !UsesPhysics()) {
        if (HasParentWithTessarySync()) return GetTransform().SetLocalPosition(position);
        GetTransform().SetPosition(position);
    } else if (RigidbodyUpdateMode == RigidbodyMode::Manual && syncRigidbody_) {
        Notify(OnRigidbody3DPositionUpdate, "OnRigidbody3DPositionUpdate", position);
    } else if (RigidbodyUpdateMode == RigidbodyMode::Manual) {
        Notify(OnRigidbody2DPositionUpdate, "OnRigidbody2DPositionUpdate", Vector2(position));
    } else if (IsTeleport(updater_->Members().Find(PlacementPart::Position), TessaryPosition(), position)) {
        PlaceAt(position);
    } else if (syncRigidbody_) {
        syncRigidbody_->MovePosition(position);
    } else {
        GetTransform().SetPosition(Vector3(syncRigidbody2D_->Position(), position.z));  // it moves only in its plane
        syncRigidbody2D_->MovePosition(Vector2(position));
    }
}

Quaternion TessarySync::TessaryRotation() const {
    if (UsesPhysics()) return syncRigidbody_ ? syncRigidbody_->Rotation() : RotationAboutZ(syncRigidbody2D_->Angle());
    return HasParentWithTessarySync() ? GetTransform().LocalRotation() : GetTransform().Rotation();
}

void TessarySync::SetTessaryRotation(const Quaternion& rotation) {
    if (resettingInterpolation_ || !UsesPhysics()) {
        if (HasParentWithTessarySync()) return GetTransform().SetLocalRotation(rotation);
        return GetTransform().SetRotation(rotation);
    }
    const float angle = syncRigidbody_ ? 0 : engine::ToEulerAngles(rotation).z;
    if (RigidbodyUpdateMode == RigidbodyMode::Manual && syncRigidbody_) {
        Notify(OnRigidbody3DRotationUpdate, "OnRigidbody3DRotationUpdate", rotation);
    } else if (RigidbodyUpdateMode == RigidbodyMode::Manual) {
        Notify(OnRigidbody2DRotationUpdate, "OnRigidbody2DRotationUpdate", angle);
    } else if (IsTeleport(updater_->Members().Find(PlacementPart::Rotation), TessaryRotation(), rotation)) {
        if (syncRigidbody_) return GetTransform().SetRotation(rotation);
        syncRigidbody2D_->SetAngle(angle);
    } else if (syncRigidbody_) {
        syncRigidbody_->MoveRotation(rotation);
    } else {
        syncRigidbody2D_->MoveRotation(rotation);
    }
}

Vector3 TessarySync::TessaryLocalScale() const {
    // Under an unknown parent, remote copies have no parent, so they need the world scale to place their children.
    const bool countsInWorld = GetTransform().Parent() && HasStateAuthority() && updater_->Parent().HasUnknownParent();
    return countsInWorld ? GetTransform().LossyScale() : GetTransform().LocalScale();
}

void TessarySync::ResetInterpolation(bool setToLastSamples) {
    const ScopedFlag resetting(resettingInterpolation_);
    updater_->Members().ResetInterpolation(setToLastSamples);
    if (!UsesPhysics()) return;
    // Placing the body cancels the move to the last interpolated value, which would pull it back.
    PlaceAt(TessaryPosition());
    if (syncRigidbody_) {
        syncRigidbody_->SetRotation(syncRigidbody_->Rotation());
    } else {
        syncRigidbody2D_->SetAngle(syncRigidbody2D_->Angle());
    }
}

bool TessarySync::ShouldShift() const {
    constexpr auto moves = FloatingOriginMode::MoveWithFloatingOrigin;
    if (HasParentWithTessarySync()) return false;
    if (GetTransform().Parent()) return floatingOriginParentedMode != moves;
    if (floatingOriginMode != moves) return true;
    const Binding* const position = bindings.Find(PlacementPart::Position);
    return !HasStateAuthority() && !(position && position->IsCurrentlyPredicted(*this));
}

bool TessarySync::ShiftOrigin(const Vector3d& delta) {
    if (HasParentWithTessarySync()) return false;
    const Vector3d shifted = Vector3d(GetTransform().Position()) - delta;
    if (!shifted.IsWithinRange(std::numeric_limits<float>::max())) return false;  // it may be infinite
    const bool isOwn = HasStateAuthority(), isMoved = ShouldShift();
    SyncedMembers& members = updater_->Members();
    if (isOwn) members.MarkAsReadyToSend(PlacementPart::Position);
    if (!isMoved && !GetTransform().Parent()) return false;

    // The game moves plain parents itself, at any time or never. The samples bring a remote copy to its place.
    if (ValueBinding* const position = members.Find(PlacementPart::Position)) {
        if (!isOwn && !isMoved) position->KeepSentValue(bridge_->NetworkTimeAsDouble());
        position->ShiftSamples(delta.ToCoreVector3());
    }
    if (isMoved) GetTransform().SetPosition(shifted.ToCoreVector3());
    // If this cancelled the move, a body would stand still while the origin shifts in each frame.
    if (const auto body = GetObject().Get<engine::Body>(); body && (isMoved || !isOwn))
        body->ShiftMove(delta.ToCoreVector3());
    return isMoved;
}

void TessarySync::RaiseOnFloatingOriginShifted(const Vector3d& delta) {
    const Vector3 position = TessaryPosition();
    Notify(OnFloatingOriginShifted, "OnFloatingOriginShifted", position - delta.ToCoreVector3(), position);
}

}  // namespace tessary

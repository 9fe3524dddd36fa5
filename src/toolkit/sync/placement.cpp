#include "toolkit/bridge/floating_origin.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"

// Where a networked object is, and what a move of the floating origin does to it.
namespace tessary {

// No object has a parent entity or stands in a sync group yet.
bool TessarySync::HasParentWithTessarySync() const { return false; }
bool TessarySync::IsChildFromSyncGroup() const { return false; }

Vector3 TessarySync::TessaryPosition() const {
    return HasParentWithTessarySync() ? GetTransform().LocalPosition() : GetTransform().Position();
}

bool TessarySync::ShouldShift() const {
    constexpr auto moves = FloatingOriginMode::MoveWithFloatingOrigin;
    if (HasParentWithTessarySync()) return false;
    if (GetTransform().Parent()) return floatingOriginParentedMode != moves;
    return floatingOriginMode != moves || !HasStateAuthority();
}

bool TessarySync::ShiftOrigin(const Vector3d& delta) {
    GetTransform().SetPosition((ToVector3d(GetTransform().Position()) - delta).ToCoreVector3());
    if (HasStateAuthority()) updater_->TryFlushPosition(false);
    return true;
}

}  // namespace tessary

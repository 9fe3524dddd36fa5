/*
 * Moves a bridge's floating origin, and everything measured from it, in one pass. After the range
 * checks, received parents are settled, the client takes the new origin, and held updates and live
 * objects shift by the same delta. Listeners hear of it last, when all of these agree.
 */
#include "toolkit/bridge/floating_origin.h"

#include "core/client_core.h"
#include "toolkit/entities/entities_manager.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {

FloatingOriginManager::FloatingOriginManager(ClientCore& client, EntitiesManager& entities, const Logger& logger)
    : client_(client), entities_(entities), logger_(logger.With<FloatingOriginManager>()) {}

bool FloatingOriginManager::SetFloatingOrigin(const Vector3d& newOrigin) {
    if (!client_.IsConnected()) return false;
    // Beyond this range the origin is still accepted: 1e14 only logs a warning, while 2e38 goes on
    // to throw below.
    if (!newOrigin.IsWithinRange(FloatingOriginPreciseRange)) logger_.Warning(Warning::ToolkitFloatingOriginOutOfRange);
    if (!newOrigin.IsWithinRange(WorldPositionMaxRange))
        throw ArgumentOutOfRangeException(
            "newOrigin", Format("Floating origin position is outside of the supported range [{0}, {1}].",
                                -WorldPositionMaxRange, WorldPositionMaxRange));
    // Apply received parents first, because they decide whether the latest position is relative to the origin.
    for (const auto& state : entities_.NetworkEntities())
        if (state->Sync && !state->HasStateAuthority()) state->Sync->Updater().Parent().Apply();
    // Built before the client takes the new origin, because the old one is lost after that.
    const FloatingOriginShiftArgs shift{client_.GetFloatingOrigin(), newOrigin};
    client_.SetFloatingOrigin(shift.NewOrigin);
    entities_.ShiftHeldUpdates(shift.Delta().ToCoreVector3());
    ShiftObjects(shift.Delta());
    OnFloatingOriginShifted.Raise(shift);
    OnAfterFloatingOriginShifted.Raise(shift);
    return true;
}

void FloatingOriginManager::ShiftObjects(const Vector3d& delta) {
    // The objects all move before the first listener runs. A listener may destroy objects, so each
    // reference is tested again.
    std::vector<engine::Ref<TessarySync>> shifted;
    for (const auto& state : entities_.NetworkEntities())
        if (state->Sync && state->Sync->ShiftOrigin(delta)) shifted.push_back(state->Sync);
    for (const engine::Ref<TessarySync>& sync : shifted)
        if (sync) sync->RaiseOnFloatingOriginShifted(delta);
}

}  // namespace tessary

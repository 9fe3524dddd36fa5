#pragma once

#include <cstdint>

#include "foundation/enums.h"

/// The enums for the settings of a template's TessarySync.
namespace tessary {

/// Which peers create the entity of an object that is placed in a scene. ServerSide: only a simulator or a host.
TESSARY_ENUM(SimulationType, int32_t, ClientSide = 0, ServerSide = 2, ServerSideWithClientInput = 3)
/// How the owner answers authority requests: it rejects them, lets game code decide, or accepts them.
TESSARY_ENUM(AuthorityTransferType, int32_t, NotTransferable = 0, Request = 1, Stealing = 2)
/// Whether the entity is destroyed when its owner disconnects, or remains as an orphan.
TESSARY_ENUM(LifetimeType, int32_t, SessionBased = 0, Persistent = 1)
TESSARY_ENUM(OrphanedBehavior, int32_t, DoNothing = 0, AutoAdopt = 1)
TESSARY_ENUM(UniquenessType, int32_t, AllowDuplicates = 0, NoDuplicates = 1)
/// Whether a unique object waits for the entity of another peer that used its id first, or is destroyed.
TESSARY_ENUM(UniqueObjectReplacementStrategy, int32_t, Replace = 0, Destroy = 1)
/// Which later object may take a received entity without an object: any of its template, or the one with its unique id.
TESSARY_ENUM(UnsyncedNetworkEntityPriority, int32_t, AssetId = 0, UniqueId = 1)
/// How a received position or rotation is applied to a rigid body: by setting the transform, by moving the body, or by
/// raising an event for game code.
TESSARY_ENUM(RigidbodyMode, int32_t, Direct = 0, Interpolated = 1, Manual = 2)
/// Whether an object of this peer moves along with the floating origin. MoveWithFloatingOrigin keeps its place in the
/// scene, not in the world.
TESSARY_ENUM(FloatingOriginMode, int32_t, DontMoveWithFloatingOrigin = 0, MoveWithFloatingOrigin = 1)

}  // namespace tessary

/*
 * Keeps the entity of a live query in step with this component's extent and position. EntityID may
 * name a borrowed entity, while ownEntity_ names one created here, the only kind destroyed here.
 * Each update records the values it sent, and NeedsUpdate compares later ones with them.
 */
#include "toolkit_extras/queries/live_query.h"

#include <cmath>

#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/transform.h"
#include "toolkit/impl.h"

namespace tessary {

const engine::ClassInfo& TessaryLiveQuery::Class() {
    using Query = TessaryLiveQuery;
    static const engine::ClassInfo info = engine::Describe<Query, TessaryQuery>("Tessary.Toolkit.TessaryLiveQuery")
                                              .Field<&Query::extent>("extent")
                                              .FormerName("radius")
                                              .Field<&Query::extentUpdateThreshold>("extentUpdateThreshold")
                                              .Field<&Query::distanceUpdateThreshold>("distanceUpdateThreshold");
    return info;
}

void TessaryLiveQuery::CreateQuery() {
    // An earlier listener of onConnected may have enabled the query, before it borrowed an entity.
    if (ownEntity_ != EntityID) DestroyOwnEntity();
    UpdateQuery(true);
}

bool TessaryLiveQuery::NeedsUpdate() const {
    if ((extent > 0) != (lastExtent_ > 0)) return true;  // between an area and all entities, whatever the threshold
    const Vector3 way = GetTransform().Position() - lastPosition_;
    // Squared lengths are compared: with a threshold of 2, a move of 3 gives 9 against 4, and a
    // move of exactly 2 needs no update.
    return glm::dot(way, way) > distanceUpdateThreshold * distanceUpdateThreshold ||
           std::abs(extent - lastExtent_) > extentUpdateThreshold;
}

void TessaryLiveQuery::UpdateQuery(bool queryActive) {
    if (!queryActive) {
        DestroyOwnEntity();
        lastExtent_ = -1;
        return;
    }
    const Vector3 position = GetTransform().Position();
    if (EntityID.IsValid()) {
        Impl::UpdateLiveQuery(Client(), EntityID, extent, position, CurrentFrame());
    } else {
        // EntityID can be invalid while ownEntity_ is still set, so a leftover own entity is
        // destroyed before a new one replaces it.
        DestroyOwnEntity();
        EntityID = ownEntity_ = Impl::CreateLiveQuery(Client(), extent, position, CurrentFrame());
    }
    lastPosition_ = position;
    lastExtent_ = extent;
}

void TessaryLiveQuery::OnDisconnected() {
    TessaryQuery::OnDisconnected();
    ownEntity_ = Entity::InvalidRelative;
}

void TessaryLiveQuery::DestroyOwnEntity() {
    // Cleared first; EntityID is reset only if it names the own entity, so a borrowed one stays in
    // use.
    const Entity own = std::exchange(ownEntity_, Entity::InvalidRelative);
    if (EntityID == own) EntityID = Entity::InvalidRelative;
    if (own.IsValid() && Client().EntityExists(own)) Client().DestroyEntity(own);
}

}  // namespace tessary

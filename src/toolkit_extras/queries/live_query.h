#pragma once

#include "foundation/vectors.h"
#include "toolkit_extras/queries/tessary_query.h"

namespace tessary {

/// A query for the entities in an area that follows its object. Disabling it destroys the entity that it created. If it
/// uses the entity of a networked object instead, that entity stays and keeps the area that was sent last.
class TessaryLiveQuery final : public TessaryQuery {
public:
    static const engine::ClassInfo& Class();

    float extent = 0;  ///< the radius of the area; 0 selects all entities
    /// The query is sent again if the extent has changed, or the object has moved, by more than this.
    float extentUpdateThreshold = 0.01f, distanceUpdateThreshold = 0.01f;

private:
    void CreateQuery() override;
    bool NeedsUpdate() const override;
    void UpdateQuery(bool queryActive) override;
    void OnFloatingOriginShifted() override { UpdateQuery(IsActive()); }
    void OnDisconnected() override;

    void DestroyOwnEntity();

    Vector3 lastPosition_;  // as last sent
    float lastExtent_ = 0;
    Entity ownEntity_ = Entity::InvalidRelative;  ///< the entity that it created, the only one that it may destroy
};

}  // namespace tessary

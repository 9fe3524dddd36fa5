#pragma once

#include <cstdint>
#include <vector>

#include "engine/component.h"

namespace tessary {

class TessarySync;

/// On the root of a template that has further networked objects in it. Each is an entity of its own; the group sees to
/// it that the children of a remote copy take the entities of the holder's children, and make no new ones. It gives
/// them unique ids, which travel as one member of the root, and switches each on when its entity is there.
class PrefabSyncGroup final : public engine::Component {
public:
    static constexpr size_t IdByteLen = 4;
    static const engine::ClassInfo& Class();

    void OnWake() override;
    void OnEnabled() override;
    void OnReceivedIds(const std::vector<uint8_t>& oldIds, const std::vector<uint8_t>& newIds);
    /// It was below the group when that was enabled. What has been hung there since lives a life of its own.
    bool HasChild(const TessarySync& sync) const;

    std::vector<uint8_t> ids;  ///< in the order of the children

private:
    void OnRootBound();
    void MakeIds();
    void StartEnabling();
    engine::Routine EnableChildren();
    bool MayEnable(const TessarySync& child) const;

    engine::Ref<TessarySync> sync_;
    /// In the order of the hierarchy, which all peers share. One that is destroyed keeps its place.
    std::vector<engine::Ref<TessarySync>> childTessarySyncs_;
    engine::RoutineHandle routine_;
    bool wasBound_ = false;  ///< the root has had an entity since the group was enabled
};

}  // namespace tessary

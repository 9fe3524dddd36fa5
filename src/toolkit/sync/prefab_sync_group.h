#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/component.h"

namespace tessary {

class TessarySync;

/// A component for the root of a template that contains further networked objects, each of which is its own entity. It
/// makes the children of a remote copy bind to the entities of the owner's children instead of creating new ones. It
/// gives them unique ids, which are sent as one member of the root, and enables each child when its entity has arrived.
class PrefabSyncGroup final : public engine::Component {
public:
    static constexpr size_t IdByteLen = 4;
    static const engine::ClassInfo& Class();

    void OnWake() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnReceivedIds(const std::vector<uint8_t>& oldIds, const std::vector<uint8_t>& newIds);
    /// The child has lost its entity. Its object stays with the group, and waits for that entity to come back.
    void SwitchOff(TessarySync& child);
    /// False for a group with a child that has gone, or waits for an instantiator that has put it away. Such a group
    /// must not become the copy of another entity, because that would miss the child.
    static bool IsReusable(const engine::SceneObject& object);

    std::vector<uint8_t> ids;  ///< in the order of the children

private:
    bool IsComplete() const;
    void OnRootBound();
    void MakeIds();
    void AdoptIds();
    void StartEnabling(bool hasNewIds);
    engine::Routine EnableChildren(bool hasNewIds);
    bool IsFromNetwork() const;

    engine::Ref<TessarySync> sync_;
    /// In the order of the hierarchy, which all peers share. One that is destroyed keeps its place. They are found
    /// once: what is hung on the group later lives a life of its own.
    std::optional<std::vector<engine::Ref<TessarySync>>> childTessarySyncs_;
    engine::RoutineHandle routine_;
    bool wasBound_ = false;  ///< the root has had an entity since the group was enabled
};

}  // namespace tessary

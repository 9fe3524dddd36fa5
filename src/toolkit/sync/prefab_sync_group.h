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
    /// Disables a child that has lost its entity. Its object stays in the group and waits for the entity to return.
    void SwitchOff(TessarySync& child);
    /// Whether the object can become the copy of another entity. A group cannot if one of its children has left it, was
    /// destroyed or was deactivated by an instantiator, because the new copy would lack that child.
    static bool IsReusable(const engine::SceneObject& object);

    std::vector<uint8_t> ids;  ///< the ids of all children, in their order

private:
    bool IsComplete() const;
    void OnRootBound();
    void MakeIds();
    void AdoptIds();
    bool GivesIdTo(const engine::Ref<TessarySync>& child) const;
    void StartEnabling(bool hasNewIds);
    engine::Routine EnableChildren(bool hasNewIds);
    bool IsFromNetwork() const;

    engine::Ref<TessarySync> sync_;
    /// The children in hierarchy order, which is the same on all peers. A destroyed child keeps its place. The list is
    /// filled once, so objects that are attached later do not belong to the group.
    std::optional<std::vector<engine::Ref<TessarySync>>> childTessarySyncs_;
    engine::RoutineHandle routine_;
};

}  // namespace tessary

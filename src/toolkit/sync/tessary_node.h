#pragma once

#include <string>

#include "engine/transform.h"

namespace tessary {

class TessarySync;

/// Lets a networked object be parented anywhere below another one, not only to its root. The parent link identifies the
/// entity, and the node adds the path from there as two synced members. Its TessarySync drives it.
class TessaryNode final : public engine::Component {
public:
    static constexpr size_t MaxPathSize = 63;
    static const engine::ClassInfo& Class();

    /// Sibling indices from the object's parent up to the parent entity's object: "0,2" is the first child of its
    /// third.
    std::string path;
    int32_t pathDirtyCounter = 0;  ///< counts the paths that were sent

    void OnDisabled() override;

    /// With state authority: works out the path from that parent entity, and has it sent along with the link.
    void DidSendConnectedEntity(const engine::Ref<TessarySync>& parentEntity);

    // On a remote copy.

    /// Takes the newest received path, ahead of the other members.
    void ApplyBindings();
    bool HasNewPath() const { return pathDirtyCounter != lastAppliedPathDirtyCounter_; }
    /// The parent entity has changed, so even a known path leads elsewhere.
    void ForgetAppliedPath() { lastAppliedPathDirtyCounter_ = ~pathDirtyCounter; }
    /// Hangs the object where a new path leads; directly on the parent entity's object when it leads nowhere.
    void UpdateHierarchy();

private:
    TessarySync& Sync();
    engine::Transform& ChildAtPath(engine::Transform& start) const;

    engine::Ref<TessarySync> sync_;
    int32_t lastAppliedPathDirtyCounter_ = 0;
};

}  // namespace tessary

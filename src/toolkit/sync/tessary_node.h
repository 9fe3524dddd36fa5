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

    /// The sibling indices from the object's parent up to the parent entity's object. "0,2" is the first child of that
    /// object's third child.
    std::string path;
    int32_t pathDirtyCounter = 0;  ///< counts the paths that were sent

    void OnDisabled() override;

    /// With state authority: computes the path from the parent entity, and marks it to be sent with the link.
    void DidSendConnectedEntity(const engine::Ref<TessarySync>& parentEntity);

    // On a remote copy.

    /// Applies the newest received path, before the other members.
    void ApplyBindings();
    bool HasNewPath() const { return pathDirtyCounter != lastAppliedPathDirtyCounter_; }
    /// Makes UpdateHierarchy apply the path again, because the parent entity has changed.
    void ForgetAppliedPath() { lastAppliedPathDirtyCounter_ = ~pathDirtyCounter; }
    /// Attaches the object at the received path if that is new, or directly to the parent entity's object if it is
    /// invalid.
    void UpdateHierarchy();

private:
    TessarySync& Sync();
    engine::Transform& ChildAtPath(engine::Transform& start) const;

    engine::Ref<TessarySync> sync_;
    int32_t lastAppliedPathDirtyCounter_ = 0;
};

}  // namespace tessary

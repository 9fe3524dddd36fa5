/*
 * Turns an object's place below its parent entity into a string of sibling indices on the owner,
 * and back into a transform on remote copies. The owner builds the string in
 * DidSendConnectedEntity and raises the counter, which marks the path as new even if its text is
 * the same as before. A copy takes the latest samples in ApplyBindings, and UpdateHierarchy then
 * attaches the object only while the counter differs from the last applied one.
 */
#include "toolkit/sync/tessary_node.h"

#include <ranges>

#include "engine/describe.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {

const engine::ClassInfo& TessaryNode::Class() {
    static const engine::ClassInfo info = engine::Describe<TessaryNode, Component>("Tessary.Toolkit.TessaryNode")
                                              .ExecutionOrder(-950)
                                              .OnePerObject()
                                              .Requires<TessarySync>()
                                              .Field<&TessaryNode::path>("path")
                                              .Mark(SyncAttribute{})
                                              .Field<&TessaryNode::pathDirtyCounter>("pathDirtyCounter")
                                              .Mark(SyncAttribute{});
    return info;
}

TessarySync& TessaryNode::Sync() {
    // Looked up on first use and then kept. The dereference relies on Class() requiring a
    // TessarySync on the same object.
    if (!sync_) sync_ = GetObject().Get<TessarySync>();
    return *sync_;
}

void TessaryNode::OnDisabled() {
    const engine::Ref<TessarySync> sync = GetObject().Get<TessarySync>();
    if (sync && sync->IsClientConnection()) return;  // a hidden player keeps the seat
    // Equal counters make HasNewPath false, so a reused object doesn't apply a path from its
    // earlier life.
    pathDirtyCounter = lastAppliedPathDirtyCounter_ = 0;
    path.clear();
}

void TessaryNode::DidSendConnectedEntity(const engine::Ref<TessarySync>& parentEntity) {
    if (!Sync().HasStateAuthority()) {
        return Log::GetLogger<TessaryNode>().Warning(
            Warning::ToolkitNodeNotLocallySimulated,
            "The method 'DidSendConnectedEntity' should only be called on a locally simulated entity.");
    }
    path.clear();
    // Walks from the direct parent up to the parent entity's object and leaves that one out, so
    // the innermost index comes first. An object directly below the entity, or one without a
    // parent entity, gets an empty path.
    for (auto above = GetTransform().Parent(); parentEntity && above && &*above != &parentEntity->GetTransform();
         above = above->Parent()) {
        if (!path.empty()) path += ',';
        AppendText(path, above->SiblingIndex());
    }
    // The counter still rises after this, so copies apply the empty path and attach directly to
    // the parent entity's object.
    if (path.size() > MaxPathSize) {
        Log::GetLogger<TessaryNode>().Warning(Warning::ToolkitNodePathTooLong,
                                              {{"gameObject", Name()}, {"maxPathSize", MaxPathSize}});
        path.clear();
    }
    // The counter may have been received from a peer, so it must wrap around without an overflow.
    lastAppliedPathDirtyCounter_ = pathDirtyCounter = static_cast<int32_t>(static_cast<uint32_t>(pathDirtyCounter) + 1);
    Sync().Updater().Members().MarkAsReadyToSend(*this);
}

void TessaryNode::ApplyBindings() { Sync().Updater().Members().SetToLastSample(*this); }

void TessaryNode::UpdateHierarchy() {
    if (!HasNewPath()) return;
    // Recorded even if there is no parent entity now. The same path is applied again only after
    // ForgetAppliedPath.
    lastAppliedPathDirtyCounter_ = pathDirtyCounter;
    const engine::Ref<TessarySync> parentEntity = Sync().ConnectedEntity();
    Sync().SetParent(parentEntity ? &ChildAtPath(parentEntity->GetTransform()) : nullptr);
}

engine::Transform& TessaryNode::ChildAtPath(engine::Transform& start) const {
    if (path.empty()) return start;
    engine::Transform* reached = &start;
    const auto sections = Split(path, ',');
    // The path was written from the inside out, so it is read backwards: "0,2" goes to Child(2) of
    // start, then to Child(0) of that.
    for (const std::string_view section : sections | std::views::reverse) {
        const std::optional<int32_t> index = ParseInteger<int32_t>(section);
        if (!index) {
            Log::GetLogger<TessaryNode>().Warning(Warning::ToolkitNodeFailedToParseSection,
                                                  Format("We failed to parse '{0}' as an int.", section));
            // Drops the steps already taken too, so a bad path leads to start and not to a place
            // halfway down.
            return start;
        }
        // A path through the object itself is invalid too.
        if (*index < 0 || std::cmp_greater_equal(*index, reached->ChildCount()) ||
            &reached->Child(*index) == &GetTransform()) {
            Log::GetLogger<TessaryNode>().Warning(
                Warning::ToolkitNodeCantFindChildAtPath,
                Format("We can't find child at index {0} of '{1}', because it has only {2} children.", *index, *reached,
                       reached->ChildCount()));
            return start;
        }
        reached = &reached->Child(*index);
    }
    return *reached;
}

}  // namespace tessary

#include "toolkit/sync/parent_link.h"

#include "core/client_core.h"
#include "engine/engine.h"
#include "foundation/settings/documentation_links.h"
#include "schema/definition.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/impl.h"
#include "toolkit/sync/sync_updater.h"
#include "toolkit/sync/tessary_node.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {
namespace {

using engine::Ref;
using engine::Transform;

/// The fields of the link's record.
enum LinkField : uint32_t { ParentField = 1, PositionField = 2, RotationField = 4, ScaleField = 8 };

bool IsBelow(Ref<Transform> transform, const Transform& ancestor) {
    while (transform && &*transform != &ancestor) transform = transform->Parent();
    return static_cast<bool>(transform);
}

/// Whether the transform, or one between it and the ancestor, is that of an object with an entity.
bool HasEntityBelow(Ref<Transform> transform, const Transform& ancestor) {
    for (; transform && &*transform != &ancestor; transform = transform->Parent()) {
        const Ref<TessarySync> sync = transform->GetObject().Get<TessarySync>();
        if (sync && sync->IsSynchronizedWithNetwork()) return IsBelow(transform, ancestor);
    }
    return false;
}

/// Returns the number of levels from the transform down, including its own. Stops counting beyond the limit.
int LevelsBelow(const Transform& transform, int limit) {
    int below = 0;
    if (limit > 0)
        for (const Ref<Transform>& child : transform.Children())
            below = std::max(below, LevelsBelow(*child, limit - 1));
    return below + 1;
}

bool CanAttach(const Transform& child, Ref<Transform> parent) {
    int free = ParentLink::MaxLevels;
    for (; parent && free > 0; parent = parent->Parent(), --free)
        if (&*parent == &child) return false;
    return LevelsBelow(child, free) <= free;
}

/// Uses a temporary carrier object, because the old scene may be unloading and would deactivate a new root.
void DetachAndKeepAcrossLoads(Transform& transform) {
    engine::SceneObject& carrier = transform.GetEngine().Create("Carrier");
    transform.GetEngine().scenes.KeepAcrossLoads(carrier);
    transform.SetParent(carrier.GetTransform());
    transform.SetParent({});
    engine::DestroyNow(carrier);
}

Ref<TessarySync> NearestSync(const Ref<Transform>& from) {
    return from ? from->GetObject().Get<TessarySync>(engine::Where::Parents, engine::Inactive::Include) : nullptr;
}

bool HasMoved(const Vector3& a, const Vector3& b) { return !engine::Approximately(glm::dot(a - b, a - b), 0); }

std::string NameOrNull(const Ref<Transform>& transform) { return transform ? transform->Name() : "null"; }

}  // namespace

Ref<Transform> ParentLink::TransformParent() const { return sync_.GetTransform().Parent(); }

void ParentLink::Reset() {
    connected_ = nullptr;
    linked_.reset();
    linkedParent_ = nullptr;
    lastSent_ = {};
    isPending_ = didChangeParent_ = hasShownSamples_ = false;
    lastReceivedParent_ = TransformParent();
    lastValidatedParent_.reset();
}

void ParentLink::OnStateGained() {
    // The received link counts as sent. If it could not be applied on this peer, the next send corrects it.
    isPending_ = false;
    lastSent_ = MeasureRelative();
}

bool ParentLink::HasUnknownParent() const { return !connected_ && NetworkedParent() && !sync_.IsChildFromSyncGroup(); }

void ParentLink::OnStateLost() {
    if (HasUnknownParent()) {
        SetParent({});  // as on the new owner, which does not know the parent
        linkedParent_ = nullptr;
    }
    lastReceivedParent_ = TransformParent();
}

void ParentLink::SetParent(const Ref<Transform>& parent) {
    if (!parent && TransformParent() && sync_.IsClientConnection()) DetachAndKeepAcrossLoads(sync_.GetTransform());
    sync_.GetTransform().SetParent(parent);
    lastReceivedParent_ = TransformParent();
}

void ParentLink::Detach(const Transform& ending) {
    const bool isRemote = !sync_.HasStateAuthority();
    if (isRemote) Apply();
    if (!sync_.IsAlive()) return;
    // Apply may have attached it to another child of the ending object, which handles its own children.
    if (isRemote && HasEntityBelow(TransformParent(), ending)) return;
    const Ref<Transform> oldSpace = Space();
    const bool isBelow = IsBelow(TransformParent(), ending);  // false if it came off with an object above it
    if (isBelow) SetParent({});
    // The bridge may have connected while the ending parent prevented this object from binding.
    if (!sync_.IsSynchronizedWithNetwork()) return sync_.HandleConnected();
    if (!isBelow) return;
    // Send now, while the transform of the old parent is still available.
    if (!isRemote) return SendConnectedEntity();
    if (sync_.HasLeftGroup()) {
        // If the group has only left the live query, it returns with another object for this id. Don't clear group_
        // here: if this peer gains authority over the child first, it must report to the server that the child has
        // left.
        sync_.uniquenessType = UniquenessType::AllowDuplicates;
        sync_.SetManualUniqueId({});
    }
    linkedParent_ = nullptr;
    if (std::exchange(connected_, nullptr)) didChangeParent_ = true;
    TransformSamplesCoordinateSystem(oldSpace, {}, !isPending_);  // the newest sample belongs to the pending link
}

// With state authority.

void ParentLink::SendConnectedEntity() {
    // This does not depend on the link: the group may have been destroyed since, or the object may have left it before
    // its first link.
    if (sync_.HasLeftGroup() && sync_.Updater().CanSendUpdates()) {
        sync_.LeaveGroup();
        ClientCore& client = *sync_.TessaryBridge()->Client();
        Impl::LeaveGroup(client, sync_.EntityID(), client.NetworkTime().ClientSimulationFrame());
    }
    const Ref<Transform> parent = TransformParent();
    const bool hasMoved = parent != linkedParent_;
    if (!parent && !hasMoved && !linked_) return;

    const Ref<TessarySync> above = connected_ && !hasMoved ? connected_ : NetworkedParent();
    const Entity entity = above ? sync_.EntityOf(*above) : Entity::InvalidRelative;
    const bool isNews = hasMoved || (entity.IsValid() ? linked_ != entity : linked_.has_value());
    const bool isNested = connected_ && parent.OrNull() != &connected_->GetTransform();
    if (!isNews && !isNested) return;
    if (sync_.RigidbodyUpdateMode != RigidbodyMode::Direct || !sync_.Updater().CanSendUpdates()) return;

    if (hasMoved) WarnOfUnsupportedParent();
    if (isNews) return Relink(entity.IsValid() ? above : nullptr);
    SendRecord(false);
}

Ref<TessarySync> ParentLink::NetworkedParent() const {
    const Ref<TessarySync> above = NearestSync(TransformParent());
    return above && (sync_.Node() || &above->GetTransform() == TransformParent().OrNull()) ? above : nullptr;
}

void ParentLink::WarnOfUnsupportedParent() const {
    const Ref<TessarySync> above = NearestSync(TransformParent());
    if (!above) return;
    if (!NetworkedParent()) {
        sync_.GetLogger().Warning(
            Warning::ToolkitSyncUpdateConnectedEntityParentNoSync,
            Format("{0} needs a TessaryNode component to be parented under {1} if not directly parented to {1}.",
                   sync_.Name(), above->Name()));
    }
    if (!sync_.bindings.Find(PlacementPart::Rotation) || !sync_.bindings.Find(PlacementPart::Scale)) {
        sync_.GetLogger().Warning(Warning::ToolkitSyncUpdateConnectedEntityParentMissingBinds,
                                  Format("{0} needs to replicate the rotation and scale component of the transform or "
                                         "the behaviour of parenting is undefined. See: {1}",
                                         sync_.Name(), DocumentationLinks::GetDocsUrl(DocumentationKeys::Parenting)));
    }
}

void ParentLink::Relink(const Ref<TessarySync>& parent) {
    const Ref<Transform> oldSpace = connected_ ? linkedParent_ : nullptr;
    const bool hadLink = std::exchange(linked_, std::nullopt).has_value();
    linkedParent_ = TransformParent();
    connected_ = parent;
    sync_.KeepConnectionAcrossLoads();
    if (parent) {
        linked_ = parent->EntityID();
        SendRecord(true);
    } else if (hadLink) {
        const uint32_t type = Impl::GetConnectedEntityComponentIdInternal();
        sync_.TessaryBridge()->Client()->RemoveComponents(sync_.EntityID(), {&type, 1});
    }

    TransformSamplesCoordinateSystem(oldSpace, Space(), true);
    sync_.Updater().OnConnectedEntityChanged();
    if (const Ref<TessaryNode>& node = sync_.Node()) node->DidSendConnectedEntity(connected_);
    sync_.Notify(sync_.DidSendConnectedEntity, "DidSendConnectedEntity", connected_);
}

ParentLink::Relative ParentLink::MeasureRelative() const {
    const Ref<Transform> parent = Space();
    if (!parent || &*parent == &connected_->GetTransform()) return {};
    const Transform& root = connected_->GetTransform();
    return {parent->Position() - root.Position(), parent->Rotation() * glm::inverse(root.Rotation()),
            parent->LossyScale() - root.LossyScale()};
}

void ParentLink::SendRecord(bool isNewParent) {
    const Relative now = MeasureRelative();
    uint32_t mask = ParentField;
    const auto include = [&](LinkField field, bool hasChanged, auto Relative::*value) {
        if (!isNewParent && !hasChanged) return;
        mask |= field;
        lastSent_.*value = now.*value;
    };
    include(PositionField, HasMoved(now.position, lastSent_.position), &Relative::position);
    include(RotationField, !engine::Approximately(std::abs(glm::dot(now.rotation, lastSent_.rotation)), 1),
            &Relative::rotation);
    include(ScaleField, HasMoved(now.scale, lastSent_.scale), &Relative::scale);
    if (mask == ParentField) return;

    ClientCore& client = *sync_.TessaryBridge()->Client();
    ComponentRecord record = Impl::CreateConnectedEntityUpdateInternal(*linked_, now.position, now.rotation, now.scale,
                                                                       client.NetworkTime().ClientSimulationFrame());
    record.FieldsMask = mask;
    client.UpdateComponents(sync_.EntityID(), {&record, 1});
}

// On a remote copy.

void ParentLink::Receive(const ComponentRecord* link) {
    if (link && !(link->FieldsMask & ParentField)) return;
    linked_ = link ? std::optional(Definition::ExtractConnectedEntityID(*link)) : std::nullopt;
    if (link || connected_) isPending_ = true;
}

void ParentLink::Apply() {
    const bool isFirst = !std::exchange(hasShownSamples_, true);
    if (const Ref<TessaryNode>& node = sync_.Node()) {
        node->ApplyBindings();
        if (node->HasNewPath() && connected_) isPending_ = true;  // the path may arrive in a separate packet
    }
    if (!isPending_ || !sync_.TessaryBridge()) return;
    // The link is invalid if the root of a group has left the live query for a moment. The child then stays below the
    // object with which it was created.
    const bool staysInGroup = linked_ && !linked_->IsValid() && sync_.IsChildFromSyncGroup();
    const Ref<TessarySync> parent =
        staysInGroup ? NetworkedParent() : sync_.TessaryBridge()->EntityIdToTessarySync(LinkedEntity());
    // A cycle may be temporary: two objects may have swapped places, and the other has not moved yet.
    if (LinkedEntity().IsValid() && !(parent && CanAttach(sync_.GetTransform(), parent->GetTransform()))) return;

    const Ref<Transform> oldSpace = Space();
    isPending_ = false;
    if (std::exchange(connected_, parent) != parent && sync_.Node()) sync_.Node()->ForgetAppliedPath();
    Attach(oldSpace);
    linkedParent_ = Space();
    if (!isFirst) TransformSamplesCoordinateSystem(oldSpace, Space(), false);
    didChangeParent_ |= oldSpace != Space();
}

void ParentLink::Attach(const Ref<Transform>& oldSpace) {
    if (const Ref<TessaryNode>& node = sync_.Node()) return node->UpdateHierarchy();
    const Ref<Transform> target = connected_ ? &connected_->GetTransform() : nullptr;
    if (oldSpace == target) return;
    if (!sync_.ConnectedEntityChangeOverride.HasHandlers()) return SetParent(target);
    sync_.Notify(sync_.ConnectedEntityChangeOverride, "ConnectedEntityChangeOverride", connected_);
    lastReceivedParent_ = TransformParent();
}

void ParentLink::TransformSamplesCoordinateSystem(const Ref<Transform>& oldSpace, const Ref<Transform>& newSpace,
                                                  bool lastSampleToo) {
    if (oldSpace == newSpace) return;
    SyncedMembers& members = sync_.Updater().Members();
    if (ValueBinding* position = members.Find(PlacementPart::Position)) {
        const glm::mat4 identity(1);
        position->TransformSamples(
            (newSpace ? newSpace->WorldToLocal() : identity) * (oldSpace ? oldSpace->LocalToWorld() : identity),
            lastSampleToo);
    }
    if (ValueBinding* rotation = members.Find(PlacementPart::Rotation)) {
        rotation->RotateSamples((newSpace ? glm::inverse(newSpace->Rotation()) : engine::noRotation) *
                                    (oldSpace ? oldSpace->Rotation() : engine::noRotation),
                                lastSampleToo);
    }
}

void ParentLink::ValidateConnectedEntity() {
    const Ref<Transform> parent = TransformParent();
    if (parent == lastReceivedParent_ || parent == lastValidatedParent_) return;
    lastValidatedParent_ = parent;
    if (parent && !lastReceivedParent_ && !NearestSync(parent)) return;
    sync_.GetLogger().Warning(
        Warning::ToolkitSyncValidateConnectedEntityParent,
        Format("Non-authoritative parenting of {0} to {1}. Expected {2}. This is not supported and won't be reflected "
               "on other clients. Only the authority of {0} should change the parent.",
               sync_.Name(), NameOrNull(parent), NameOrNull(lastReceivedParent_)));
}

}  // namespace tessary

#include "toolkit/sync/parent_link.h"

#include "core/client_core.h"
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

bool HangsBelow(Ref<Transform> transform, const Transform& ancestor) {
    while (transform && &*transform != &ancestor) transform = transform->Parent();
    return static_cast<bool>(transform);
}

Ref<TessarySync> NearestSync(const Ref<Transform>& from) {
    return from ? from->GetObject().Get<TessarySync>(engine::Where::Parents, engine::Inactive::Include) : nullptr;
}

bool HasMoved(const Vector3& a, const Vector3& b) { return !engine::Approximately(glm::dot(a - b, a - b), 0); }

std::string NameOrNull(const Ref<Transform>& transform) { return transform ? transform->Name() : "null"; }

}  // namespace

Ref<Transform> ParentLink::TransformParent() const { return sync_.GetTransform().Parent(); }

void ParentLink::Reset() {
    connected_ = candidate_ = nullptr;
    linked_ = Entity::InvalidRelative;
    lastSentParent_ = nullptr;
    lastSent_ = {};
    isBroken_ = isPending_ = didChangeParent_ = hasShownSamples_ = false;
    lastValidatedParent_.reset();
    AcceptParent();
}

void ParentLink::OnStateGained() {
    // What was received counts as sent. A link that cannot be applied here is corrected with the next send.
    isPending_ = false;
    candidate_ = connected_;
    lastSentParent_ = lastReceivedParent_;
    lastSent_ = MeasureRelative();
}

void ParentLink::SetParent(const Ref<Transform>& parent) {
    sync_.GetTransform().SetParent(parent);
    AcceptParent();
}

void ParentLink::Detach() {
    const bool isRemote = !sync_.HasStateAuthority();
    if (isRemote) Apply();
    const Ref<Transform> oldSpace = Space();
    SetParent({});
    // At once, while the old parent can still be measured.
    if (!isRemote) return SendConnectedEntity();
    if (isPending_ || !connected_) return;
    connected_ = nullptr;
    didChangeParent_ = true;
    TransformSamplesCoordinateSystem(oldSpace, {}, true);
}

// With state authority.

void ParentLink::SendConnectedEntity() {
    const Ref<Transform> parent = TransformParent();
    const bool hasMoved = parent != lastSentParent_ || isBroken_;
    const bool isNested = connected_ && parent.OrNull() != &connected_->GetTransform();
    if (!hasMoved && !isNested && EntityOfCandidate() == linked_) return;
    if (sync_.RigidbodyUpdateMode != RigidbodyMode::Direct || !sync_.Updater().CanSendUpdates()) return;

    if (hasMoved) candidate_ = FindNetworkedParent();
    if (hasMoved || EntityOfCandidate() != linked_) return Relink();
    SendRecord(false);
}

Ref<TessarySync> ParentLink::FindNetworkedParent() const {
    const Ref<TessarySync> above = NearestSync(TransformParent());
    if (!above) return nullptr;
    const bool isReachable = sync_.Node() || &above->GetTransform() == TransformParent().OrNull();
    if (!isReachable) {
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
    return isReachable ? above : nullptr;
}

Entity ParentLink::EntityOfCandidate() const {
    return candidate_ ? sync_.EntityOf(*candidate_) : Entity::InvalidRelative;
}

void ParentLink::Relink() {
    const Ref<Transform> oldSpace = connected_ ? lastSentParent_ : nullptr;
    const bool hadLink = std::exchange(isBroken_, false) || linked_.IsValid();
    linked_ = EntityOfCandidate();
    lastSentParent_ = TransformParent();
    connected_ = linked_.IsValid() ? candidate_ : nullptr;
    if (linked_.IsValid()) {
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
    if (isNewParent || HasMoved(now.position, lastSent_.position))
        mask |= PositionField, lastSent_.position = now.position;
    if (isNewParent || !engine::Approximately(std::abs(glm::dot(now.rotation, lastSent_.rotation)), 1))
        mask |= RotationField, lastSent_.rotation = now.rotation;
    if (isNewParent || HasMoved(now.scale, lastSent_.scale)) mask |= ScaleField, lastSent_.scale = now.scale;
    if (mask == ParentField) return;

    ClientCore& client = *sync_.TessaryBridge()->Client();
    ComponentRecord record = Impl::CreateConnectedEntityUpdateInternal(linked_, now.position, now.rotation, now.scale,
                                                                       client.NetworkTime().ClientSimulationFrame());
    record.FieldsMask = mask;
    client.UpdateComponents(sync_.EntityID(), {&record, 1});
}

// On a remote copy.

void ParentLink::Receive(const ComponentRecord* link) {
    if (link && !(link->FieldsMask & ParentField)) return;
    linked_ = link ? Definition::ExtractConnectedEntityID(*link) : Entity::InvalidRelative;
    isBroken_ = link && !linked_.IsValid();
    if (link || connected_) isPending_ = true;
}

void ParentLink::Apply() {
    const bool isFirst = !std::exchange(hasShownSamples_, true);
    if (const Ref<TessaryNode>& node = sync_.Node()) {
        node->ApplyBindings();
        if (node->HasNewPath() && connected_) isPending_ = true;  // the path may come in a packet of its own
    }
    if (!isPending_ || !sync_.TessaryBridge()) return;
    const Ref<TessarySync> parent = sync_.TessaryBridge()->EntityIdToTessarySync(linked_);
    // A circle may be a passing one: two objects have changed places, and the other is still to move.
    if (linked_.IsValid() && (!parent || HangsBelow(parent->GetTransform(), sync_.GetTransform()))) return;

    const Ref<Transform> oldSpace = Space();
    isPending_ = false;
    if (std::exchange(connected_, parent) != parent && sync_.Node()) sync_.Node()->ForgetAppliedPath();
    Hang(oldSpace);
    if (!isFirst) TransformSamplesCoordinateSystem(oldSpace, Space(), false);
    didChangeParent_ |= oldSpace != Space();
}

void ParentLink::Hang(const Ref<Transform>& oldSpace) {
    if (const Ref<TessaryNode>& node = sync_.Node()) return node->UpdateHierarchy();
    const Ref<Transform> target = connected_ ? &connected_->GetTransform() : nullptr;
    if (oldSpace == target) return;
    if (!sync_.ConnectedEntityChangeOverride.HasHandlers()) return SetParent(target);
    sync_.Notify(sync_.ConnectedEntityChangeOverride, "ConnectedEntityChangeOverride", connected_);
    AcceptParent();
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

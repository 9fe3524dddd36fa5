/*
 * Places objects relative to their parents and keeps the hierarchy as linked lists of siblings.
 * Only the local position, rotation and scale are stored; world values are computed on each call
 * by walking up the parents, so moving a parent needs no update of its children. SetParent checks
 * the move, lets the lifecycle relink the object, restores the world placement if asked, and only
 * then refreshes the object's state.
 */
#include "engine/transform.h"

#include <glm/gtc/matrix_transform.hpp>

#include "engine/describe.h"
#include "engine/lifecycle.h"

namespace tessary::engine {
namespace {

/// Divides by a parent's scale. A parent scaled to 0 has no inverse, so its children are at its origin.
Vector3 Divide(const Vector3& a, const Vector3& b) {
    // For example, {6, 4, 2} divided by {2, 0, 1} gives {3, 0, 2}.
    return {b.x == 0 ? 0 : a.x / b.x, b.y == 0 ? 0 : a.y / b.y, b.z == 0 ? 0 : a.z / b.z};
}

}  // namespace

// The links are part of the transform, so it can be in only one list at a time and must have left
// its old list before this.
void TransformList::Append(Transform& transform) {
    transform.previous_ = last;
    transform.next_ = nullptr;
    (last ? last->next_ : first) = &transform;
    last = &transform;
    ++count;
}

// The transform must be in this list. Where it has no neighbour on a side, first or last is moved
// instead.
void TransformList::Remove(Transform& transform) {
    (transform.previous_ ? transform.previous_->next_ : first) = transform.next_;
    (transform.next_ ? transform.next_->previous_ : last) = transform.previous_;
    transform.previous_ = transform.next_ = nullptr;
    --count;
}

const ClassInfo& Transform::Class() {
    static const ClassInfo info = Describe<Transform, Component>("OrvelEngine.Transform")
                                      .OnePerObject()
                                      .Field<&Transform::localPosition_>("localPosition")
                                      .Field<&Transform::localRotation_>("localRotation")
                                      .Field<&Transform::localScale_>("localScale")
                                      .Property<&Transform::Position, &Transform::SetPosition>("position")
                                      .Property<&Transform::Rotation, &Transform::SetRotation>("rotation")
                                      .Property<&Transform::EulerAngles, &Transform::SetEulerAngles>("eulerAngles");
    return info;
}

Vector3 Transform::Position() const { return parent_ ? parent_->ToWorld(localPosition_) : localPosition_; }

Quaternion Transform::Rotation() const { return parent_ ? parent_->Rotation() * localRotation_ : localRotation_; }

Vector3 Transform::LossyScale() const {
    if (!parent_) return localScale_;
    // Taking the world rotation out of the matrix leaves the stretch along the object's own axes
    // on the diagonal. Under a parent scaled {2, 1, 1}, a child turned by 90 degrees about z gets
    // {1, 2, 1}. At other angles shear remains off the diagonal and is dropped.
    const glm::mat3 unturned = glm::mat3_cast(glm::conjugate(Rotation())) * glm::mat3(LocalToWorld());
    return {unturned[0][0], unturned[1][1], unturned[2][2]};
}

void Transform::SetPosition(const Vector3& position) {
    localPosition_ = parent_ ? parent_->ToLocal(position) : position;
}

void Transform::SetRotation(const Quaternion& rotation) {
    // The conjugate is the inverse only for a length of 1. Otherwise errors would grow with each change of a parent.
    localRotation_ = parent_ ? glm::normalize(glm::conjugate(parent_->Rotation()) * rotation) : rotation;
}

// Scales, turns and shifts, then hands the result to the parent. With position 1 and scale 2 on an
// axis and no rotation, 3 becomes 7.
Vector3 Transform::ToWorld(const Vector3& point) const {
    const Vector3 outside = localPosition_ + localRotation_ * (localScale_ * point);
    return parent_ ? parent_->ToWorld(outside) : outside;
}

// Undoes ToWorld in reverse order, beginning at the topmost parent: with the same numbers, (7 - 1)
// / 2 gives 3 again. On an axis scaled to 0 the result is 0.
Vector3 Transform::ToLocal(const Vector3& point) const {
    const Vector3 outside = parent_ ? parent_->ToLocal(point) : point;
    return Divide(glm::conjugate(localRotation_) * (outside - localPosition_), localScale_);
}

glm::mat4 Transform::LocalToWorld() const {
    const glm::mat4 local =
        glm::scale(glm::translate(glm::mat4(1), localPosition_) * glm::mat4_cast(localRotation_), localScale_);
    return parent_ ? parent_->LocalToWorld() * local : local;
}

glm::mat4 Transform::WorldToLocal() const {
    // Inverts each factor and reverses their order. Going through Divide keeps the matrix finite
    // for a scale of 0, where a general inverse would divide by zero.
    const glm::mat4 local = glm::scale(glm::mat4(1), Divide({1, 1, 1}, localScale_)) *
                            glm::translate(glm::mat4_cast(glm::conjugate(localRotation_)), -localPosition_);
    return parent_ ? local * parent_->WorldToLocal() : local;
}

// Returns an empty text if the move is allowed.
std::string_view Transform::WhyNotBelow(const Transform* newParent) const {
    if (!IsAlive()) return "it is destroyed";
    if (GetObject().GetScene() == Scene() || (newParent && newParent->GetObject().GetScene() == Scene()))
        return "a template cannot be changed";
    // Starts at the new parent itself, so attaching an object to itself is refused too. A cycle
    // would make Position and the other walks up the parents endless.
    for (const Transform* above = newParent; above; above = above->parent_)
        if (above == this) return "that object is its descendant";
    return {};
}

bool Transform::SetParent(const Ref<Transform>& parent, Keep keep) {
    Transform* const newParent = parent.OrNull();
    // Comes before the checks, so asking for the present parent succeeds without any effect.
    if (newParent == parent_) return true;
    if (const std::string_view fault = WhyNotBelow(newParent); !fault.empty()) {
        const std::string text =
            Format("{0} cannot be attached to {1}: {2}", *this, newParent ? newParent->ToString() : "nothing", fault);
        EngineConsole::Write({ConsoleEntryType::Error, text, AsLogContext()});
        return false;
    }
    // These depend on the parent, so they must be read before Attach changes it.
    const Vector3 position = Position(), scale = LossyScale();
    const Quaternion rotation = Rotation();
    SceneObject& object = GetObject();
    const bool wasDoomed = object.IsDoomed();
    GetLifecycle().Attach(object, newParent, newParent ? newParent->GetObject().GetScene() : object.GetScene());
    if (keep == Keep::WorldPlacement) {
        SetPosition(position);
        SetRotation(rotation);
        localScale_ = {1, 1, 1};  // so that the scale shows only how the parents stretch each axis
        // Needs the new rotation to be in place, since LossyScale measures along the turned axes.
        // If the parents stretch an axis by 2 and its world scale was 3, the local scale becomes
        // 1.5.
        localScale_ = Divide(scale, LossyScale());
    }
    // Comes after the placement is restored, so that callbacks run here see the final position.
    if (wasDoomed && object.ShouldBeActive()) {
        GetLifecycle().CatchUp(object);
    } else {
        GetLifecycle().Refresh(object);
    }
    return true;
}

// Walks from the first child, so a loop over all indexes takes quadratic time; Children needs a
// single pass.
Transform& Transform::Child(size_t index) const {
    if (index >= children_.count) {
        throw ArgumentOutOfRangeException("index",
                                          Format("{0} has no child {1}, only {2}", *this, index, children_.count));
    }
    Transform* child = children_.first;
    while (index-- > 0) child = child->next_;
    return *child;
}

std::vector<Ref<Transform>> Transform::Children() const {
    std::vector<Ref<Transform>> children;
    children.reserve(children_.count);
    for (Transform* child = children_.first; child; child = child->next_) children.emplace_back(child);
    return children;
}

size_t Transform::SiblingIndex() const {
    size_t index = 0;
    for (const Transform* before = previous_; before; before = before->previous_) ++index;
    return index;
}

// Matches one name per level. For "Arm/Hand" it looks for a child "Arm" and searches that for
// "Hand". If several children are called "Arm", the next is tried when one has no "Hand". Inactive
// children are found as well.
Ref<Transform> Transform::Find(std::string_view path) const {
    const std::string_view name = path.substr(0, path.find('/'));
    for (Transform* child = children_.first; child; child = child->next_) {
        if (child->Name() != name) continue;
        if (name.size() == path.size()) return child;
        if (const Ref<Transform> found = child->Find(path.substr(name.size() + 1))) return found;
    }
    return {};
}

// Null for a root that is in no scene, such as that of a template.
TransformList* Transform::Siblings() const { return parent_ ? &parent_->children_ : GetObject().GetScene().RootList(); }

}  // namespace tessary::engine

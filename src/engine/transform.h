#pragma once

#include <glm/mat4x4.hpp>
#include <string_view>
#include <vector>

#include "engine/component.h"
#include "engine/math.h"

namespace tessary::engine {

class Transform;

/// The ordered children of one parent, or the roots of one scene.
struct TransformList {
    Transform* first = nullptr;
    Transform* last = nullptr;
    size_t count = 0;

    void Append(Transform& transform);
    void Remove(Transform& transform);
};

/// Holds the position, rotation, scale and parent of an object. Every scene object has exactly one transform. Local
/// values are relative to the parent.
class Transform final : public Component {
public:
    static const ClassInfo& Class();

    Vector3 Position() const;
    Quaternion Rotation() const;
    Vector3 EulerAngles() const { return ToEulerAngles(Rotation()); }
    Vector3 Forward() const { return Rotation() * Vector3(0, 0, 1); }
    void SetPosition(const Vector3& position);
    void SetRotation(const Quaternion& rotation);
    void SetEulerAngles(const Vector3& degrees) { SetRotation(FromEulerAngles(degrees)); }

    const Vector3& LocalPosition() const { return localPosition_; }
    const Quaternion& LocalRotation() const { return localRotation_; }
    const Vector3& LocalScale() const { return localScale_; }
    void SetLocalPosition(const Vector3& position) { localPosition_ = position; }
    void SetLocalRotation(const Quaternion& rotation) { localRotation_ = rotation; }
    void SetLocalScale(const Vector3& scale) { localScale_ = scale; }
    /// The approximate scale in the world. Rotated and stretched parents have no exact one.
    Vector3 LossyScale() const;

    glm::mat4 LocalToWorld() const;
    glm::mat4 WorldToLocal() const;

    Ref<Transform> Parent() const { return parent_; }
    enum class Keep { WorldPlacement, LocalValues };
    /// Sets the parent, or removes it if none is given. Logs an error and returns false if the new parent is a child of
    /// this transform or part of a template.
    bool SetParent(const Ref<Transform>& parent, Keep keep = Keep::WorldPlacement);

    size_t ChildCount() const { return children_.count; }
    /// Returns the child with this index. Throws if there is none.
    Transform& Child(size_t index) const;
    /// Returns a copy of the list, so that the children may move during iteration.
    std::vector<Ref<Transform>> Children() const;
    /// Calls visit(child) for each child, in order and without a copy of the list. The visitor must not add, move or
    /// destroy children of this transform, nor run code that might.
    template <class Visitor>
    void VisitChildren(Visitor&& visit) const {
        for (Transform* child = children_.first; child; child = child->next_) visit(*child);
    }
    size_t SiblingIndex() const;
    /// Finds a child, active or not, by its path of names, such as "Name/lvl".
    Ref<Transform> Find(std::string_view path) const;

private:
    friend class Lifecycle;
    friend class Scene;
    friend class SceneObject;
    friend class Scenes;
    friend struct TransformList;

    Vector3 ToWorld(const Vector3& point) const;
    Vector3 ToLocal(const Vector3& point) const;
    std::string_view WhyNotBelow(const Transform* newParent) const;
    /// Returns the list that contains this transform, or null for the root of a template.
    TransformList* Siblings() const;

    Vector3 localPosition_{0, 0, 0};
    Quaternion localRotation_ = noRotation;
    Vector3 localScale_{1, 1, 1};

    Transform* parent_ = nullptr;
    Transform* previous_ = nullptr;  ///< the previous sibling
    Transform* next_ = nullptr;
    TransformList children_;
};

}  // namespace tessary::engine

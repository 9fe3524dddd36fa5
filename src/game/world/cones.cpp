/*
 * Tests object positions against a cone and raises events when the outcome changes. One component
 * checks a fixed list on a timer and compares the sorted result with that of the check before, so
 * it reports single objects. The other tests tagged objects in every frame and keeps one bool for
 * all of them. Both build the cone from their current transform, so a move or turn counts from the
 * next check on. The fixed list is expanded at the start, and later changes to objectsToCheck need
 * another UpdateExpandedObjectsList.
 */
#include "game/world/cones.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/looks/animator.h"
#include "game/find.h"
#include "packages/animals/animal_controller.h"
#include "toolkit/scoped_flag.h"

namespace tessary::game {
namespace {

using engine::Ref;
using engine::SceneObject;

// Leaves time for the first checks to fill objectsInFrustum_. At the default interval of 2
// seconds, the timer has normally fired before this wait ends.
constexpr double secondsToFirstExits = 5;
constexpr int64_t framesBetweenSearches = 60;
constexpr auto idOfWatched = &Ref<SceneObject>::InstanceId;

// The list must be sorted by InstanceId, or the binary search can miss objects that are in it.
bool IsAmong(const TransformFrustrumInvoker::Objects& sorted, const Ref<SceneObject>& object) {
    return std::ranges::binary_search(sorted, object.InstanceId(), {}, idOfWatched);
}

void EnableAnimal(const Ref<SceneObject>& object, bool isEnabled) {
    Enable(PartOf<engine::AnimalController>(object), isEnabled);
    Enable(PartOf<engine::Animator>(object), isEnabled);
}

}  // namespace

bool Cone::Holds(const Vector3& offset) const {
    const float squaredDistance = glm::dot(offset, offset);
    // The sign of depth is tested separately, because a depth of -10 would square to 100 and pass.
    // The negated condition sends NaN to the early return.
    if (!(depth >= 0 && squaredDistance <= depth * depth)) return false;
    // One root of the product of both squares gives the product of the lengths, so forward need
    // not have length 1.
    const float lengths = std::sqrt(squaredDistance * glm::dot(forward, forward));
    // At the tip the division would be 0 / 0, so the cosine is set to 1, which means straight
    // ahead. The clamp catches rounding just beyond 1, for which acos returns NaN.
    const float cosine = lengths < 1e-15f ? 1 : std::clamp(glm::dot(offset, forward) / lengths, -1.0f, 1.0f);
    // For forward (0, 0, 1) and offset (3, 0, 4) the cosine is 4 / 5, about 36.9 degrees. That is
    // inside an opening of 90, whose half is 45, but outside one of 30.
    return glm::degrees(std::acos(cosine)) <= angle / 2;
}

const engine::ClassInfo& ObjectToCheck::Class() {
    static const engine::ClassInfo info = engine::Describe<ObjectToCheck>("ObjectToCheck")
                                              .Field<&ObjectToCheck::obj>("obj")
                                              .Field<&ObjectToCheck::includeChildren>("includeChildren");
    return info;
}

const engine::ClassInfo& TransformFrustrumInvoker::Class() {
    using Self = TransformFrustrumInvoker;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("TransformFrustrumInvoker")
                                              .Field<&Self::frustumAngle>("frustumAngle")
                                              .Field<&Self::frustumRadius>("frustumRadius")
                                              .Field<&Self::objectsToCheck>("objectsToCheck")
                                              .Field<&Self::OnObjectEnter>("OnObjectEnter")
                                              .Field<&Self::OnObjectExit>("OnObjectExit")
                                              .Field<&Self::checkInterval>("checkInterval")
                                              .Method<&Self::UpdateExpandedObjectsList>("UpdateExpandedObjectsList")
                                              .Method<&Self::CheckObjectsInFrustum>("CheckObjectsInFrustum")
                                              .Method<&Self::ActivateAnimal>("ActivateAnimal", "obj")
                                              .Method<&Self::DeactivateAnimal>("DeactivateAnimal", "obj")
                                              .Method<&Self::ActivateObject>("ActivateObject", "obj")
                                              .Method<&Self::DeactivateObject>("DeactivateObject", "obj");
    return info;
}

void TransformFrustrumInvoker::OnStart() {
    UpdateExpandedObjectsList();
    StartRoutine(ReportThoseOutside());
}

/// Reports an exit of each object that is outside at first, because there is no other exit event for an object that has
/// never been inside.
engine::Routine TransformFrustrumInvoker::ReportThoseOutside() {
    co_await engine::Seconds(secondsToFirstExits);
    // The loop is suspended between objects, and UpdateExpandedObjectsList may change the member
    // meanwhile, which would invalidate the iterators. Hence the copy.
    const Objects watched = expandedObjectsList;
    for (const Ref<SceneObject>& object : watched) {
        // Both conditions are evaluated when the object's turn comes, so one that was destroyed or
        // has entered since the copy is skipped.
        if (!object || IsAmong(objectsInFrustum_, object)) continue;
        OnObjectExit.Raise(object);
        // One object per frame spreads out the work of the listeners.
        co_await engine::NextFrame();
    }
}

void TransformFrustrumInvoker::OnUpdate() {
    timer_ += GetEngine().clock.DeltaTime();
    if (timer_ < checkInterval) return;
    // The excess is dropped, so a 5 second frame with an interval of 2 causes one check and not
    // two.
    timer_ = 0;
    CheckObjectsInFrustum();
}

void TransformFrustrumInvoker::UpdateExpandedObjectsList() {
    expandedObjectsList.clear();
    for (const auto& [object, includeChildren] : objectsToCheck) {
        if (!object) continue;
        if (!includeChildren) {
            expandedObjectsList.push_back(object);
            continue;
        }
        // An object can get into the list twice here, for example if it is listed itself and is
        // also a child of a listed parent. CheckObjectsInFrustum removes such duplicates from its
        // result.
        for (const auto& child : object->GetTransform().Children()) expandedObjectsList.push_back(child->GetObject());
    }
}

void TransformFrustrumInvoker::CheckObjectsInFrustum() {
    if (isChecking_) return;  // because a listener has called this
    // A nested check would swap and refill the two lists while report is still iterating over
    // them.
    const ScopedFlag checking(isChecking_);
    // The last result becomes the one to compare with, and the older vector is emptied and filled
    // again.
    std::swap(objectsInFrustum_, formerlyInside_);
    objectsInFrustum_.clear();
    const Cone cone{GetTransform().Forward(), frustumAngle, frustumRadius};
    const Vector3 tip = GetTransform().Position();
    for (const Ref<SceneObject>& object : expandedObjectsList) {
        if (!object) continue;
        const Vector3 place = object->GetTransform().Position();
        // An object practically at the tip has no meaningful direction, so it gets a zero offset,
        // which counts as straight ahead.
        if (cone.Holds(engine::Approximately(place, tip) ? Vector3(0) : place - tip))
            objectsInFrustum_.push_back(object);
    }
    // The order is needed twice: unique removes only neighbouring duplicates, and IsAmong searches
    // by InstanceId.
    std::ranges::sort(objectsInFrustum_, {}, idOfWatched);
    objectsInFrustum_.erase(std::ranges::unique(objectsInFrustum_).begin(), objectsInFrustum_.end());

    const auto report = [](const Objects& these, const Objects& butNot, auto& event, std::string_view what) {
        for (const Ref<SceneObject>& object : these) {
            if (!object || IsAmong(butNot, object)) continue;
            // The text is made before the event, because a listener may destroy the object and its
            // name with it.
            const std::string line = Format("[frustrum] Frustrum {0}: {1}", what, object->Name());
            event.Raise(object);
            EngineConsole::Log(line);
        }
    };
    // All enter events come before the exit events of the same check.
    report(objectsInFrustum_, formerlyInside_, OnObjectEnter, "enter");
    report(formerlyInside_, objectsInFrustum_, OnObjectExit, "exit");
}

void TransformFrustrumInvoker::ActivateAnimal(Ref<SceneObject> obj) { EnableAnimal(obj, true); }

void TransformFrustrumInvoker::DeactivateAnimal(Ref<SceneObject> obj) { EnableAnimal(obj, false); }

void TransformFrustrumInvoker::ActivateObject(Ref<SceneObject> obj) {
    ActivateAnimal(obj);
    Show(obj, true);
}

void TransformFrustrumInvoker::DeactivateObject(Ref<SceneObject> obj) {
    DeactivateAnimal(obj);
    Show(obj, false);
}

const engine::ClassInfo& FrustrumDetector::Class() {
    using Self = FrustrumDetector;
    static const engine::ClassInfo info = engine::Describe<Self, Component>("FrustrumDetector")
                                              .Field<&Self::angle>("angle")
                                              .Field<&Self::distance>("distance")
                                              .Field<&Self::targetTag>("targetTag")
                                              .Field<&Self::onTargetEnter>("onTargetEnter")
                                              .Field<&Self::onTargetExit>("onTargetExit")
                                              .Method<&Self::RefreshPotentialTargets>("RefreshPotentialTargets");
    return info;
}

void FrustrumDetector::RefreshPotentialTargets() { potentialTargets_ = GetEngine().scenes.FindByTag(targetTag); }

bool FrustrumDetector::IsInCone(const Vector3& targetPosition) const {
    return Cone{GetTransform().Forward(), angle, distance}.Holds(targetPosition - GetTransform().Position());
}

void FrustrumDetector::OnUpdate() {
    // Between searches the list is reused, so a newly tagged object can go unnoticed for up to 60
    // frames. Destroyed targets are skipped below.
    if (GetEngine().clock.FrameCount() % framesBetweenSearches == 0) RefreshPotentialTargets();
    const bool isFound = std::ranges::any_of(potentialTargets_, [this](const Ref<SceneObject>& target) {
        return target && IsInCone(target->GetTransform().Position());
    });
    // The new state is stored before the event is raised, so listeners already read the new value.
    // If one target leaves in the same frame in which another enters, the state stays true and
    // nothing is raised.
    if (isFound != std::exchange(isTargetInCone, isFound)) (isFound ? onTargetEnter : onTargetExit).Raise();
}

}  // namespace tessary::game

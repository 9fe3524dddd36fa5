#pragma once

#include <glm/mat4x4.hpp>
#include <memory>

#include "bindings/binding.h"
#include "bindings/sample_gate.h"

namespace tessary {

class ComponentRecord;

/// The runtime state of a synced member that needs more than a plain comparison: one that is interpolated, quantised or
/// predicted, has a callback, or is a string, property or reference. SyncedMembers owns it and calls it only while the
/// member's component exists. Times are in seconds of network time.
class ValueBinding {
public:
    /// The binding must describe a value that can travel. Ranges and quantisation keys act only off the reflection
    /// path.
    static std::unique_ptr<ValueBinding> Create(Binding& binding, const BindingOwner& owner, bool usingReflection);
    virtual ~ValueBinding() = default;

    /// Whether the binding still has the settings that it was made with.
    bool IsUpToDate() const { return settings_ == binding_.interpolationSettings; }
    virtual bool IsInterpolated() const = 0;

    // With state authority.

    virtual void SampleValue(double time) = 0;
    enum class Change { None, Dirty, JustStopped };
    /// What it reports counts as sent. An interpolated value reports once that it has come to rest.
    virtual Change IsDirty(AbsoluteSimulationFrame frame) = 0;
    /// The value that IsDirty has tested.
    virtual void WriteComponentData(ComponentRecord& record, uint32_t field, AbsoluteSimulationFrame frame) const = 0;
    /// The next test finds it dirty.
    void MarkAsReadyToSend();
    /// The newest received value counts as sent.
    virtual void ResetLastSentData() = 0;
    /// Of a reference, the entity that was sent last counts as received.
    virtual void KeepSentReference() = 0;

    // On a remote copy.

    /// The delta is added to the object's own position and to nothing else.
    virtual void ReceiveComponentData(const ComponentRecord& record, uint32_t field,
                                      AbsoluteSimulationFrame clientFrame, const Vector3& floatingOriginDelta) = 0;
    // These two write the member where it differs, and tell whether a callback waits because of that.
    virtual bool Interpolate(double time) = 0;
    virtual bool SetToLastSample() = 0;
    virtual void InvokeValueSyncCallback() = 0;
    virtual void ResetInterpolation() = 0;

    // For the position or the rotation, when the space changes in which they are measured.

    virtual void ShiftSamples(const Vector3& delta) = 0;
    virtual void TransformSamples(const glm::mat4& matrix, bool transformLastSampleToo) = 0;
    virtual void RotateSamples(const Quaternion& delta, bool transformLastSampleToo) = 0;
    virtual bool IsBeyondTeleportDistance(const Vector3& a, const Vector3& b) const = 0;
    virtual bool IsBeyondTeleportDistance(const Quaternion& a, const Quaternion& b) const = 0;

    SampleGate gate;

protected:
    ValueBinding(Binding& binding, const BindingOwner& owner, bool usingReflection);

    /// Null where ranges and keys do not act.
    const BindingArchetypeData* Quantisation() const;
    bool IsPredicted() const;
    /// Logs what the callback throws.
    void CallBack(const void* oldValue, const void* newValue) const;

    Binding& binding_;
    const Descriptor& descriptor_;
    const BindingOwner& owner_;
    engine::Object* const component_;
    void* const address_;  ///< null for a property
    const engine::Ref<InterpolationSettings> settings_;
    const bool usingReflection_;
    bool performedInitialSync_ = false;
    bool stopped_ = false;  ///< as last sent or received
};

/// Where the value of a field or an animator parameter lies; null for a property. The component must live.
void* AddressOfValue(const Binding& binding);

}  // namespace tessary

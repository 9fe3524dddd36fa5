#pragma once

#include <glm/mat4x4.hpp>
#include <memory>
#include <typeinfo>

#include "bindings/binding.h"
#include "bindings/sample_gate.h"

namespace tessary {

class ComponentRecord;

/// The runtime state of a synced member that needs more than a plain comparison: one that is interpolated, quantised or
/// predicted, has a callback, or is a string, property or reference. SyncedMembers owns it and calls it only while the
/// member's component exists. Times are in seconds of network time.
class ValueBinding {
public:
    /// Creates the state for a binding, which must describe a value that can be sent. Ranges and quantisation are
    /// ignored with usingReflection.
    static std::unique_ptr<ValueBinding> Create(Binding& binding, const BindingOwner& owner, bool usingReflection);
    virtual ~ValueBinding() = default;

    /// Whether the binding still has the interpolation settings with which this object was created.
    bool IsUpToDate() const { return settings_ == binding_.interpolationSettings; }
    virtual bool IsInterpolated() const = 0;
    /// Returns the BindingInterpolator of a value of this type, or null if there is none.
    virtual const void* Interpolator(const std::type_info& type) const = 0;

    // With state authority.

    virtual void SampleValue(double time) = 0;
    enum class Change { None, Dirty, JustStopped };
    /// Returns whether the value has changed. A reported change counts as sent. An interpolated value reports once that
    /// it has stopped changing.
    virtual Change IsDirty(AbsoluteSimulationFrame frame) = 0;
    /// Writes the value that IsDirty has tested.
    virtual void WriteComponentData(ComponentRecord& record, uint32_t field, AbsoluteSimulationFrame frame) const = 0;
    /// Makes the next IsDirty report a change.
    void MarkAsReadyToSend();
    /// Makes the newest received value count as sent.
    virtual void ResetLastSentData() = 0;
    /// For a reference, makes the last sent entity count as received.
    virtual void KeepSentReference() = 0;

    // On a remote copy.

    /// Receives a value. The delta is added only to the object's own position.
    virtual void ReceiveComponentData(const ComponentRecord& record, uint32_t field,
                                      AbsoluteSimulationFrame clientFrame, const Vector3& floatingOriginDelta) = 0;
    // These two set the member if it differs. They return whether a callback is due because of that.
    virtual bool Interpolate(double time) = 0;
    virtual bool SetToLastSample() = 0;
    virtual void InvokeValueSyncCallback() = 0;
    virtual void ResetInterpolation() = 0;
    /// Makes the last sent value count as received, unless another one has been received since.
    virtual void KeepSentValue(double time) = 0;

    // For position and rotation, when their coordinate space changes.

    virtual void ShiftSamples(const Vector3& delta) = 0;
    virtual void TransformSamples(const glm::mat4& matrix, bool transformLastSampleToo) = 0;
    virtual void RotateSamples(const Quaternion& delta, bool transformLastSampleToo) = 0;
    virtual bool IsBeyondTeleportDistance(const Vector3& a, const Vector3& b) const = 0;
    virtual bool IsBeyondTeleportDistance(const Quaternion& a, const Quaternion& b) const = 0;

    SampleGate gate;

protected:
    ValueBinding(Binding& binding, const BindingOwner& owner, bool usingReflection);

    /// Returns the quantisation settings, or null if they are ignored.
    const BindingArchetypeData* Quantisation() const;
    bool IsPredicted() const;
    /// Calls the callback and logs its exceptions.
    void CallBack(const void* oldValue, const void* newValue) const;

    Binding& binding_;
    const Descriptor& descriptor_;
    const BindingOwner& owner_;
    engine::Object* const component_;
    void* const address_;  ///< null for a property
    const engine::Ref<InterpolationSettings> settings_;
    const bool usingReflection_;
    bool performedInitialSync_ = false;
    bool stopped_ = false;  ///< the last sent or received state
};

/// Returns the address of a field or an animator parameter, or null for a property. The component must exist.
void* AddressOfValue(const Binding& binding);

}  // namespace tessary

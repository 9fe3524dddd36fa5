#include "bindings/value_binding.h"

#include "bindings/binding_owner.h"
#include "bindings/value_rules.h"
#include "engine_extras/looks/animator.h"
#include "foundation/log/log.h"
#include "interpolation/binding_interpolator.h"
#include "schema/record/component_record.h"
#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

using engine::Object;

/// Reads and writes a member of type T.
template <class T>
class MemberAccess {
public:
    MemberAccess(const Descriptor& descriptor, const BindingOwner&) : member_(descriptor.member) {}

    /// Returns the value. A property is read into a reused variable, so that a long text needs no new memory.
    const T& Get(Object* component, void* address) {
        if (address) return *static_cast<const T*>(address);
        member_->get(component, &kept_);
        return kept_;
    }
    void Set(Object* component, void* address, const T& value) {
        if (!address) return member_->set(component, &value);
        *static_cast<T*>(address) = value;
    }
    /// Returns the arguments for a callback.
    std::pair<const void*, const void*> AsArguments(const T& oldValue, const T& newValue) {
        return {&oldValue, &newValue};
    }

private:
    const engine::Member* member_;
    T kept_{};
};

/// A Ref whose type is known only from the member's description.
class AnyRef {
public:
    explicit AnyRef(const engine::ValueType& type) : ref_(type.create(), type.release) {}
    void* Get() const { return ref_.get(); }

private:
    std::unique_ptr<void, void (*)(void*)> ref_;
};

/// Reads and writes a reference as the entity id of its target.
template <>
class MemberAccess<Entity> {
public:
    MemberAccess(const Descriptor& descriptor, const BindingOwner& owner)
        : descriptor_(descriptor),
          type_(*descriptor.valueType),
          owner_(owner),
          kept_(type_),
          old_(type_),
          new_(type_) {}

    const Entity& Get(Object* component, void* address) {
        if (!address) descriptor_.member->get(component, kept_.Get());
        Object* const target = type_.getTarget(address ? address : kept_.Get());
        const int64_t targetId = target ? target->InstanceId() : 0;
        if (targetId != targetId_ || !targetSync_) {
            targetId_ = targetId;
            targetSync_ = owner_.SyncBehind(target, descriptor_.referenceKind);
        }
        return entity_ = targetSync_ ? owner_.EntityOf(*targetSync_) : Entity::InvalidRelative;
    }
    /// Whether the target is the same as at the last call, but has lost its entity, which no other object has. Unique
    /// and pooled objects outlive their entities, and may get them back. Those that this peer has created return with
    /// another id, perhaps for another object.
    bool MayReturnAs(Entity lost, Object* component, void* address) {
        if (lost.IsClientCreated()) return false;
        const int64_t lastTargetId = targetId_;
        return !Get(component, address).IsValid() && targetSync_ && targetId_ == lastTargetId && !owner_.SyncOf(lost);
    }
    void Set(Object* component, void*, Entity entity) { descriptor_.member->set(component, Assign(kept_, entity)); }
    std::pair<const void*, const void*> AsArguments(Entity oldValue, Entity newValue) {
        return {Assign(old_, oldValue), Assign(new_, newValue)};
    }

private:
    const void* Assign(const AnyRef& ref, Entity entity) const {
        type_.setTarget(ref.Get(), owner_.MapToOrvelObject(entity, descriptor_.referenceKind));
        return ref.Get();
    }

    const Descriptor& descriptor_;
    const engine::ValueType& type_;
    const BindingOwner& owner_;
    AnyRef kept_, old_, new_;
    int64_t targetId_ = 0;  ///< the last target whose components were searched, and the result
    engine::Ref<engine::Component> targetSync_;
    Entity entity_;
};

/// The binding for record fields of type FieldT.
template <class FieldT>
class TypedValueBinding final : public ValueBinding {
    using T = MemberValue<FieldT>;

public:
    TypedValueBinding(Binding& binding, const BindingOwner& owner, bool usingReflection)
        : ValueBinding(binding, owner, usingReflection), access_(descriptor_, owner) {
        if (!settings_ || settings_->IsInterpolationNone()) return;
        const double rate = binding.archetypeData ? binding.archetypeData->sampleRate : 0;
        interpolator_ = std::make_unique<BindingInterpolator<T>>(*settings_, rate);
    }
    bool IsInterpolated() const override { return interpolator_ != nullptr; }
    const void* Interpolator(const std::type_info& type) const override {
        return type == typeid(T) ? interpolator_.get() : nullptr;
    }

    void SampleValue(double time) override {
        if (interpolator_) interpolator_->AppendSample(Value(), stopped_, true, time, time);
    }

    Change IsDirty(AbsoluteSimulationFrame frame) override {
        if (!interpolator_) return !IsTargetHidden() && TakeChange(Value()) ? Change::Dirty : Change::None;
        if (!interpolator_->GetLastSample()) return Change::None;
        const double time = static_cast<double>(frame.Frame) / InterpolationSettings::SimulationFramesPerSecond;
        known_ = interpolator_->TakeValueAt(time);
        interpolator_->RemoveOutdatedSamples(time);
        if (TakeChange(known_)) return Change::Dirty;
        return std::exchange(stopped_, true) ? Change::None : Change::JustStopped;
    }

    void WriteComponentData(ComponentRecord& record, uint32_t field, AbsoluteSimulationFrame frame) const override {
        // Checked here, because the packet writer could only drop the whole packet.
        if constexpr (std::same_as<FieldT, Octets>) {
            if (lastChecked_.size() > OutProtocolBitStream::BytesListMaxLength)
                throw ArgumentException(Format("An array of {0} bytes is too long to be sent.", lastChecked_.size()));
        }
        record.Set<FieldT>({&record.Type(), field}, lastChecked_, frame);
    }

    void ResetLastSentData() override {
        // The other peers do not have the predicted value yet.
        const T* const last = wasPredicted_ ? nullptr : LastSample();
        performedInitialSync_ = last != nullptr;
        if (!last) return;
        lastChecked_ = *last;
        if constexpr (rules::Keyed<T>) lastSentKey_ = KeyOf(*last);
    }

    void KeepSentReference() override {
        if constexpr (std::same_as<T, Entity>) {
            known_ = lastChecked_;
            isKnown_ = performedInitialSync_;
        }
    }

    void ReceiveComponentData(const ComponentRecord& record, uint32_t field, AbsoluteSimulationFrame clientFrame,
                              const Vector3& floatingOriginDelta) override {
        const FieldRef<FieldT> ref{&record.Type(), field};
        const AbsoluteSimulationFrame frame = record.GetFrame(ref);
        stopped_ = record.StoppedMask & ref.Mask();
        performedInitialSync_ = false;  // another peer has changed the value since this peer sent it
        AssignField(received_, record.Get(ref));
        if constexpr (std::same_as<T, Vector3>)
            if (descriptor_.placement == PlacementPart::Position) received_ += floatingOriginDelta;
        // After the prediction, the member must not go back to a value from before it.
        if (IsPredicted()) ResetInterpolation();
        Buffer(frame, clientFrame);
        if (const auto& event = binding_.OnNetworkSampleReceived; event.HasHandlers())
            event.Raise(received_, stopped_, frame);
    }

    bool Interpolate(double time) override {
        wasPredicted_ = IsPredicted();
        if (wasPredicted_ || !LastSample()) return false;
        const T& current = Value();
        if (interpolator_) {
            const bool isAtRest = isSettled_ && time >= lastStageTime_ && !rules::DiffersFrom(current, known_);
            if (!isAtRest) Step(current, time);
            lastStageTime_ = time;
        }
        return Show(current, known_);
    }

    bool SetToLastSample() override { return !wasPredicted_ && HasGoal() && Show(Value(), *LastSample()); }

    void InvokeValueSyncCallback() override {
        if (!std::exchange(valueSyncPrepared_, false)) return;
        const auto [oldValue, newValue] = access_.AsArguments(valueSyncOld_, valueSyncNew_);
        CallBack(oldValue, newValue);
    }

    void ResetInterpolation() override {
        isKnown_ = isSettled_ = false;
        if (interpolator_) interpolator_->Reset();
    }

    void KeepSentValue(double time) override {
        if (LastSample() || !performedInitialSync_) return;
        if (interpolator_) return interpolator_->AppendSample(lastChecked_, true, true, time, time);
        known_ = lastChecked_;
        isKnown_ = true;
    }

    void ShiftSamples([[maybe_unused]] const Vector3& delta) override {
        if constexpr (std::same_as<T, Vector3>) Rewrite(true, [&](const T& value) { return value - delta; });
    }
    void TransformSamples([[maybe_unused]] const glm::mat4& matrix, [[maybe_unused]] bool lastToo) override {
        if constexpr (std::same_as<T, Vector3>) {
            Rewrite(lastToo, [&](const T& value) { return Vector3(matrix * Vector4(value, 1)); });
            TurnVelocity(glm::mat3(matrix));
        }
    }
    void RotateSamples([[maybe_unused]] const Quaternion& delta, [[maybe_unused]] bool lastToo) override {
        if constexpr (std::same_as<T, Quaternion>) {
            Rewrite(lastToo, [&](const T& value) { return delta * value; });
            TurnVelocity(delta);
        }
    }
    bool IsBeyondTeleportDistance(const Vector3& a, const Vector3& b) const override { return IsTeleport(a, b); }
    bool IsBeyondTeleportDistance(const Quaternion& a, const Quaternion& b) const override { return IsTeleport(a, b); }

private:
    struct Nothing {};

    const T& Value() { return access_.Get(component_, address_); }

    /// Whether this is a reference whose target may get back the entity that was sent. The server shows a client what
    /// its entities refer to. If the client cleared the reference whenever the target was hidden, and sent it again
    /// whenever the target returned, the target could come and go for ever.
    bool IsTargetHidden() {
        if constexpr (std::same_as<T, Entity>)
            return performedInitialSync_ && access_.MayReturnAs(lastChecked_, component_, address_);
        return false;
    }

    const T* LastSample() const {
        if (!interpolator_) return isKnown_ ? &known_ : nullptr;
        const Sample<T>* last = interpolator_->GetLastSample();
        return last ? &last->Value : nullptr;
    }

    /// Whether there is a value that the interpolation can reach. Not-a-number is none, because it differs from itself.
    bool HasGoal() const {
        const T* const last = LastSample();
        return last && !rules::DiffersFrom(*last, *last);
    }

    T KeyOf(const T& value) const requires rules::Keyed<T> {
        const BindingArchetypeData* data = Quantisation();
        return rules::HasKey<T>(data) ? rules::GetCompressedValue(value, *data) : value;
    }

    bool TakeChange(const T& value) {
        if (performedInitialSync_ && !rules::DiffersFrom(value, lastChecked_)) return false;
        lastChecked_ = value;
        if constexpr (rules::Keyed<T>) {
            const T key = KeyOf(value);
            if (performedInitialSync_ && !rules::DiffersFrom(key, lastSentKey_)) return false;
            lastSentKey_ = key;
        }
        stopped_ = false;
        performedInitialSync_ = true;
        return true;
    }

    void Buffer(AbsoluteSimulationFrame frame, AbsoluteSimulationFrame clientFrame) {
        if (interpolator_) {
            Unsettle();
            interpolator_->AppendSample(received_, stopped_, frame, clientFrame);
        } else {
            known_ = received_;
            rules::ApplyRange(known_, Quantisation());
            isKnown_ = true;
        }
    }

    void Step(const T& current, double time) {
        Unsettle();
        known_ = interpolator_->PerformInterpolation(current, time);
        isSettled_ = interpolator_->HasSettled();
        // A spring stops slightly before its goal because of rounding.
        if (isSettled_ && HasGoal()) known_ = *LastSample();
        rules::ApplyRange(known_, Quantisation());
    }

    void Unsettle() {
        if (std::exchange(isSettled_, false)) interpolator_->Resume(known_, lastStageTime_);
    }

    /// Sets the member. The setter is game code, so it is called last.
    bool Show(const T& current, const T& value) {
        if (!rules::DiffersFrom(current, value)) return false;
        const bool hasCallback = descriptor_.valueSyncCallback;
        if (hasCallback) {
            valueSyncOld_ = current;
            valueSyncNew_ = value;
            valueSyncPrepared_ = true;
        }
        access_.Set(component_, address_, value);
        return hasCallback;
    }

    template <class Convert>
    void Rewrite(bool lastToo, Convert convert) {
        if (lastToo) lastChecked_ = convert(lastChecked_);  // for KeepSentValue
        if (!interpolator_) {
            if (lastToo) known_ = convert(known_);
            return;
        }
        Unsettle();
        SampleBuffer<T>& samples = interpolator_->Buffer();
        for (int i = 0; i < samples.Count() - !lastToo; ++i) samples[i].Value = convert(samples[i].Value);
    }

    template <class Turn>
    void TurnVelocity(const Turn& turn) {
        if (Smoothing* smoothing = interpolator_ ? interpolator_->GetSmoothing() : nullptr)
            smoothing->SetCurrentVelocity<T>(turn * smoothing->CurrentVelocity<T>());
    }

    template <class U>
    bool IsTeleport([[maybe_unused]] const U& a, [[maybe_unused]] const U& b) const {
        if constexpr (std::same_as<T, U>) return interpolator_ && interpolator_->IsBeyondTeleportDistance(a, b);
        return false;
    }

    MemberAccess<T> access_;
    std::unique_ptr<BindingInterpolator<T>> interpolator_;  ///< null if the settings are "None"
    T known_{};  ///< the result of the last interpolation or, without one, the newest sample
    bool isKnown_ = false;
    bool isSettled_ = false;  ///< whether the interpolator would return known_ again
    /// Whether the member was predicted in the last stage. A peer that gains the full authority counts as predicting at
    /// once, but still shows the values that it has received.
    bool wasPredicted_ = false;
    bool valueSyncPrepared_ = false;
    double lastStageTime_ = 0;
    T lastChecked_{};
    [[no_unique_address]] std::conditional_t<rules::Keyed<T>, T, Nothing> lastSentKey_{};
    T received_{}, valueSyncOld_{}, valueSyncNew_{};
};

}  // namespace

void* AddressOfValue(const Binding& binding) {
    const Descriptor& descriptor = *binding.GetDescriptor();
    Object* const component = &*binding.component;
    if (descriptor.member) return descriptor.member->address ? descriptor.member->address(component) : nullptr;
    auto* const animator = dynamic_cast<engine::Animator*>(component);
    if (!animator) return nullptr;
    if (descriptor.valueType == &engine::valueType<float>) return animator->Find<float>(descriptor.ParameterHash);
    if (descriptor.valueType == &engine::valueType<bool>) return animator->Find<bool>(descriptor.ParameterHash);
    return descriptor.valueType == &engine::valueType<int32_t> ? animator->Find<int32_t>(descriptor.ParameterHash)
                                                               : nullptr;
}

std::unique_ptr<ValueBinding> ValueBinding::Create(Binding& binding, const BindingOwner& owner, bool usingReflection) {
    std::unique_ptr<ValueBinding> made;
    WithFieldType(binding.GetDescriptor()->typeData->kind, [&]<class T>(std::type_identity<T>) {
        made = std::make_unique<TypedValueBinding<T>>(binding, owner, usingReflection);
    });
    return made;
}

ValueBinding::ValueBinding(Binding& binding, const BindingOwner& owner, bool usingReflection)
    : gate(binding.archetypeData ? binding.archetypeData->sampleRate : 0),
      binding_(binding),
      descriptor_(*binding.GetDescriptor()),
      owner_(owner),
      component_(&*binding.component),
      address_(AddressOfValue(binding)),
      settings_(binding.interpolationSettings),
      usingReflection_(usingReflection) {}

void ValueBinding::MarkAsReadyToSend() {
    performedInitialSync_ = false;
    gate.ClearSampleTime();
}

const BindingArchetypeData* ValueBinding::Quantisation() const {
    return usingReflection_ || !binding_.archetypeData ? nullptr : &*binding_.archetypeData;
}

bool ValueBinding::IsPredicted() const {
    return binding_.predictionMode != PredictionMode::Never && binding_.IsCurrentlyPredicted(owner_);
}

void ValueBinding::CallBack(const void* oldValue, const void* newValue) const try {
    const engine::Argument arguments[] = {{*descriptor_.valueType, oldValue}, {*descriptor_.valueType, newValue}};
    descriptor_.valueSyncCallback->call(component_, arguments, nullptr);
} catch (...) {
    Log::GetLogger<Binding>().Error(Error::ToolkitBindingOnValueSyncedException, {{"exception", CurrentException()}});
}

}  // namespace tessary

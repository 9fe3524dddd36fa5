#pragma once

#include <memory>
#include <vector>

#include "bindings/binding_list.h"
#include "bindings/record_list.h"
#include "bindings/value_binding.h"
#include "foundation/epoch.h"

namespace tessary {

/// The synced members of one live object. It turns their changes into records, and applies received records to them. It
/// depends on neither client nor entity; the time, frame and origin shift are arguments. The networked object owns it,
/// along with the binding list that it is built from and follows.
///
/// Setters, callbacks and listeners are game code and may do anything to the object. Activate, Restart and
/// ResetInterpolation end any iteration in progress; the members are never replaced during one.
class SyncedMembers {
public:
    SyncedMembers(const BindingList& bindings, const BindingOwner& owner);
    ~SyncedMembers();

    /// Reads the bindings and their settings again, and resets all state.
    void Activate(bool usingReflection);
    /// Prepares the members for another entity: all are sent again, including those that are sent only at creation, and
    /// no value counts as received.
    void Restart();
    /// Ends the creation: members that are sent only at creation are no longer sent or received. A first value may
    /// still arrive, because the creation of a large entity takes several packets.
    void EndInitialSync();

    // With state authority.

    void Sample(double time) {
        if (!interpolated_.empty() || NeedsRebuild()) SampleInterpolated(time);
    }
    /// Appends a record for each group in which a due member has changed or stopped changing. With forceSerialize, all
    /// members are due.
    void GetComponentUpdates(RecordList& updates, double time, AbsoluteSimulationFrame frame, bool forceSerialize);
    /// Whether GetComponentUpdates would test any member. In two of three frames it would not.
    bool IsAnyDue(double time) const {
        constexpr double rounding = 1e-6;
        return time >= nextSendTime_ - rounding || time < lastSendTime_ || NeedsRebuild();
    }
    // These mark members to be sent with the next records even if they have not changed.
    void MarkAsReadyToSend(const engine::Component& component);
    void MarkAsReadyToSend(PlacementPart part);
    /// Call it on gaining authority. Received values then count as sent.
    void ResetLastSentData();
    /// Call it on losing authority. Keeps references as last sent, even if their targets get new entities.
    void KeepSentReferences();

    // On a remote copy.

    /// Applies a record. Returns false if no member uses this type of record.
    bool Receive(const ComponentRecord& record, AbsoluteSimulationFrame clientFrame,
                 const Vector3& floatingOriginDelta);
    /// Updates the members that differ from the received values, even if game code has changed them.
    void Interpolate(double time);
    void InvokeCallbacks() {
        if (hasCallbacks_) InvokeWaitingCallbacks();
    }
    /// Sets the members of a component to their newest received values at once.
    void SetToLastSample(const engine::Component& component);
    /// Drops the received values.
    void ResetInterpolation(bool setToLastSamples);

    // These return null for a member that is plain or not synced. The result is valid until the next call of another
    // function.
    ValueBinding* Find(PlacementPart placement);
    ValueBinding* Find(const Binding& binding);

private:
    /// Most members are plain: a field of up to 16 octets that needs only be compared and copied. The walks over them
    /// are bound by memory, so four of these share a cache line.
    struct Member {
        void* live = nullptr;                ///< the value itself; null for a member with a ValueBinding
        alignas(4) std::byte known[4] = {};  ///< the value last sent or, on a remote copy, last received
        FieldKind kind{};
        uint8_t field = 0;  ///< the index of the field in the group's record
        uint8_t width = 0;  ///< the size of a plain member in octets
        bool isSent : 1 = false;
        bool isReceived : 1 = false;
        bool isRetired : 1 = false;
        bool hasValue : 1 = false;  ///< whether a value has been sent or received for this entity
    };
    /// The data that the loops over plain members do not need. It has the same index as its member.
    struct Source {
        std::shared_ptr<Binding> binding;
        const ComponentType* record;
        std::unique_ptr<ValueBinding> value;      ///< null for a plain member
        alignas(8) std::byte wideKnown[16] = {};  ///< for a plain member that is wider than Member::known
    };
    /// The members of one record. They are adjacent and belong to one component: first the plain ones of four octets,
    /// then those of one octet, then all others.
    struct RecordGroup {
        const ComponentType* type;
        engine::Ref<engine::Component> component;
        uint16_t first = 0, wordsEnd = 0, octetsEnd = 0, end = 0;
        bool isLossReported = false;
    };
    class Walk;
    class Sender;

    bool NeedsRebuild() const { return isStale_ || version_ != bindings_.Version(); }
    void Refresh() {
        if (NeedsRebuild() && walks_ == 0) Rebuild();
    }
    void Rebuild();
    std::vector<Source> AssignRecords() const;
    void AddGroup(std::span<Source> wanted, std::span<Member> formerMembers, std::span<Source> formerSources);
    void Add(Source source, Member* formerMember, Source* formerSource);
    uint8_t PlainWidth(const Source& source) const;  ///< returns 0 for a member that is not plain
    bool IsPlain(const Binding& binding) const;
    void ReceivePlain(size_t index, const ComponentRecord& record);
    /// Returns the members of a group that may have changed.
    std::span<Member> MembersToVisit(const RecordGroup& group, bool mayBeSkipped);
    std::byte* KnownValue(Member& member) {
        return member.width <= sizeof(member.known) ? member.known : sources_[IndexOf(member)].wideKnown;
    }
    size_t IndexOf(const Member& member) const { return &member - members_.data(); }
    /// Calls visit(index) for the members that may differ from what was received, as long as their component exists and
    /// the iteration has not been ended.
    template <class Visit>
    void ForEachDiffering(Visit visit);
    void SetToLastSample(size_t index);
    void MarkAsReadyToSend(size_t index);
    void SampleInterpolated(double time);
    void ClearAllSampleTimes();
    void InvokeWaitingCallbacks();
    void ReportLoss(RecordGroup& group) const;

    std::vector<Member> members_;
    std::vector<RecordGroup> groups_;
    std::vector<Source> sources_;
    std::vector<uint16_t> interpolated_;  ///< the indices of the interpolated members

    SampleGate plainGate_;
    double nextSendTime_ = 0;  ///< the earliest time at which a member is due
    double lastSendTime_ = 0;

    const BindingList& bindings_;
    const BindingOwner& owner_;
    uint32_t version_ = 0;
    int walks_ = 0;
    bool isStale_ = true;  ///< whether the members must be created again, without their state
    bool usingReflection_ = true;
    bool isInitialSyncDone_ = false;
    bool isAllSent_ = false;  ///< whether no plain member must be sent unchanged
    bool hasCallbacks_ = false;
    Epoch epoch_;
};

}  // namespace tessary

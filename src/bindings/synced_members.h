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

    /// Reads the bindings and their settings anew; nothing is known, sent or received.
    void Activate(bool usingReflection);
    /// For another entity: all is sent again, also what is sent at creation only, and nothing has been received.
    void Restart();
    /// From now on, members that are sent at creation only neither send nor receive, save a first value that
    /// is still to come: the creation of a large entity takes several packets.
    void EndInitialSync();

    // With state authority.

    void Sample(double time) {
        if (!interpolated_.empty() || NeedsRebuild()) SampleInterpolated(time);
    }
    /// Appends a record for each group in which a member that is due has changed or come to rest. Forced, all are due.
    void GetComponentUpdates(RecordList& updates, double time, AbsoluteSimulationFrame frame, bool forceSerialize);
    /// False when GetComponentUpdates would test no member, as in two frames of three.
    bool IsAnyDue(double time) const {
        constexpr double rounding = 1e-6;
        return time >= nextSendTime_ - rounding || time < lastSendTime_ || NeedsRebuild();
    }
    /// These go out with the next records, changed or not: the members of a component, or a part of the placement.
    void MarkAsReadyToSend(const engine::Component& component);
    void MarkAsReadyToSend(PlacementPart part);
    /// On gaining authority: what was received counts as sent.
    void ResetLastSentData();
    /// On losing it: references stay what the others were told, also when their targets get new entities.
    void KeepSentReferences();

    // On a remote copy.

    /// False when no member travels in such a record.
    bool Receive(const ComponentRecord& record, AbsoluteSimulationFrame clientFrame,
                 const Vector3& floatingOriginDelta);
    /// Writes the members that differ from what was received, also when game code has changed them.
    void Interpolate(double time);
    void InvokeCallbacks() {
        if (hasCallbacks_) InvokeWaitingCallbacks();
    }
    /// Gives the members of a component their newest received values at once.
    void SetToLastSample(const engine::Component& component);
    /// Forgets what was received.
    void ResetInterpolation(bool setToLastSamples);

    /// Null when that is not synced. Good until the next call of another operation.
    ValueBinding* Find(PlacementPart placement);

private:
    /// Most members are plain: a field of up to 16 octets that needs only be compared and copied. The walks over them
    /// are bound by memory, so four of these share a cache line.
    struct Member {
        void* live = nullptr;                ///< the value itself; null for a member that goes through its ValueBinding
        alignas(4) std::byte known[4] = {};  ///< what was last sent, or on a remote copy last received
        FieldKind kind{};
        uint8_t field = 0;  ///< of the group's record
        uint8_t width = 0;  ///< of a plain member, in octets
        bool isSent : 1 = false;
        bool isReceived : 1 = false;
        bool isRetired : 1 = false;
        bool hasValue : 1 = false;  ///< one has been sent or received for this entity
    };
    /// What the walks over plain members need not see. It has the index of its member.
    struct Source {
        std::shared_ptr<Binding> binding;
        const ComponentType* record;
        std::unique_ptr<ValueBinding> value;      ///< null for a plain member
        alignas(8) std::byte wideKnown[16] = {};  ///< for a plain member that is wider than Member::known
    };
    /// The members of one record. They lie side by side and belong to one component: first the plain ones of four
    /// octets, then those of one, then all others.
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
    uint8_t PlainWidth(const Source& source) const;  ///< 0 for a member that is not plain
    bool IsPlain(const Binding& binding) const;
    void ReceivePlain(size_t index, const ComponentRecord& record);
    /// The members of a group that need a closer look.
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
    std::vector<uint16_t> interpolated_;  ///< indices of members

    SampleGate plainGate_;
    double nextSendTime_ = 0;  ///< no member is due before
    double lastSendTime_ = 0;

    const BindingList& bindings_;
    const BindingOwner& owner_;
    uint32_t version_ = 0;
    int walks_ = 0;
    bool isStale_ = true;  ///< the members are to be made anew, with nothing of their state
    bool usingReflection_ = true;
    bool isInitialSyncDone_ = false;
    bool isAllSent_ = false;  ///< no plain member has to go out unchanged
    bool hasCallbacks_ = false;
    Epoch epoch_;
};

}  // namespace tessary

/*
 * Compares the synced members of an object with the values last sent or received and brings the
 * other side in line. Rebuild turns the binding list into groups of adjacent members, one per
 * record type, while sources_ holds their bulkier data under the same indices. To send,
 * GetComponentUpdates walks the groups and a Sender writes changed members into records. On a
 * remote copy, Receive stores the values as known, Interpolate later applies them to the live
 * members, and InvokeWaitingCallbacks follows. Loops that may run game code hold a Walk, which
 * puts off a rebuild so that indices stay valid.
 */
#include "bindings/synced_members.h"

#include <cstring>

#include "bindings/binding_owner.h"
#include "bindings/value_rules.h"
#include "foundation/log/log.h"
#include "interpolation/interpolation_settings.h"
#include "schema/registry.h"

namespace tessary {
namespace {

/// Calls visit(live, known) with the two values of a plain member in their own type, and returns its result.
template <class Visit>
bool WithPlainValues(FieldKind kind, void* live, std::byte* known, Visit visit) {
    bool answer = false;
    // The visitor is called only for a type that is stored in the member exactly as in the record.
    // For other kinds, and for Entity, it is never called and the result stays false.
    WithFieldType(kind, [&]<class T>(std::type_identity<T>) {
        if constexpr (std::same_as<T, MemberValue<T>> && !std::same_as<T, Entity>)
            answer = visit(*static_cast<T*>(live), *reinterpret_cast<T*>(known));
    });
    return answer;
}

/// Returns 0 unless the bits of a live value differ from the known ones. It has no branches, because it takes most of
/// the time of a frame.
template <class Bits, class Member>
uint32_t ChangedBits(const Member* first, const Member* end) {
    // Differences are gathered with XOR and OR: live 5 against known 4 leaves 1, and no later
    // member can clear that bit. This is only a filter for whole groups, which also covers retired
    // members; the callers still decide for each member.
    uint32_t changed = 0;
#pragma GCC unroll 4
    for (const Member* member = first; member != end; ++member) {
        Bits live, known;
        std::memcpy(&live, member->live, sizeof(Bits));
        std::memcpy(&known, member->known, sizeof(Bits));
        changed |= live ^ known;
    }
    return changed;
}

// Expects a placement other than None, which would end up as the scale record.
const ComponentType& RecordOf(PlacementPart placement) {
    return placement == PlacementPart::Position   ? FindComponent("WorldPosition")
           : placement == PlacementPart::Rotation ? FindComponent("WorldOrientation")
                                                  : FindComponent("GenericScale");
}

/// Returns why the value cannot be sent, or an empty text if it can.
std::string WhyUnsupported(const Binding& binding, const Descriptor& descriptor) {
    // The type data is tested here because AssignRecords and IsPlain use it without a test of
    // their own.
    const bool isBareId = descriptor.valueType == &engine::valueType<Entity>;
    if (!descriptor.typeData || isBareId) return Format("unexpected type: {0}", descriptor.valueType->fullName());
    if (descriptor.member && !TypeUtils::IsValidBinding(*descriptor.member))
        return "The member must be public, readable and writable.";
    if (!descriptor.member && binding.IsValid() && !AddressOfValue(binding))
        return "The component is not an animator with this parameter.";
    const auto& settings = binding.interpolationSettings;
    if (settings && !settings->IsInterpolationNone() && !settings->interpolator)
        return "The interpolation settings have no interpolator.";
    return {};
}

/// Whether a binding is a value that can be sent. Logs the reason if it cannot.
bool IsSyncable(const Binding& binding) {
    if (binding.IsMethod()) return false;
    const Descriptor* descriptor = binding.GetDescriptor();
    if (!descriptor) {
        // If the component is gone too, the missing descriptor is no surprise, so only a valid
        // binding is worth a warning.
        if (binding.IsValid()) {
            Log::GetLogger<Binding>().Warning(Warning::ToolkitBindingFailedToReloadFieldInfo,
                                              Format("{0} failed to reload FieldInfo.", binding.FullName()));
        }
        return false;
    }
    const std::string reason = WhyUnsupported(binding, *descriptor);
    if (!reason.empty())
        Log::GetLogger<Binding>().Error(Error::ToolkitBindingUnsupported, reason, {{"member", binding.FullName()}});
    return reason.empty();
}

}  // namespace

// Reads the live values, so the component of the group must exist. Members after octetsEnd are
// always returned, because their changes cannot be seen in Member::known. With first 0, wordsEnd
// 3, octetsEnd 5 and end 6, an untouched group yields only member 5.
inline std::span<SyncedMembers::Member> SyncedMembers::MembersToVisit(const RecordGroup& group, bool mayBeSkipped) {
    Member* const all = members_.data();
    const bool isUntouched = mayBeSkipped && !(ChangedBits<uint32_t>(all + group.first, all + group.wordsEnd) |
                                               ChangedBits<uint8_t>(all + group.wordsEnd, all + group.octetsEnd));
    return {all + (isUntouched ? group.octetsEnd : group.first), all + group.end};
}

/// Protects an iteration over the members that calls game code.
class SyncedMembers::Walk {
public:
    explicit Walk(SyncedMembers& members) : members_(members), watch_(members.epoch_) {
        // The refresh must come before the count goes up, because Refresh does nothing while a
        // walk exists. For the same reason a nested walk cannot replace the members under an outer
        // one; the rebuild waits for a refresh after the last walk is gone.
        members.Refresh();
        ++members.walks_;
    }
    ~Walk() { --members_.walks_; }
    bool HasEnded() const { return watch_.HasEnded(); }

private:
    SyncedMembers& members_;
    Epoch::Watch watch_;
};

/// One pass of GetComponentUpdates.
class SyncedMembers::Sender {
public:
    Sender(SyncedMembers& members, RecordList& updates, double time, AbsoluteSimulationFrame frame, bool isForced)
        : members_(members), updates_(updates), time_(time), frame_(frame), isForced_(isForced) {
        // If the plain members are not due, this pass tests none of them, so the former isAllSent_
        // still holds. If they are due, the flag starts as true and SendPlain clears it for a
        // value that must be sent again.
        isPlainDue_ = IsDue(members.plainGate_);
        isAllSent = isPlainDue_ || members.isAllSent_;
    }

    void Send(const RecordGroup& group, std::span<Member> members) {
        // Each group starts without a record, so a group in which nothing has changed adds none to
        // the list.
        record_ = nullptr;
        for (Member& member : members) {
            if (member.isRetired) continue;
            if (!member.live) {
                SendOther(group, member, members_.sources_[members_.IndexOf(member)]);
            } else if (isPlainDue_ && (!member.isSent || HasChanged(member))) {
                SendPlain(group, member);
            }
        }
    }
    double NextTime() const { return nextTime_; }
    bool isAllSent;  ///< valid after the pass

private:
    bool HasChanged(Member& member) {
        return WithPlainValues(member.kind, member.live, members_.KnownValue(member),
                               [](const auto& live, const auto& known) { return rules::DiffersFrom(live, known); });
    }

    bool IsDue(SampleGate& gate) {
        // A forced pass does not ask the gate and so leaves its schedule alone. Otherwise NextTime
        // must be read after the gate has moved on: with an interval of 0.05, a last sample at
        // 1.00 and a time of 1.07, the gate goes to 1.05 and the next sample is due at 1.10.
        const bool isDue = isForced_ || gate.IsReadyToSample(time_);
        nextTime_ = std::min(nextTime_, gate.NextTime());
        return isDue;
    }

    ComponentRecord& Record(const RecordGroup& group) {
        // The pointer stays usable for the whole group, because this pass adds the next record
        // only for another group.
        return record_ ? *record_ : *(record_ = &updates_.Add(*group.type));
    }

    void SendPlain(const RecordGroup& group, Member& member) {
        ComponentRecord& record = Record(group);
        const auto write = [&]<class T>(const T& live, T& known) {
            record.Set<T>({group.type, member.field}, known = live, frame_);
            return !rules::DiffersFrom(live, known);  // not-a-number is sent each time
        };
        member.isSent = WithPlainValues(member.kind, member.live, members_.KnownValue(member), write);
        // A not-a-number has the same bits as its known copy, so ChangedBits would let
        // MembersToVisit skip it. Clearing the flag makes the next pass visit every group in full.
        isAllSent &= member.isSent;
    }

    /// Sends a member that is not plain. An exception must not discard the changes of the others, which already count
    /// as sent.
    void SendOther(const RecordGroup& group, const Member& member, const Source& source) try {
        // The value is examined only when its own gate is due, and the record is requested only
        // after a change is certain.
        if (!IsDue(source.value->gate)) return;
        const ValueBinding::Change change = source.value->IsDirty(frame_);
        if (change == ValueBinding::Change::None) return;
        source.value->WriteComponentData(Record(group), member.field, frame_);
        // A member that has just stopped is written like a changed one and also gets its bit in
        // the mask: field 3 sets 8.
        if (change == ValueBinding::Change::JustStopped) record_->StoppedMask |= 1u << member.field;
    } catch (...) {
        // The failed member may have been the one that created the record. If nothing was written
        // to it, it is still the last in the list and is taken back; if earlier members have
        // written fields, it stays.
        if (record_ && record_->FieldsMask == 0) {
            updates_.RemoveLast();
            record_ = nullptr;
        }
        members_.owner_.GetLogger().Error(Error::ToolkitSyncUpdateException,
                                          Format("We can't serialize the binding '{0}'", source.binding->Name()),
                                          {{"context", group.component}, {"error", CurrentException()}});
    }

    SyncedMembers& members_;
    RecordList& updates_;
    const double time_;
    const AbsoluteSimulationFrame frame_;
    const bool isForced_;
    bool isPlainDue_;
    double nextTime_ = std::numeric_limits<double>::infinity();
    /// The record of the current group, created when one of its members has changed.
    ComponentRecord* record_ = nullptr;
};

// Only stores the references. The members are built at the first Refresh, because isStale_ starts
// as true.
SyncedMembers::SyncedMembers(const BindingList& bindings, const BindingOwner& owner)
    : bindings_(bindings), owner_(owner) {}
SyncedMembers::~SyncedMembers() = default;

void SyncedMembers::Activate(bool usingReflection) {
    usingReflection_ = usingReflection;
    // The flag makes the next Rebuild drop the former state. Until then the old members remain, as
    // a walk may still be using them, so Restart resets those as well.
    isStale_ = true;
    Restart();
}

void SyncedMembers::Restart() {
    // Must be false before the next rebuild, or Add would retire the members that are sent only at
    // creation.
    isInitialSyncDone_ = false;
    ResetInterpolation(false);
    for (size_t i = 0; i < members_.size(); ++i) {
        members_[i].isRetired = members_[i].hasValue = false;
        MarkAsReadyToSend(i);
    }
}

void SyncedMembers::EndInitialSync() {
    // Brings in changes of the binding list first. If a walk prevents that, Add retires the new
    // members later, since isInitialSyncDone_ is set by then.
    Refresh();
    isInitialSyncDone_ = true;
    for (size_t i = 0; i < members_.size(); ++i)
        members_[i].isRetired = sources_[i].binding->GetSyncMode() == SyncMode::CreationOnly;
}

/// Assigns the records. Generic ones are numbered over the whole list, including members that no longer exist, so that
/// all peers agree.
std::vector<SyncedMembers::Source> SyncedMembers::AssignRecords() const {
    std::vector<Source> sources;
    sources.reserve(bindings_.size());
    std::array<size_t, std::tuple_size_v<FieldTypes>> slotsTaken{};
    for (const auto& binding : bindings_) {
        if (!IsSyncable(*binding)) continue;
        const Descriptor& descriptor = *binding->GetDescriptor();
        const ComponentType* record = binding->bakedRecord;
        if (!record && descriptor.placement != PlacementPart::None) record = &RecordOf(descriptor.placement);
        if (!record) {
            const auto slots = descriptor.typeData->GenericRecords();
            // The slot is taken before the binding is tested for validity below. If the second of
            // three members of one kind has lost its component, the third still gets index 2, as
            // on a peer where all three exist.
            const size_t slot = slotsTaken[static_cast<size_t>(descriptor.typeData->kind)]++;
            if (slot >= slots.size()) {
                const std::string_view type = descriptor.valueType->fullName();
                owner_.GetLogger().Warning(
                    Warning::ToolkitSyncUpdateUnsupportedReflection,
                    Format("We can only synchronize {0} variables of type {1} on the same game object when using "
                           "reflection. This binding will not be synced: {2}. Try switching to 'Use baked scripts' in "
                           "the inspector.",
                           slots.size(), type.substr(type.rfind('.') + 1), binding->Name()));
                continue;
            }
            record = &slots[slot];
        }
        if (binding->IsValid()) sources.push_back({binding, record});
    }
    return sources;
}

void SyncedMembers::Rebuild() {
    std::vector<Source> wanted = AssignRecords();
    std::vector<Member> formerMembers = std::exchange(members_, {});
    std::vector<Source> formerSources = std::exchange(sources_, {});
    // Add receives former state only for a binding found in formerSources, so clearing that list
    // is enough to start every member afresh.
    if (std::exchange(isStale_, false)) formerSources.clear();
    version_ = bindings_.Version();
    nextSendTime_ = 0;
    isAllSent_ = false;
    groups_.clear();
    interpolated_.clear();
    members_.reserve(wanted.size());
    sources_.reserve(wanted.size());

    // AddGroup moves the bindings out of the entries that it takes, which leaves them null, and
    // later rounds pass over them. With records A, B, A, the first round takes entries 0 and 2,
    // and the second takes entry 1.
    for (auto next = wanted.begin(); next != wanted.end(); ++next)
        if (next->binding) AddGroup({next, wanted.end()}, formerMembers, formerSources);
}

/// Moves the first of the wanted members, and all others that share its record, from the list to a new group.
void SyncedMembers::AddGroup(std::span<Source> wanted, std::span<Member> formerMembers,
                             std::span<Source> formerSources) {
    RecordGroup group{wanted[0].record, wanted[0].binding->component};
    const auto add = [&](std::optional<uint8_t> width) {
        for (Source& source : wanted) {
            if (!source.binding || source.record != group.type || (width && PlainWidth(source) != width)) continue;
            const auto former = std::ranges::find(formerSources, source.binding, &Source::binding);
            // State is kept only if the member still uses the same record. Otherwise it starts as
            // unsent, so that its value goes out in the new one.
            const bool isKept = former != formerSources.end() && former->record == source.record;
            Add(std::move(source), isKept ? &formerMembers[former - formerSources.begin()] : nullptr,
                isKept ? &*former : nullptr);
        }
        return static_cast<uint16_t>(members_.size());
    };
    // Three passes over the same entries produce the order that MembersToVisit relies on. If the
    // group starts at 10 and has the widths 1, 4, 0, 8 and 4, wordsEnd becomes 12, octetsEnd 13
    // and end 15; the last pass takes whatever is left.
    group.first = static_cast<uint16_t>(members_.size());
    group.wordsEnd = add(4);
    group.octetsEnd = add(1);
    group.end = add(std::nullopt);
    groups_.push_back(group);
}

void SyncedMembers::Add(Source source, Member* formerMember, Source* formerSource) {
    Binding& binding = *source.binding;
    Member member;
    if (IsPlain(binding)) {
        if (formerMember && formerMember->live) {
            member = *formerMember;
            std::ranges::copy(formerSource->wideKnown, source.wideKnown);
        }
        // The address is looked up again even for a kept member, whose known value and flags are
        // copied but whose old pointer may no longer be right.
        member.live = AddressOfValue(binding);
    } else if (formerSource && formerSource->value && formerSource->value->IsUpToDate()) {
        source.value = std::move(formerSource->value);
    } else {
        source.value = ValueBinding::Create(binding, owner_, usingReflection_);
    }
    member.kind = binding.GetDescriptor()->typeData->kind;
    // Records that are not baked, generic or placement, hold their value in field 0.
    member.field = binding.bakedRecord ? binding.bakedField : 0;
    member.width = PlainWidth(source);
    member.isRetired = isInitialSyncDone_ && binding.GetSyncMode() == SyncMode::CreationOnly;
    // Also carried over if the member gets a new ValueBinding, so that a retired member does not
    // accept a second first value.
    member.hasValue = formerMember && formerMember->hasValue;
    // The index is the size before the member is appended, so this must precede push_back.
    if (source.value && source.value->IsInterpolated()) interpolated_.push_back(static_cast<uint16_t>(members_.size()));
    members_.push_back(member);
    sources_.push_back(std::move(source));
}

uint8_t SyncedMembers::PlainWidth(const Source& source) const {
    uint8_t width = 0;
    if (IsPlain(*source.binding))
        WithFieldType(source.binding->GetDescriptor()->typeData->kind,
                      [&]<class T>(std::type_identity<T>) { width = sizeof(T); });
    return width;
}

bool SyncedMembers::IsPlain(const Binding& binding) const {
    const Descriptor& descriptor = *binding.GetDescriptor();
    const FieldKind kind = descriptor.typeData->kind;
    // A plain member is read and written directly in memory. Properties, callbacks, prediction and
    // interpolation need more than that and get a ValueBinding.
    if (IsText(kind) || kind == KindOf<Entity>() || descriptor.MemberType == Descriptor::Kind::Property) return false;
    if (descriptor.valueSyncCallback || binding.predictionMode != PredictionMode::Never) return false;
    if (binding.interpolationSettings && !binding.interpolationSettings->IsInterpolationNone()) return false;
    if (!binding.archetypeData) return true;
    bool hasKey = false;
    WithFieldType(kind, [&]<class T>(std::type_identity<T>) { hasKey = rules::HasKey<T>(&*binding.archetypeData); });
    // Keys of the archetype matter only without reflection. The rate matters in both modes,
    // because all plain members share plainGate_, which runs at the default rate.
    return (usingReflection_ || !hasKey) &&
           binding.archetypeData->sampleRate == BindingArchetypeData::DefaultSampleRate;
}

template <class Visit>
void SyncedMembers::ForEachDiffering(Visit visit) {
    const Walk walk(*this);
    for (const RecordGroup& group : groups_) {
        // Tested before MembersToVisit, which reads through the live pointers. It is tested again
        // after each visit that may run game code, since a setter can destroy the component.
        if (!group.component) continue;
        for (const Member& member : MembersToVisit(group, true)) {
            if (member.isRetired) continue;
            visit(IndexOf(member));
            if (member.live) continue;  // a plain member calls no game code
            if (walk.HasEnded()) return;
            if (!group.component) break;
        }
    }
}

void SyncedMembers::SampleInterpolated(double time) {
    // The walk also refreshes the members, so interpolated_ is up to date before the loop starts.
    const Walk walk(*this);
    for (const size_t i : interpolated_)
        if (!members_[i].isRetired && sources_[i].binding->IsValid()) sources_[i].value->SampleValue(time);
}

void SyncedMembers::GetComponentUpdates(RecordList& updates, double time, AbsoluteSimulationFrame frame,
                                        bool forceSerialize) {
    if (!forceSerialize && !IsAnyDue(time)) return;
    const Walk walk(*this);
    // After a jump from 100 back to 20, the gates would let nothing through until the clock had
    // passed 100 again. They are cleared for the following passes, and this pass sends without
    // asking them.
    if (time < std::exchange(lastSendTime_, time)) {  // the clock has been set back
        ClearAllSampleTimes();
        forceSerialize = true;
    }

    // The sender counts as having all values from the start, so once creation is over, Receive
    // ignores records for its retired members.
    if (!isInitialSyncDone_)
        for (Member& member : members_) member.hasValue = true;

    Sender sender(*this, updates, time, frame, forceSerialize);
    for (RecordGroup& group : groups_) {
        if (!group.component) {
            ReportLoss(group);
        } else if (const auto members = MembersToVisit(group, isAllSent_); !members.empty()) {
            sender.Send(group, members);
        }
    }
    // Stored only after the loop, because MembersToVisit needs the result of the previous pass.
    // With the new flag, which starts as true, it could skip members that are marked to be sent
    // unchanged.
    isAllSent_ = sender.isAllSent;
    nextSendTime_ = sender.NextTime();
}

void SyncedMembers::ReportLoss(RecordGroup& group) const {
    // The flag belongs to the group, so a loss is logged once and not on every pass, until a
    // rebuild replaces the groups.
    if (std::exchange(group.isLossReported, true)) return;
    owner_.GetLogger().Error(
        Error::ToolkitSyncUpdateInvalidBindingGroup,
        Format("Invalid binding on \"{0}\" for component group \"{1}\".\nDid you delete a component "
               "or child object of a synced gameObject?",
               owner_.ObjectName(), group.type->name));
}

void SyncedMembers::ClearAllSampleTimes() {
    nextSendTime_ = 0;
    plainGate_.ClearSampleTime();
    for (const Source& source : sources_)
        if (source.value) source.value->gate.ClearSampleTime();
}

void SyncedMembers::MarkAsReadyToSend(const engine::Component& component) {
    // No refresh is needed: a plain member that a pending rebuild adds starts as unsent, and one
    // that it keeps takes its mark along.
    for (size_t i = 0; i < sources_.size(); ++i)
        if (sources_[i].binding->component.OrNull() == &component) MarkAsReadyToSend(i);
}

void SyncedMembers::MarkAsReadyToSend(PlacementPart part) {
    for (size_t i = 0; i < sources_.size(); ++i)
        if (sources_[i].binding->GetDescriptor()->placement == part) MarkAsReadyToSend(i);
}

void SyncedMembers::MarkAsReadyToSend(size_t index) {
    // Each step removes one obstacle: the early return in GetComponentUpdates, the skipping of
    // untouched groups, the comparison of the member, and finally the wait for its gate. Clearing
    // plainGate_ makes all plain members due, but those that are unchanged and already sent are
    // still left out.
    nextSendTime_ = 0;
    isAllSent_ = members_[index].isSent = false;
    if (sources_[index].value)
        sources_[index].value->MarkAsReadyToSend();
    else
        plainGate_.ClearSampleTime();
}

void SyncedMembers::ResetLastSentData() {
    Refresh();
    for (size_t i = 0; i < members_.size(); ++i) {
        // The known value is then the received one, so only a later change by this peer is sent.
        // Members that never received a value keep their state and are sent if they have not been.
        if (members_[i].isReceived) members_[i].isSent = true;
        if (sources_[i].value) sources_[i].value->ResetLastSentData();
    }
}

void SyncedMembers::KeepSentReferences() {
    // Plain members need nothing here, because IsPlain refuses references.
    for (const Source& source : sources_)
        if (source.value) source.value->KeepSentReference();
}

bool SyncedMembers::Receive(const ComponentRecord& record, AbsoluteSimulationFrame clientFrame,
                            const Vector3& floatingOriginDelta) {
    const Walk walk(*this);
    const auto group = std::ranges::find(groups_, &record.Type(), &RecordGroup::type);
    if (group == groups_.end()) return false;
    for (size_t i = group->first; i < group->end && !walk.HasEnded(); ++i) {
        Member& member = members_[i];
        // A retired member accepts one value, if it has none yet. The mask tells which fields the
        // record carries: with a FieldsMask of 5, fields 0 and 2 are read and field 1 is skipped.
        if ((member.isRetired && member.hasValue) || !(record.FieldsMask >> member.field & 1)) continue;
        member.hasValue = true;
        if (member.live) {
            ReceivePlain(i, record);
        } else {
            sources_[i].value->ReceiveComponentData(record, member.field, clientFrame, floatingOriginDelta);
        }
        // The stages no longer update a retired member.
        if (member.isRetired && group->component && !walk.HasEnded()) SetToLastSample(i);
    }
    return true;
}

void SyncedMembers::ReceivePlain(size_t index, const ComponentRecord& record) {
    Member& member = members_[index];
    const Binding& binding = *sources_[index].binding;
    // Only the known value is changed here. The flag allows SetToLastSample to copy it to the live
    // member later.
    member.isReceived = true;
    // The component may have been destroyed, so the known value is passed as the live one too.
    WithPlainValues(member.kind, KnownValue(member), KnownValue(member), [&]<class T>(const T&, T& known) {
        const FieldRef<T> field{&record.Type(), member.field};
        known = record.Get(field);
        // The range is applied to the stored copy only; the listeners below get the value as it
        // stands in the record.
        if (!usingReflection_ && binding.archetypeData) rules::ApplyRange(known, &*binding.archetypeData);
        if (const auto& event = binding.OnNetworkSampleReceived; event.HasHandlers())
            event.Raise(record.Get(field), record.StoppedMask & field.Mask(), record.GetFrame(field));
        return true;
    });
}

void SyncedMembers::Interpolate(double time) {
    ForEachDiffering([&](size_t i) {
        if (members_[i].live) return SetToLastSample(i);
        // Callbacks are not run here but noted for InvokeCallbacks. The flag is only ever set in
        // this loop, so one member cannot cancel the callback of another.
        if (sources_[i].value->Interpolate(time)) hasCallbacks_ = true;
    });
}

void SyncedMembers::SetToLastSample(const engine::Component& component) {
    ForEachDiffering([&](size_t i) {
        if (sources_[i].binding->component.OrNull() == &component) SetToLastSample(i);
    });
}

inline void SyncedMembers::SetToLastSample(size_t index) {
    Member& member = members_[index];
    if (!member.live) {
        // Without the isReceived test below, a plain member that has received nothing would be
        // overwritten with its initial zeros or the value last sent.
        if (sources_[index].value->SetToLastSample()) hasCallbacks_ = true;
    } else if (member.isReceived) {
        WithPlainValues(member.kind, member.live, KnownValue(member), [](auto& live, const auto& known) {
            if (rules::DiffersFrom(live, known)) live = known;
            return true;
        });
    }
}

void SyncedMembers::InvokeWaitingCallbacks() {
    const Walk walk(*this);
    // Cleared before the loop, so that a value applied by one of the callbacks can set it again
    // for the next call.
    hasCallbacks_ = false;
    for (const Source& source : sources_) {
        if (source.value && source.binding->IsValid()) source.value->InvokeValueSyncCallback();
        if (!walk.HasEnded()) continue;
        hasCallbacks_ = true;  // the others still wait
        return;
    }
}

void SyncedMembers::ResetInterpolation(bool setToLastSamples) {
    // Ends the walks in progress first. The walk that ForEachDiffering starts afterwards is not
    // affected and can finish. The received flags are cleared last, because SetToLastSample still
    // needs them.
    epoch_.End();
    if (setToLastSamples) ForEachDiffering([&](size_t i) { SetToLastSample(i); });
    for (size_t i = 0; i < members_.size(); ++i) {
        members_[i].isReceived = false;
        if (sources_[i].value) sources_[i].value->ResetInterpolation();
    }
}

ValueBinding* SyncedMembers::Find(PlacementPart placement) {
    Refresh();
    // The source keeps ownership of the result. A plain member has no ValueBinding, so finding one
    // returns null as well.
    for (const Source& source : sources_)
        if (source.binding->GetDescriptor()->placement == placement) return source.value.get();
    return nullptr;
}

ValueBinding* SyncedMembers::Find(const Binding& binding) {
    Refresh();
    // Bindings are matched by identity: another binding to the same member is not found.
    for (const Source& source : sources_)
        if (source.binding.get() == &binding) return source.value.get();
    return nullptr;
}

}  // namespace tessary

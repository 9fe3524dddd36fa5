#pragma once

#include <string>

#include "foundation/enums.h"
#include "foundation/net/ids.h"

/// The attributes with which a class description (engine/describe.h) marks synced members and commands:
///
///     .Field<&Lamp::isOn>("isOn").Mark(SyncAttribute{}).Mark(OnValueSyncedAttribute{"OnSwitched"})
///     .Method<&Lamp::OnSwitched>("OnSwitched", "oldValue", "newValue")
///     .Method<&Lamp::Flash>("Flash", "seconds").Mark(CommandAttribute{})
namespace tessary {

/// When a member is synced. With CreationOnly, it is neither sent nor received after the first Send stage of its
/// object. Set such a member in OnWake or right after GetInstance, because OnStart can be too late. Do not use it for a
/// reference: if the target gets its object later, as the parts of a group do, a late joiner never gets the reference.
TESSARY_ENUM(SyncMode, int32_t, Always = 0, CreationOnly = 1)
/// When remote copies simulate a member themselves and ignore received values.
TESSARY_ENUM(PredictionMode, int32_t, Never = 0, Always = 1, InputAuthority = 2)

/// Marks a member that is synced on every networked object with the component. Use FormerName for its earlier names.
struct SyncAttribute {
    SyncMode DefaultSyncMode = SyncMode::Always;
};

/// Names the method that is called with (old value, new value) after a received value has changed the member. This peer
/// may just have become the owner.
struct OnValueSyncedAttribute {
    std::string Callback;
    bool SuppressNotBoundError = false;
    bool SuppressParamOrderError = false;
};

/// Marks a method that is a command on every networked object with the component.
struct CommandAttribute {
    MessageTarget defaultRouting = MessageTarget::All;
    std::string OldName;  ///< stored bindings may still use it
    /// The parameters that it had then, as in a binding's signature: "(System.Int32)". Empty if they are the same.
    std::string OldParams;
};

/// Marks a class whose members and methods cannot be bound.
struct NonBindableAttribute {};

/// Marks a member or method that can no longer be bound.
struct ObsoleteAttribute {};

/// Marks the three properties of a TessarySync that are sent in their own records.
TESSARY_ENUM(PlacementPart, uint8_t, None, Position, Rotation, Scale)

}  // namespace tessary

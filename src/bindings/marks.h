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

/// A member that is sent at creation only neither sends nor receives after its object's first Send stage.
TESSARY_ENUM(SyncMode, int32_t, Always = 0, CreationOnly = 1)
/// When a remote copy leaves a member to its own simulation and takes no received values.
TESSARY_ENUM(PredictionMode, int32_t, Never = 0, Always = 1, InputAuthority = 2)

/// The member is synced on every networked object that has the component. Its earlier names are those of FormerName.
struct SyncAttribute {
    SyncMode DefaultSyncMode = SyncMode::Always;
};

/// Names the method that is called with (old value, new value) after a received value has changed the member.
struct OnValueSyncedAttribute {
    std::string Callback;
    bool SuppressNotBoundError = false;
    bool SuppressParamOrderError = false;
};

/// The method is a command on every networked object that has the component.
struct CommandAttribute {
    MessageTarget defaultRouting = MessageTarget::All;
    std::string OldName;  ///< stored bindings may still use it
    /// The parameters that it had then, as in a binding's signature: "(System.Int32)". Empty if they are the same.
    std::string OldParams;
};

/// On a class: nothing of it is bound.
struct NonBindableAttribute {};

/// On a member or method: it cannot be bound any more.
struct ObsoleteAttribute {};

/// On the three properties of the networked object that travel in records of their own.
TESSARY_ENUM(PlacementPart, uint8_t, None, Position, Rotation, Scale)

}  // namespace tessary

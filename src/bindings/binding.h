#pragma once

#include <any>
#include <memory>
#include <optional>
#include <string>

#include "bindings/descriptor.h"
#include "bindings/lod_data.h"
#include "engine/component.h"
#include "foundation/net/simulation_frame.h"

namespace tessary {

class BindingOwner;
class InterpolationSettings;

/// A template's settings for one synced member, animator parameter or command. Its kind depends on what the name refers
/// to on the component. In a content file:
///
///     {"component": "Lamb:Walker", "name": "speed", "interpolationSettings": "interpolation/Smooth"}
///     {"component": "Lamb:Walker", "name": "Call", "signature": "(System.String)", "routing": "AuthorityOnly"}
///
/// It belongs to the BindingList of a networked object. The values themselves are handled by SyncedMembers, which reads
/// the settings when the object is enabled.
class Binding {
public:
    static const engine::ClassInfo& Class();
    Binding() = default;
    Binding(const Descriptor& descriptor, engine::Component& component);

    /// Returns null if the component has no public member or method with this name. The result is cached, and stays
    /// valid after the destruction of the component.
    const Descriptor* GetDescriptor() const { return descriptor_ ? descriptor_ : FindDescriptor(); }
    const std::string& Name() const { return descriptor_ ? descriptor_->Name : name; }
    /// Returns the name by which commands are addressed, such as "PlayerHandler.BuyItem". Without the component,
    /// returns only the last part.
    std::string FullName() const;
    bool IsValid() const { return static_cast<bool>(component); }
    bool IsMethod() const;
    /// Returns the method of a command. If there is none, logs a warning and returns null.
    const engine::Method* GetMethodInfo() const;

    MessageTarget Routing() const;
    SyncMode GetSyncMode() const;
    bool IsCurrentlyPredicted(const BindingOwner& owner) const;
    /// For tools: whether a position, rotation or scale should be synced on this object, and if not, why. It is synced
    /// in either case.
    std::pair<bool, std::string> IsBindingValid() const;
    /// For tools: warns if the member is not synced but names a callback for received values.
    void ValidateNotBound() const;
    /// Creates the level-of-detail data with this number of steps. Returns false if there already is some.
    bool CreateArchetypeData(SchemaType type, int32_t maxLods);

    /// Raised for each received value, even of a predicted member. The arguments are the value, whether it has stopped
    /// changing, and its frame.
    Event<const std::any&, bool, AbsoluteSimulationFrame> OnNetworkSampleReceived;

    /// Copies the binding for a copy of the object: the stored members and the descriptor.
    std::shared_ptr<Binding> Copy(const engine::ObjectMap& copies) const;

    engine::Ref<engine::Component> component;
    std::string name;
    std::string signature;  ///< selects one of several methods with this name: "(System.Int32)"
    std::string guid;       ///< 32 hexadecimal digits, the same on all peers; if empty, the list generates them
    std::optional<MessageTarget> routing;  ///< if none, the descriptor's routing is used
    std::optional<SyncMode> syncMode;      ///< if none, the descriptor's mode is used
    PredictionMode predictionMode = PredictionMode::Never;
    engine::Ref<InterpolationSettings> interpolationSettings;  ///< none means no interpolation
    std::optional<BindingArchetypeData> archetypeData;

    // The record in which the script of the object sends this member. Without one, a generic record is used.
    const ComponentType* bakedRecord = nullptr;
    uint8_t bakedField = 0;

private:
    const Descriptor* FindDescriptor() const;

    mutable const Descriptor* descriptor_ = nullptr;
};

}  // namespace tessary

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

    /// Null when the component has nothing public of that name. Once found it stays, also when the component goes.
    const Descriptor* GetDescriptor() const { return descriptor_ ? descriptor_ : FindDescriptor(); }
    const std::string& Name() const { return descriptor_ ? descriptor_->Name : name; }
    /// "PlayerHandler.BuyItem", by which commands are addressed; the name alone once the component is gone.
    std::string FullName() const;
    bool IsValid() const { return static_cast<bool>(component); }
    bool IsMethod() const;
    /// The method of a command. Null, with a warning, when there is none.
    const engine::Method* GetMethodInfo() const;

    MessageTarget Routing() const;
    SyncMode GetSyncMode() const;
    bool IsCurrentlyPredicted(const BindingOwner& owner) const;
    /// For tools: whether a synced placement belongs on this object, and if not, the reason. It is synced either way.
    std::pair<bool, std::string> IsBindingValid() const;
    /// For tools: warns if the member is not synced but names a callback for received values.
    void ValidateNotBound() const;
    /// Makes the level-of-detail data with so many steps. False when there is some already.
    bool CreateArchetypeData(SchemaType type, int32_t maxLods);

    /// Raised for each received value, predicted or not: value, whether it has come to rest, and its frame.
    Event<const std::any&, bool, AbsoluteSimulationFrame> OnNetworkSampleReceived;

    /// The same for a copy of the object: what is stored, and the descriptor.
    std::shared_ptr<Binding> Copy(const engine::ObjectMap& copies) const;

    engine::Ref<engine::Component> component;
    std::string name;
    std::string signature;  ///< picks one of several methods of that name: "(System.Int32)"
    std::string guid;       ///< 32 hexadecimal digits, the same on all peers; the list makes one up when it is empty
    std::optional<MessageTarget> routing;  ///< without one, that of the descriptor
    std::optional<SyncMode> syncMode;      ///< likewise
    PredictionMode predictionMode = PredictionMode::Never;
    engine::Ref<InterpolationSettings> interpolationSettings;  ///< none means no interpolation
    std::optional<BindingArchetypeData> archetypeData;

    // The field in which a script lets the member travel. Each object bakes its own; without one it takes a generic
    // record.
    const ComponentType* bakedRecord = nullptr;
    uint8_t bakedField = 0;

private:
    const Descriptor* FindDescriptor() const;

    mutable const Descriptor* descriptor_ = nullptr;
};

}  // namespace tessary

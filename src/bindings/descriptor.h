#pragma once

#include <string>

#include "bindings/marks.h"
#include "bindings/value_types.h"

namespace tessary {

/// Describes something that can be bound: a member of a component class, a command, or an animator parameter. Each
/// descriptor is created on first use and lives as long as the process, so an invalid callback is logged once rather
/// than for every object.
class Descriptor {
public:
    enum class Kind : uint8_t { Field = 4, Method = 8, Property = 16, Custom = 64 };

    /// Returns the descriptor of a member. The owner is the component's class, and the member may belong to one of its
    /// bases.
    static const Descriptor& Of(const engine::ClassInfo& owner, const engine::Member& member);
    static const Descriptor& Of(const engine::ClassInfo& owner, const engine::Method& method);
    static const Descriptor& OfAnimatorParameter(std::string_view name, const engine::ValueType& type);

    bool IsMethod() const { return MemberType == Kind::Method; }
    /// Whether both describe the same thing. A command that a derived class describes again remains one command, but
    /// members of the same name remain apart, because that of the derived class may be private.
    bool operator==(const Descriptor& other) const;
    /// Returns a text such as "speed (float)" or "Flash(float, bool)".
    std::string Signature() const;
    /// Whether the member is not interpolated by default, as all except position, rotation and scale.
    bool ShouldDefaultToNoneInterpolation() const;

    std::string Name;
    const engine::ClassInfo* OwnerType = nullptr;
    Kind MemberType = Kind::Custom;
    bool Required = false;  ///< whether it has a SyncAttribute or a CommandAttribute

    // For values.
    const engine::Member* member = nullptr;  ///< null for an animator parameter
    const engine::ValueType* valueType = nullptr;
    const TypeData* typeData = nullptr;  ///< null if values of the type cannot be sent
    ReferenceKind referenceKind = ReferenceKind::None;
    PlacementPart placement = PlacementPart::None;
    const engine::Method* valueSyncCallback = nullptr;
    SyncMode DefaultSyncMode = SyncMode::Always;
    int32_t ParameterHash = 0;

    // For commands.
    const engine::Method* method = nullptr;
    std::string parameterTypes;  ///< for example "(System.StringSystem.Int32)"
    MessageTarget DefaultRouting = MessageTarget::AuthorityOnly;
    TypeUtils::MethodCompatibility MethodCompatibility = TypeUtils::MethodCompatibility::None;
};

}  // namespace tessary

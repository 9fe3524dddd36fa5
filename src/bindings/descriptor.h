#pragma once

#include <string>

#include "bindings/marks.h"
#include "bindings/value_types.h"

namespace tessary {

/// Describes something that can be bound: a member of a component class, a command, or an animator parameter. Each
/// descriptor is created on first use and lives as long as the process. Descriptors therefore compare by address, and
/// an invalid callback is logged once rather than for every object.
class Descriptor {
public:
    enum class Kind : uint8_t { Field = 4, Method = 8, Property = 16, Custom = 64 };

    /// The owner is the class of the component; the member may belong to one of its bases.
    static const Descriptor& Of(const engine::ClassInfo& owner, const engine::Member& member);
    static const Descriptor& Of(const engine::ClassInfo& owner, const engine::Method& method);
    static const Descriptor& OfAnimatorParameter(std::string_view name, const engine::ValueType& type);

    bool IsMethod() const { return MemberType == Kind::Method; }
    /// "speed (float)", "Flash(float, bool)"
    std::string Signature() const;
    /// Only what places an object is worth interpolating by default.
    bool ShouldDefaultToNoneInterpolation() const;

    std::string Name;
    const engine::ClassInfo* OwnerType = nullptr;
    Kind MemberType = Kind::Custom;
    bool Required = false;  ///< it carries a SyncAttribute or a CommandAttribute

    // Of a value.
    const engine::Member* member = nullptr;  ///< null for a parameter of an animator
    const engine::ValueType* valueType = nullptr;
    const TypeData* typeData = nullptr;  ///< null when the type cannot travel
    ReferenceKind referenceKind = ReferenceKind::None;
    PlacementPart placement = PlacementPart::None;
    const engine::Method* valueSyncCallback = nullptr;
    SyncMode DefaultSyncMode = SyncMode::Always;
    int32_t ParameterHash = 0;

    // Of a command.
    const engine::Method* method = nullptr;
    std::string parameterTypes;  ///< "(System.StringSystem.Int32)"
    MessageTarget DefaultRouting = MessageTarget::AuthorityOnly;
    TypeUtils::MethodCompatibility MethodCompatibility = TypeUtils::MethodCompatibility::None;
};

}  // namespace tessary

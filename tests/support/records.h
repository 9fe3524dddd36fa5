/*
 * Names three built-in component fields, looked up at compile time, and builds component records
 * with one of them set.
 */
#pragma once

#include "schema/record/component_record.h"
#include "schema/registry.h"

/// The components that tests give their entities.
namespace tessary {

inline constexpr auto position = FindField<Vector3>("WorldPosition", "value");
inline constexpr auto number = FindField<int32_t>("GenericFieldInt0", "number");
inline constexpr auto parent = FindField<Entity>("ConnectedEntity", "value");

// T comes from the field alone, and the value converts to it.
template <class T>
ComponentRecord Component(FieldRef<T> field, std::type_identity_t<T> value, AbsoluteSimulationFrame frame = 1) {
    ComponentRecord record(static_cast<const ComponentType&>(*field.type));
    record.Set(field, value, frame);
    return record;
}

}  // namespace tessary

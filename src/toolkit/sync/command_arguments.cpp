/*
 * Converts between the arguments of a method call and the fields of a command record, matching
 * them by position. References to objects go through the BindingOwner, which maps them to entity
 * ids for writing and back to objects for reading.
 */
#include "toolkit/sync/command_arguments.h"

#include "bindings/binding_owner.h"

namespace tessary {

CommandRecord WriteCommandArguments(const CommandType& type, std::span<const engine::Argument> arguments,
                                    const BindingOwner& owner) {
    CommandRecord record(type);
    for (size_t i = 0; i < arguments.size(); ++i) {
        const engine::Argument& argument = arguments[i];
        if (const ReferenceKind kind = TypeUtils::GetReferenceKind(argument.type); kind != ReferenceKind::None) {
            record.Set(record.FieldAt<Entity>(i), owner.MapToEntityId(argument.type->getTarget(argument.value), kind));
            continue;
        }
        // The cast is unchecked, so argument i must hold exactly the value type that belongs to
        // the kind of field i.
        WithFieldType(type.fields[i].kind, [&]<class T>(std::type_identity<T>) {
            record.Set(record.FieldAt<T>(i), *static_cast<const MemberValue<T>*>(argument.value));
        });
    }
    return record;
}

ArgumentValues ReadCommandArguments(const CommandRecord& record, const engine::Method& method,
                                    const BindingOwner& owner) {
    ArgumentValues values(method);
    // The loop follows the parameters of the method, so the record must have at least as many
    // fields.
    for (size_t i = 0; i < method.parameters.size(); ++i) {
        const engine::ValueType* const type = method.parameters[i].type;
        if (const ReferenceKind kind = TypeUtils::GetReferenceKind(type); kind != ReferenceKind::None) {
            type->setTarget(values.ValueAt(i), owner.MapToOrvelObject(record.Get(record.FieldAt<Entity>(i)), kind));
            continue;
        }
        WithFieldType(record.Fields()[i].kind, [&]<class T>(std::type_identity<T>) {
            AssignField(*static_cast<MemberValue<T>*>(values.ValueAt(i)), record.Get(record.FieldAt<T>(i)));
        });
    }
    return values;
}

}  // namespace tessary

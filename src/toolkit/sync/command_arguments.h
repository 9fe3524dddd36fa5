#pragma once

#include "bindings/argument_values.h"
#include "schema/record/command_record.h"

/// Reads and writes the arguments of a command that has its own record. Each argument is one field, and objects are
/// sent as entity ids. The script has already checked that the method matches the record.
namespace tessary {

class BindingOwner;

CommandRecord WriteCommandArguments(const CommandType& type, std::span<const engine::Argument> arguments,
                                    const BindingOwner& owner);
/// Reads a reference to an entity without an object on this peer as null.
ArgumentValues ReadCommandArguments(const CommandRecord& record, const engine::Method& method,
                                    const BindingOwner& owner);

}  // namespace tessary

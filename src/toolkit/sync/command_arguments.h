#pragma once

#include "bindings/argument_values.h"
#include "schema/record/command_record.h"

/// The arguments of a command that has a record of its own: one field for each, and objects as the ids of their
/// entities. The script has made sure that method and record fit.
namespace tessary {

class BindingOwner;

CommandRecord WriteCommandArguments(const CommandType& type, std::span<const engine::Argument> arguments,
                                    const BindingOwner& owner);
/// An entity that has no object here gives none.
ArgumentValues ReadCommandArguments(const CommandRecord& record, const engine::Method& method,
                                    const BindingOwner& owner);

}  // namespace tessary

#pragma once

#include <optional>
#include <span>
#include <vector>

#include "bindings/argument_values.h"
#include "foundation/net/entity.h"
#include "wire/octets.h"

namespace tessary {

class BindingOwner;
class Logger;

/// Serialises the arguments of a command that has no record of its own: values as bits, objects as a list of entity
/// ids. On failure, both directions log the reason (never a value) and return no result.
struct GenericNetworkCommandArgs {
    static constexpr size_t MAX_ENTITY_REFS = 4;  ///< the capacity of the generic record, which the sender must check
    static constexpr size_t BYTE_LIST_OVERHEAD = 2;
    static constexpr size_t MAX_BYTE_ARRAY_LENGTH = 511 - BYTE_LIST_OVERHEAD;
    static constexpr int32_t QUATERNION_BITS_PER_COMPONENT = 32;

    struct Packed {
        std::vector<uint8_t> data;
        std::vector<Entity> entityIDs;  ///< one for each object argument that is not null
    };

    static std::optional<Packed> SerializeCommandArgs(const engine::Method& method, const BindingOwner& owner,
                                                      std::span<const engine::Argument> args, const Logger& logger);
    /// Also fails if there is not enough data or too few ids for the parameters.
    static std::optional<ArgumentValues> DeserializeCommandArgs(const engine::Method& method, const BindingOwner& owner,
                                                                Octets data, std::span<const Entity> entityIDs,
                                                                const Logger& logger);
};

}  // namespace tessary

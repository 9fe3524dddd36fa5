#pragma once

#include "schema/definition.h"

namespace tessary {

/// Hashes everything on which two peers must agree to read each other's records. A game compares it with a stored
/// number while it is compiled, so that nobody changes a record type and forgets to choose a new schema id.
consteval uint32_t FingerprintOf(const Definition& definition) {
    uint64_t hash = 0xcbf29ce484222325;  // FNV-1a
    const auto add = [&](auto... numbers) { ((hash = (hash ^ static_cast<uint64_t>(numbers)) * 0x100000001b3), ...); };
    const auto addType = [&](const RecordType& type) {
        add(type.id, type.fields.size());
        for (const char letter : type.name) add(letter);
        for (const FieldSpec& field : type.fields) {
            add(field.kind, field.bits, field.min, field.max, field.offset);
            for (const char letter : field.name) add(letter);
        }
    };
    for (const ComponentType& type : definition.ComponentTypes()) {
        addType(type);
        add(type.traits.frames, type.traits.order, type.traits.sendOrdered);
    }
    for (const CommandType& type : definition.CommandTypes()) addType(type);
    return static_cast<uint32_t>(hash ^ hash >> 32);
}

}  // namespace tessary

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

namespace tessary {

/// One level of detail: it describes what an entity sends to peers that are at least Distance away. Components are
/// identified by their type ids.
struct EntityArchetypeLOD {
    uint32_t Level = 0;
    float Distance = 0;
    std::span<const std::pair<uint32_t, uint32_t>> ComponentReplacement;
    std::span<const uint32_t> ComponentsExcluded;

    bool IsExcludedComponentType(uint32_t type) const {
        return std::ranges::find(ComponentsExcluded, type) != ComponentsExcluded.end();
    }
    /// Returns the component that replaces this one, if there is one.
    std::optional<uint32_t> SpecializedComponentType(uint32_t baseType) const {
        for (const auto& [base, replacement] : ComponentReplacement)
            if (base == baseType) return replacement;
        return std::nullopt;
    }
};

/// The levels of detail of one kind of entity, the nearest first.
struct EntityArchetype {
    std::span<const EntityArchetypeLOD> LODs;
    std::string_view Name;  ///< "_<template id>"

    /// Returns the level for a distance, or null if even the first one begins further away.
    const EntityArchetypeLOD* LODForDistance(float distance) const {
        for (auto lod = LODs.rbegin(); lod != LODs.rend(); ++lod)
            if (lod->Distance <= distance) return &*lod;
        return nullptr;
    }
};

}  // namespace tessary

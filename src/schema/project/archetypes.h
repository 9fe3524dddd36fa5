#pragma once

#include <functional>
#include <map>
#include <string>

#include "schema/entity_archetype.h"

namespace tessary {

/// The levels of detail of the project's templates. The game has none. Each new entity of a template that is listed
/// here sends the index of its archetype.
struct Archetypes {
    static const std::vector<EntityArchetype>& Definitions() {
        static const std::vector<EntityArchetype> definitions;
        return definitions;
    }
    /// The index of each archetype in Definitions. Its name is "_<template id>".
    static const std::map<std::string, int32_t, std::less<>>& IndexForName() {
        static const std::map<std::string, int32_t, std::less<>> indexes;
        return indexes;
    }
};

}  // namespace tessary

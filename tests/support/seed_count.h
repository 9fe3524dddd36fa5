#pragma once

#include <cstdlib>

namespace tessary {

/// How many seeds a random run plays: the usual few, or what the variable TESSARY_SEEDS says.
inline int SeedCount(int usual = 5) {
    const char* const wanted = std::getenv("TESSARY_SEEDS");
    return wanted ? std::atoi(wanted) : usual;
}

}  // namespace tessary

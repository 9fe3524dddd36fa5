#pragma once

#include <cstdlib>

namespace tessary {

/// Returns how many seeds a random run plays: the environment variable TESSARY_SEEDS if set, otherwise `usual`.
inline int SeedCount(int usual = 5) {
    const char* const wanted = std::getenv("TESSARY_SEEDS");
    return wanted ? std::atoi(wanted) : usual;
}

}  // namespace tessary

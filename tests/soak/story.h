#pragma once

#include <cmath>
#include <cstdint>
#include <functional>
#include <string>

#include "foundation/text.h"

namespace tessary {

/// Traces one entity through a seeded random world, to show how a disagreement came about. Worlds number their entities
/// from 1 and report everything that happens to them; 0 is for global events, such as joins and outages.
struct Story {
    int32_t entity = 0;
    std::function<void(const std::string& line)> write;  ///< empty if there is no listener

    template <class... Args>
    void Tell(int32_t about, double seconds, std::string_view pattern, const Args&... args) const {
        if (write && (about == entity || about == 0))
            write(Format("{0} ms: {1}", std::llround(seconds * 1000), Format(pattern, args...)));
    }
};

}  // namespace tessary

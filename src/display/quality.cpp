/*
 * Counts slow pictures in groups of 24, and turns off one rendering feature after a group that was
 * mostly slow, as long as multisampling or shadows are still on.
 */
#include "display/quality.h"

#include <utility>

#include "foundation/log/console.h"

namespace tessary::engine {

void QualityKeeper::NotePicture(double seconds, Quality& quality) {
    constexpr int picturesPerVerdict = 24;
    slowPictures_ += seconds > 1.0 / (quality.hasMultisampling ? 30 : 15);
    if (++pictures_ < picturesPerVerdict) return;
    pictures_ = 0;
    // The count restarts with every group: 17 slow pictures of 24 change nothing, 18 do.
    if (std::exchange(slowPictures_, 0) < picturesPerVerdict * 3 / 4) return;

    if (std::exchange(quality.hasMultisampling, false)) {
        EngineConsole::Log("Drawing is slow on this machine, so edges are smoothed in a simpler way");
    } else if (std::exchange(quality.hasShadows, false)) {
        EngineConsole::Log("Drawing is still slow, so shadows are left out; a smaller window helps too");
    }
}

}  // namespace tessary::engine

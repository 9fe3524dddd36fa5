#pragma once

namespace tessary::engine {

/// The rendering features that a slow machine can turn off, the most expensive first. Without multisampling, a filter
/// smooths the edges of the finished picture, so that only thin rails and posts look worse, and grass casts no shadows.
struct Quality {
    bool hasMultisampling = true, hasShadows = true, hasGrass = true;
};

/// Turns off multisampling if a window draws fewer than 30 frames per second, and then shadows if it still draws fewer
/// than 15. A single hitch does not count: three quarters of the frames in a period must be slow. Nothing is turned on
/// again, because the picture would then change back and forth. Grass stays on, because removing it saves little and
/// leaves the meadow bare.
class QualityKeeper {
public:
    void NotePicture(double seconds, Quality& quality);

private:
    int pictures_ = 0, slowPictures_ = 0;
};

}  // namespace tessary::engine

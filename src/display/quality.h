#pragma once

namespace tessary::engine {

/// The rendering features that a slow machine can turn off, the most expensive first.
struct Quality {
    bool hasSmoothEdges = true, hasShadows = true, hasGrass = true;
};

/// Turns off one feature after another while a window draws fewer than 15 frames per second. A single hitch does not
/// count: three quarters of the frames in a period must be slow. Grass stays on, because removing it saves little and
/// leaves the meadow bare.
class QualityKeeper {
public:
    void NotePicture(double seconds, Quality& quality);

private:
    int pictures_ = 0, slowPictures_ = 0;
};

}  // namespace tessary::engine

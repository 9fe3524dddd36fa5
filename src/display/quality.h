#pragma once

namespace tessary::engine {

/// What a slow machine may do without, the dearest first.
struct Quality {
    bool hasSmoothEdges = true, hasShadows = true, hasGrass = true;
};

/// Gives up one thing after the other while a window cannot draw 15 pictures a second. A hitch does not count: three
/// quarters of the pictures of a while must be slow. Grass stays, for it saves little and the meadow is bare without.
class QualityKeeper {
public:
    void NotePicture(double seconds, Quality& quality);

private:
    int pictures_ = 0, slowPictures_ = 0;
};

}  // namespace tessary::engine

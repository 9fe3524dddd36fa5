#pragma once

namespace tessary::game {

/// Makes what stands in game/world known to content files: land, grass, trees, cones, sun, music and avatars.
void RegisterWorldClasses();

}  // namespace tessary::game

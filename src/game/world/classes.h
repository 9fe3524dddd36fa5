#pragma once

namespace tessary::game {

/// Registers the classes in game/world for content files: land, grass, trees, cones, sun, music and avatars.
void RegisterWorldClasses();

}  // namespace tessary::game

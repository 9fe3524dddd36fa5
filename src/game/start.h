#pragma once

namespace tessary::engine {
class Engine;
}

namespace tessary::game {

/// Registers the game's classes, configs and scripts. Call it once for each engine, before the first scene, instead of
/// Toolkit::Start. If a template lacks a class, a member or a method, it throws an exception that names it.
void Start(engine::Engine& engine);

}  // namespace tessary::game

#pragma once

namespace tessary::engine {
class Engine;
}

namespace tessary::game {

/// Once for each engine, before its first scene, and in place of Toolkit::Start: makes the classes, the configs and the
/// scripts of the game known. Throws, and names it, when a template lacks a class, a member or a method.
void Start(engine::Engine& engine);

}  // namespace tessary::game

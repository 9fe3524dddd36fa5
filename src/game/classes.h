#pragma once

namespace tessary::game {

/// Registers the components and assets of the game and of the packages that it uses, so that content files and peers
/// can name them. It is safe to call more than once.
void RegisterGameClasses();

}  // namespace tessary::game

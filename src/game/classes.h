#pragma once

namespace tessary::game {

/// Makes the components and assets of the game, and of the packages on which it stands, known to content files and
/// peers. Calling it again does no harm.
void RegisterGameClasses();

}  // namespace tessary::game

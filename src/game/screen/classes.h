#pragma once

namespace tessary::game {

/// Registers the classes of the player's screen and story, so that content files can name them.
void RegisterScreenClasses();

}  // namespace tessary::game

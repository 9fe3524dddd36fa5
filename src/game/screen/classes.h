#pragma once

namespace tessary::game {

/// Makes the classes of a player's screen and story known to content files.
void RegisterScreenClasses();

}  // namespace tessary::game

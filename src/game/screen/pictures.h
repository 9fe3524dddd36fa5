#pragma once

#include <string_view>

#include "engine/scene_object.h"

namespace tessary::engine {
struct Sprite;
}

namespace tessary::game {

/// Returns the sprite with that name in a content folder, ignoring case; otherwise the folder's "default", or none. The
/// name may come from a peer: it is only compared with the names of loaded sprites.
engine::Ref<engine::Sprite> FindPicture(engine::Engine& engine, std::string_view folder, std::string_view name);

/// Loads the folder ahead, and tells how many sprites it has.
size_t PreloadPictures(engine::Engine& engine, std::string_view folder);

/// Puts that sprite into the image of an object; nothing for none.
void ShowPicture(const engine::Ref<engine::SceneObject>& object, std::string_view folder, std::string_view name);

}  // namespace tessary::game

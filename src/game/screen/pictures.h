#pragma once

#include <string_view>

#include "engine/scene_object.h"

namespace tessary::engine {
struct Sprite;
}

namespace tessary::game {

/// Returns the sprite with that name in a content folder or its subfolders, ignoring case; otherwise the folder's
/// "default", or none. The name may come from a peer: it is only compared with the paths of loaded sprites.
engine::Ref<engine::Sprite> FindPicture(engine::Engine& engine, std::string_view folder, std::string_view name);

/// Loads a folder in advance, and returns the number of its sprites.
size_t PreloadPictures(engine::Engine& engine, std::string_view folder);

/// Shows the sprite that FindPicture returns in the image of an object. The object may be none.
void ShowPicture(const engine::Ref<engine::SceneObject>& object, std::string_view folder, std::string_view name);

}  // namespace tessary::game

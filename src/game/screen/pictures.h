#pragma once

#include <string_view>

#include "engine/scene_object.h"

namespace tessary::engine {
struct Sprite;
}

namespace tessary::game {

/// The sprite of that name in a folder of the content, whatever its capitals; else the folder's "default", else none.
/// The name may come from a peer: it is only compared with those that were loaded.
engine::Ref<engine::Sprite> FindPicture(engine::Engine& engine, std::string_view folder, std::string_view name);

/// Loads the folder ahead, and tells how many sprites it has.
size_t PreloadPictures(engine::Engine& engine, std::string_view folder);

/// Puts that sprite into the image of an object; nothing for none.
void ShowPicture(const engine::Ref<engine::SceneObject>& object, std::string_view folder, std::string_view name);

}  // namespace tessary::game

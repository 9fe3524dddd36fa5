/*
 * Looks up sprites by folder and name in a cache obtained from the engine. The first request for a
 * folder, by a lookup or by preloading, loads its sprites into one map by path, and later requests
 * search that map without loading.
 */
#include "game/screen/pictures.h"

#include <functional>
#include <map>

#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/sprite.h"
#include "game/find.h"

namespace tessary::game {
namespace {

class PictureFolders {
public:
    using Sprites = std::map<std::string, engine::Ref<engine::Sprite>>;  ///< by path

    explicit PictureFolders(engine::Engine& engine) : engine_(engine) {}

    const Sprites& Of(std::string_view folder) {
        // A folder without sprites also leaves an entry, so it is not loaded again at each
        // request.
        const auto [entry, isNew] = folders_.try_emplace(std::string(folder));
        if (isNew) entry->second = engine_.assets.LoadAll<engine::Sprite>(entry->first);
        return entry->second;
    }

private:
    engine::Engine& engine_;
    std::map<std::string, Sprites> folders_;
};

}  // namespace

engine::Ref<engine::Sprite> FindPicture(engine::Engine& engine, std::string_view folder, std::string_view name) {
    const PictureFolders::Sprites& sprites = engine.Get<PictureFolders>().Of(folder);
    // It may be in a subfolder, so only the end of its path counts.
    const auto find = [&](auto convert) {
        // With the slash, the name "cat" matches "/pets/cat" but not "/bobcat".
        const std::string ending = convert(Format("/{0}", name));
        return std::ranges::find_if(
            sprites, [&](const auto& each) { return convert(each.first.substr(folder.size())).ends_with(ending); });
    };
    // Goes from strict to loose: the exact path, the ending of a path, the same without regard to
    // case, and the default. Among several matching endings, the first in path order wins.
    auto found = sprites.find(Format("{0}/{1}", folder, name));
    if (found == sprites.end()) found = find(std::identity());
    if (found == sprites.end()) found = find(ToLower);
    if (found == sprites.end()) found = sprites.find(Format("{0}/default", folder));
    return found == sprites.end() ? nullptr : found->second;
}

size_t PreloadPictures(engine::Engine& engine, std::string_view folder) {
    return engine.Get<PictureFolders>().Of(folder).size();
}

void ShowPicture(const engine::Ref<engine::SceneObject>& object, std::string_view folder, std::string_view name) {
    if (const auto image = PartOf<engine::Image>(object)) image->sprite = FindPicture(image->GetEngine(), folder, name);
}

}  // namespace tessary::game

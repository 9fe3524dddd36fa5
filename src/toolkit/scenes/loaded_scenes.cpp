/*
 * Keeps the records in a vector in the order they were added, and finds them by comparing scenes.
 */
#include "toolkit/scenes/loaded_scenes.h"

#include <algorithm>

namespace tessary {

std::vector<engine::Scene> LoadedScenes::Scenes() const {
    std::vector<engine::Scene> scenes;
    // A scene can become invalid while its record remains until the next Add, so such records are
    // skipped here.
    for (const Record& record : records_)
        if (record.scene.IsValid()) scenes.push_back(record.scene);
    return scenes;
}

LoadedScenes::Record* LoadedScenes::Find(const engine::Scene& scene) {
    const auto found = std::ranges::find(records_, scene, &Record::scene);
    return found == records_.end() ? nullptr : &*found;
}

void LoadedScenes::Add(Record record) {
    // Loading a single scene unloads the others without notifying their loaders.
    std::erase_if(records_, [](const Record& old) { return !old.scene.IsValid(); });
    // May reallocate, which invalidates pointers from Find.
    records_.push_back(std::move(record));
}

void LoadedScenes::Remove(const engine::Scene& scene) {
    std::erase_if(records_, [&](const Record& record) { return record.scene == scene; });
}

}  // namespace tessary

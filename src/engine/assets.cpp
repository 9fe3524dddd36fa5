/*
 * Indexes the content folder once, then reads a file when it is first requested and keeps the
 * resulting object or the exception in its entry. LoadObject and LoadObjectOrThrow share these
 * entries: the first logs a new fault and returns none, the second throws it. Whatever is created
 * or loaded also goes into all_, which DestroyAll empties when the game ends; from then on, Create
 * and Load throw.
 */
#include "engine/assets.h"

#include <algorithm>
#include <filesystem>

#include "engine/content_file.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "engine/guarded_call.h"
#include "engine/lifecycle.h"

namespace tessary::engine {

const ClassInfo& Asset::Class() {
    static const ClassInfo info =
        Describe<Asset, Object>("OrvelEngine.Asset").Property<&Asset::Name, &Asset::SetName>("name").Stored();
    return info;
}

Assets::Assets(Engine& engine, const std::string& folder, std::vector<std::string> preloaded)
    : engine_(engine), preloaded_(std::move(preloaded)) {
    if (folder.empty()) return;
    if (!std::filesystem::is_directory(folder)) throw IOException(Format("There is no content folder \"{0}\"", folder));
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (entry.path().extension() != ".json") continue;
        // The key is relative to the folder and has forward slashes on every platform. The next
        // line cuts off the five characters of ".json", so "creatures/Lamb.json" becomes
        // "creatures/Lamb".
        std::string path = entry.path().lexically_relative(folder).generic_string();
        path.resize(path.size() - 5);
        files_[path].file = entry.path().string();
    }
}

Asset& Assets::Create(const ClassInfo& assetClass, std::string name) {
    if (hasEnded_) throw GameEndedException();
    Asset& asset = engine_.lifecycle_->CreateAsset(assetClass, std::move(name));
    Keep(asset);
    engine_.lifecycle_->Enable(asset);
    return asset;
}

void Assets::Keep(Object& content) {
    // Drops references that have become none, so that the list does not keep growing while assets
    // come and go.
    std::erase_if(all_, [](const Ref<Object>& kept) { return !kept; });
    all_.push_back(content);
}

const std::string* Assets::FindFile(std::string_view path) const {
    const auto found = files_.find(path);
    return found == files_.end() ? nullptr : &found->second.file;
}

Ref<Object> Assets::LoadObject(std::string_view path) {
    const auto found = files_.find(path);
    // A fault that is already stored gives none without a second log entry, since the call that
    // first read the file has reported it.
    if (found == files_.end() || found->second.fault) return {};
    // Returns the object as far as it is loaded, or none if it does not exist yet. In the latter
    // case LoadObjectOrThrow would report a circle.
    if (std::ranges::count(loading_, path) > 0)
        return found->second.content;  // called from a setter of this very asset
    try {
        return LoadObjectOrThrow(path);
    } catch (...) {
        EngineConsole::Error(CurrentException()->Message());
        return {};
    }
}

Ref<Object> Assets::LoadObjectOrThrow(std::string_view path) {
    const auto found = files_.find(path);
    if (found == files_.end()) return {};
    Entry& entry = found->second;
    // Tested before the circle, so that members that refer back to their own asset get the object
    // that already exists.
    if (entry.content) return entry.content;
    // If "A", "B" and "C" are loading and "C" asks for "B", the circle starts at "B" and the
    // message reads "B -> C -> B".
    if (const auto first = std::ranges::find(loading_, path); first != loading_.end()) {
        const std::string circle = Join(std::ranges::subrange(first, loading_.end()), " -> ");
        throw ContentException(Format("a template builds on itself: {0} -> {1}", circle, path));
    }
    if (!entry.fault) {
        // Stores a view of the map's key, which stays in place, and not of the path, whose text
        // belongs to the caller.
        loading_.push_back(found->first);
        try {
            Load(entry);
        } catch (...) {
            // The exception is kept and only rethrown below, after loading_ has been popped, so a
            // failed load leaves no stale path behind.
            entry.fault = std::current_exception();
            DestroyNow(entry.content);
        }
        loading_.pop_back();
    }
    if (entry.fault) std::rethrow_exception(entry.fault);
    return entry.content;
}

void Assets::Load(Entry& entry) {
    if (hasEnded_) throw GameEndedException();
    Lifecycle& lifecycle = *engine_.lifecycle_;
    ContentFile file(lifecycle, entry.file);
    if (const ClassInfo* const assetClass = file.AssetClass()) {
        Asset& asset = lifecycle.CreateAsset(*assetClass, std::filesystem::path(entry.file).stem());
        entry.content = asset;  // before its members load, because they may refer back to it
        Keep(asset);
        file.LoadAsset(asset);
        lifecycle.Enable(asset);
    } else {
        // The entry stays empty while CreateTemplate runs, so a request for the same path from
        // within it counts as a circle. Once LoadObjects runs, the template can be found.
        entry.content = file.CreateTemplate();
        if (entry.content) Keep(*entry.content);
        file.LoadObjects();
    }
}

std::vector<std::string> Assets::PathsIn(const std::string& folder) const {
    std::vector<std::string> paths;
    // The slash keeps "creatures" from also matching "creatures2/Lamb". As the map is sorted, all
    // matches follow each other from lower_bound on. An empty folder name matches every path.
    const std::string start = folder.empty() ? "" : folder + "/";
    for (auto file = files_.lower_bound(start); file != files_.end() && file->first.starts_with(start); ++file)
        paths.push_back(file->first);
    return paths;
}

void Assets::Preload() {
    for (const std::string& path : preloaded_) {
        // Checked separately, because LoadObjectOrThrow returns none for an unknown path instead
        // of throwing.
        if (!FindFile(path)) throw ContentException(Format("There is no asset \"{0}\" to preload.", path));
        LoadObjectOrThrow(path);  // none if it is a second singleton, which destroys itself
    }
}

void Assets::ReleaseMemory() {
    const CallbackScope scope(*engine_.lifecycle_);
    // Iterates over a copy, because a callback may create or load assets, and Keep would then
    // change all_. Templates fail the cast and are skipped.
    for (const Ref<Object>& content : std::vector(all_))
        if (Asset* const asset = dynamic_cast<Asset*>(content.OrNull()))
            RunCallback<&Asset::OnReleaseMemory>(*asset, "OnReleaseMemory");
}

void Assets::DestroyAll() {
    // Each round takes the whole list first, so content that is created during the destruction
    // lands in the emptied list and goes in the next round. hasEnded_ is set last, and until then
    // such creation still succeeds.
    while (!all_.empty())
        for (const Ref<Object>& content : std::exchange(all_, {})) DestroyNow(content);
    hasEnded_ = true;
}

}  // namespace tessary::engine

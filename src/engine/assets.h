#pragma once

#include <exception>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/asset.h"
#include "engine/scene_object.h"

namespace tessary::engine {

/// Loads and caches the assets and object templates of one engine. A file in the content folder is identified by its
/// path without ".json", such as "creatures/Lamb", and is loaded on first use. Paths may come from peers: they are only
/// ever compared with the paths of the files that existed at start-up.
class Assets {
public:
    Assets(Engine& engine, const std::string& folder, std::vector<std::string> preloaded);

    /// Creates an asset without a file. It is enabled when this returns.
    template <std::derived_from<Asset> T>
    T& Create(std::string name) {
        return static_cast<T&>(Create(ClassOf<T>(), std::move(name)));
    }

    /// Returns the asset with this path or, for T = SceneObject, the template. Returns none if there is no such file or
    /// it holds something else. A faulty file or a game that has ended also gives none, and logs an error.
    template <class T>
    Ref<T> Load(std::string_view path) {
        return dynamic_cast<T*>(LoadObject(path).OrNull());
    }
    /// Like Load, but throws a ContentException if there is no such asset. For a faulty file, it names the file in
    /// which the fault is.
    template <class T>
    Ref<T> LoadOrThrow(std::string_view path) {
        if (T* const found = dynamic_cast<T*>(LoadObjectOrThrow(path).OrNull())) return found;
        throw ContentException(Format("The content has no {0} \"{1}\".", TypeName<T>(), path));
    }
    /// Loads all Ts in a folder and its subfolders. The keys are their paths.
    template <class T>
    std::map<std::string, Ref<T>> LoadAll(const std::string& folder) {
        std::map<std::string, Ref<T>> found;
        for (const std::string& path : PathsIn(folder))
            if (const Ref<T> asset = Load<T>(path)) found.emplace(path, asset);
        return found;
    }
    /// Returns the name of the file with this path, or null if there is none.
    const std::string* FindFile(std::string_view path) const;
    /// Loads the assets that content/project.json lists under "preloaded". Call it before the first scene loads. Throws
    /// if an asset is missing or faulty.
    void Preload();
    /// Calls OnReleaseMemory on the loaded assets.
    void ReleaseMemory();

private:
    friend class ContentFile;
    friend class Engine;

    struct Entry {
        std::string file;
        Ref<Object> content;       ///< none until it is loaded
        std::exception_ptr fault;  ///< a faulty file is not read again
    };

    Asset& Create(const ClassInfo& assetClass, std::string name);
    Ref<Object> LoadObject(std::string_view path);
    Ref<Object> LoadObjectOrThrow(std::string_view path);
    void Load(Entry& entry);
    void Keep(Object& content);
    std::vector<std::string> PathsIn(const std::string& folder) const;
    void DestroyAll();

    Engine& engine_;
    std::vector<std::string> preloaded_;
    std::map<std::string, Entry, std::less<>> files_;  ///< by path
    std::vector<Ref<Object>> all_;                     ///< destroyed when the game ends
    std::vector<std::string_view> loading_;            ///< the paths that are being loaded, the outermost first
    bool hasEnded_ = false;
};

}  // namespace tessary::engine

#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/scene.h"
#include "engine/scene_object.h"

namespace tessary::engine {

enum class LoadMode : int32_t { Single = 0, Additive = 1 };  ///< whether the new scene replaces the loaded ones
enum class UnloadOptions : int32_t { None = 0, ReleaseMemory = 1 };

struct LoadOptions {
    LoadMode mode = LoadMode::Single;
    int32_t localPhysicsMode = 0;  ///< bits: 1 for 2D, 2 for 3D
    bool activate = true;          ///< false holds the load at 0.9 until Activate
};

/// A handle to the loading or unloading of a scene, which a routine can await. Copies refer to the same operation. A
/// default-constructed handle is done.
class SceneOperation {
public:
    const Scene& GetScene() const;
    double Progress() const;  ///< from 0 to 1
    bool IsDone() const { return Progress() >= 1; }
    /// Wakes the objects of a scene that was loaded with activate = false.
    void Activate();

private:
    friend class Scenes;
    struct State;
    std::shared_ptr<State> state_;
};

/// Loads, unloads and lists the scenes of one engine, and finds the objects in them.
class Scenes {
public:
    Scenes(Engine& engine, std::vector<std::string> buildOrder);

    size_t Count() const { return scenes_.size(); }
    Scene At(size_t index) const { return scenes_.at(index); }
    /// Returns the listed scene with this name or build index, or an invalid one.
    Scene Find(std::string_view name) const;
    Scene Find(int32_t buildIndex) const;
    /// Returns the index of the name in content/project.json, or -1.
    int32_t BuildIndexOf(std::string_view name) const;

    /// The scene in which new objects appear.
    const Scene& Active() const { return active_; }
    const Scene& ForNewObjects() const;  ///< the active scene or, if there is none, the one used by KeepAcrossLoads
    bool SetActive(const Scene& scene);  ///< false for a scene that is not loaded

    /// Creates an empty scene, which counts as loaded at once.
    Scene Create(std::string name);
    /// Adds the scene of content/scenes/<name>.json to the list. Its objects wake at the start of a later frame. A load
    /// with LoadMode::Single first destroys the scenes that it replaces. Throws if there is no such scene or its file
    /// is faulty.
    SceneOperation Load(std::string_view name, LoadOptions options = {});
    SceneOperation Load(int32_t buildIndex, LoadOptions options = {});
    /// Loads the first scene of the game: its objects have woken when this returns. Do not call it within a frame or a
    /// callback.
    Scene LoadNow(std::string_view name);
    /// Destroys the scene with its objects at the end of the frame.
    SceneOperation Unload(Scene scene, UnloadOptions options = UnloadOptions::None);

    /// Moves an object without a parent to another scene.
    void Move(SceneObject& root, const Scene& scene);
    /// Moves all objects of one scene to another, and removes the empty scene. That one must be listed and not be
    /// loading.
    void Merge(Scene from, Scene to);
    /// Moves an object without a parent to a hidden scene that is never unloaded.
    void KeepAcrossLoads(SceneObject& root);

    /// Returns the first T, or all Ts, in the order of scenes and hierarchy. T is SceneObject, a component class or an
    /// interface.
    template <class T>
    Ref<T> FindFirst(Inactive inactive = Inactive::Skip) const {
        Ref<T> found;
        VisitAll<T>(inactive, [&](T& match) {
            found = match;
            return false;
        });
        return found;
    }
    template <class T>
    std::vector<Ref<T>> FindAll(Inactive inactive = Inactive::Skip) const {
        std::vector<Ref<T>> found;
        VisitAll<T>(inactive, [&](T& match) {
            found.emplace_back(match);
            return true;
        });
        return found;
    }
    Ref<SceneObject> FindByName(std::string_view name, Inactive inactive = Inactive::Skip) const;
    std::vector<Ref<SceneObject>> FindByTag(std::string_view tag, Inactive inactive = Inactive::Skip) const;

private:
    friend class Engine;

    /// Calls visit(object) for every object until it answers false.
    template <class Visitor>
    void Visit(Inactive inactive, Visitor&& visit) const {
        const auto visitScene = [&](const Scene& scene) {
            for (const Transform* root = scene.RootList()->first; root; root = root->next_)
                if (!root->GetObject().VisitTree(inactive, visit)) return false;
            return true;
        };
        if (std::ranges::all_of(scenes_, visitScene)) visitScene(kept_);
    }
    template <class T, class Visitor>
    void VisitAll(Inactive inactive, Visitor&& visit) const {
        Visit(inactive, [&](SceneObject& object) {
            if constexpr (std::same_as<T, SceneObject>) {
                return visit(object);
            } else {
                return object.VisitComponents<T>(visit);
            }
        });
    }

    Scene Make(std::string name) const;
    Scene Add(std::string name);
    void CheckNotEnded() const;
    void ContinueLoads();
    void FinishUnloads();
    void Activate(SceneOperation::State& load);
    void RemoveReplaced(const Scene& loading);
    void Cancel(SceneOperation::State& load);
    void Remove(const Scene& scene);
    void Drop(const Scene& scene);
    /// Makes another scene the active one if this one was.
    void LeaveActive(const Scene& scene);
    /// Moves all objects, then wakes them together. The scene is passed by value, because the argument may be a
    /// reference to the scene of one of the objects.
    void PutInto(const std::vector<Ref<SceneObject>>& roots, Scene scene);
    /// Runs one round of DestroyAll. Returns false if there was nothing to destroy.
    bool DestroyRoots();
    void DestroyAll();

    Engine& engine_;
    std::vector<std::string> buildOrder_;
    std::vector<Scene> scenes_;
    Scene active_;
    Scene kept_;  ///< holds the objects of KeepAcrossLoads
    std::vector<SceneOperation> loads_;
    std::vector<SceneOperation> unloads_;
};

}  // namespace tessary::engine

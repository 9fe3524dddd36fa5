#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/scene.h"
#include "engine/scene_object.h"

namespace tessary::engine {

enum class LoadMode : int32_t { Single = 0, Additive = 1 };  ///< take the place of the loaded scenes, or join them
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
    /// Lets the objects of a loaded scene wake.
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
    /// The listed scene of that name or build index; invalid when there is none.
    Scene Find(std::string_view name) const;
    Scene Find(int32_t buildIndex) const;
    /// The place of the name in content/project.json; -1 when it is not there.
    int32_t BuildIndexOf(std::string_view name) const;

    /// The scene in which new objects appear.
    const Scene& Active() const { return active_; }
    const Scene& ForNewObjects() const;  ///< the active scene or, without one, that of KeepAcrossLoads
    bool SetActive(const Scene& scene);  ///< false for a scene that is not loaded

    /// An empty scene, loaded at once.
    Scene Create(std::string name);
    /// Puts the scene of content/scenes/<name>.json into the list. Its objects wake at the start of a later frame; a
    /// single load first destroys the scenes that it replaces. Throws when there is no such scene or its file is
    /// faulty.
    SceneOperation Load(std::string_view name, LoadOptions options = {});
    SceneOperation Load(int32_t buildIndex, LoadOptions options = {});
    /// For the start of the game: the objects have woken when this returns. Not within a frame or a callback.
    Scene LoadNow(std::string_view name);
    /// Destroys the scene with its objects at the end of the frame.
    SceneOperation Unload(Scene scene, UnloadOptions options = UnloadOptions::None);

    /// Moves an object that has no parent.
    void Move(SceneObject& root, const Scene& scene);
    /// Moves all objects, and drops the scene that they leave. That must be in the list and not loading any more.
    void Merge(Scene from, Scene to);
    /// Moves an object that has no parent to a scene that is never unloaded and stands in no list.
    void KeepAcrossLoads(SceneObject& root);

    /// The first T, or all Ts, in the order of scenes and hierarchy. T is SceneObject, a component class or an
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
    /// Another scene becomes the active one, if this one was.
    void LeaveActive(const Scene& scene);
    /// All move, then they wake together. The scene is a value, for the caller's may be that of one of the roots.
    void PutInto(const std::vector<Ref<SceneObject>>& roots, Scene scene);
    /// One round of DestroyAll; false when it has found nothing.
    bool DestroyRoots();
    void DestroyAll();

    Engine& engine_;
    std::vector<std::string> buildOrder_;
    std::vector<Scene> scenes_;
    Scene active_;
    Scene kept_;  ///< what KeepAcrossLoads moved
    std::vector<SceneOperation> loads_;
    std::vector<SceneOperation> unloads_;
};

}  // namespace tessary::engine

/*
 * Keeps the scenes of one engine and takes each through loading, loaded, unloading and gone. Load
 * reads the objects at once but leaves them with the operation; ContinueLoads later moves them
 * into the scene and wakes them. Unload only marks the scene, and FinishUnloads destroys its
 * objects afterwards. Copies of a Scene share one SceneState, so a change of phase shows through
 * every handle. Waking or destroying objects can run callbacks that call back into this class, so
 * the loops work on copied or emptied lists and phases are checked again.
 */
#include "engine/scenes.h"

#include <algorithm>
#include <atomic>

#include "engine/content_file.h"
#include "engine/engine.h"
#include "engine/lifecycle.h"

namespace tessary::engine {

struct SceneState : LogContextObject {
    enum Phase { Loading, Loaded, Unloading, Gone };

    explicit SceneState(std::string name = {}) : name(std::move(name)) {}
    bool IsAlive() const override { return phase != Gone; }
    std::string ToString() const override { return name; }

    const std::string name;
    int32_t handle = 0;
    int32_t buildIndex = -1;
    int32_t localPhysicsMode = 0;
    // Starts as Gone so that the state behind an empty handle counts as invalid; Make sets Loading
    // before it hands out a scene.
    std::atomic<Phase> phase{Gone};  ///< never goes back to an earlier phase
    TransformList roots;
};

namespace {

// Lets the getters work on an empty handle: they read one static state with handle 0, build index
// -1 and an empty name. It is static because Name returns a reference into it.
const SceneState& Of(const std::shared_ptr<SceneState>& state) {
    static const SceneState invalid;
    return state ? *state : invalid;
}

void CheckLoaded(const Scene& scene) {
    if (!scene.IsLoaded()) throw ArgumentException(Format("The scene \"{0}\" is not loaded", scene.Name()), "scene");
}

}  // namespace

int32_t Scene::Handle() const { return Of(state_).handle; }
const std::string& Scene::Name() const { return Of(state_).name; }
int32_t Scene::BuildIndex() const { return Of(state_).buildIndex; }
int32_t Scene::LocalPhysicsMode() const { return Of(state_).localPhysicsMode; }
bool Scene::IsValid() const { return Of(state_).IsAlive(); }
bool Scene::IsLoaded() const { return Of(state_).phase == SceneState::Loaded; }
// Null for an empty handle, unlike the other getters, because the caller may change the list and
// the static invalid state must stay empty.
TransformList* Scene::RootList() const { return state_ ? &state_->roots : nullptr; }

tessary::LogContext Scene::AsLogContext() const { return state_; }

// Returns a snapshot, so that callers can move or destroy the objects while they go through it.
// Doing that on the live list would change the links being followed.
std::vector<Ref<SceneObject>> Scene::Roots() const {
    std::vector<Ref<SceneObject>> roots;
    for (const Transform* root = Of(state_).roots.first; root; root = root->next_) roots.push_back(root->GetObject());
    return roots;
}

struct SceneOperation::State {
    Scene scene;
    // For a load: 0 until the first ContinueLoads, 0.9 while it waits for activation, 1 when
    // finished or cancelled. An unload goes straight from 0 to 1.
    double progress = 0;

    // Of a load.
    LoadMode mode = LoadMode::Single;
    bool mayActivate = false;
    std::vector<Ref<SceneObject>> roots;  ///< inactive until the scene is activated

    // Of an unload.
    UnloadOptions options = UnloadOptions::None;
};

const Scene& SceneOperation::GetScene() const {
    static const Scene none;
    return state_ ? state_->scene : none;
}

double SceneOperation::Progress() const { return state_ ? state_->progress : 1; }

// Only sets a flag, which the next ContinueLoads reads; no object wakes within this call.
void SceneOperation::Activate() {
    if (state_) state_->mayActivate = true;
}

// The kept scene comes from Make, not Add, so Count, Find and Unload do not see it. Make reads
// buildOrder_, which must therefore stay declared before kept_.
Scenes::Scenes(Engine& engine, std::vector<std::string> buildOrder)
    : engine_(engine), buildOrder_(std::move(buildOrder)), kept_(Make("Kept")) {
    kept_.state_->phase = SceneState::Loaded;
}

Scene Scenes::Make(std::string name) const {
    static std::atomic<int32_t> lastHandle{0};
    const auto state = std::make_shared<SceneState>(std::move(name));
    // The first scene gets 1, so 0 remains the handle of an invalid one. The counter is shared by
    // all engines in the process.
    state->handle = ++lastHandle;
    state->buildIndex = BuildIndexOf(state->name);
    state->phase = SceneState::Loading;
    return Scene(state);
}

Scene Scenes::Add(std::string name) { return scenes_.emplace_back(Make(std::move(name))); }

// The kept scene stays valid until DestroyAll drops it, so its phase also tells whether the game
// has ended.
void Scenes::CheckNotEnded() const {
    if (!kept_.IsValid()) throw GameEndedException();
}

Scene Scenes::Find(std::string_view name) const {
    const auto found = std::ranges::find(scenes_, name, &Scene::Name);
    return found == scenes_.end() ? Scene() : *found;
}

Scene Scenes::Find(int32_t buildIndex) const {
    const auto found = std::ranges::find(scenes_, buildIndex, &Scene::BuildIndex);
    // Every scene outside the build order has index -1, so a search for -1 could match one of
    // them. A negative index therefore yields an invalid scene.
    return found == scenes_.end() || buildIndex < 0 ? Scene() : *found;
}

int32_t Scenes::BuildIndexOf(std::string_view name) const {
    const auto found = std::ranges::find(buildOrder_, name);
    return found == buildOrder_.end() ? -1 : static_cast<int32_t>(found - buildOrder_.begin());
}

bool Scenes::SetActive(const Scene& scene) {
    if (!scene.IsLoaded()) return false;
    active_ = scene;
    return true;
}

const Scene& Scenes::ForNewObjects() const {
    CheckNotEnded();
    // Asks for IsValid, not IsLoaded: while RemoveReplaced empties the active scene, objects that
    // callbacks create still land in it and are destroyed with it.
    return active_.IsValid() ? active_ : kept_;
}

Scene Scenes::Create(std::string name) {
    CheckNotEnded();
    const Scene scene = Add(std::move(name));
    scene.state_->phase = SceneState::Loaded;
    if (!active_.IsLoaded()) active_ = scene;
    return scene;
}

SceneOperation Scenes::Load(std::string_view name, LoadOptions options) {
    CheckNotEnded();
    const std::string* const path = engine_.assets.FindFile("scenes/" + std::string(name));
    if (!path) throw ArgumentException(Format("There is no scene \"{0}\"", name), "name");
    ContentFile file(*engine_.lifecycle_, *path);
    SceneOperation load;
    load.state_ = std::make_shared<SceneOperation::State>();
    load.state_->mode = options.mode;
    load.state_->mayActivate = options.activate;
    // The file is read before the scene is added, so a faulty file throws without leaving a scene
    // in the list or a pending load.
    load.state_->roots = file.CreateScene();
    file.LoadObjects();
    load.state_->scene = Add(std::string(name));
    load.state_->scene.state_->localPhysicsMode = options.localPhysicsMode;
    loads_.push_back(load);
    return load;
}

SceneOperation Scenes::Load(int32_t buildIndex, LoadOptions options) {
    if (buildIndex < 0 || static_cast<size_t>(buildIndex) >= buildOrder_.size())
        throw ArgumentException(Format("There is no scene {0}", buildIndex), "buildIndex");
    return Load(buildOrder_[buildIndex], options);
}

Scene Scenes::LoadNow(std::string_view name) {
    if (engine_.lifecycle_->IsInCallback())
        throw InvalidOperationException("A scene cannot be loaded immediately during a frame.");
    const CallbackScope scope(*engine_.lifecycle_);
    // The default options mean Single and activate = true, so the one pass of ContinueLoads below
    // is enough to finish this load. It advances other pending loads too.
    const SceneOperation load = Load(name);
    ContinueLoads();
    return load.GetScene();
}

/// Takes the scene by value, because the argument may be a reference to the active scene.
SceneOperation Scenes::Unload(Scene scene, UnloadOptions options) {
    // Refuses an invalid scene, one that is gone and the kept one, which is not listed. A scene
    // that is already unloading passes and gets a second operation; Remove then does nothing the
    // second time.
    if (std::ranges::find(scenes_, scene) == scenes_.end())
        throw ArgumentException(Format("The scene \"{0}\" cannot be unloaded", scene.Name()), "scene");
    // Must precede LeaveActive, which looks for a loaded scene and would otherwise choose this one
    // again.
    scene.state_->phase = SceneState::Unloading;
    LeaveActive(scene);
    SceneOperation unload;
    unload.state_ = std::make_shared<SceneOperation::State>();
    unload.state_->scene = scene;
    unload.state_->options = options;
    unloads_.push_back(unload);
    for (const SceneOperation& load : std::vector(loads_))  // a destructor may load another scene
        if (load.GetScene() == scene) Cancel(*load.state_);
    return unload;
}

void Scenes::ContinueLoads() {
    for (const SceneOperation& load : std::vector(loads_)) {  // callbacks may load another scene
        SceneOperation::State& state = *load.state_;
        if (load.IsDone()) continue;  // cancelled
        // A load that may not activate yet stays at 0.9, so IsDone is false and the next pass
        // tries it again.
        state.progress = 0.9;
        if (state.mayActivate) Activate(state);
    }
    std::erase_if(loads_, std::mem_fn(&SceneOperation::IsDone));
}

void Scenes::Activate(SceneOperation::State& load) {
    if (load.mode == LoadMode::Single) RemoveReplaced(load.scene);
    if (load.scene.state_->phase != SceneState::Loading) return;  // a callback has unloaded it
    // Set before PutInto, so that the callbacks of waking objects find their scene loaded.
    load.scene.state_->phase = SceneState::Loaded;
    if (load.mode == LoadMode::Single || !active_.IsLoaded()) active_ = load.scene;
    // Emptying the list first matters if a callback unloads this scene: Cancel then finds no
    // roots, and the objects already moved are left to Remove.
    PutInto(std::exchange(load.roots, {}), load.scene);
    load.progress = 1;
}

// Spares scenes that are still loading. With A loaded, B loading additively and C being activated
// as Single, A is removed while B and C stay.
void Scenes::RemoveReplaced(const Scene& loading) {
    FinishUnloads();
    // Callbacks in FinishUnloads may have unloaded the new scene. The loaded ones are then kept,
    // since nothing would replace them.
    if (loading.state_->phase != SceneState::Loading) return;
    for (const Scene& replaced : std::vector(scenes_))
        if (replaced.state_->phase != SceneState::Loading) Remove(replaced);
}

void Scenes::FinishUnloads() {
    // Unloads that callbacks request meanwhile go into the emptied list and wait for the next
    // call.
    for (const SceneOperation& unload : std::exchange(unloads_, {})) {
        SceneOperation::State& state = *unload.state_;
        Remove(state.scene);
        if (state.options == UnloadOptions::ReleaseMemory) engine_.assets.ReleaseMemory();
        state.progress = 1;
    }
}

/// Also destroys objects that callbacks create meanwhile. No object can wake, because the scene is no longer loaded.
void Scenes::Remove(const Scene& scene) {
    if (!scene.IsValid()) return;
    scene.state_->phase = SceneState::Unloading;
    // Each round takes a new snapshot, and the loop ends only when the scene has no roots left, so
    // Drop leaves no objects behind.
    for (std::vector<Ref<SceneObject>> roots; !(roots = scene.Roots()).empty();) {
        for (const Ref<SceneObject>& root : roots) {
            if (!root || root->GetScene() != scene || root->GetTransform().Parent())
                continue;  // a callback has already destroyed or moved it
            // Only roots are asked, so a child shares the fate of its root whatever its own
            // setting.
            if (root->IsKeptAcrossLoads()) {
                PutInto({root}, kept_);
            } else {
                DestroyNow(root);
            }
        }
    }
    Drop(scene);
}

void Scenes::Cancel(SceneOperation::State& load) {
    // Set before destroying, so that ContinueLoads skips this load even if a callback runs in
    // between.
    load.progress = 1;
    for (const Ref<SceneObject>& root : std::exchange(load.roots, {})) DestroyNow(root);
}

// The argument must not refer to an element of scenes_, because erasing shifts the elements
// beneath it. The phase changes first so that LeaveActive cannot choose this scene.
void Scenes::Drop(const Scene& scene) {
    scene.state_->phase = SceneState::Gone;
    std::erase(scenes_, scene);
    LeaveActive(scene);
}

void Scenes::LeaveActive(const Scene& scene) {
    if (active_ != scene) return;
    const auto next = std::ranges::find_if(scenes_, &Scene::IsLoaded);
    active_ = next == scenes_.end() ? Scene() : *next;
}

void Scenes::PutInto(const std::vector<Ref<SceneObject>>& roots, Scene scene) {
    std::vector<SceneObject*> moved;
    for (const Ref<SceneObject>& root : roots) {
        if (!root) continue;  // destroyed while its scene was loading
        engine_.lifecycle_->Attach(*root, nullptr, scene);
        moved.push_back(&*root);
    }
    // Runs after every Attach, so that a callback of one object already finds the others in the
    // new scene.
    engine_.lifecycle_->Refresh(moved);
}

void Scenes::Move(SceneObject& root, const Scene& scene) {
    if (!root.IsAlive() || root.GetTransform().Parent() || !root.GetScene().IsValid())
        throw ArgumentException(Format("{0} is not a root object of a scene", root), "root");
    CheckLoaded(scene);
    PutInto({root}, scene);
}

void Scenes::Merge(Scene from, Scene to) {  // by value, because the argument may be a reference to an object's scene
    if (std::ranges::find(scenes_, from) == scenes_.end() || from.state_->phase == SceneState::Loading)
        throw ArgumentException(Format("The scene \"{0}\" cannot be merged", from.Name()), "from");
    if (from == to) return;
    CheckLoaded(to);
    // The handle still owns the state, so the roots can be read below although the scene is gone.
    // A pending unload of it will find nothing to do.
    Drop(from);  // first, so that callbacks cannot add objects to it
    PutInto(from.Roots(), to);
}

// Works because the constructor marks the kept scene as loaded. Once DestroyRoots has marked it as
// unloading, this throws.
void Scenes::KeepAcrossLoads(SceneObject& root) { Move(root, kept_); }

bool Scenes::DestroyRoots() {
    std::vector<Scene> all = scenes_;
    all.push_back(kept_);
    for (const Scene& scene : all) scene.state_->phase = SceneState::Unloading;  // no object can wake any more
    // A pending load counts even if it has no objects, so that DestroyAll runs another round after
    // cancelling it.
    bool hasFound = !loads_.empty();
    for (const SceneOperation& load : std::exchange(loads_, {})) Cancel(*load.state_);
    for (const Scene& scene : all)
        for (const Ref<SceneObject>& root : scene.Roots()) {
            DestroyNow(root);
            hasFound = true;
        }
    return hasFound;
}

void Scenes::DestroyAll() {
    while (DestroyRoots()) continue;  // callbacks may create objects and scenes, and start loading
    for (const Scene& scene : std::vector(scenes_)) Drop(scene);
    // From here on, Create, Load and ForNewObjects throw GameEndedException.
    Drop(kept_);
    for (const SceneOperation& unload : std::exchange(unloads_, {})) unload.state_->progress = 1;
}

Ref<SceneObject> Scenes::FindByName(std::string_view name, Inactive inactive) const {
    Ref<SceneObject> found;
    Visit(inactive, [&](SceneObject& object) {
        if (object.Name() == name) found = object;
        // Answering false at the first match ends the visit, including the scenes that follow and
        // the kept one.
        return !found;
    });
    return found;
}

std::vector<Ref<SceneObject>> Scenes::FindByTag(std::string_view tag, Inactive inactive) const {
    std::vector<Ref<SceneObject>> found;
    Visit(inactive, [&](SceneObject& object) {
        if (object.tag == tag) found.emplace_back(object);
        return true;
    });
    return found;
}

}  // namespace tessary::engine

#include "engine/scenes.h"

#include <algorithm>
#include <atomic>

#include "engine/content_file.h"
#include "engine/engine.h"
#include "engine/lifecycle.h"

namespace tessary::engine {

struct SceneState : LogContextObject {
    explicit SceneState(std::string name = {}) : name(std::move(name)) {}
    bool IsAlive() const override { return isValid; }
    std::string ToString() const override { return name; }

    const std::string name;
    int32_t handle = 0;
    int32_t buildIndex = -1;
    int32_t localPhysicsMode = 0;
    std::atomic<bool> isValid{false};
    bool isLoaded = false;
    TransformList roots;
};

namespace {

const SceneState& Of(const std::shared_ptr<SceneState>& state) {
    static const SceneState invalid;
    return state ? *state : invalid;
}

}  // namespace

int32_t Scene::Handle() const { return Of(state_).handle; }
const std::string& Scene::Name() const { return Of(state_).name; }
int32_t Scene::BuildIndex() const { return Of(state_).buildIndex; }
int32_t Scene::LocalPhysicsMode() const { return Of(state_).localPhysicsMode; }
bool Scene::IsValid() const { return Of(state_).isValid; }
bool Scene::IsLoaded() const { return Of(state_).isLoaded; }
TransformList* Scene::RootList() const { return state_ ? &state_->roots : nullptr; }

tessary::LogContext Scene::AsLogContext() const { return state_; }

std::vector<Ref<SceneObject>> Scene::Roots() const {
    std::vector<Ref<SceneObject>> roots;
    for (const Transform* root = Of(state_).roots.first; root; root = root->next_) roots.push_back(root->GetObject());
    return roots;
}

struct SceneOperation::State {
    Scene scene;
    float progress = 0;

    // Of a load.
    LoadMode mode = LoadMode::Single;
    bool mayActivate = false;
    std::vector<Ref<SceneObject>> roots;  ///< asleep until it activates

    // Of an unload.
    UnloadOptions options = UnloadOptions::None;
};

const Scene& SceneOperation::GetScene() const { return state_->scene; }
float SceneOperation::Progress() const { return state_->progress; }
void SceneOperation::Activate() { state_->mayActivate = true; }

Scenes::Scenes(Engine& engine, std::vector<std::string> buildOrder)
    : engine_(engine), buildOrder_(std::move(buildOrder)), kept_(Add("Kept")) {
    kept_.state_->isLoaded = true;
    scenes_.clear();
}

Scene Scenes::Add(std::string name) {
    static std::atomic<int32_t> lastHandle{0};
    const auto state = std::make_shared<SceneState>(std::move(name));
    state->handle = ++lastHandle;
    state->buildIndex = BuildIndexOf(state->name);
    state->isValid = true;
    return scenes_.emplace_back(Scene(state));
}

Scene Scenes::Find(std::string_view name) const {
    const auto found = std::ranges::find(scenes_, name, &Scene::Name);
    return found == scenes_.end() ? Scene() : *found;
}

Scene Scenes::Find(int32_t buildIndex) const {
    const auto found = std::ranges::find(scenes_, buildIndex, &Scene::BuildIndex);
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
    const Scene& scene = active_.IsValid() ? active_ : kept_;
    if (scene.IsValid()) return scene;
    throw InvalidOperationException("The game has ended.");
}

Scene Scenes::Create(std::string name) {
    const Scene scene = Add(std::move(name));
    scene.state_->isLoaded = true;
    if (!active_.IsLoaded()) active_ = scene;
    return scene;
}

SceneOperation Scenes::Load(std::string_view name, LoadOptions options) {
    const std::string* const path = engine_.assets.FindFile("scenes/" + std::string(name));
    if (!path) throw ArgumentException(Format("There is no scene \"{0}\"", name), "name");
    ContentFile file(*engine_.lifecycle_, *path);
    SceneOperation load;
    load.state_ = std::make_shared<SceneOperation::State>();
    load.state_->mode = options.mode;
    load.state_->mayActivate = options.activate;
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
    if (engine_.isInFrame_) throw InvalidOperationException("A running frame cannot load a scene at once.");
    const SceneOperation load = Load(name);
    engine_.isInFrame_ = true;
    ContinueLoads();
    engine_.isInFrame_ = false;
    return load.GetScene();
}

SceneOperation Scenes::Unload(Scene scene, UnloadOptions options) {  // by value: Active() would change under it
    if (std::ranges::find(scenes_, scene) == scenes_.end())
        throw ArgumentException(Format("The scene \"{0}\" cannot be unloaded", scene.Name()), "scene");
    scene.state_->isLoaded = false;
    LeaveActive(scene);
    for (const SceneOperation& load : loads_)
        if (load.GetScene() == scene) Cancel(*load.state_);
    SceneOperation unload;
    unload.state_ = std::make_shared<SceneOperation::State>();
    unload.state_->scene = scene;
    unload.state_->options = options;
    unloads_.push_back(unload);
    return unload;
}

void Scenes::ContinueLoads() {
    for (const SceneOperation& load : std::vector(loads_)) {  // a waking object may load another scene
        SceneOperation::State& state = *load.state_;
        if (load.IsDone()) continue;  // cancelled
        state.progress = 0.9f;
        if (state.mayActivate) Activate(state);
    }
    std::erase_if(loads_, &SceneOperation::IsDone);
}

void Scenes::Activate(SceneOperation::State& load) {
    if (load.mode == LoadMode::Single) {
        FinishUnloads();
        for (const Scene& replaced : std::vector(scenes_))
            if (replaced.IsLoaded()) Remove(replaced);
    }
    load.scene.state_->isLoaded = true;
    if (load.mode == LoadMode::Single || !active_.IsLoaded()) active_ = load.scene;
    std::vector<SceneObject*> waking;
    for (const Ref<SceneObject>& root : std::exchange(load.roots, {})) {
        engine_.lifecycle_->Attach(*root, nullptr, load.scene);
        waking.push_back(&*root);
    }
    engine_.lifecycle_->Refresh(waking);
    load.progress = 1;
}

void Scenes::FinishUnloads() {
    for (const SceneOperation& unload : std::exchange(unloads_, {})) {
        SceneOperation::State& state = *unload.state_;
        Remove(state.scene);
        if (state.options == UnloadOptions::ReleaseMemory) engine_.assets.ReleaseMemory();
        state.progress = 1;
    }
}

/// Objects made meanwhile go too, and nothing wakes any more in a scene that is not loaded.
void Scenes::Remove(const Scene& scene) {
    scene.state_->isLoaded = false;
    for (std::vector<Ref<SceneObject>> roots; !(roots = scene.Roots()).empty();) {
        for (const Ref<SceneObject>& root : roots) {
            if (!root) continue;
            if (root->hideFlags & SceneObject::KeptAcrossLoads) {
                PutInto(*root, kept_);
            } else {
                DestroyNow(root);
            }
        }
    }
    Drop(scene);
}

void Scenes::Cancel(SceneOperation::State& load) {
    for (const Ref<SceneObject>& root : std::exchange(load.roots, {})) DestroyNow(root);
    load.progress = 1;
}

void Scenes::Drop(const Scene& scene) {
    scene.state_->isValid = false;
    scene.state_->isLoaded = false;
    std::erase(scenes_, scene);
    LeaveActive(scene);
}

void Scenes::LeaveActive(const Scene& scene) {
    if (active_ != scene) return;
    const auto next = std::ranges::find_if(scenes_, &Scene::IsLoaded);
    active_ = next == scenes_.end() ? Scene() : *next;
}

void Scenes::PutInto(SceneObject& root, const Scene& scene) {
    engine_.lifecycle_->Attach(root, nullptr, scene);
    engine_.lifecycle_->Refresh(root);
}

void Scenes::Move(SceneObject& root, const Scene& scene) {
    if (!root.IsAlive() || root.GetTransform().Parent() || !root.GetScene().IsValid())
        throw ArgumentException(Format("{0} does not stand by itself in a scene", root), "root");
    if (!scene.IsLoaded()) throw ArgumentException(Format("The scene \"{0}\" is not loaded", scene.Name()), "scene");
    PutInto(root, scene);
}

void Scenes::Merge(Scene from, Scene to) {  // by value: an object's GetScene() would change under it
    if (from == to) return;
    for (const Ref<SceneObject>& root : from.Roots()) Move(*root, to);
    Drop(from);
}

void Scenes::KeepAcrossLoads(SceneObject& root) { Move(root, kept_); }

void Scenes::DestroyAll() {
    for (const SceneOperation& load : std::exchange(loads_, {})) Cancel(*load.state_);
    std::vector<Scene> all = scenes_;
    all.push_back(kept_);
    for (const Scene& scene : all) scene.state_->isLoaded = false;  // nothing wakes any more
    for (bool isEmpty = false; !std::exchange(isEmpty, true);)
        for (const Scene& scene : all)
            for (const Ref<SceneObject>& root : scene.Roots()) DestroyNow(root), isEmpty = false;
    for (const Scene& scene : all) Drop(scene);
}

Ref<SceneObject> Scenes::FindByName(std::string_view name, Inactive inactive) const {
    Ref<SceneObject> found;
    Visit(inactive, [&](SceneObject& object) {
        if (object.Name() == name) found = object;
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

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/object.h"

namespace tessary::engine {

class SceneObject;
struct SceneState;
struct TransformList;

/// A copyable handle to a scene. It still identifies the scene after that is unloaded, and can be used as a key. A
/// default-constructed handle is invalid.
class Scene {
public:
    Scene() = default;

    int32_t Handle() const;  ///< unique in the process; 0 for the invalid scene
    const std::string& Name() const;
    int32_t BuildIndex() const;  ///< the index in content/project.json; negative if it is not listed
    int32_t LocalPhysicsMode() const;
    bool IsValid() const;   ///< false after it has been unloaded
    bool IsLoaded() const;  ///< true from when its objects wake until it begins to unload
    std::vector<Ref<SceneObject>> Roots() const;

    const std::string& ToString() const { return Name(); }
    LogContext AsLogContext() const;

    friend bool operator==(const Scene& a, const Scene& b) { return a.state_ == b.state_; }

private:
    friend class Scenes;
    friend class Transform;
    explicit Scene(std::shared_ptr<SceneState> state) : state_(std::move(state)) {}
    TransformList* RootList() const;

    std::shared_ptr<SceneState> state_;
};

}  // namespace tessary::engine

template <>
struct std::hash<tessary::engine::Scene> {
    size_t operator()(const tessary::engine::Scene& scene) const noexcept {
        return std::hash<int32_t>()(scene.Handle());
    }
};

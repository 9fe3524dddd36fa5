/*
 * Collects objects or components of a scene by walking its roots in order and appending what each
 * hierarchy yields.
 */
#pragma once

#include <vector>

#include "engine/scene_object.h"

namespace tessary::SceneUtils {

/// Returns the objects (T = SceneObject) or the components of one scene, in hierarchy order.
template <class T = engine::SceneObject>
std::vector<engine::Ref<T>> FindInScene(const engine::Scene& scene,
                                        engine::Inactive inactive = engine::Inactive::Skip) {
    std::vector<engine::Ref<T>> found;
    for (const auto& root : scene.Roots()) {
        if constexpr (std::same_as<T, engine::SceneObject>) {
            // GetAll looks for components, and an object is not one. The search therefore goes by
            // Transform and maps each result back to its object.
            for (const auto& transform : root->GetAll<engine::Transform>(engine::Where::Children, inactive))
                found.emplace_back(transform->GetObject());
        } else {
            for (const auto& component : root->GetAll<T>(engine::Where::Children, inactive)) found.push_back(component);
        }
    }
    return found;
}

}  // namespace tessary::SceneUtils

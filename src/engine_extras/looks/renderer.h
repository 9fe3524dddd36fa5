#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/component.h"
#include "engine_extras/looks/material.h"

namespace tessary::engine {

/// Makes its object visible with a mesh and materials. It only holds this data; the window does the drawing.
class Renderer : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    /// Replaces the first material.
    void SetMaterial(const Ref<Material>& material);
    /// A copy for this renderer alone, which is shown from the first call on and until another material is put into
    /// that place. Where there is no material, logs a warning and returns a material that is never drawn.
    Material& OwnMaterial(size_t index);
    /// What is drawn: the own copy, else the shared material, else none.
    Ref<Material> ShownMaterial(size_t index) const;

    std::string mesh;                      ///< "box", "sphere", "capsule" ...: shapes made in code
    std::vector<Ref<Material>> materials;  ///< shared; none draws nothing

private:
    struct Own {
        Ref<Material> source, copy;
    };
    Ref<Material> SharedMaterial(size_t index) const;

    std::map<size_t, Own> own_;  ///< kept apart from `materials`, so that a copy of the object never shares one
    ListPlace placeOnStage_;
};

}  // namespace tessary::engine

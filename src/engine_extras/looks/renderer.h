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
    /// Returns this renderer's own copy of a material. It is drawn instead of the shared one until that is replaced. If
    /// there is no material at this index, logs a warning and returns a material that is never drawn.
    Material& OwnMaterial(size_t index);
    /// Returns the material that is drawn: the renderer's own copy, or else the shared one, or none.
    Ref<Material> ShownMaterial(size_t index) const;

    std::string mesh;  ///< the name of a shape that is generated in code, such as "box", "sphere" or "capsule"
    std::vector<Ref<Material>> materials;  ///< shared; without any, nothing is drawn

private:
    struct Own {
        Ref<Material> source, copy;
    };
    Ref<Material> SharedMaterial(size_t index) const;

    std::map<size_t, Own> own_;  ///< separate from `materials`, so that copies of the object never share them
    ListPlace listPlace_;
};

}  // namespace tessary::engine

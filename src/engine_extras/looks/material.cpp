/*
 * Describes the material class once, on the first call, and returns the same description from then
 * on. It ties the shader, its named values and its keywords to their field names.
 */
#include "engine_extras/looks/material.h"

#include "engine/describe.h"

namespace tessary::engine {

const ClassInfo& Material::Class() {
    static const ClassInfo info = Describe<Material, Asset>("OrvelEngine.Material")
                                      .Field<&Material::shader>("shader")
                                      .Field<&Material::floats>("floats")
                                      .Field<&Material::colors>("colors")
                                      .Field<&Material::mainTextureOffset>("mainTextureOffset")
                                      .Field<&Material::keywords>("keywords");
    return info;
}

}  // namespace tessary::engine

#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/asset.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// A material describes a surface as named values for a shader. Renderers share materials; see Renderer::OwnMaterial.
struct Material : Asset {
    static const ClassInfo& Class();

    std::string shader;
    std::map<std::string, float> floats;
    std::map<std::string, Color> colors;
    Vector2 mainTextureOffset{0, 0};
    std::vector<std::string> keywords;  ///< enabled shader features, such as "_EMISSION"
};

}  // namespace tessary::engine

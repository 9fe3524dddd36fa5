#pragma once

#include <array>
#include <vector>

#include "engine/component.h"
#include "foundation/vectors.h"

namespace tessary::engine {
class Button;
class Renderer;
class Toggle;
}  // namespace tessary::engine

/// The colour palettes in the avatar room, and the characters that they colour.
namespace tessary::game {

/// Base, first shade, second shade, highlight.
using Shades = std::array<Color, 4>;

struct RendererTarget {
    static const engine::ClassInfo& Class();
    /// Changes the renderers' own materials, so that other renderers with the same material keep their colours.
    void Recolor(const Shades& colors) const;

    int32_t materialIndex = 0;
    std::vector<engine::Ref<engine::Renderer>> renderers;
};

class CharacterColor : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    void SetHairColor(const Shades& colors) { hair.Recolor(colors); }
    void SetEyeColor(const Shades& colors) { eye.Recolor(colors); }
    void SetSkinColor(const Shades& colors);  ///< also colours the face

    RendererTarget hair, eye, skin, face;
};

struct CharacterToggle {
    static const engine::ClassInfo& Class();

    engine::Ref<engine::Toggle> toggle;
    engine::Ref<CharacterColor> characterColor;
};

struct ColorShade {
    static const engine::ClassInfo& Class();

    engine::Ref<engine::Button> button;
    Color baseColor, shade1Color, shade2Color, highlightColor;
};

/// Applies the colours of a clicked button to the character whose toggle was switched on last.
class ColorManager : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;

    void AddListenerComponentColor(const std::vector<ColorShade>& buttons,
                                   void (CharacterColor::*action)(const Shades&));

    std::vector<CharacterToggle> characterToggles;
    std::vector<ColorShade> hairBtns, eyeBtns, skinBtns;
    engine::Ref<CharacterColor> currentCharacter;
};

}  // namespace tessary::game

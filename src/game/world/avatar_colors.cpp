/*
 * Lets palette buttons recolour the character chosen by a toggle. ColorManager wires both in
 * OnWake: a toggle that goes on stores its character in currentCharacter, and a button click hands
 * that character four colours. The character passes them to its RendererTarget parts, which write
 * them to shader properties of the materials. The order of the colours in Shades ties the buttons
 * to the property table, so the two must change together.
 */
#include "game/world/avatar_colors.h"

#include "engine/describe.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/screen/controls.h"

namespace tessary::game {
namespace {

// Each number is an index into Shades, so it must stay below 4. The second shade serves two
// properties: a button's shade2Color becomes index 2 and reaches both _2nd_ShadeColor and
// _Outline_Color.
constexpr std::pair<const char*, size_t> shadeOfProperty[] = {
    {"_BaseColor", 0}, {"_1st_ShadeColor", 1}, {"_2nd_ShadeColor", 2}, {"_HighColor", 3}, {"_Outline_Color", 2}};

}  // namespace

const engine::ClassInfo& RendererTarget::Class() {
    static const engine::ClassInfo info = engine::Describe<RendererTarget>("Brannock.Customization.RendererTarget")
                                              .Field<&RendererTarget::materialIndex>("materialIndex")
                                              .Field<&RendererTarget::renderers>("renderers");
    return info;
}

void RendererTarget::Recolor(const Shades& colors) const {
    for (const engine::Ref<engine::Renderer>& renderer : renderers) {
        if (!renderer) continue;
        engine::Material& material = renderer->OwnMaterial(static_cast<size_t>(materialIndex));
        for (const auto& [property, shade] : shadeOfProperty) material.colors[property] = colors[shade];
    }
}

const engine::ClassInfo& CharacterColor::Class() {
    static const engine::ClassInfo info =
        engine::Describe<CharacterColor, Component>("Brannock.Customization.CharacterColor")
            .Field<&CharacterColor::hair>("hair")
            .Field<&CharacterColor::eye>("eye")
            .Field<&CharacterColor::skin>("skin")
            .Field<&CharacterColor::face>("face");
    return info;
}

void CharacterColor::SetSkinColor(const Shades& colors) {
    // Skin and face are separate targets with their own materialIndex, so the face may use another
    // material slot than the body.
    skin.Recolor(colors);
    face.Recolor(colors);
}

const engine::ClassInfo& CharacterToggle::Class() {
    static const engine::ClassInfo info = engine::Describe<CharacterToggle>("Brannock.Customization.CharacterToggle")
                                              .Field<&CharacterToggle::toggle>("toggle")
                                              .Field<&CharacterToggle::characterColor>("characterColor");
    return info;
}

const engine::ClassInfo& ColorShade::Class() {
    static const engine::ClassInfo info = engine::Describe<ColorShade>("Brannock.Customization.ColorShade")
                                              .Field<&ColorShade::button>("button")
                                              .Field<&ColorShade::baseColor>("baseColor")
                                              .Field<&ColorShade::shade1Color>("shade1Color")
                                              .Field<&ColorShade::shade2Color>("shade2Color")
                                              .Field<&ColorShade::highlightColor>("highlightColor");
    return info;
}

const engine::ClassInfo& ColorManager::Class() {
    static const engine::ClassInfo info =
        engine::Describe<ColorManager, Component>("Brannock.Customization.ColorManager")
            .Field<&ColorManager::characterToggles>("characterToggles")
            .Field<&ColorManager::hairBtns>("hairBtns")
            .Field<&ColorManager::eyeBtns>("eyeBtns")
            .Field<&ColorManager::skinBtns>("skinBtns");
    return info;
}

void ColorManager::OnWake() {
    for (const CharacterToggle& entry : characterToggles) {
        if (!entry.toggle) continue;
        // The listener copies the entry's character, which may be empty; clicks then do nothing.
        // Switching off is ignored, so the colours still go to the last character after its toggle
        // goes off.
        Listen(entry.toggle->onChanged, [this, character = entry.characterColor](bool isOn) {
            if (isOn) currentCharacter = character;
        });
    }
    AddListenerComponentColor(hairBtns, &CharacterColor::SetHairColor);
    AddListenerComponentColor(eyeBtns, &CharacterColor::SetEyeColor);
    AddListenerComponentColor(skinBtns, &CharacterColor::SetSkinColor);
}

void ColorManager::AddListenerComponentColor(const std::vector<ColorShade>& buttons,
                                             void (CharacterColor::*action)(const Shades&)) {
    for (const ColorShade& shade : buttons) {
        if (!shade.button) continue;
        // The order must follow Shades. The colours are copied into the listener, so a later
        // change to the ColorShade does not alter what its button applies.
        const Shades colors{shade.baseColor, shade.shade1Color, shade.shade2Color, shade.highlightColor};
        Listen(shade.button->onClicked, [this, action, colors] {
            // The character is looked up at the click, so one listener serves whichever character
            // is current. While there is none, the click has no effect.
            if (currentCharacter) (*currentCharacter.*action)(colors);
        });
    }
}

}  // namespace tessary::game

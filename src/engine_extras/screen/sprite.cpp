/*
 * Turns the list form of a shape in a content file into a typed SpriteShape, and describes the
 * fields of Sprite to the engine.
 */
#include "engine_extras/screen/sprite.h"

#include <algorithm>

#include "engine/describe.h"
#include "engine_extras/screen/palette.h"

namespace tessary::engine {

// Words and numbers are collected separately, so only the order within each kind matters. A disc
// written with 4, 5, 2, "coral" and "inner" gives three numbers and three words; "inner" comes off
// the end, which leaves the form and the colour.
void SpriteShape::Load(const Json& json, const ContentReader&) {
    std::vector<float> values;
    std::vector<std::string> words;
    ForEachElement(json, [&](const Json& element) {
        if (GetToken(element) == JsonToken::String) return ReadJson(element, words.emplace_back());
        ReadJson(element, values.emplace_back());
    });
    isInner = !words.empty() && words.back() == "inner";
    if (isInner) words.pop_back();
    if (words.size() != 2) throw ContentException("a shape has a form, numbers and a colour");

    const auto named = ParseEnum<SpriteForm>(words[0], true);
    if (!named) throw ContentException(Format("there is no form \"{0}\"", words[0]));
    form = *named;
    const size_t count = form == SpriteForm::Disc ? 3 : form == SpriteForm::Box ? 5 : 6;
    // The exact count also keeps the copy below within the six places of the array.
    if (values.size() != count) throw ContentException(Format("a {0} has {1} numbers", words[0], count));
    std::ranges::copy(values, numbers.begin());

    const auto parsed = ParseColor(words[1]);
    if (!parsed) throw ContentException(Format("there is no colour \"{0}\"", words[1]));
    color = *parsed;
}

const ClassInfo& Sprite::Class() {
    static const ClassInfo info = Describe<Sprite, Asset>("OrvelEngine.Sprite")
                                      .Field<&Sprite::outline>("outline")
                                      .Field<&Sprite::shapes>("shapes");
    return info;
}

}  // namespace tessary::engine

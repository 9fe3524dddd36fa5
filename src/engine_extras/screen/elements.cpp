/*
 * Describes the components for look and arrangement to the engine, each once in a function-local
 * static, and limits the value of a slider. The row counts and the first row of Rows are not
 * described, because layout and scrolling maintain them.
 */
#include "engine_extras/screen/elements.h"

#include "engine/describe.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/sprite.h"

namespace tessary::engine {

const ClassInfo& Image::Class() {
    // Screen::Add keeps one pointer of each kind per object, so a second image would replace the
    // first there.
    static const ClassInfo info = Describe<Image, Component>("OrvelEngine.Image")
                                      .OnePerObject()
                                      .Requires<Rectangle>()
                                      .Field<&Image::sprite>("sprite")
                                      .Field<&Image::color>("color")
                                      .Field<&Image::edge>("edge")
                                      .Field<&Image::radius>("radius")
                                      .Field<&Image::edgeWidth>("edgeWidth")
                                      .Field<&Image::lip>("lip");
    return info;
}

const ClassInfo& Slider::Class() {
    // The value goes through SetValue here too, so the limits also hold for values set by name.
    static const ClassInfo info = Describe<Slider, Component>("OrvelEngine.Slider")
                                      .OnePerObject()
                                      .Requires<Rectangle>()
                                      .Property<&Slider::Value, &Slider::SetValue>("value")
                                      .Stored()
                                      .Field<&Slider::color>("color")
                                      .Method<&Slider::SetValue>("SetValue", "value");
    return info;
}

// The comparison comes first because it is false for not-a-number, which std::min would pass on.
// So -2 gives 0, 0.25 stays and 1.5 gives 1.
void Slider::SetValue(float value) { value_ = value > 0 ? std::min(value, 1.0f) : 0; }

const ClassInfo& CanvasGroup::Class() {
    // Alpha is limited only in Screen::Add, which multiplies nested groups: 0.5 within 0.5 gives
    // 0.25. No Rectangle is required, since a group also works on an object that merely holds
    // others.
    static const ClassInfo info = Describe<CanvasGroup, Component>("OrvelEngine.CanvasGroup")
                                      .OnePerObject()
                                      .Field<&CanvasGroup::alpha>("alpha")
                                      .Field<&CanvasGroup::blocksInput>("blocksInput");
    return info;
}

const ClassInfo& Rows::Class() {
    static const ClassInfo info = Describe<Rows, Component>("OrvelEngine.Rows")
                                      .OnePerObject()
                                      .Requires<Rectangle>()
                                      .Field<&Rows::columns>("columns")
                                      .Field<&Rows::gap>("gap");
    return info;
}

}  // namespace tessary::engine

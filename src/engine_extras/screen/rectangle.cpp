#include "engine_extras/screen/rectangle.h"

#include "engine/describe.h"

namespace tessary::engine {

const ClassInfo& Rectangle::Class() {
    static const ClassInfo info = Describe<Rectangle, Component>("OrvelEngine.Rectangle")
                                      .OnePerObject()
                                      .Field<&Rectangle::anchor>("anchor")
                                      .Field<&Rectangle::anchoredPosition>("anchoredPosition")
                                      .Field<&Rectangle::size>("size");
    return info;
}

}  // namespace tessary::engine

/*
 * Keeps enabled rectangles in the engine's active list, from which Screen::LayOut finds the object
 * trees to lay out.
 */
#include "engine_extras/screen/rectangle.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"

namespace tessary::engine {

const ClassInfo& Rectangle::Class() {
    static const ClassInfo info = Describe<Rectangle, Component>("OrvelEngine.Rectangle")
                                      .OnePerObject()
                                      .Field<&Rectangle::anchor>("anchor")
                                      .Field<&Rectangle::anchoredPosition>("anchoredPosition")
                                      .Field<&Rectangle::size>("size");
    return info;
}

// The place is kept for OnDisabled to remove the entry. A tree without any listed rectangle is not
// laid out.
void Rectangle::OnEnabled() { GetEngine().Get<ActiveList<Rectangle>>().Add(*this, listPlace_); }

void Rectangle::OnDisabled() { GetEngine().Get<ActiveList<Rectangle>>().Remove(listPlace_); }

}  // namespace tessary::engine

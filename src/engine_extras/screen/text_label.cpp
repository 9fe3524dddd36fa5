#include "engine_extras/screen/text_label.h"

#include "engine/describe.h"

namespace tessary::engine {

const ClassInfo& TextLabel::Class() {
    static const ClassInfo info = Describe<TextLabel, Component>("OrvelEngine.TextLabel")
                                      .Field<&TextLabel::text>("text")
                                      .Field<&TextLabel::color>("color")
                                      .Field<&TextLabel::outline>("outline")
                                      .Field<&TextLabel::size>("size")
                                      .Field<&TextLabel::alignment>("alignment");
    return info;
}

}  // namespace tessary::engine

#include "engine_extras/screen/text_label.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/looks/on_stage.h"

namespace tessary::engine {

const ClassInfo& TextLabel::Class() {
    static const ClassInfo info = Describe<TextLabel, Component>("OrvelEngine.TextLabel")
                                      .Field<&TextLabel::text>("text")
                                      .Field<&TextLabel::color>("color")
                                      .Field<&TextLabel::outline>("outline")
                                      .Field<&TextLabel::size>("size")
                                      .Field<&TextLabel::alignment>("alignment")
                                      .Field<&TextLabel::offset>("offset");
    return info;
}

void TextLabel::OnEnabled() { GetEngine().Get<OnStage<TextLabel>>().Add(*this, placeOnStage_); }

void TextLabel::OnDisabled() { GetEngine().Get<OnStage<TextLabel>>().Remove(placeOnStage_); }

}  // namespace tessary::engine

/*
 * Describes the fields of TextLabel to the engine and keeps each label in the engine's ActiveList
 * from OnEnabled until OnDisabled.
 */
#include "engine_extras/screen/text_label.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"

namespace tessary::engine {

// The caret is not described, so it is plain run-time state and not one of the named fields.
const ClassInfo& TextLabel::Class() {
    static const ClassInfo info = Describe<TextLabel, Component>("OrvelEngine.TextLabel")
                                      .Field<&TextLabel::text>("text")
                                      .Field<&TextLabel::color>("color")
                                      .Field<&TextLabel::outline>("outline")
                                      .Field<&TextLabel::size>("size")
                                      .Field<&TextLabel::alignment>("alignment")
                                      .Field<&TextLabel::offset>("offset")
                                      .Field<&TextLabel::priority>("priority");
    return info;
}

void TextLabel::OnEnabled() { GetEngine().Get<ActiveList<TextLabel>>().Add(*this, listPlace_); }

// Removal goes by listPlace_ alone, so nothing else may change it after Add.
void TextLabel::OnDisabled() { GetEngine().Get<ActiveList<TextLabel>>().Remove(listPlace_); }

}  // namespace tessary::engine

/*
 * Tells whether an object carries a tag, by comparing references to tag assets.
 */
#include "packages/animals/tags.h"

#include "engine/describe.h"

namespace tessary::engine {

const ClassInfo& Tag::Class() {
    static const ClassInfo info = Describe<Tag, Asset>("OrvelEngine.Tag");
    return info;
}

const ClassInfo& Tags::Class() {
    static const ClassInfo info = Describe<Tags, Component>("OrvelEngine.Tags").Field<&Tags::all>("all");
    return info;
}

// A null tag is never found, even if the list contains an empty entry.
bool Tags::Has(const Ref<Tag>& tag) const { return tag && std::find(all.begin(), all.end(), tag) != all.end(); }

}  // namespace tessary::engine

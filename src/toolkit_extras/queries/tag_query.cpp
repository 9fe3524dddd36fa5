/*
 * Keeps one tag query on an entity in step with the tag field: creation and later changes both go
 * through UpdateQuery, which sends the tag, or withdraws it once the query is off or the tag is
 * empty.
 */
#include "toolkit_extras/queries/tag_query.h"

#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/scene_object.h"
#include "toolkit/impl.h"

namespace tessary {

const engine::ClassInfo& TessaryTagQuery::Class() {
    static const engine::ClassInfo info =
        engine::Describe<TessaryTagQuery, TessaryQuery>("Tessary.Toolkit.TessaryTagQuery")
            .Field<&TessaryTagQuery::tessaryTag>("tessaryTag");
    return info;
}

void TessaryTagQuery::CreateQuery() {
    EnsureEntity();
    UpdateQuery(true);
}

void TessaryTagQuery::UpdateQuery(bool queryActive) {
    if (queryActive && tessaryTag.empty())
        Log::GetLogger<TessaryQuery>(GetObject().GetScene().AsLogContext())
            .Warning(Warning::ToolkitTagQueryMissingTag, {{"object", Name()}});
    if (queryActive && !tessaryTag.empty()) {
        EnsureEntity();
        Impl::UpdateTagQuery(Client(), EntityID, tessaryTag, CurrentFrame());
        // Remembers that a tag was sent, so that a withdrawal is sent once and not at all if there
        // was none.
        tagIsSet_ = true;
    } else if (std::exchange(tagIsSet_, false)) {
        Impl::RemoveTagQuery(Client(), EntityID);
    }
    // Stored even if empty, so that NeedsUpdate turns false and the warning is not logged again
    // every frame.
    lastTag_ = tessaryTag;
}

void TessaryTagQuery::EnsureEntity() {
    if (!EntityID.IsValid()) EntityID = Client().CreateEntity({});
}

}  // namespace tessary

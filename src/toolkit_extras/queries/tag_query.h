#pragma once

#include <string>

#include "toolkit_extras/queries/tessary_query.h"

namespace tessary {

/// A query for the entities with a tag (TessarySync::tessaryTag), wherever they are. Disabling it withdraws the tag; an
/// entity that it created stays until the client disconnects.
class TessaryTagQuery final : public TessaryQuery {
public:
    static const engine::ClassInfo& Class();

    std::string tessaryTag;  ///< changes are sent in the same frame; an empty tag selects nothing and logs a warning

private:
    void CreateQuery() override;
    bool NeedsUpdate() const override { return tessaryTag != lastTag_; }
    void UpdateQuery(bool queryActive) override;
    void EnsureEntity();

    std::string lastTag_;
    bool tagIsSet_ = false;
};

}  // namespace tessary

#pragma once

#include <vector>

#include "engine/asset.h"
#include "engine/component.h"

namespace tessary::engine {

/// A kind of thing, such as "Tags/Enemy". It is nothing but itself.
struct Tag : Asset {
    static const ClassInfo& Class();
};

/// The kinds that its object is of. scenes.FindAll<Tags>() gives all who have some.
struct Tags : Component {
    static const ClassInfo& Class();

    bool Has(const Ref<Tag>& tag) const;

    std::vector<Ref<Tag>> all;
};

}  // namespace tessary::engine

#pragma once

#include <vector>

#include "engine/asset.h"
#include "engine/component.h"

namespace tessary::engine {

/// A tag marks a kind of object, such as "Tags/Enemy". It has no data; only its identity matters.
struct Tag : Asset {
    static const ClassInfo& Class();
};

/// Holds the tags of its object. Use scenes.FindAll<Tags>() to find all tagged objects.
struct Tags : Component {
    static const ClassInfo& Class();

    bool Has(const Ref<Tag>& tag) const;

    std::vector<Ref<Tag>> all;
};

}  // namespace tessary::engine

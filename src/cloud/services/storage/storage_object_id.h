#pragma once

#include <string>
#include <vector>

#include "foundation/text.h"

namespace tessary {

class JsonRecord;

/// Identifies one of a player's stored objects, such as {"settings", "sound"} or {"slot", 3}.
struct StorageObjectId {
    static constexpr size_t MaxLength = 4096;  ///< of each string; not enforced

    StorageObjectId() = default;
    /// Accepts strings, and any type that has a text form.
    template <class TType, class TId>
    StorageObjectId(const TType& type, const TId& id) : Type(ToText(type)), Id(ToText(id)) {}

    std::string ToString() const { return Type + "/" + Id; }
    void DescribeJson(JsonRecord& json);
    auto operator<=>(const StorageObjectId&) const = default;

    std::string Type, Id;
};

using StorageObjectIds = std::vector<StorageObjectId>;

}  // namespace tessary

template <>
struct std::hash<tessary::StorageObjectId> {
    size_t operator()(const tessary::StorageObjectId& id) const { return std::hash<std::string>()(id.ToString()); }
};

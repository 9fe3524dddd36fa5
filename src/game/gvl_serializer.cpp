/*
 * Writes a position as three comma-separated numbers and reads it back, ignoring spaces around
 * each number.
 */
#include "game/gvl_serializer.h"

#include <cmath>

#include "foundation/errors.h"

namespace tessary::game {

std::string GvlSerializer::serialize(const Vector3& position) {
    return Format("{0},{1},{2}", position.x, position.y, position.z);
}

Vector3 GvlSerializer::deserializeVector3(std::string_view text) {
    const std::vector<std::string_view> parts = Split(text, ',');
    const auto part = [&](size_t index) {
        // A missing part is treated like an unreadable one, so "1,2" throws at index 2. Parts
        // after the third are ignored.
        const std::optional<float> number = index < parts.size() ? ParseFloat(Trim(parts[index])) : std::nullopt;
        if (!number || !std::isfinite(*number)) throw FormatException("The text is not a position.");
        return *number;
    };
    return {part(0), part(1), part(2)};
}

}  // namespace tessary::game

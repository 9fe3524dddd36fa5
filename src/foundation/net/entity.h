#pragma once

#include <bit>
#include <cstdint>
#include <string>

#include "foundation/enums.h"

namespace tessary {

/// The id of a networked entity. The wire and the client core use relative ids. Absolute ids occur only in the mapping
/// operations of records.
struct alignas(uint32_t) Entity {
    static constexpr uint16_t MaxIndex = 65535, EndOfEntities = 65535, MaxIndices = 65533, MaxID = 65534;
    static constexpr uint16_t ClientInitialIndex = 32768;  ///< smaller indices are assigned by the replication server
    static constexpr int NumIndexBits = 16, NumVersionBits = 4;
    static constexpr uint8_t MaxVersions = 16;
    static constexpr bool Absolute = true, Relative = false;
    static const Entity InvalidRelative, InvalidAbsolute;

    uint16_t Index = 0;
    uint8_t Version = 0;
    bool IsAbsolute = false;

    constexpr Entity() = default;
    constexpr Entity(uint16_t index, uint8_t version, bool isAbsolute)
        : Index(index), Version(version), IsAbsolute(isAbsolute) {}

    constexpr bool IsValid() const { return Index != 0; }
    constexpr uint8_t NextVersion() const { return (Version + 1) & 15; }
    constexpr bool IsClientCreated() const { return Index >= ClientInitialIndex; }

    void AssertAbsolute() const {
        if (!IsAbsolute) FailKind();
    }
    void AssertRelative() const {
        if (IsAbsolute) FailKind();
    }
    static void AssertSameType(Entity a, Entity b) {
        if (a.IsAbsolute != b.IsAbsolute) b.FailKind();
    }

    /// Throws if one id is relative and the other absolute. Equals does not throw.
    friend bool operator==(Entity a, Entity b) {
        AssertSameType(a, b);
        return a.Equals(b);
    }
    constexpr bool Equals(Entity other) const { return Packed() == other.Packed(); }
    /// Compares the indices, then the versions.
    constexpr int CompareTo(Entity other) const {
        return Index != other.Index ? (Index < other.Index ? -1 : 1) : int{Version} - int{other.Version};
    }

    /// Returns all three fields as one number, the key in maps and sets. Its order has no meaning.
    constexpr uint32_t Packed() const { return std::bit_cast<uint32_t>(*this); }
    constexpr int32_t GetHashCode() const {
        return static_cast<int32_t>(((Index ^ 0x050C5D1Fu) * 16777619u ^ Version) * 16777619u ^ uint32_t{IsAbsolute});
    }
    std::string ToString() const;  ///< "12", or "12(3)" with a version
    static const char* TypeToString(bool isAbsolute) { return isAbsolute ? "absolute" : "relative"; }

private:
    [[noreturn]] void FailKind() const;
};
inline constexpr Entity Entity::InvalidRelative{0, 0, Relative};
inline constexpr Entity Entity::InvalidAbsolute{0, 0, Absolute};

/// A hash over all three fields, for maps and sets keyed by Entity.
struct EntityHash {
    static size_t Of(uint32_t packed) { return packed * size_t{0x9E3779B97F4A7C15}; }
    size_t operator()(Entity entity) const noexcept { return Of(entity.Packed()); }
};

TESSARY_ENUM(EntityOperation, uint8_t, Unknown = 0, Create = 1, Update = 2, Destroy = 3)
TESSARY_ENUM(DestroyReason, uint8_t, BadReason = 0, ClientDestroy = 1, DuplicateDestroy = 2, QueryMoved = 3,
             MaxEntitiesReached = 4, MaxQueriesReached = 5)
TESSARY_ENUM(ComponentState, int32_t, Construct = 1, Update = 2, Destruct = 3)

/// Combines two successive operations on an entity.
constexpr EntityOperation Merge(EntityOperation current, EntityOperation newer) {
    if (newer == EntityOperation::Destroy) return newer;
    return current == EntityOperation::Create ? current : newer;
}

}  // namespace tessary

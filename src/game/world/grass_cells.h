#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "foundation/vectors.h"

/// Sorts grass into the cells of a grid, so that consecutive cells form one range of blades.
namespace tessary::game {

/// The grass that one tile passes to one renderer.
struct GrassChunk {
    int64_t tileId = 0;
    std::shared_ptr<const std::vector<Vector3>> positions;  ///< never null
    std::array<float, 6> bounds{};                          ///< minX, minY, minZ, maxX, maxY, maxZ
};

/// Cell x + z * cellCountX holds the blades from starts[cell] up to starts[cell + 1].
struct GrassCells {
    int32_t Count() const { return starts.empty() ? 0 : cellCountX * cellCountZ; }
    /// What lies outside of the bounds belongs to the nearest cell.
    int32_t CellOf(const Vector3& position) const;
    Vector2 Centre(int32_t cell) const;

    int32_t cellCountX = -1, cellCountZ = -1;
    Vector2 least{0, 0}, extent{0, 0};  ///< in x and z
    std::vector<uint32_t> starts;
    std::vector<Vector3> blades;
};

/// Sorts chunks into cells in steps of about a microsecond, so that the work can be spread over frames. Each position
/// becomes multiplier x multiplier blades; within a cell they keep their order.
class GrassSorter {
public:
    /// There is at least one chunk.
    GrassSorter(std::vector<GrassChunk> chunks, const Vector2& cellSize, int32_t multiplier);

    /// False when nothing was left to do.
    bool Step();

    std::vector<GrassChunk> chunks;
    GrassCells cells;

private:
    enum class Phase { Counting, MakingRoom, Placing, Done };
    /// Visits the next few positions; false when there were none, and the next call begins anew.
    template <class Visit>
    bool VisitSome(Visit visit);
    void Place(const Vector3& position);

    Phase phase_ = Phase::Counting;
    std::vector<Vector3> offsets_;  ///< of the blades of one position
    std::vector<uint32_t> next_;    ///< for each cell, where its next blade goes
    size_t chunk_ = 0, position_ = 0;
};

}  // namespace tessary::game

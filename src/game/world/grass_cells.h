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

/// Cell x + z * cellCountX contains the blades from starts[cell] up to starts[cell + 1].
struct GrassCells {
    int32_t Count() const { return starts.empty() ? 0 : cellCountX * cellCountZ; }
    /// Returns the cell of a position, or the nearest cell if the position is outside the bounds.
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
    /// There must be at least one chunk.
    GrassSorter(std::vector<GrassChunk> chunks, const Vector2& cellSize, int32_t multiplier);

    /// Does the next step. Returns false if nothing was left to do.
    bool Step();

    std::vector<GrassChunk> chunks;
    GrassCells cells;

private:
    enum class Phase { Counting, MakingRoom, Placing, Done };
    /// Visits the next few positions. If there are none left, returns false, and the next call starts from the
    /// beginning.
    template <class Visit>
    bool VisitSome(Visit visit);
    void Place(const Vector3& position);

    Phase phase_ = Phase::Counting;
    std::vector<Vector3> offsets_;  ///< the offsets of the blades from their position
    std::vector<uint32_t> next_;    ///< the index for the next blade of each cell
    size_t chunk_ = 0, position_ = 0;
};

}  // namespace tessary::game

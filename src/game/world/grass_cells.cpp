/*
 * A counting sort that puts the blades of all chunks into one array, grouped by grid cell. It
 * counts the blades per cell, makes room, then places them. The caller repeats Step until it
 * returns false, and can pause after any step because the progress is kept in members.
 */
#include "game/world/grass_cells.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace tessary::game {
namespace {

constexpr size_t positionsPerStep = 100, newBladesPerStep = 1000;
constexpr float mostCellsPerAxis = 512;
constexpr int32_t largestMultiplier = 16;

// Both also accept NaN, such as the 0 / 0 of grass without width.
int32_t CellCount(float extent, float cellSize) {
    const float count = std::ceil(extent / cellSize);
    // The limit is applied before the cast, since a float too large for the integer would be
    // undefined behaviour.
    return count > 1 ? static_cast<int32_t>(std::min(count, mostCellsPerAxis)) : 1;
}
int32_t CellAlong(float offset, float extent, int32_t count) {
    const float share = offset / extent;
    if (!(share > 0 && extent > 0)) return 0;
    // The far border has share 1, which would give one cell too many. With 10 cells it yields 10
    // and is reduced to 9.
    return std::min(count - 1, static_cast<int32_t>(std::min(share, 1.0f) * static_cast<float>(count)));
}

}  // namespace

int32_t GrassCells::CellOf(const Vector3& position) const {
    // Cells are numbered along x first: with 10 per row, column 2 of row 3 is cell 32. The y of
    // least and extent holds the z axis.
    return CellAlong(position.x - least.x, extent.x, cellCountX) +
           CellAlong(position.z - least.y, extent.y, cellCountZ) * cellCountX;
}

Vector2 GrassCells::Centre(int32_t cell) const {
    return least + extent * (Vector2(cell % cellCountX, cell / cellCountX) + 0.5f) / Vector2(cellCountX, cellCountZ);
}

GrassSorter::GrassSorter(std::vector<GrassChunk> all, const Vector2& cellSize, int32_t multiplier)
    : chunks(std::move(all)) {
    Vector2 least(INFINITY), greatest(-INFINITY);
    for (const GrassChunk& chunk : chunks) {
        least = glm::min(least, {chunk.bounds[0], chunk.bounds[2]});
        greatest = glm::max(greatest, {chunk.bounds[3], chunk.bounds[5]});
    }
    cells.least = least;
    cells.extent = greatest - least;
    cells.cellCountX = CellCount(cells.extent.x, cellSize.x);
    cells.cellCountZ = CellCount(cells.extent.y, cellSize.y);
    // The extra entry gives the last cell an end too.
    cells.starts.assign(cells.cellCountX * cells.cellCountZ + 1, 0);

    multiplier = std::min(multiplier, largestMultiplier);
    // Each position becomes multiplier squared blades: 2 gives four, half a unit apart.
    for (int32_t i = 0; i < multiplier; ++i)
        for (int32_t j = 0; j < multiplier; ++j) offsets_.push_back(Vector3(i, 0, j) / static_cast<float>(multiplier));
}

bool GrassSorter::Step() {
    switch (phase_) {
        case Phase::Counting:
            // Counting one entry further on lets the sum yield the starts: counts 3, 0, 2 become
            // 0, 3, 3, 5.
            if (VisitSome([this](const Vector3& p) { cells.starts[cells.CellOf(p) + 1] += offsets_.size(); })) break;
            std::partial_sum(cells.starts.begin(), cells.starts.end(), cells.starts.begin());
            next_ = cells.starts;
            // Reserving the full size keeps the later resizes from moving the blades.
            cells.blades.reserve(cells.starts.back());
            phase_ = Phase::MakingRoom;
            break;
        case Phase::MakingRoom:  // also in steps, because touching new memory takes as long as sorting
            cells.blades.resize(std::min<size_t>(cells.blades.size() + newBladesPerStep, cells.starts.back()));
            if (cells.blades.size() == cells.starts.back()) phase_ = Phase::Placing;
            break;
        case Phase::Placing:
            if (!VisitSome([this](const Vector3& p) { Place(p); })) phase_ = Phase::Done;
            break;
        case Phase::Done:
            return false;
    }
    return true;
}

template <class Visit>
bool GrassSorter::VisitSome(Visit visit) {
    if (chunk_ == chunks.size()) {
        // Rewinds for the next pass, since counting and placing both visit all positions.
        chunk_ = 0;
        return false;
    }
    const std::vector<Vector3>& positions = *chunks[chunk_].positions;
    const size_t end = std::min(position_ + positionsPerStep, positions.size());
    for (size_t i = position_; i < end; ++i) visit(positions[i]);
    position_ = end;
    if (end == positions.size()) {
        ++chunk_;
        position_ = 0;
    }
    return true;
}

void GrassSorter::Place(const Vector3& position) {
    uint32_t& next = next_[cells.CellOf(position)];
    // All copies go into the cell of the original, even across its border, because they were
    // counted there.
    for (const Vector3& offset : offsets_) cells.blades[next++] = position + offset;
}

}  // namespace tessary::game

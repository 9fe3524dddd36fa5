#pragma once

#include <unordered_map>
#include <vector>

#include "game/creatures/move.h"

namespace tessary::game {

/// The moves that a creature has been ordered to use, and the cooldowns of those that it has used. It is apart from
/// GrovlinController so that no move is ordered twice, and each performed move both ends its order and cools down.
class MoveOrders {
public:
    /// Orders a move, which then comes before all others.
    void Add(int32_t moveId) {
        Remove(moveId);
        nextMoves_.push_back(moveId);
    }
    /// Returns whether the move was ordered.
    bool Remove(int32_t moveId) { return std::erase(nextMoves_, moveId) > 0; }
    void Clear() { nextMoves_.clear(); }
    void OnPerformed(const Move& move, double now) {
        Remove(move.Id);
        if (move.Cooldown > 0) moveCooldowns_[move.State] = now + move.Cooldown;
    }

    /// Returns the ids of the ordered moves, of which the last comes first.
    const std::vector<int32_t>& NextMoves() const { return nextMoves_; }
    /// Returns the end time of the move's last cooldown, or 0 if it never had one.
    double ReadyAt(const Move& move) const {
        const auto cooldown = moveCooldowns_.find(move.State);
        return cooldown == moveCooldowns_.end() ? 0 : cooldown->second;
    }

private:
    std::vector<int32_t> nextMoves_;
    std::unordered_map<engine::Ref<engine::AIState>, double> moveCooldowns_;  ///< the end time of each
};

}  // namespace tessary::game

#pragma once

#include <cstdint>
#include <vector>

namespace tessary {

/// The part of SimulationStateStore that tracks frames and does not depend on the state type.
class SimulationStateStoreBase {
public:
    // These return -1 if the store is empty.
    int64_t NewestFrame() const { return newestFrame_; }
    int64_t OldestFrame() const { return oldestFrame_; }
    int32_t Count() const { return newestFrame_ < 0 ? 0 : static_cast<int32_t>(newestFrame_ - oldestFrame_ + 1); }

    /// Drops the snapshots before that frame, but never the newest.
    void Acknowledge(int64_t frame);
    /// Drops the snapshots from this frame on. If there is none of the frame before it, changes nothing and returns
    /// false.
    bool TryRollback(int64_t mispredictionFrame);
    void Clear();

protected:
    ~SimulationStateStoreBase() = default;
    /// Throws an ArgumentOutOfRangeException if the frame does not follow the newest one.
    void CheckIsNext(int64_t frame) const;
    void NoteAdded(int64_t frame);
    /// Keeps only this number of snapshots, starting at index first.
    virtual void Keep(int64_t first, int64_t count) = 0;

private:
    void KeepFrames(int64_t oldest, int64_t newest);

    int64_t newestFrame_ = -1, oldestFrame_ = -1;
};

/// Stores the snapshots of consecutive simulation frames, oldest first. A TessaryInputSimulation owns it.
template <class TState>
class SimulationStateStore final : public SimulationStateStoreBase {
public:
    SimulationStateStore() { store_.reserve(64); }

    auto begin() const { return store_.begin(); }
    auto end() const { return store_.end(); }

    void Add(TState state, int64_t simulationFrame) {
        CheckIsNext(simulationFrame);
        store_.push_back(std::move(state));
        NoteAdded(simulationFrame);
    }
    /// Returns the newest state, or a default one if the store is empty.
    TState Newest() const { return store_.empty() ? TState() : store_.back(); }

    using SimulationStateStoreBase::TryRollback;
    bool TryRollback(int64_t mispredictionFrame, TState& validState) {
        const bool isThere = TryRollback(mispredictionFrame);
        validState = isThere ? Newest() : TState();
        return isThere;
    }

private:
    void Keep(int64_t first, int64_t count) override {
        store_.erase(store_.begin() + first + count, store_.end());
        store_.erase(store_.begin(), store_.begin() + first);
    }

    std::vector<TState> store_;
};

}  // namespace tessary

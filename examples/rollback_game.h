#pragma once

#include <array>
#include <cstring>
#include <map>
#include <random>

#include "bindings/marks.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/sync/baked_script.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit_extras/input/input_simulation.h"

/// A race that all players simulate from the same inputs. Each connection's object is content/examples/Racer.json.
namespace tessary {

/// Carries the input "move" in a synced byte array: the number of the newest frame, then the moves up to that one.
/// Each array repeats most of the one before, so lost packets leave no gap.
class MoveCarrier final : public BufferedInputCode {
public:
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<MoveCarrier, BufferedInputCode>("MoveCarrier")
                                                  .Field<&MoveCarrier::moves>("moves")
                                                  .Mark(SyncAttribute{});
        return info;
    }

    void OnUpdate() override {
        const int64_t newest = NewestFrame();
        if (!Input() || Input()->IsProducer() || newest < 0) return;
        ContinueRow(newest - static_cast<int64_t>(moves.size() - HeaderSize - 1), newest);
        for (size_t i = HeaderSize; i < moves.size(); ++i) {
            const int64_t frame = newest - static_cast<int64_t>(moves.size() - 1 - i);
            if (frame <= Input()->LastReceivedFrame()) continue;
            received_[0] = int32_t{static_cast<int8_t>(moves[i])};
            Input()->HandleInputReceived(received_, frame);
        }
    }

    std::vector<uint8_t> moves;

private:
    static constexpr size_t HeaderSize = sizeof(int64_t), Frames = 102;

    /// Returns -1 if there is none yet.
    int64_t NewestFrame() const {
        int64_t frame = -1;
        if (moves.size() > HeaderSize) std::memcpy(&frame, moves.data(), HeaderSize);
        return frame;
    }
    void Send(const InputRecord& input, int64_t frame) override {
        if (frame != NewestFrame() + 1) moves.resize(HeaderSize);
        if (moves.size() == HeaderSize + Frames) moves.erase(moves.begin() + HeaderSize);
        moves.push_back(static_cast<uint8_t>(std::get<int32_t>(input[0])));
        std::memcpy(moves.data(), &frame, HeaderSize);
    }

    InputRecord received_{0};
};

struct RaceState {
    std::array<int32_t, 16> places{};  ///< the players' places by client id; the first is the cart's
    uint32_t wind = 0;                 ///< depends on all moves so far, so that a wrong one has a lasting effect

    void Move(ClientID player, int32_t move, int64_t frame) {
        if (move == 0) return;
        wind = wind * 31 + static_cast<uint32_t>(frame) + static_cast<uint32_t>(move);
        places.at(player.value % places.size()) += move * static_cast<int32_t>(1 + wind % 3);
    }
    bool operator==(const RaceState&) const = default;
    void DescribeJson(JsonRecord& json) {
        std::string text = Join(places, " ");
        json("places", text)("wind", wind);
    }
};

/// Simulates the race. Only moves change the state, so peers that start at different frames agree as long as no player
/// moves before all have joined.
class Race : public TessaryInputSimulation<RaceState> {
public:
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Race, TessaryInputSimulationBase>("Race");
        return info;
    }
    /// The server's timeout. It must drop a crashed player before the paused clocks of the others jump, after 4.3 s.
    static constexpr TimeSpan DisconnectTimeout = std::chrono::seconds(3);

    /// Registers the script that a TessaryInput requires. It needs no members.
    static void RegisterScript(engine::Engine& engine) {
        static constexpr BakedPlacement placements[] = {{"racer", ""}};
        engine.Get<BakedScripts>().Register({.placements = placements});
    }

    using TessaryInputSimulation::AllClients;
    using TessaryInputSimulation::Debugger;

    /// Returns the shared cart, or null if nobody has created it. The player with authority over the cart moves it.
    engine::Ref<TessarySync> Cart() const {
        engine::Ref<TessarySync> cart;
        tessaryBridge->objects.Walk([&](TessarySync& sync) {
            if (sync.AssetId() == "cart") cart = sync;
        });
        return cart;
    }

    /// Returns the number of frames that both races have simulated, and the number of those with different states.
    std::pair<int, int> CompareWith(const Race& other) const {
        int common = 0, different = 0;
        for (const auto& [frame, own] : history)
            if (const auto found = other.history.find(frame); found != other.history.end()) {
                ++common;
                different += found->second != own;
            }
        return {common, different};
    }

    bool isMoving = false;
    std::mt19937 chance;
    RaceState state;
    bool keepsHistory = true;
    std::map<int64_t, RaceState> history;
    Event<int64_t, int64_t> onRollback;  ///< the current frame, and the frame that was restored

protected:
    void OnStarted() override {
        PauseAutomatically = true;
        SetSimulationEnabled(true);
    }
    void SetInputs(TessaryClientConnection& client) override {
        if (chance() % 12 == 0) move_ = static_cast<int32_t>(chance() % 4) - 1;
        client.Sync()->Input()->SetInteger("move", isMoving ? move_ : 0);
        if (const engine::Ref<TessarySync> cart = Cart(); cart && cart->HasInputAuthority())
            cart->Input()->SetInteger("move", isMoving ? move_ : 0);
    }
    void Simulate(int64_t frame) override {
        for (const Connection& client : AllClients())
            if (client->Type == ConnectionType::Client)  // a game server has no inputs
                state.Move(client->ClientId, client->Sync()->Input()->GetInteger("move", frame), frame);
        if (const engine::Ref<TessarySync> cart = Cart())
            state.Move(ClientID::Server, cart->Input()->GetInteger("move", frame), frame);
        if (keepsHistory) history[frame] = state;
    }
    void Rollback(int64_t toFrame, const RaceState& snapshot) override {
        state = snapshot;
        onRollback.Raise(CurrentSimulationFrame(), toFrame);
    }
    RaceState CreateState() override { return state; }
    void OnDisconnected() override {
        // The others keep the cart, so this copy would be a second one after the next connect.
        if (const engine::Ref<TessarySync> cart = Cart()) engine::Destroy(cart->GetObject());
    }

private:
    int32_t move_ = 0;
};

}  // namespace tessary

#pragma once

#include <memory>
#include <vector>

#include "engine/component.h"
#include "foundation/epoch.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/connections/client_connection.h"
#include "toolkit_extras/input/input_debugger.h"
#include "toolkit_extras/input/state_store.h"

namespace tessary {

class ClientCore;

/// The part of TessaryInputSimulation that does not depend on the type of the game's state.
class TessaryInputSimulationBase : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    ~TessaryInputSimulationBase() override;

    engine::Ref<TessaryBridge> tessaryBridge;  ///< none: that of BridgeResolve, or else that of the scene
    TessaryBridgeResolver BridgeResolve;
    bool PauseAutomatically = false;  ///< stop the network clock while inputs are missing

    void OnStart() final;
    void OnDestroyed() final;

protected:
    using Connection = std::shared_ptr<TessaryClientConnection>;

    TessaryInputSimulationBase();

    /// Writes this player's inputs into the TessaryInput of their connection's object.
    virtual void SetInputs(TessaryClientConnection& client) = 0;
    /// Advances the game by that frame. It must read every input of every client, and pass that frame to the getter.
    virtual void Simulate(int64_t simulationFrame) = 0;

    virtual void OnClientJoined(TessaryClientConnection&) {}
    virtual void OnClientLeft(TessaryClientConnection&) {}
    virtual void OnBeforeSimulate() {}  ///< in each step in which the own input is ready, also while switched off
    virtual void OnConnected() {}
    virtual void OnDisconnected() {}  ///< before clients and snapshots are forgotten
    virtual void OnPauseChange(bool /*isPaused*/) {}
    virtual void OnStarted() {}  ///< it has found its bridge
    virtual void Destroy() {}    ///< at the end of its destruction

    ClientCore* TessaryClient() const;
    const Connection& LocalClient() const { return localClient_; }
    const std::vector<Connection>& AllClients() const { return allClients_; }  ///< by their ids
    Connection TryGetClient(ClientID clientId) const;                          ///< null for none
    float FixedTimeStep() const;
    int64_t CurrentSimulationFrame() const;
    bool SimulationEnabled() const;
    /// From OnStarted on. Switching it on begins a new store from the game's present state; switching it off ends a
    /// pause.
    void SetSimulationEnabled(bool enabled);
    TessaryInputDebugger* Debugger() const { return debugger_.get(); }  ///< that of the last connect

private:
    template <class TState>
    friend class TessaryInputSimulation;

    virtual SimulationStateStoreBase& Store() = 0;
    /// Puts the game back to the newest snapshot, which is that of this frame.
    virtual void RestoreState(int64_t frame) = 0;
    /// Stores nothing when the game has ended the run meanwhile.
    virtual void SaveState(int64_t frame, const Epoch::Watch& run) = 0;

    TessaryInputManager* InputManager() const;
    void FixedNetworkUpdate();
    void CatchUp(int64_t currentFrame, const Epoch::Watch& run);
    void SimulateAndSave(int64_t frame, const Epoch::Watch& run);
    void FailToRollBack(int64_t frame);
    void BeginNewStore();
    void HandleConnectionCreated(const Connection& connection);
    void HandleConnectionDestroyed(const Connection& connection);
    void HandleConnected();
    void HandleDisconnected();
    void HandlePauseChange(bool isPaused);
    void ReleaseClock();
    Logger GetLogger() const { return Log::GetLogger("TessaryInputSimulation", AsLogContext()); }

    Connection localClient_;
    std::vector<Connection> allClients_;
    std::unique_ptr<TessaryInputDebugger> debugger_;
    bool isStoreOutdated_ = false;  ///< the frames after its newest are not to be made up for
    Epoch run_;                     ///< ends with the store
    Subscriptions listeners_;
};

/// A rollback simulation, which all clients run in step from their inputs alone. In each fixed network step it sets the
/// local inputs, simulates a frame and stores a snapshot. If an input differs from its prediction, or a step was
/// missed, it restores a snapshot and resimulates the frames since then.
///
/// It must start before its bridge connects. The objects of the client connections carry the inputs, on fixed frames.
/// See examples/rollback_game.h.
template <class TState>
class TessaryInputSimulation : public TessaryInputSimulationBase {
protected:
    /// Puts the game back to the snapshot that was taken after that frame.
    virtual void Rollback(int64_t toFrame, const TState& state) = 0;
    /// A snapshot, which later frames must not change.
    virtual TState CreateState() = 0;

    SimulationStateStore<TState> StateStore;

private:
    SimulationStateStoreBase& Store() final { return StateStore; }
    void RestoreState(int64_t frame) final { Rollback(frame, StateStore.Newest()); }
    void SaveState(int64_t frame, const Epoch::Watch& run) final {
        TState state = CreateState();
        if (run.HasEnded()) return;
        TESSARY_RECORD_INPUT(Debugger(), AddState(frame, state));
        StateStore.Add(std::move(state), frame);
    }
};

}  // namespace tessary

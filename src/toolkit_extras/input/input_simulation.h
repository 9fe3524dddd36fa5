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

    engine::Ref<TessaryBridge> tessaryBridge;  ///< by default, the bridge of BridgeResolve or of the scene
    TessaryBridgeResolver BridgeResolve;
    bool PauseAutomatically = false;  ///< stop the network clock while inputs are missing

    void OnStart() final;
    void OnDestroyed() final;

protected:
    using Connection = std::shared_ptr<TessaryClientConnection>;

    TessaryInputSimulationBase();

    /// Writes this player's inputs into the TessaryInput of their connection's object.
    virtual void SetInputs(TessaryClientConnection& client) = 0;
    /// Advances the game by one frame. It must read every input of every client, and pass the frame to the getters.
    virtual void Simulate(int64_t simulationFrame) = 0;

    virtual void OnClientJoined(TessaryClientConnection&) {}
    virtual void OnClientLeft(TessaryClientConnection&) {}
    virtual void OnBeforeSimulate() {}  ///< in each step with a ready local input, even while disabled
    virtual void OnConnected() {}
    virtual void OnDisconnected() {}  ///< called before the clients and snapshots are cleared
    virtual void OnPauseChange(bool /*isPaused*/) {}
    virtual void OnStarted() {}  ///< called once the bridge has been found
    virtual void Destroy() {}    ///< called at the end of OnDestroyed

    ClientCore* TessaryClient() const;
    const Connection& LocalClient() const { return localClient_; }
    /// Returns all connections, sorted by client id. Those of game servers usually have no object, and so no inputs.
    const std::vector<Connection>& AllClients() const { return allClients_; }
    Connection TryGetClient(ClientID clientId) const;  ///< null if there is none
    float FixedTimeStep() const;
    int64_t CurrentSimulationFrame() const;
    bool SimulationEnabled() const;
    /// Can be called from OnStarted on. Enabling begins a new store from the game's current state. Disabling ends a
    /// pause.
    void SetSimulationEnabled(bool enabled);
    TessaryInputDebugger* Debugger() const { return debugger_.get(); }  ///< created by the last connect

private:
    template <class TState>
    friend class TessaryInputSimulation;

    virtual SimulationStateStoreBase& Store() = 0;
    /// Restores the newest snapshot, which was taken after this frame.
    virtual void RestoreState(int64_t frame) = 0;
    /// Stores a snapshot, unless the game has ended the run in the meantime.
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
    bool isStoreOutdated_ = false;  ///< frames missed since its newest snapshot must be skipped
    Epoch run_;                     ///< ends with the current store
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
    /// Restores the snapshot that was taken after this frame.
    virtual void Rollback(int64_t toFrame, const TState& state) = 0;
    /// Returns a snapshot, which later frames must not change.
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

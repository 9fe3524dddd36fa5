/*
 * Advances a simulation in fixed steps from the inputs of the clients, and repairs it when a
 * predicted input turns out wrong. A step first resimulates what is wrong or missing, then takes
 * this client's inputs, and finally simulates and saves the current frame. The store holds the
 * snapshots this relies on and is restarted when they no longer fit the clock. Code called during
 * a step may disconnect the client or destroy this component, so these paths end run_, and the
 * stages of a step check their watch on it before they go on.
 */
#include "toolkit_extras/input/input_simulation.h"

#include <algorithm>

#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/input/input_manager.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {
namespace {

using SimulationBase = TessaryInputSimulationBase;

// Returns null if any link is missing: the client, its sync or the input on it.
TessaryInput* InputOfClient(const std::shared_ptr<TessaryClientConnection>& client) {
    const engine::Ref<TessarySync> sync = client ? client->Sync() : nullptr;
    return sync ? sync->Input().OrNull() : nullptr;
}

}  // namespace

const engine::ClassInfo& SimulationBase::Class() {
    static const engine::ClassInfo info =
        engine::Describe<SimulationBase, Component>("Tessary.Toolkit.TessaryInputSimulation")
            .Field<&SimulationBase::tessaryBridge>("tessaryBridge")
            .Field<&SimulationBase::PauseAutomatically>("PauseAutomatically");
    return info;
}

SimulationBase::TessaryInputSimulationBase() = default;
SimulationBase::~TessaryInputSimulationBase() = default;

void SimulationBase::OnStart() {
    // A bridge that is already set takes precedence over the lookup by scene.
    if (!tessaryBridge)
        tessaryBridge =
            GetEngine().Get<TessaryBridgeStore>().TryGetBridge(GetObject().GetScene(), BridgeResolve, *this);
    if (!tessaryBridge) return GetLogger().Error(Error::ToolkitInputBridgeNotFound);
    // Without a client, nothing is listened to and OnStarted is not called.
    if (!TessaryClient()) return;

    listeners_.Listen(tessaryBridge->OnFixedNetworkUpdate(), [this] { FixedNetworkUpdate(); });
    // Snapshots from before the reset carry frames of the old clock. They are just marked here,
    // and the next step that simulates clears them.
    listeners_.Listen(tessaryBridge->OnTimeReset(), [this] { isStoreOutdated_ = Store().Count() > 0; });
    TessaryClientConnectionManager& connections = *tessaryBridge->ClientConnections();
    listeners_.Listen(connections.OnCreated, std::bind_front(&SimulationBase::HandleConnectionCreated, this));
    listeners_.Listen(connections.OnDestroyed, std::bind_front(&SimulationBase::HandleConnectionDestroyed, this));
    listeners_.Listen(TessaryClient()->OnDisconnected, [this](ConnectionCloseReason) { HandleDisconnected(); });
    listeners_.Listen(TessaryClient()->OnConnected, [this](ClientID) { HandleConnected(); });
    listeners_.Listen(InputManager()->OnPauseChange, std::bind_front(&SimulationBase::HandlePauseChange, this));
    OnStarted();
}

void SimulationBase::OnDestroyed() {
    // Comes first, so that a step during which this component is destroyed stops at its next
    // check.
    run_.End();
    listeners_.Reset();
    ReleaseClock();
    Destroy();
}

// The interface for games.

ClientCore* SimulationBase::TessaryClient() const { return tessaryBridge ? tessaryBridge->Client() : nullptr; }

TessaryInputManager* SimulationBase::InputManager() const {
    return tessaryBridge ? tessaryBridge->InputManager() : nullptr;
}

SimulationBase::Connection SimulationBase::TryGetClient(ClientID clientId) const {
    const auto found = std::ranges::find(allClients_, clientId, &TessaryClientConnection::ClientId);
    return found == allClients_.end() ? nullptr : *found;
}

float SimulationBase::FixedTimeStep() const {
    return TessaryClient() ? static_cast<float>(TessaryClient()->NetworkTime().FixedTimeStep) : 0;
}

int64_t SimulationBase::CurrentSimulationFrame() const {
    return InputManager() ? InputManager()->CurrentFixedSimulationFrame() : 0;
}

bool SimulationBase::SimulationEnabled() const { return InputManager() && InputManager()->ProcessingEnabled(); }

void SimulationBase::SetSimulationEnabled(bool enabled) {
    if (!InputManager()) throw InvalidOperationException("The simulation has no bridge with a client.");
    // Snapshots from before the pause in simulation would leave a gap, so enabling starts afresh.
    // Enabling a simulation that is already running keeps its store.
    if (enabled && !SimulationEnabled()) BeginNewStore();
    InputManager()->SetProcessingEnabled(enabled);
}

// Simulating a step.

void SimulationBase::FixedNetworkUpdate() {
    const TessaryInput* const input = InputOfClient(localClient_);
    if (!input) return;
    // While this player is in a menu, for example, this peer still simulates, and the others repeat its last input.
    const bool isReady = input->IsReadyToProcessInputs();
    // Opens the sample that the calls below write to. The buffer states are therefore those from
    // before this step sets its inputs.
    TESSARY_RECORD_INPUT(debugger_, PushSample());
    TESSARY_RECORD_INPUT(debugger_, SetInputBufferStates());
    if (isReady) OnBeforeSimulate();
    // OnBeforeSimulate may have ended the connection or destroyed this component, so both are
    // checked again.
    if (!localClient_ || !IsAlive()) return;
    if (!SimulationEnabled()) {
        isStoreOutdated_ = Store().Count() > 0;  // other code may enable it
        return;
    }
    if (isStoreOutdated_) BeginNewStore();

    // Taken after BeginNewStore, which ends the current run; an earlier watch would stop this step
    // at once.
    const Epoch::Watch run(run_);
    const int64_t frame = CurrentSimulationFrame();
    // Without a snapshot there is nothing to restore, so the simulation starts from this frame
    // instead of catching up.
    if (Store().Count() == 0) {
        InputManager()->SettleCurrentFrame();
    } else {
        CatchUp(frame, run);
    }
    if (run.HasEnded()) return;
    Store().Acknowledge(InputManager()->AcknowledgedFrame());
    TESSARY_RECORD_INPUT(debugger_, AcknowledgeFrame(InputManager()->AcknowledgedFrame()));
    // Set after the catch-up and before the current frame is simulated, so that this frame can use
    // them. The temporary copy of the shared pointer keeps the connection alive during the call,
    // even if localClient_ is reset meanwhile.
    if (isReady) SetInputs(*Connection(localClient_));
    SimulateAndSave(frame, run);
}

/// Resimulates mispredicted frames, and frames without a snapshot because a step failed or was skipped.
void SimulationBase::CatchUp(int64_t currentFrame, const Epoch::Watch& run) {
    SimulationStateStoreBase& store = Store();
    const std::optional<int64_t> mispredicted = InputManager()->MispredictionFrame();
    // The first frame without a snapshot. In a regular step at frame 11 the newest snapshot is 10,
    // so this is 11 and there is nothing to do. If the newest is 8, frames 9 and 10 are simulated
    // from snapshot 8.
    int64_t first = store.NewestFrame() + 1;
    // With the newest snapshot at 10 and a misprediction at 8, snapshot 7 is restored and frames 8
    // to 10 are simulated again. A misprediction beyond the first missing frame needs no rollback,
    // because no snapshot includes it yet.
    if (mispredicted && *mispredicted <= first) {
        first = *mispredicted;
        if (!store.TryRollback(first)) return FailToRollBack(first);
    } else if (first >= currentFrame) {
        return;
    }
    if (currentFrame - first > InputBuffer::Reach) return FailToRollBack(first);  // the inputs are no longer stored
    TESSARY_RECORD_INPUT(debugger_, AddEvent(InputDebugEvent::Rollback, first - 1));
    RestoreState(first - 1);
    // Stops before the current frame, which FixedNetworkUpdate simulates itself once this client's
    // inputs are set.
    for (int64_t frame = first; frame < currentFrame && !run.HasEnded(); ++frame) SimulateAndSave(frame, run);
}

void SimulationBase::SimulateAndSave(int64_t frame, const Epoch::Watch& run) {
    // The watch is checked before each stage, because the one before may have ended the run. If
    // Simulate disconnects, for example, the store has been cleared, and saving would put a frame
    // of the old run into it.
    if (!run.HasEnded()) Simulate(frame);
    if (!run.HasEnded()) SaveState(frame, run);
    if (!run.HasEnded()) TESSARY_RECORD_INPUT(debugger_, AddInputs(frame, debugger_->Inputs(), true));
}

void SimulationBase::FailToRollBack(int64_t frame) {
    GetLogger().Error(Error::ToolkitInputSimulationFailedToRollBack,
                      {{"RollbackFrame", frame},
                       {"StoreNewestFrame", Store().NewestFrame()},
                       {"StoreOldestFrame", Store().OldestFrame()},
                       {"CurrentFrame", CurrentSimulationFrame()},
                       {"AcknowledgedFrame", InputManager()->AcknowledgedFrame()}});
    TESSARY_RECORD_INPUT(debugger_, AddEvent(InputDebugEvent::Error, "Failed to rollback state store"));
    // Makes FixedNetworkUpdate return after CatchUp instead of simulating the current frame on a
    // state that could not be repaired.
    run_.End();
    TessaryClient()->Disconnect();
}

void SimulationBase::BeginNewStore() {
    // A step in progress must not add its snapshot to the emptied store.
    run_.End();
    Store().Clear();
    isStoreOutdated_ = false;
}

// Connecting and disconnecting.

void SimulationBase::HandleConnectionCreated(const Connection& connection) {
    const auto hasLowerId = [&](const Connection& other) { return other->ClientId < connection->ClientId; };
    // Keeps the list sorted by client id, which partition_point relies on: 3 goes between 1 and 4.
    // The order therefore does not depend on who joined first.
    allClients_.insert(std::ranges::partition_point(allClients_, hasLowerId), connection);
    // A second connection of this user stays in the list, but the first one remains the source of
    // input, and OnClientJoined is not called for the second.
    if (connection->IsMyConnection && localClient_)
        return GetLogger().Error(
            Error::ToolkitInputSimulationTooManySources,
            "Detected multiple input sources. TessaryInputSimulation can handle only one input source per user.",
            {{"OriginalInputSource", connection->GameObject()}});
    // Set before OnClientJoined, so that the handler already finds the local client.
    if (connection->IsMyConnection) localClient_ = connection;
    if (TessaryInput* const input = InputOfClient(connection))
        TESSARY_RECORD_INPUT(debugger_, AddInput(*input, ToText(connection->ClientId)));
    TESSARY_RECORD_INPUT(debugger_, AddEvent(InputDebugEvent::ClientJoined, ToText(connection->ClientId)));
    OnClientJoined(*connection);
}

void SimulationBase::HandleConnectionDestroyed(const Connection& connection) {
    std::erase_if(allClients_, [&](const Connection& each) { return each->ClientId == connection->ClientId; });
    // From here on FixedNetworkUpdate finds no local input and returns at its start, until this
    // user has a connection again.
    if (connection->IsMyConnection) localClient_.reset();
    if (TessaryInput* const input = InputOfClient(connection)) TESSARY_RECORD_INPUT(debugger_, RemoveInput(*input));
    TESSARY_RECORD_INPUT(debugger_, AddEvent(InputDebugEvent::ClientLeft, ToText(connection->ClientId)));
    OnClientLeft(*connection);
}

void SimulationBase::HandleConnected() {
    // Gives each connection its own recording. The debugger of the previous one is destroyed here,
    // which unlinks it from its inputs.
    debugger_ = std::make_unique<TessaryInputDebugger>(*InputManager());
    OnConnected();
}

void SimulationBase::HandleDisconnected() {
    for (const Connection& client : allClients_)
        if (const engine::Ref<engine::SceneObject> object = client->GameObject()) engine::Destroy(*object);
    // A clock that stays paused, or clients that stay listed, would break the next connection, too.
    const auto forget = [this] {
        localClient_.reset();
        allClients_.clear();
        // Also ends the run, so a step that caused the disconnection does not continue.
        BeginNewStore();
        ReleaseClock();
    };
    try {
        // Runs before the cleanup, so the handler can still look at the clients and snapshots. If
        // it throws, the cleanup takes place all the same and the exception is passed on.
        OnDisconnected();
    } catch (...) {
        forget();
        throw;
    }
    forget();
}

void SimulationBase::HandlePauseChange(bool isPaused) {
    if (PauseAutomatically) TessaryClient()->NetworkTime().Pause = isPaused;
    TESSARY_RECORD_INPUT(debugger_, AddEvent(isPaused ? InputDebugEvent::Pause : InputDebugEvent::UnPause));
    OnPauseChange(isPaused);
}

void SimulationBase::ReleaseClock() {
    // Applies under the same setting as the automatic pause, so with PauseAutomatically off, a
    // pause set by the game itself is left alone.
    if (PauseAutomatically && TessaryClient()) TessaryClient()->NetworkTime().Pause = false;
}

}  // namespace tessary

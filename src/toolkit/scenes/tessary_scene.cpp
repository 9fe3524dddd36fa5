/*
 * Keeps the client of one loaded scene connected, and hands the scene back to its loader when that
 * fails for good. OnWake looks up the bridge, OnEnabled registers the component as the listener of
 * the scene's record, and OnStart starts the retry routine and the first attempt. From then on
 * TryConnect and the client's events write attempt_, which the routine polls to learn whether an
 * attempt is still open. A denial or the end of the retries leads to GiveUp, which asks the loader
 * to unload the scene.
 */
#include "toolkit/scenes/tessary_scene.h"

#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/physics/physics.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/scenes/scene_loader.h"

namespace tessary {
namespace {

const ConnectionDeniedException* AsDenial(const ConnectionException& exception) {
    return dynamic_cast<const ConnectionDeniedException*>(&exception);
}

}  // namespace

void LogSceneConnectionError(const Logger& logger, const ConnectionException& exception) {
    if (const auto* const denial = AsDenial(exception))
        return logger.Error(Error::ToolkitSceneConnectionDenied, {{"Reason", denial->CloseReason()}});
    logger.Error(Error::ToolkitSceneConnectionError, {{"exception", exception.Message()}});
}

const engine::ClassInfo& TessaryScene::Class() {
    static const engine::ClassInfo info = engine::Describe<TessaryScene, Component>("Tessary.Toolkit.TessaryScene")
                                              .Field<&TessaryScene::connect>("connect")
                                              .Field<&TessaryScene::reconnectDelay>("reconnectDelay")
                                              .Field<&TessaryScene::maxRetries>("maxRetries")
                                              .Field<&TessaryScene::deactivateOnLoad>("deactivateOnLoad")
                                              .Field<&TessaryScene::onLoaded>("onLoaded");
    return info;
}

LoadedScenes::Record* TessaryScene::FindRecord() const {
    return GetEngine().Get<LoadedScenes>().Find(GetObject().GetScene());
}

ClientCore* TessaryScene::Client() const { return bridge_ ? bridge_->Client() : nullptr; }
bool TessaryScene::IsConnected() const { return bridge_ && bridge_->IsConnected(); }

void TessaryScene::Warn(Warning event) const {
    Log::GetLogger<TessaryScene>().Warning(event, {{"scene", GetObject().GetScene().Name()}});
}

// Lifecycle.

void TessaryScene::OnWake() {
    bridge_ = GetEngine().Get<TessaryBridgeStore>().TryGetBridge(GetObject().GetScene());
    if (!bridge_) Warn(Warning::ToolkitSceneMissingBridge);
    if (!FindRecord()) SetEnabled(false);
}

void TessaryScene::OnEnabled() {
    LoadedScenes::Record* const record = FindRecord();
    // One component at a time holds the listener entry of the record; a second one finds it taken,
    // warns and disables itself.
    if (record && !record->listener && Client()) return Register(*record);
    if (record) Warn(record->listener ? Warning::ToolkitSceneAlreadyExists : Warning::ToolkitSceneMissingClient);
    SetEnabled(false);
}

void TessaryScene::Register(LoadedScenes::Record& record) {
    record.listener = *this;
    // Copied now, because the handlers raised below may run code that ends the record.
    const engine::Ref<TessarySceneLoader> loader = record.loader;
    subscriptions_.Listen(Client()->OnConnected, [this](ClientID) { OnConnect(); });
    subscriptions_.Listen(Client()->OnDisconnected, std::bind_front(&TessaryScene::OnDisconnect, this));
    subscriptions_.Listen(Client()->OnConnectionError, std::bind_front(&TessaryScene::OnConnectionError, this));
    for (const auto& object : std::vector(deactivateOnLoad))
        if (object) object->SetActive(false);
    onLoaded.Raise();
    if (loader) loader->onLoaded.Raise(bridge_);
}

void TessaryScene::OnStart() {
    // Start the routine first, because an attempt that is denied at once must be able to stop it.
    attempt_ = Attempt::NotMade;
    // NotMade holds the routine back if it runs before TryConnect; with Settled it would take the
    // missing attempt for a failed one and begin the delay.
    StartReconnecting();
    TryConnect();
}

void TessaryScene::OnFixedUpdate() {
    const LoadedScenes::Record* const record = FindRecord();
    const auto space = static_cast<engine::PhysicsSpace>(record ? record->data.LocalPhysicsMode : 0);
    if (space != engine::PhysicsSpace::Flat && space != engine::PhysicsSpace::Solid) return;
    GetEngine().Get<engine::Physics>().Simulate(GetObject().GetScene(), space, GetEngine().clock.FixedTimeStep());
}

void TessaryScene::OnDisabled() {
    subscriptions_.Reset();
    LoadedScenes::Record* const record = FindRecord();
    // A rejected second component may also pass through here and must not clear the entry of the
    // first.
    if (record && record->listener.OrNull() == this) record->listener = nullptr;
}

// Connection.

void TessaryScene::TryConnect() {
    attempt_ = Attempt::NotMade;
    const LoadedScenes::Record* const record = FindRecord();
    if (!connect || !record || !Client() || IsConnected()) return;
    // Set before Connect, whose events may arrive during the call and settle the attempt; setting
    // it afterwards would overwrite their result.
    attempt_ = Attempt::Made;
    try {
        bridge_->Connect(record->data.EndpointData, record->data.ConnectionType);
    } catch (...) {
        // A plain ConnectionException is no denial, so a failure to start is logged and left to
        // the retry routine.
        OnConnectionError(ConnectionException("The connection attempt cannot start.", CurrentException()));
    }
}

bool TessaryScene::AwaitsAnswer() const {
    if (attempt_ != Attempt::Made) return attempt_ == Attempt::NotMade;
    // An attempt that was refused or broken off ends without an event.
    return Client() && Client()->IsAttemptingToConnect();
}

void TessaryScene::StartReconnecting() {
    reconnecting_.Stop();
    reconnecting_ = StartRoutine(Reconnect(reconnectDelay));
}

engine::Routine TessaryScene::Reconnect(float delay) {
    const Logger logger = Log::GetLogger<TessaryScene>();
    // With maxRetries at 2, a start makes up to three attempts: the one of OnStart, then one after
    // each delay at retries 0 and 1; at 2 the routine gives up. After a lost connection attempt_
    // is already Settled, so the first delay begins without waiting for an answer and up to two
    // attempts follow. A maxRetries of 0 or less still allows one.
    for (int32_t retries = 0;; ++retries) {
        while (AwaitsAnswer()) co_await engine::NextFrame();
        if (IsConnected()) co_return;
        if (retries >= std::max(maxRetries, 1)) {
            logger.Error(Error::ToolkitSceneFailedToReconnect, {{"retries", retries}});
            co_return GiveUp();
        }
        co_await engine::NextFrame();
        logger.Warning(Warning::ToolkitSceneReconnect, Format("Trying to reconnect in {0} seconds...", delay));
        co_await engine::RealSeconds(delay);
        TryConnect();
    }
}

void TessaryScene::OnConnect() {
    if (!IsConnected()) return;  // an earlier listener has disconnected again
    attempt_ = Attempt::Settled;
    // Needed also for a connection that other code makes during the delay: the routine would go on
    // to TryConnect, which resets attempt_ to NotMade and leaves it waiting.
    reconnecting_.Stop();
}

void TessaryScene::OnDisconnect(ConnectionCloseReason reason) {
    attempt_ = Attempt::Settled;
    if (reason != ConnectionCloseReason::GracefulClose) StartReconnecting();
}

void TessaryScene::OnConnectionError(const ConnectionException& exception) {
    attempt_ = Attempt::Settled;
    LogSceneConnectionError(Log::GetLogger<TessaryScene>(), exception);
    if (!AsDenial(exception)) return;
    reconnecting_.Stop();
    GiveUp();
}

void TessaryScene::GiveUp() {
    const LoadedScenes::Record* const record = FindRecord();
    // Names the scene, because Unload without one would take the scene that the loader loaded
    // last.
    if (record && record->loader) record->loader->Unload(record->scene);
}

}  // namespace tessary

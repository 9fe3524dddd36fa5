#pragma once

#include "engine/scene_object.h"
#include "engine/stored_event.h"
#include "foundation/log/log.h"
#include "toolkit/scenes/loaded_scenes.h"

namespace tessary {

class ClientCore;
class ConnectionException;
class TessaryBridge;

/// Connects the bridge of a scene that a TessarySceneLoader has loaded, reconnects when the connection is lost, and
/// steps the scene's own physics. It unloads the scene if the server denies or closes the connection, or if the retries
/// run out. In any other scene it disables itself.
class TessaryScene final : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    bool connect = true;
    float reconnectDelay = 3;  ///< in real seconds
    int32_t maxRetries = 2;
    std::vector<engine::Ref<engine::SceneObject>> deactivateOnLoad;  ///< such as a second camera
    engine::StoredEvent<> onLoaded;

    const engine::Ref<TessaryBridge>& Bridge() const { return bridge_; }
    bool IsConnected() const;

    void OnWake() override;
    void OnEnabled() override;
    void OnStart() override;
    void OnFixedUpdate() override;
    void OnDisabled() override;

private:
    /// Returns null if no loader has loaded the scene.
    LoadedScenes::Record* FindRecord() const;
    ClientCore* Client() const;
    void Warn(Warning event) const;
    void Register(LoadedScenes::Record& record);

    void TryConnect();
    bool AwaitsAnswer() const;
    void StartReconnecting();
    engine::Routine Reconnect(float delay);
    void OnConnect();
    void OnDisconnect(ConnectionCloseReason reason);
    void OnConnectionError(const ConnectionException& exception);
    void GiveUp();

    engine::Ref<TessaryBridge> bridge_;
    /// The result of the last TryConnect. If it had nothing to do, only an event of the client settles it.
    enum class Attempt : uint8_t { Settled, NotMade, Made } attempt_ = Attempt::Settled;
    engine::RoutineHandle reconnecting_;
    Subscriptions subscriptions_;
};

/// Logs the error for a denied connection, or the one for any other failure.
void LogSceneConnectionError(const Logger& logger, const ConnectionException& exception);

}  // namespace tessary

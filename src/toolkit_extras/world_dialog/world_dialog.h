#pragma once

#include <optional>

#include "toolkit_extras/world_dialog/list_view.h"
#include "toolkit_extras/world_dialog/world_view.h"

namespace tessary {

class ConnectionException;
class TessaryBridge;
class WorldsService;
struct RequestOutcome;

/// Registers the classes of the dialog and its entries, so that content files can use them.
void RegisterWorldDialogClasses();

/// A dialog that lists the cloud's worlds, plus that of a local replication server if one responds. It joins the chosen
/// world through the scene's bridge. The scene needs a bridge, an EventSystem and the template "screens/Worlds".
class WorldDialogUI final : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnEnabled() override;
    void OnStart() override;
    void OnDisabled() override;

    /// Does nothing before the login.
    void RefreshWorlds();
    void OnClickJoin();
    void Disconnect();
    void HideError();

    // Return the text of the error popup.
    static std::string GetErrorFromResponse(const RequestOutcome& response);  ///< empty unless a request has failed
    static std::string GetConnectionError(const ConnectionException& exception);

    engine::Ref<engine::SceneObject> connectPanel, disconnectPanel, noWorldsNotice, loadingSpinner, popupPanel;
    engine::Ref<engine::Button> refreshButton, joinButton, popupDismissButton;
    engine::Ref<engine::TextLabel> titleText, popupText, popupTitleText;
    ListView::View entryTemplate;
    engine::Ref<TessaryBridge> bridge;  ///< by default that of the scene

private:
    engine::Routine WaitForCloudService();
    engine::Routine WatchLocalWorld();
    /// Returns null before the login, and if the bridge no longer exists.
    WorldsService* LoggedInWorlds() const;
    void RebuildList();
    void UpdateDialogsVisibility();
    void ShowLoadingState();
    void HideLoadingState();
    void UpdateJoinButton();
    void ShowError(std::string title, std::string text, const Exception* cause);
    void ReportError(std::string_view text) const;

    std::vector<WorldData> cloudWorlds_;
    WorldData localWorld_;  ///< its id is 0 if there is none
    std::string initialTitle_;
    std::optional<ListView> list_;  ///< set from OnStart on
    engine::RoutineHandle cloudWait_, localWatch_;
    Subscriptions onBridge_;
};

}  // namespace tessary

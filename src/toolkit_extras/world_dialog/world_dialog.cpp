/*
 * Feeds one list from two sources: worlds fetched from the cloud after the login, and a local
 * server that is pinged repeatedly. Either source stores its result and calls RebuildList, which
 * merges both. Enabling the dialog subscribes to the bridge and starts the routines, which wait
 * until OnStart has created the list. Joining goes through the bridge, whose events then switch
 * the panels and end the loading state. The join button follows the list's selection.
 */
#include "toolkit_extras/world_dialog/world_dialog.h"

#include "cloud/cloud_service.h"
#include "cloud/core/request_exception.h"
#include "cloud/services/replication_server_utils.h"
#include "cloud/services/worlds_service.h"
#include "core/client_core.h"
#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/settings/runtime_settings.h"
#include "foundation/settings/simulator.h"
#include "toolkit/bridge/bridge_store.h"
#include "toolkit/bridge/tessary_bridge.h"

namespace tessary {
namespace {

// In seconds, from the handling of one ping to the start of the next.
constexpr double localWorldPause = 0.2;

/// Converts the long form, [-][d.]hh:mm:ss[.fffffff], to [-][d:]h:mm:ss[.f].
std::string ToShortText(TimeSpan span) {
    std::string text = ToText(span);
    // The index of the two hour digits before the first colon. For "1.02:03:04.5000000" the colon
    // is at 4 and hours is 2; the steps below give "1.02:03:04.5", then "1:02:03:04.5" and at last
    // "1:2:03:04.5".
    const size_t colon = text.find(':'), hours = colon - 2;
    // Zeros are cut only if there is a fraction; otherwise "00:00:10" would lose the last digit of
    // its seconds.
    if (text.find('.', colon) != std::string::npos) text.erase(text.find_last_not_of('0') + 1);
    if (hours > 0 && text[hours - 1] == '.') text[hours - 1] = ':';
    if (text[hours] == '0') text.erase(hours, 1);
    return text;
}

}  // namespace

void RegisterWorldDialogClasses() {
    engine::RegisterClasses({&WorldDialogUI::Class(), &ConnectDialogWorldView::Class()});
}

const engine::ClassInfo& WorldDialogUI::Class() {
    using Dialog = WorldDialogUI;
    static const engine::ClassInfo info = engine::Describe<Dialog, Component>("Tessary.Samples.WorldDialogUI")
                                              .Field<&Dialog::connectPanel>("connectPanel")
                                              .Field<&Dialog::disconnectPanel>("disconnectPanel")
                                              .Field<&Dialog::noWorldsNotice>("noWorldsNotice")
                                              .Field<&Dialog::loadingSpinner>("loadingSpinner")
                                              .Field<&Dialog::refreshButton>("refreshButton")
                                              .Field<&Dialog::joinButton>("joinButton")
                                              .Field<&Dialog::entryTemplate>("entryTemplate")
                                              .Field<&Dialog::titleText>("titleText")
                                              .Field<&Dialog::popupPanel>("popupPanel")
                                              .Field<&Dialog::popupText>("popupText")
                                              .Field<&Dialog::popupTitleText>("popupTitleText")
                                              .Field<&Dialog::popupDismissButton>("popupDismissButton")
                                              .Field<&Dialog::bridge>("bridge")
                                              .Method<&Dialog::RefreshWorlds>("RefreshWorlds")
                                              .Method<&Dialog::Disconnect>("Disconnect");
    return info;
}

void WorldDialogUI::OnWake() {
    if (SimulatorUtility::IsSimulator()) GetObject().SetActive(false);
}

void WorldDialogUI::OnEnabled() {
    if (!bridge) bridge = GetEngine().Get<TessaryBridgeStore>().TryGetBridge(GetObject().GetScene());
    if (!bridge) return ReportError("TessaryBridge required on the scene. Add an object with that component to it.");
    if (!engine::EventSystem::Current(GetEngine()))
        ReportError("EventSystem required on the scene. Add an object with that component to it.");

    // OnDisabled keeps these subscriptions, so they are dropped here before a repeated enabling
    // subscribes again.
    onBridge_.Reset();
    const auto updatePanels = [self = engine::Ref(*this)](const auto&...) {
        if (self) self->UpdateDialogsVisibility();
    };
    onBridge_.Listen(bridge->onConnected, updatePanels);
    onBridge_.Listen(bridge->onDisconnected, updatePanels);
    onBridge_.Listen(bridge->onConnectionError, [self = engine::Ref(*this)](const auto&, const auto& exception) {
        if (!self) return;
        self->HideLoadingState();
        self->ShowError("Connection error", GetConnectionError(exception), &exception);
    });

    noWorldsNotice->SetActive(true);
    joinButton->isInteractable = false;
    // Comes before WaitForCloudService is started, because it hides the spinner which that routine
    // shows.
    UpdateDialogsVisibility();
    // Without a project id no login is awaited and the refresh button is hidden. The watch for a
    // local world runs in either case.
    if (RuntimeSettings::Instance().projectID.empty()) {
        refreshButton->GetObject().SetActive(false);
    } else {
        cloudWait_ = StartRoutine(WaitForCloudService());
    }
    localWatch_ = StartRoutine(WatchLocalWorld());
}

void WorldDialogUI::OnStart() {
    initialTitle_ = titleText->text;
    Listen(refreshButton->onClicked, [this] { RefreshWorlds(); });
    Listen(joinButton->onClicked, [this] { OnClickJoin(); });
    Listen(popupDismissButton->onClicked, [this] { HideError(); });
    HideError();
    entryTemplate->GetObject().SetActive(false);
    // Both routines wait for the list, so it is created last, when the title has been saved and
    // the template hidden.
    list_.emplace(entryTemplate, [self = engine::Ref(*this)](const ListView::View&) {
        if (self) self->UpdateJoinButton();
    });
}

// Stops the routines, but not a fetch that is under way: its callback still updates the list if
// the dialog exists. The next enabling starts the routines from their beginning.
void WorldDialogUI::OnDisabled() {
    cloudWait_.Stop();
    localWatch_.Stop();
}

WorldsService* WorldDialogUI::LoggedInWorlds() const {
    CloudService* const cloud = bridge ? bridge->CloudService().get() : nullptr;
    return cloud && cloud->Worlds().IsLoggedIn() ? &cloud->Worlds() : nullptr;
}

engine::Routine WorldDialogUI::WaitForCloudService() {
    ShowLoadingState();
    UpdateJoinButton();  // the local world needs no login
    co_await engine::Until([this] { return list_ && LoggedInWorlds(); });
    // RefreshWorlds shows its own loading state, and returns early without a login, so this one is
    // ended first.
    HideLoadingState();
    RefreshWorlds();
}

engine::Routine WorldDialogUI::WatchLocalWorld() {
    for (;;) {
        // Read again in each round, so that a changed setting applies from the next ping on.
        const std::string host = RuntimeSettings::Instance().localHost;
        const Task<bool> ping =
            ReplicationServerUtils::PingHttpServerAsync(host, RuntimeSettings::Instance().worldsAPIPort);
        // The lambda may refer to ping, because the routine keeps its local variables while it is
        // suspended.
        co_await engine::Until([&] { return list_ && ping.IsCompleted(); });

        const uint64_t formerId = localWorld_.WorldId;
        // A failed ping and a negative answer both give an empty WorldData with id 0, which takes
        // the local world off the list.
        localWorld_ = !ping.Error() && ping.Result() ? WorldData::GetLocalWorld(host) : WorldData();
        // Rebuilding replaces every entry, so it is done only when the server appears, disappears
        // or changes its id. While the id stays the same, further pings leave the list alone.
        if (localWorld_.WorldId != formerId) RebuildList();
        co_await engine::Seconds(localWorldPause);
    }
}

void WorldDialogUI::RefreshWorlds() {
    WorldsService* const worlds = LoggedInWorlds();
    if (!worlds) return;
    ShowLoadingState();
    worlds->FetchWorlds([self = engine::Ref(*this)](const RequestResponse<WorldsService::Worlds>& response) {
        if (!self) return;
        // Done before the result is examined, so that success and failure both end the loading
        // state.
        self->HideLoadingState();
        // A failed fetch leaves cloudWorlds_ as it was, so the worlds fetched earlier stay listed.
        if (!response.IsSuccess())
            return self->ShowError("Error fetching worlds", GetErrorFromResponse(response), response.Exception.get());
        self->cloudWorlds_ = response.Result;
        self->RebuildList();
    });
}

void WorldDialogUI::RebuildList() {
    if (!list_) return;
    // A copy, so that the local world never gets into cloudWorlds_ and is not added twice by the
    // next rebuild.
    std::vector<WorldData> worlds = cloudWorlds_;
    if (localWorld_.WorldId != 0) worlds.push_back(localWorld_);
    // ShowLoadingState has hidden the notice, so it is decided anew here.
    noWorldsNotice->SetActive(worlds.empty());
    // Built from the saved title, not the current one: "Worlds" becomes "Worlds (3)" and later
    // "Worlds (4)", not "Worlds (3) (4)".
    titleText->text = Format("{0} ({1})", initialTitle_, worlds.size());
    list_->SetSource(std::move(worlds));
}

void WorldDialogUI::OnClickJoin() {
    if (!bridge || !list_ || !list_->Selection()) return;
    // Joining may raise events whose listeners destroy this dialog, so self is tested before any
    // member is used again.
    const engine::Ref self(*this);
    bridge->JoinWorld(list_->Selection()->WorldData());
    // An attempt that fails at once may be logged only, and then no event would end the loading state.
    if (self && bridge && bridge->Client() && bridge->Client()->IsAttemptingToConnect()) ShowLoadingState();
}

void WorldDialogUI::Disconnect() {
    if (bridge) bridge->Disconnect();
}

// Shows exactly one of the two panels; without a bridge it is the one for connecting. It serves as
// the listener for both connecting and disconnecting, and so also ends the loading state that
// OnClickJoin began.
void WorldDialogUI::UpdateDialogsVisibility() {
    // While the scene is unloaded, the bridge may raise its last event after the panels were destroyed.
    if (!connectPanel || !disconnectPanel) return;
    HideLoadingState();
    const bool isConnected = bridge && bridge->IsConnected();
    connectPanel->SetActive(!isConnected);
    disconnectPanel->SetActive(isConnected);
}

// Loading states are not counted: one call of HideLoadingState ends them, however many calls came
// before.
void WorldDialogUI::ShowLoadingState() {
    loadingSpinner->SetActive(true);
    joinButton->isInteractable = false;
    noWorldsNotice->SetActive(false);
}

void WorldDialogUI::HideLoadingState() {
    loadingSpinner->SetActive(false);
    UpdateJoinButton();
}

// Derives the button's state anew from the selection. The list may not exist yet, as OnEnabled
// gets here through UpdateDialogsVisibility. An id of 0 means that there is no world to join.
void WorldDialogUI::UpdateJoinButton() {
    joinButton->isInteractable = list_ && list_->Selection() && list_->Selection()->WorldData().WorldId != 0;
}

void WorldDialogUI::ShowError(std::string title, std::string text, const Exception* cause) {
    // The console gets the full exception, the popup only the short text. Without a cause only the
    // popup appears.
    if (cause) ReportError(cause->ToString());
    popupTitleText->text = std::move(title);
    popupText->text = std::move(text);
    popupPanel->SetActive(true);
}

void WorldDialogUI::HideError() { popupPanel->SetActive(false); }

void WorldDialogUI::ReportError(std::string_view text) const {
    EngineConsole::Write({ConsoleEntryType::Error, text, AsLogContext()});
}

std::string WorldDialogUI::GetErrorFromResponse(const RequestOutcome& response) {
    const auto* const failure = response.FailureAs<RequestException>();
    // Success and failures of another type end here with an empty text.
    if (!failure) return {};
    switch (failure->ErrorCode) {
        case ErrorCode::InvalidCredentials:
            return "Invalid authentication credentials, please login again.";
        case ErrorCode::SchemaNotFound:
        case ErrorCode::RoomsSchemaNotFound:
        case ErrorCode::LobbyNotCompatible:
            return "Schema not found. Please check if the schema currently used by the project matches the one used by "
                   "the replication server.";
        default:
            return failure->Message();  // the text of the error code, if it has one
    }
}

// Picks the text by the exception's dynamic type and falls back to its own message. A timeout
// after five seconds, "00:00:05" in the long form, reads "Connection timed out after 0:00:05."
std::string WorldDialogUI::GetConnectionError(const ConnectionException& exception) {
    if (dynamic_cast<const ConnectionClosedException*>(&exception)) return "Connection closed unexpectedly.";
    if (const auto* const timeout = dynamic_cast<const ConnectionTimeoutException*>(&exception))
        return Format("Connection timed out after {0}.", ToShortText(timeout->After()));
    if (const auto* const denied = dynamic_cast<const ConnectionDeniedException*>(&exception))
        return Format("Connection denied: {0}.", denied->CloseReason());
    return exception.Message();
}

}  // namespace tessary

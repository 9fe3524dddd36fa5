/*
 * Drives the dialog that lists worlds and joins one as a player would, by clicking its controls in
 * a running engine, and checks what it then shows. The fixture starts the toolkit and collects
 * logged errors; Open adds the bridge and the event system before the dialog, which logs an error
 * if either is missing. Offer prepares the server's answer and so must precede the fetch, which
 * comes from Open or Refresh. Time passes only by frames, each of which moves the shared clock and
 * the game by 10 milliseconds. The last test checks the error texts alone, without an engine.
 */
#include "toolkit_extras/world_dialog/world_dialog.h"

#include "cloud/core/request_exception.h"
#include "engine_extras/classes.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/text_label.h"
#include "foundation/platform.h"
#include "foundation/settings/simulator.h"
#include "local/harness/hands.h"
#include "tests/support/cloud_fixture.h"
#include "tests/support/fake_transport.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/toolkit.h"

namespace tessary {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class WorldDialog : public CloudFixture {
protected:
    WorldDialog() {
        engine::RegisterExtraClasses();
        RegisterWorldDialogClasses();
        // Tests expect this list to hold only the errors they cause, so they either check that it
        // is empty or take its contents out.
        EngineConsole::SetSink([this](const ConsoleEntry& entry) {
            if (entry.type == ConsoleEntryType::Error) errors.emplace_back(entry.text);
        });
        settings.disableKeepAlive = true;
        Toolkit::Start(game);
        game.scenes.Create("Test");
        eachFrame = [this] {
            // The clock and the game advance by the same step, so that waits measured by either
            // one end together.
            clock->now += 10ms;
            game.RunFrame(0.01);
        };
    }
    // The game quits and runs one more frame while the sink can still write to errors. The sink
    // must then go, since it points to this fixture.
    ~WorldDialog() override {
        game.Quit();
        game.RunFrame(0);
        EngineConsole::SetSink({});
    }

    void Place() { dialog = Instantiate(game.assets.Load<engine::SceneObject>("screens/Worlds")).Get<WorldDialogUI>(); }
    void Open() {
        bridge = game.Create("Bridge").Add<TessaryBridge>();
        game.Create("Events").Add<engine::EventSystem>();
        Place();
    }
    // The spinner must be gone as well, because a title alone does not show that loading has
    // ended.
    void WaitForTitle(const std::string& title) {
        RunUntil([&] { return dialog->titleText->text == title && !dialog->loadingSpinner->IsActiveSelf(); });
    }
    /// The cloud answers the next fetch with worlds of these ids and names.
    void Offer(std::initializer_list<std::pair<uint64_t, std::string>> idsAndNames) {
        std::vector<WorldData> worlds;
        for (const auto& [id, name] : idsAndNames) worlds.push_back({id, name, {.Ip = "10.0.0.1", .UDPPort = 7}});
        server->Run({.path = "/worlds", .status = 200, .body = TessaryJson::SerializeObject(worlds)});
    }
    void Refresh() {
        Advance(5s);  // past the throttle
        hands.Click(dialog->refreshButton->GetObject());
        RunUntil([&] { return !dialog->loadingSpinner->IsActiveSelf(); });
    }
    // Collected anew on each call, so a test sees the entries as they are after a refresh.
    std::vector<ListView::View> Views() const {
        return dialog->GetObject().GetAll<ConnectDialogWorldView>(engine::Where::Children);
    }
    /// As the player reads them; the selected one has a star.
    std::vector<std::string> Entries() const {
        std::vector<std::string> entries;
        for (const ListView::View& view : Views()) {
            // An entry shows its selection only by its background color, so the star tests what is
            // visible and not a flag.
            const bool isSelected = view->backgroundImage->color == view->selectedColor;
            entries.push_back(view->nameText->text + " " + view->idText->text + (isSelected ? "*" : ""));
        }
        return entries;
    }

    std::vector<std::string> errors;
    engine::Engine game{{.content = Platform::Current().contentPath}};
    // Refers to the game and therefore must be declared after it.
    engine::Hands hands{game, [this] { Frame(); }};
    engine::Ref<TessaryBridge> bridge;
    engine::Ref<WorldDialogUI> dialog;
};

TEST_F(WorldDialog, ListsWorldsAndJoinsTheSelectedOne) {
    Open();
    EXPECT_TRUE(dialog->loadingSpinner->IsActive());
    WaitForTitle("Worlds (2)");
    EXPECT_THAT(Entries(), ElementsAre("LocalWorld 123", "World 1"));
    EXPECT_FALSE(dialog->joinButton->isInteractable);
    EXPECT_FALSE(dialog->noWorldsNotice->IsActive());

    hands.Click(Views()[1]->GetObject());
    EXPECT_THAT(Entries(), ElementsAre("LocalWorld 123", "World 1*"));
    hands.Click(dialog->joinButton->GetObject());
    RunUntil([&] { return dialog->disconnectPanel->IsActive(); });
    EXPECT_TRUE(bridge->IsConnected());
    EXPECT_FALSE(dialog->connectPanel->IsActive());

    hands.Click(*dialog->disconnectPanel);
    EXPECT_FALSE(bridge->IsConnected());
    EXPECT_TRUE(dialog->connectPanel->IsActive());
    EXPECT_TRUE(dialog->joinButton->isInteractable);
    // Switching the dialog off and on must keep the joined world selected, or the button would be
    // disabled.
    dialog->SetEnabled(false);
    dialog->SetEnabled(true);
    EXPECT_TRUE(dialog->joinButton->isInteractable) << "the local world needs no login";
    EXPECT_THAT(errors, IsEmpty());
}

TEST_F(WorldDialog, ShowsThatItJoinsWhileTheTransportIsOpening) {
    Open();
    WaitForTitle("Worlds (2)");
    // Replaced only after the list has loaded. These transports do not open, so the attempt stays
    // pending and the spinner must still be there after the click.
    bridge->SetTransportFactory(MakeUnopenedTransports());
    hands.Click(Views()[1]->GetObject());
    hands.Click(dialog->joinButton->GetObject());
    EXPECT_TRUE(dialog->loadingSpinner->IsActiveSelf());
}

TEST_F(WorldDialog, AnAttemptThatFailsAtOnceCanBeRepeated) {
    Open();
    WaitForTitle("Worlds (2)");
    bridge->SetTransportFactory(std::make_shared<MadeTransports>([] {
        const auto transport = std::make_shared<FakeTransport>();
        // The exception comes out of the first send, so the attempt fails without waiting for an
        // answer. The checks follow the click directly: the dialog must already be ready for
        // another try.
        transport->onSend = [] { throw Exception("The request is too long."); };
        return transport;
    }));
    hands.Click(Views()[1]->GetObject());
    hands.Click(dialog->joinButton->GetObject());
    EXPECT_FALSE(dialog->loadingSpinner->IsActiveSelf());
    EXPECT_TRUE(dialog->joinButton->isInteractable);
}

TEST_F(WorldDialog, SortsWorldsAndKeepsTheSelection) {
    settings.worldsAPIPort = serverSettings.port;  // no replication server answers there
    // This has 30 characters but 31 bytes, as "ä" takes two in UTF-8. It is shown whole, while one
    // more character is cut to 30 and gets dots, so the limit must count characters.
    const std::string thirty = "ä" + std::string(29, 'x');
    // Equal names are sorted by id as a 64-bit unsigned number. Cut to 32 bits, 0x100000000 would
    // become 0 and come first; read as signed 32 bits, 0x80000001 would be negative and come
    // before 2. The world without a name is listed by its address and id.
    Offer({{0x100000000, "Same"}, {0x80000001, "Same"}, {2, "Same"}, {5, thirty + "y"}, {4, thirty}, {9, ""}});
    Open();
    WaitForTitle("Worlds (6)");
    EXPECT_THAT(Entries(), ElementsAre("10.0.0.1:7 (9) 9", "Same 2", "Same 2147483649", "Same 4294967296",
                                       thirty + " 4", thirty + "... 5"));

    // Selects world 2. After the refresh it has another name and a new neighbor, so the star can
    // follow only its id.
    hands.Click(Views()[1]->GetObject());
    Offer({{2, "Renamed"}, {3, "New"}});
    Refresh();
    EXPECT_THAT(Entries(), ElementsAre("New 3", "Renamed 2*"));
    EXPECT_TRUE(dialog->joinButton->isInteractable);

    // With the selected world gone, the selection must go too, which the disabled button shows.
    Offer({});
    Refresh();
    EXPECT_EQ(dialog->titleText->text, "Worlds (0)");
    EXPECT_TRUE(dialog->noWorldsNotice->IsActive());
    EXPECT_FALSE(dialog->joinButton->isInteractable);
}

TEST_F(WorldDialog, ListsTheLocalWorldWhileItsServerRuns) {
    // Without a project there is no cloud to ask: the refresh button is hidden, and the list must
    // follow the local server by itself, without a single request to the cloud.
    settings.projectID.clear();
    Open();
    EXPECT_FALSE(dialog->refreshButton->GetObject().IsActive());
    EXPECT_TRUE(dialog->noWorldsNotice->IsActive());
    WaitForTitle("Worlds (1)");
    StopServer();
    WaitForTitle("Worlds (0)");
    EXPECT_THAT(Requests(), IsEmpty());
}

TEST_F(WorldDialog, FailuresAreShownUntilTheyAreDismissed) {
    server->Run({.path = "/worlds", .status = 401, .errorCode = "ERR_INVALID_CREDENTIALS"});
    Open();
    // The popup and the local world arrive independently, so the test waits for both. A failed
    // fetch must not hide the local world.
    RunUntil([&] { return !dialog->popupTitleText->text.empty() && Views().size() == 1; });
    EXPECT_EQ(dialog->popupTitleText->text, "Error fetching worlds");
    EXPECT_EQ(dialog->popupText->text, "Invalid authentication credentials, please login again.");
    EXPECT_THAT(errors, Contains(HasSubstr("RequestException")));
    // While the popup is open it must keep clicks from the entries behind it.
    hands.Click(Views()[0]->GetObject());
    EXPECT_FALSE(Views()[0]->IsSelected());
    hands.Click(dialog->popupDismissButton->GetObject());
    EXPECT_FALSE(dialog->popupPanel->IsActive());

    // Raised by hand, which spares the test a real timeout. The popup must open again after it was
    // dismissed.
    bridge->onConnectionError.Raise(bridge, ConnectionTimeoutException(5s));
    EXPECT_TRUE(dialog->popupPanel->IsActive());
    EXPECT_EQ(dialog->popupTitleText->text, "Connection error");
    EXPECT_EQ(dialog->popupText->text, "Connection timed out after 0:00:05.");
}

TEST_F(WorldDialog, LogsMissingPartsOfTheScene) {
    Place();
    // The exchange empties the list, so the next check sees only the errors of the next dialog.
    EXPECT_THAT(std::exchange(errors, {}), ElementsAre(HasSubstr("TessaryBridge required")));
    bridge = game.Create("Bridge").Add<TessaryBridge>();
    Place();
    EXPECT_THAT(std::exchange(errors, {}), ElementsAre(HasSubstr("EventSystem required")));

    // The answer takes 500 ms, and the dialog is destroyed once the request has arrived. The
    // second that follows lets the answer come in late, which must not cause an error.
    server->Run({.path = "/worlds", .delayMs = 500});
    RunUntil([&] { return !Requests("/worlds").empty(); });
    DestroyNow(dialog->GetObject());
    Advance(1s);
    EXPECT_THAT(errors, IsEmpty());

    SimulatorUtility::SetIsSimulator(true);
    Place();
    // The setting is global, so it is reset at once, before anything else runs with it. The dialog
    // has already read it and hidden itself.
    SimulatorUtility::SetIsSimulator(false);
    EXPECT_FALSE(dialog->GetObject().IsActiveSelf());
    EXPECT_THAT(errors, IsEmpty());
}

TEST(WorldDialogTexts, DescribeTheFailure) {
    const auto ofCode = [](ErrorCode code) {
        // "Own" is the message of the exception itself. It is shown only for codes without a text
        // of their own, such as Unknown.
        return WorldDialogUI::GetErrorFromResponse(RequestOutcome::Failure(RequestException(code, 400, "Own", false)));
    };
    const auto of = WorldDialogUI::GetConnectionError;
    // An exception that is no RequestException gives an empty text. Durations show days only if
    // there are any: minus 50 hours and 10 seconds is 2 days, 2 hours and 10 seconds, hence
    // -2:2:00:10. The long schema text is compared only in its first 36 characters.
    const std::pair<std::string, std::string> cases[] = {
        {ofCode(ErrorCode::LobbyNotCompatible).substr(0, 36), "Schema not found. Please check if th"},
        {ofCode(ErrorCode::TooManyRequests), "Too many requests. Please try again in a moment."},
        {ofCode(ErrorCode::Unknown), "Own"},
        {WorldDialogUI::GetErrorFromResponse(RequestOutcome::Failure(Exception("Other"))), ""},
        {of(ConnectionClosedException("x")), "Connection closed unexpectedly."},
        {of(ConnectionTimeoutException(10h + 10s + 500ms)), "Connection timed out after 10:00:10.5."},
        {of(ConnectionTimeoutException(-(50h + 10s))), "Connection timed out after -2:2:00:10."},
        {of(ConnectionDeniedException(ConnectionCloseReason::RoomFull)), "Connection denied: RoomFull."},
        {of(ConnectionException("Other")), "Other"}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
}

}  // namespace
}  // namespace tessary

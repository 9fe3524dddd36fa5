/*
 * Sets up games that each run a rollback race over the test network, and lets a test run its own
 * code inside the race's callbacks. AddPlayer builds a game with its race, Enter connects players
 * until the wanted number is in, Move starts or stops them, and ExpectAgreement compares the races
 * once they have come to rest. These helpers work on the list of races, so a test that gives up on
 * a player takes its race out of that list first.
 */
#pragma once

#include "core/client_core.h"
#include "examples/rollback_game.h"
#include "foundation/files.h"
#include "foundation/platform.h"
#include "tests/support/toolkit_support.h"
#include "tests/support/world.h"
#include "toolkit/connections/client_connections.h"
#include "toolkit/input/input_manager.h"
#include "toolkit/scenes/scene_manager.h"
#include "wire/transports/transport_conditioner.h"

namespace tessary {

/// A race that also calls the test's code in its simulation callbacks.
struct TroubledRace final : Race {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<TroubledRace, Race>("TroubledRace");
        return info;
    }
    using Race::CurrentSimulationFrame;
    using Race::LocalClient;
    using Race::SetSimulationEnabled;
    using Race::StateStore;

    void OnBeforeSimulate() override { trouble(); }
    void SetInputs(TessaryClientConnection& client) override {
        if (CurrentSimulationFrame() >= startFrame && setsInputs()) Race::SetInputs(client);
        trouble();
    }
    // The test's code runs after the frame here, but before the base class in Rollback and
    // CreateState. An exception thrown here thus leaves the frame simulated, while one thrown
    // there prevents the restore or the snapshot.
    void Simulate(int64_t frame) override {
        Race::Simulate(frame);
        trouble();
    }
    void Rollback(int64_t frame, const RaceState& to) override {
        ++rollbacks;
        trouble();
        Race::Rollback(frame, to);
    }
    RaceState CreateState() override {
        trouble();
        return Race::CreateState();
    }
    // Adds 1 when a pause begins and 0 when it ends.
    void OnPauseChange(bool isPaused) override { pauses += isPaused; }
    /// Reads the inputs outside the simulation, as a display does.
    void OnLateUpdate() override {
        for (const Connection& client : AllClients())
            if (client->Type == ConnectionType::Client) client->Sync()->Input()->GetInteger("move");
    }

    TessaryInput& InputOf(size_t player) const { return *AllClients().at(player)->Sync()->Input(); }

    std::function<void()> trouble = [] {};
    std::function<bool()> setsInputs = [] { return true; };
    int64_t startFrame = 0;  ///< this player sets no inputs before it
    int rollbacks = 0, pauses = 0;
};

class RollbackTest : public NetworkTest {
protected:
    explicit RollbackTest(TimeSpan disconnectTimeout = Race::DisconnectTimeout)
        : NetworkTest({.disconnectTimeout = disconnectTimeout}) {
        engine::RegisterClasses({&MoveCarrier::Class()});
        for (const std::string path :
             {"examples/Racer", "examples/RacerConfig", "examples/Cart", "examples/CartConfig"})
            WriteContent(path, ReadFile(Platform::Current().contentPath / (path + ".json")));
        WriteContent("registry", R"({"class": "Tessary.Toolkit.TessarySyncConfigRegistry",
                                     "storedConfigs": ["examples/RacerConfig", "examples/CartConfig"]})");
        WriteContent("project", R"({"preloaded": ["registry"]})");
    }

    /// Adds a player, who is not connected.
    TestGame& AddPlayer() {
        TestGame& game = AddGame();
        Race::RegisterScript(*game.engine);
        game.bridge->ClientConnectionEntry = game.Config("racer");
        races.push_back(&game.bridge->GetObject().Add<TroubledRace>());
        // Each race draws its seed from the fixture's generator, so a test that wants its own seed
        // must set it before it adds players.
        races.back()->chance.seed(static_cast<uint32_t>(chance()));
        RunFrame();  // the race must start before its bridge connects
        return game;
    }
    // AddPlayer extends the list, which ends the loop; players added earlier count towards the
    // number.
    void Enter(size_t players) {
        while (races.size() < players) Connect(AddPlayer());
        Run(1);
        for (const Race* race : races) ASSERT_EQ(race->AllClients().size(), players);
    }
    void Move(bool isMoving) {
        for (Race* race : races) race->isMoving = isMoving;
    }
    void ExpectAgreement() {
        Move(false);
        Run(2);
        // Races that never left their initial state would agree too, and prove nothing.
        EXPECT_NE(races[0]->state, RaceState());
        for (const TroubledRace* race : races) {
            EXPECT_THAT(race->CompareWith(*races[0]), testing::Pair(testing::Gt(100), 0));
            EXPECT_EQ(race->state, races[0]->state);
            // Acknowledged frames leave the store, so a small count shows that acknowledgements
            // keep up.
            EXPECT_LT(race->StateStore.Count(), 40);
            EXPECT_FALSE(race->tessaryBridge->NetworkTime()->Pause);
        }
    }

    std::mt19937 chance;
    std::vector<TroubledRace*> races;
};

}  // namespace tessary

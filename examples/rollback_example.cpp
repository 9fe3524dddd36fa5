// Two players simulate one race over a bad network, and one takes the cart over from the other. Each client rolls back
// when the other player's input differs from its prediction. A build with TESSARY_INPUT_DEBUG writes a dump for each
// client to the working directory.
#include "core/client_core.h"
#include "examples/rollback_game.h"
#include "examples/two_players.h"
#include "foundation/output.h"
#include "wire/transports/transport_conditioner.h"

using namespace tessary;
using namespace tessary::engine;

bool haveDiffered = false;

Race& Enter(TessaryBridge& bridge, TessarySyncConfig& racer, uint32_t seed) {
    bridge.ClientConnectionEntry = racer;
    bridge.Client()->DebugSetNetworkCondition({.sendDelaySec = 0.1f, .sendDropRate = 0.1f});
    Race& race = bridge.GetObject().Add<Race>();
    race.chance.seed(seed);
    race.Listen(race.onRollback, [name = bridge.Scene().Name()](int64_t from, int64_t to) {
        Say("{0} goes back {1} frames, to frame {2}.", name, from - to, to);
    });
    return race;
}

Routine Play(TwoPlayers& players) {
    TessarySyncConfig& racer = players.Config("examples/RacerConfig");
    Race::RegisterScript(players.engine);
    Race &anna = Enter(players.anna, racer, 1), &ben = Enter(players.ben, racer, 2);
    co_await Until([&] { return anna.AllClients().size() == 2 && ben.AllClients().size() == 2; });
    players.Config("examples/CartConfig").GetInstance({.bridge = players.anna});
    co_await Until([&] { return bool(ben.Cart()); });
    co_await Seconds(0.5);

    Say("Anna and Ben race, 100 ms and 10 % loss apart.");
    anna.isMoving = ben.isMoving = true;
    co_await Seconds(2);
    Say("Ben takes the cart from Anna.");
    ben.Cart()->RequestAuthority(AuthorityType::Full);
    co_await Seconds(3);
    anna.isMoving = ben.isMoving = false;
    co_await Seconds(1.5);  // until both have received the last moves

    for (const Race* race : {&anna, &ben}) {
        Say("{0} sees them at {1} and {2}.", race->GetObject().GetScene().Name(), race->state.places[1],
            race->state.places[2]);
        TESSARY_RECORD_INPUT(race->Debugger(), Dump());
    }
    const auto [common, different] = anna.CompareWith(ben);
    Say("Their states are equal in {0} of {1} frames.", common - different, common);
    haveDiffered = different > 0;
}

int main() {
    RegisterClasses({&MoveCarrier::Class()});
    const int result = TwoPlayers::Run("Networked inputs and rollback: two players in one race.", Play,
                                       {.disconnectTimeout = Race::DisconnectTimeout});
    return haveDiffered ? 1 : result;
}

// A first look at the toolkit: two scenes, each with a bridge to one server. A ball appears, changes hands, and goes.
#include "examples/two_players.h"
#include "foundation/output.h"
#include "toolkit/sync/tessary_sync.h"

using namespace tessary;
using namespace tessary::engine;

Routine Play(TwoPlayers& players) {
    TessarySyncConfig& config = players.Config("examples/BallConfig");  // of the template content/examples/Ball.json
    TessaryBridge &anna = players.anna, &ben = players.ben;
    Ref<TessarySync> copy;
    ben.Listen(ben.onNetworkEntityCreated, [&](auto, const NetworkEntityState& entity) { copy = entity.Sync; });

    const Ref<TessarySync> ball = config.GetInstance({.bridge = anna, .position = {1, 0, 2}});
    Say("Anna makes \"{0}\" at {1}.", ball->Name(), ball->GetTransform().Position());
    co_await Until([&] { return bool(copy); });
    Say("Ben sees \"{0}\" at {1}, and asks for it.", copy->Name(), copy->GetTransform().Position());
    copy->RequestAuthority(AuthorityType::Full);
    co_await Until([&] { return copy->HasStateAuthority(); });
    Say("Now Ben has \"{0}\" and Anna \"{1}\". Ben destroys it.", copy->Name(), ball->Name());
    Destroy(copy->GetObject());
    co_await Until([&] { return !ball; });
    Say("It has gone from Anna's scene too.");
}

int main() { return TwoPlayers::Run("A first look at the toolkit: a ball travels between two scenes.", Play); }

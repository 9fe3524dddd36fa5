// A component with two synced members and a command: in a second scene the members and the position follow, and the
// command arrives.
#include "engine/describe.h"
#include "examples/two_players.h"
#include "foundation/output.h"
#include "toolkit/sync/tessary_sync.h"

using namespace tessary;
using namespace tessary::engine;

class Lamp : public Component {
public:
    // The marks are sufficient: on an object with a TessarySync, these members are synced and Dim is a command.
    static const ClassInfo& Class() {
        // clang-format off
        static const ClassInfo info = Describe<Lamp, Component>("Lamp")
            .Field<&Lamp::colour>("colour").Mark(SyncAttribute{})
            .Field<&Lamp::brightness>("brightness").Mark(SyncAttribute{})
            .Method<&Lamp::Dim>("Dim", "by").Mark(CommandAttribute{MessageTarget::AuthorityOnly});
        // clang-format on
        return info;
    }

    void Dim(int32_t by) {
        Say("The lamp of {0} is asked to dim by {1}.", GetObject().GetScene().Name(), by);
        brightness -= by;
    }

    std::string colour = "white";
    int32_t brightness = 100;
};

Routine Play(TwoPlayers& players) {
    // Anna creates an object from the template content/examples/Lamp.json, so she has authority over it. Ben gets a
    // copy.
    Ref<TessarySync> remote;
    players.ben.Listen(players.ben.onNetworkEntityCreated, [&](auto, const auto& entity) { remote = entity.Sync; });
    const Ref<TessarySync> own = players.Config("examples/LampConfig").GetInstance({.bridge = players.anna});
    co_await Until([&] { return bool(remote); });
    const Ref<Lamp> lamp = own->GetObject().Get<Lamp>(), copy = remote->GetObject().Get<Lamp>();
    Say("Ben sees a {0} lamp at {1} %.", copy->colour, copy->brightness);

    Say("Anna makes hers green.");
    lamp->colour = "green";
    co_await Until([&] { return copy->colour == "green"; });
    Say("Ben sees a {0} lamp at {1} %.", copy->colour, copy->brightness);

    Say("Anna moves it.");
    own->GetTransform().SetPosition({3, 0, 0});
    co_await Until([&] { return remote->GetTransform().Position() == own->GetTransform().Position(); });
    Say("Ben sees it at {0}.", remote->GetTransform().Position());

    // A value written to the remote copy would be overwritten, so Ben sends a command to the state authority.
    remote->SendCommand<&Lamp::Dim>(copy, MessageTarget::AuthorityOnly, 40);
    co_await Until([&] { return copy->brightness != 100; });
    Say("Ben sees a {0} lamp at {1} %.", copy->colour, copy->brightness);
}

int main() {
    RegisterClasses({&Lamp::Class()});
    return TwoPlayers::Run("Synced members and a command: a lamp in two scenes.", Play);
}

// A second game: it brings its own record types, and uses the replication layer without an engine. Anna shares a lamb,
// whose fleece grows. Ben sees it, and shears the lamb.
#include <thread>

#include "core/client_core.h"
#include "core/component_changes.h"
#include "foundation/output.h"
#include "foundation/program.h"
#include "foundation/settings/development_settings.h"
#include "foundation/tasks/main_thread.h"
#include "local/replication/server.h"

using namespace tessary;

// In a real game, this is a header, which the game and its server include.
namespace lambs {

inline constexpr auto fleece = Fields(Field<float>("length"));
inline constexpr auto components = GameTypes(std::to_array<ComponentType>({{"Fleece", fleece}}));

inline constexpr auto shear = Fields(Field<float>("rest"));
// Anybody may send it, because the shearer is Ben, who has no authority over the lamb.
inline constexpr auto commands = GameTypes(std::to_array<CommandType>({{"Shear", shear, SentBy::Anybody}}));

inline constexpr Definition definition{.schemaId = "lambs-1", .components = components, .commands = commands};

}  // namespace lambs

// Both handles are resolved at compile time from the names above, so a renamed type or field must
// be changed here as well.
constexpr auto length = FindField<float>("Fleece", "length", lambs::components);
constexpr auto rest = FindArgument<float>("Shear", "rest", lambs::commands);

// Returns without waiting for the connection. The caller has to keep updating the client, and
// check IsConnected before it shares anything.
std::shared_ptr<ClientCore> Join(const std::string& name, uint16_t port) {
    auto client =
        ClientCore::Create(Log::GetLogger(name), {.definition = lambs::definition, .makeLocalToken = MakeLocalToken});
    client->Connect({.host = "127.0.0.1", .port = port, .region = "local"});
    return client;
}

// Runs the server and both clients in one loop. Anna's fleece grows by 1 until Ben sees at least 5
// and sends Shear with 0.5. Anna then sets the length to 0.5 and shares it, and the loop ends once
// Ben has seen that value.
int Play() {
    const std::string secret = DevelopmentSettings::Load().LocalDevelopmentSecret;
    local::Server server({.definition = lambs::definition, .secret = secret}, Log::GetLogger("Server"));
    const auto anna = Join("Anna", server.UdpPort()), ben = Join("Ben", server.UdpPort());

    Entity lamb;
    float grown = 0, seen = 0;
    bool isShorn = false;
    // The first call creates the entity and later calls update it, so growth and shearing can
    // share one path.
    const auto share = [&] {
        ComponentRecord record(FindComponent("Fleece", lambs::components));
        record.Set(length, grown, anna->NetworkTime().ClientSimulationFrame());
        if (lamb.IsValid()) {
            anna->UpdateComponents(lamb, {&record, 1});
        } else {
            lamb = anna->CreateEntity({&record, 1});
        }
    };
    Subscriptions subscriptions;
    subscriptions.Listen(anna->OnCommand, [&](const CommandRecord& command, MessageTarget, Entity) {
        // Compares addresses, not names: a command type is identified by its one entry in the
        // definition's array.
        if (&command.Type() != rest.type) return;  // the server sends some, too
        grown = command.Get(rest);
        isShorn = true;
        Say("Anna's lamb is shorn to {0} cm.", grown);
        // Growth stops once the lamb is shorn, so without this call Ben would never see the new
        // length and the loop would not end.
        share();
    });
    const auto look = [&](Entity copy, IncomingEntityUpdate& update) {
        const std::optional<float> changed = update.Components.TryGet(length);
        // An update need not contain the length.
        if (!changed) return;
        seen = *changed;
        Say("Ben sees a fleece of {0} cm.", seen);
        if (seen < 5) return;
        CommandRecord command(FindCommand("Shear", lambs::commands));
        command.Set(rest, 0.5f);
        ben->SendCommand(std::move(command), MessageTarget::AuthorityOnly, copy);
    };
    subscriptions.Listen(ben->OnEntityCreated, look);
    subscriptions.Listen(ben->OnEntityUpdated, look);

    // Both lengths start at 0, so comparing them alone would end the loop before its first frame.
    // That is why isShorn is tested too.
    for (int frame = 0; !isShorn || seen != grown; ++frame) {
        server.Update();
        MainThreadQueue::Instance().Drain();
        for (const auto& client : {anna, ben}) {
            client->NetworkTime().Step(frame / 60.0);
            client->UpdateReceiving();
        }
        // Nothing grows before Anna is connected. After that, every 15th frame adds 1, which is
        // about every quarter of a second with the sleep of 16 ms below.
        if (anna->IsConnected() && !isShorn && frame % 15 == 0) {
            ++grown;
            share();
        }
        // Sending comes last, so that a growth or a command from this frame goes out in the same
        // frame.
        for (const auto& client : {anna, ben}) client->UpdateSending();
        std::this_thread::sleep_for(std::chrono::milliseconds(16));
    }
    return 0;
}

int main() { return Program("A second game, with record types of its own: a lamb and its fleece.").Run(Play); }

// A minimal client that connects to a replication server, walks in a circle, greets, and prints what it sees.

#include <cmath>
#include <thread>

#include "core/client_core.h"
#include "core/component_changes.h"
#include "core/entity_map.h"
#include "foundation/output.h"
#include "foundation/program.h"
#include "foundation/settings/development_settings.h"
#include "foundation/tasks/main_thread.h"
#include "game_schema/definition.h"
#include "toolkit/project_settings.h"
#include "wire/transports/transport_factory.h"

using namespace tessary;
using Clock = std::chrono::steady_clock;

namespace {

/// A walker is an entity with a name and a position. Its only command is a greeting.
namespace avatar {

// These four lookups are constexpr, so the names are resolved while compiling and not once per
// frame. The code that writes records and the code that reads them share the same handles.
constexpr auto place = FindField<Vector3>("WorldPosition", "value");
constexpr auto name = FindField<std::string_view>("GenericFieldString0", "name");
// A greeting travels in a generic command: the "name" argument says what kind of command it is,
// and the data carries the text as plain bytes.
constexpr auto method = FindArgument<std::string_view>("GenericCommand", "name");
constexpr auto data = FindArgument<Octets>("GenericCommand", "commandData");

ComponentRecord Position(const Vector3& where, AbsoluteSimulationFrame frame) {
    ComponentRecord record(FindComponent("WorldPosition"));
    record.Set(place, where, frame);
    return record;
}

// The name is what makes the entity a walker for other peers: Crowd::Read ignores an entity whose
// name component it has never received.
std::vector<ComponentRecord> Records(std::string_view who, const Vector3& where, AbsoluteSimulationFrame frame) {
    std::vector<ComponentRecord> records;
    records.push_back(Position(where, frame));
    records.emplace_back(FindComponent("GenericFieldString0")).Set(name, who, frame);
    return records;
}

CommandRecord Greeting(std::string_view text) {
    CommandRecord command(FindCommand("GenericCommand"));
    command.Set(method, "Greet");
    command.Set(data, Octets(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
    return command;
}
// Returns nothing for any other command, while an empty greeting still gives an empty string. The
// type is compared first, because the two arguments belong to GenericCommand alone. The bytes come
// from another client, so they are made valid UTF-8 before they are printed.
std::optional<std::string> ReadGreeting(const CommandRecord& command) {
    if (&command.Type() != &FindCommand("GenericCommand") || command.Get(method) != "Greet") return {};
    const Octets text = command.Get(data);
    return ToValidUtf8({reinterpret_cast<const char*>(text.data()), text.size()});
}

struct Avatar {
    std::string name;
    Vector3 place{};
    std::string ToString() const {
        // Rounds to one decimal: 1.26 becomes 12.6, then 13, then 1.3. The height is not printed,
        // since Place() leaves it at 0.
        const auto tenths = [](float value) { return std::round(value * 10) / 10; };
        return Format("{0} at ({1}, {2})", name, tenths(place.x), tenths(place.z));
    }
};

/// The other walkers that this client has received.
class Crowd {
public:
    // Merges a creation or an update into what is known. Changes may hold only some components, so
    // a field without a change keeps its last value.
    void Read(Entity entity, const ComponentChanges& changes) {
        const ComponentRecord* named = changes.Find(FindComponent("GenericFieldString0").id);
        // This has to come before avatars_[entity], which would add an entry for an entity that is
        // no walker. An update with only a position passes if the name came earlier.
        if (!named && !avatars_.Contains(entity)) return;  // not a walker
        Avatar& avatar = avatars_[entity];
        if (named) avatar.name = ToValidUtf8(named->Get(name));
        if (const ComponentRecord* moved = changes.Find(FindComponent("WorldPosition").id))
            avatar.place = moved->Get(place);
    }
    void Remove(Entity entity) { avatars_.Remove(entity); }
    const Avatar* Find(Entity entity) const { return avatars_.Find(entity); }
    template <class Visit>
    void ForEach(Visit visit) const {
        for (const auto& [entity, avatar] : avatars_) visit(avatar);
    }

private:
    EntityMap<Avatar> avatars_;
};

}  // namespace avatar

// One connected walker. The constructor registers handlers, Connect() starts the attempt, and
// Update() then drives everything. The handlers create the avatar, keep others_ current and set
// hasEnded_, which ends the loop in Walk().
class Walker {
public:
    // The handlers capture this, so a walker has to stay at its address while they are registered.
    Walker(std::string name, TransportType transport) : name_(std::move(name)) {
        ClientOptions options;
        options.definition = game_schema::definition;
        options.transportFactory =
            std::make_shared<DefaultTransportFactory>(transport, TransportConfiguration::Default);
        options.makeLocalToken = MakeLocalToken;
        client_ = ClientCore::Create(Log::GetLogger("peer"), std::move(options));
        subscriptions_.Listen(client_->OnConnected, [this](ClientID id) {
            Say("{0}: connected as client {1} over {2}", name_, id, client_->DebugGetTransportDescription());
            // The handler does not know the loop's time, so the avatar starts at Place(0). The
            // next Update() moves it to where it should be by then.
            std::vector<ComponentRecord> records = avatar::Records(name_, Place(0), Frame());
            avatar_ = client_->CreateEntity(records);
        });
        subscriptions_.Listen(client_->OnConnectionError, [this](const ConnectionException& error) {
            // A valid avatar_ means that OnConnected has run before, so this error ends a
            // connection instead of preventing one.
            Say("{0}: {1}: {2}", name_, avatar_.IsValid() ? "connection lost" : "cannot connect", error.Message());
            hasEnded_ = true;
        });
        subscriptions_.Listen(client_->OnDisconnected, [this](ConnectionCloseReason reason) {
            Say("{0}: disconnected, {1}", name_, reason);
            hasEnded_ = true;
        });
        subscriptions_.Listen(client_->OnEntityCreated, [this](Entity entity, IncomingEntityUpdate& update) {
            // Read first, so that Find() succeeds for a newcomer with a name. Entities that are no
            // walkers are passed over silently.
            others_.Read(entity, update.Components);
            if (const avatar::Avatar* other = others_.Find(entity)) Say("{0}: sees {1} come", name_, *other);
        });
        subscriptions_.Listen(client_->OnEntityUpdated, [this](Entity entity, IncomingEntityUpdate& update) {
            others_.Read(entity, update.Components);
        });
        subscriptions_.Listen(client_->OnEntityDestroyed, [this](Entity entity, DestroyReason) {
            // The message needs the entry, so it is printed before Remove() drops it.
            if (const avatar::Avatar* other = others_.Find(entity)) Say("{0}: sees {1} leave", name_, other->name);
            others_.Remove(entity);
        });
        subscriptions_.Listen(client_->OnCommand, [this](const CommandRecord& command, MessageTarget, Entity entity) {
            const avatar::Avatar* other = others_.Find(entity);
            if (const auto greeting = avatar::ReadGreeting(command))
                Say("{0}: hears {1} say \"{2}\"", name_, other ? other->name : "somebody", *greeting);
        });
    }

    void Connect(const EndpointData& endpoint) {
        Say("{0}: joins the world at {1}:{2}", name_, endpoint.host, endpoint.port);
        client_->Connect(endpoint);
    }

    /// Runs one frame. Call it 60 times a second.
    void Update(double time) {
        // The order matters: the clock is stepped before anything uses Frame(), incoming changes
        // are handled before this frame's are made, and UpdateSending() follows the position and
        // the greeting so that they can leave in the same frame.
        MainThreadQueue::Instance().Drain();
        client_->NetworkTime().Step(time);
        client_->UpdateReceiving();
        if (client_->IsConnected() && avatar_.IsValid()) {
            ComponentRecord records[] = {avatar::Position(Place(time), Frame())};
            client_->UpdateComponents(avatar_, records);
            if (time >= nextGreeting_) Greet(time);
            if (time >= nextReport_) Report(time);
        }
        client_->UpdateSending();
        // The frame length given here is nominal, 1/60 s, even if the real frame took longer. The
        // totals fetched next are added up until Report() prints them.
        client_->Stats().Flush(++frame_, 1.0 / 60);
        const SimpleStats &in = client_->Stats().FetchSimpleInStats(), &out = client_->Stats().FetchSimpleOutStats();
        octetsIn_ += in.OctetTotalSize;
        octetsOut_ += out.OctetTotalSize;
    }
    /// Disconnects. Returns false if there was no connection.
    bool Leave() {
        // Taken before Disconnect(), which ends the connection. If a handler has set hasEnded_, it
        // has also printed the reason, so only a server that never answered is reported here.
        const bool wasConnected = client_->IsConnected() && !hasEnded_;
        if (!wasConnected && !hasEnded_) Say("{0}: cannot connect: the server has not answered", name_);
        client_->Disconnect();
        return wasConnected;
    }
    bool HasEnded() const { return hasEnded_; }

private:
    AbsoluteSimulationFrame Frame() const { return client_->NetworkTime().ClientSimulationFrame(); }
    // A circle with a radius of 8 at 0.6 radians per second, so one round takes about 10.5 s. The
    // hash of the name shifts the start by 0 to 6.27 radians, which spreads walkers with different
    // names. A remainder of 157, for example, gives 1.57 radians and a start near (0, 0, 8).
    Vector3 Place(double time) const {
        const double angle = time * 0.6 + static_cast<double>(std::hash<std::string>()(name_) % 628) / 100;
        return {float(8 * std::cos(angle)), 0, float(8 * std::sin(angle))};
    }
    // The first call only sets the time. If it comes at 0.2 s, the first greeting goes out in the
    // first frame from 5.2 s on, which gives the others time to receive this avatar.
    void Greet(double time) {
        if (nextGreeting_ > 0)
            client_->SendCommand(avatar::Greeting("Hello from " + name_), MessageTarget::Other, avatar_);
        nextGreeting_ = time + 5;
    }
    // As in Greet(), the first call prints nothing. It clears the counters, so traffic from before
    // it is left out and each report covers about 5 s. The division drops fractions: 1203 bytes
    // are shown as 240 per second.
    void Report(double time) {
        if (nextReport_ > 0) {
            std::string places;
            others_.ForEach([&](const avatar::Avatar& other) { places += " " + other.ToString(); });
            Say("{0}: ping {1} ms, {2} bytes in and {3} out per second;{4}", name_,
                client_->Ping().AverageRoundTripMs(), octetsIn_ / 5, octetsOut_ / 5,
                places.empty() ? " alone" : places);
        }
        octetsIn_ = octetsOut_ = 0;
        nextReport_ = time + 5;
    }

    std::string name_;
    std::shared_ptr<ClientCore> client_;
    avatar::Crowd others_;
    Entity avatar_;
    // In seconds of the time passed to Update(); 0 means that the first call is still to come.
    double nextGreeting_ = 0, nextReport_ = 0;
    int64_t octetsIn_ = 0, octetsOut_ = 0;
    int32_t frame_ = 0;
    bool hasEnded_ = false;
    // Declared last and so destroyed first, while the client and the state that the handlers use
    // still exist.
    Subscriptions subscriptions_;
};

/// Returns the exit code: 1 if the client could not connect or was disconnected early.
int Walk(const std::string& name, const EndpointData& endpoint, TransportType transport, double seconds) {
    Walker walker(name, transport);
    walker.Connect(endpoint);
    const auto start = Clock::now();
    // The deadline moves by a fixed step from the start, not from the end of the last frame. After
    // a slow frame the sleep returns at once until the loop has caught up, so the average stays at
    // 60 frames a second.
    for (auto next = start; !Program::IsStopping() && !walker.HasEnded(); std::this_thread::sleep_until(next)) {
        // Measured, not counted in frames, so a delay does not slow the walker down.
        const double time = std::chrono::duration<double>(Clock::now() - start).count();
        if (seconds > 0 && time >= seconds) break;
        walker.Update(time);
        next += std::chrono::microseconds(16'667);
    }
    return walker.Leave() ? 0 : 1;
}

}  // namespace

int main() {
    std::string name = "Nobody";
    double seconds = 0;
    bool usesTcp = false;
    EndpointData endpoint;
    endpoint.region = EndpointData::LocalRegion;

    Program program("A minimal client that walks in a circle, greets other clients and prints what it sees.");
    program.Option("--name NAME", "the name that other clients see", name)
        .Option("--seconds N", "leave after N seconds", seconds)
        .Option("--host HOST", "the server's host (default: as in runtime.json)", endpoint.host)
        .Option("--port N", "the server's port (default: as in runtime.json)", endpoint.port, 1, 65535)
        .Option("--tcp", "do not try UDP first", usesTcp)
        .Option("--room-id N", "the room's id, on a rooms server", endpoint.roomId)
        .Option("--unique-room-id N", "the room's unique id, on a rooms server", endpoint.uniqueRoomId)
        .Option("--room-secret TEXT", "the room's secret, on a rooms server", endpoint.roomSecret)
        .Option("--token TEXT", "use this token instead of the local development token", endpoint.authToken)
        .Option("--region NAME", "the server's region", endpoint.region);
    return program.CatchStopSignals().Run([&] {
        SendConsoleToOutput();
        const ProjectSettings project(game_schema::definition);
        const RuntimeSettings& settings = project.Get();
        // The command line wins; the project's settings only fill in what is still empty or 0.
        if (endpoint.host.empty()) endpoint.host = settings.localHost;
        if (endpoint.port == 0) endpoint.port = settings.localWorldUDPPort;
        endpoint.customLocalToken = !endpoint.authToken.empty();
        return Walk(name, endpoint, usesTcp ? TransportType::TCPOnly : settings.transportType, seconds);
    });
}

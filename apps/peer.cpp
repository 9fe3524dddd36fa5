// uses: core

// A player without a game: connects to a replication server, walks in a circle, greets, and tells what it sees.
//   peer --name Anna --host 127.0.0.1 --port 32001 --seconds 30

#include <cmath>
#include <csignal>
#include <cstdio>
#include <thread>

#include "avatar.h"
#include "core/client_core.h"
#include "foundation/command_line.h"
#include "foundation/tasks/main_thread.h"
#include "output.h"
#include "wire/transports/transport_factory.h"

using namespace tessary;
using Clock = std::chrono::steady_clock;

namespace {

volatile std::sig_atomic_t isStopping = 0;

std::string Option(std::string_view name, std::string otherwise) {
    return CommandLine::FindValue(name).value_or(std::move(otherwise));
}

/// Writes a line for people.
template <class... Args>
void Say(std::string_view pattern, const Args&... args) {
    std::printf("%s\n", Format(pattern, args...).c_str());
    std::fflush(stdout);
}

class Walker {
public:
    Walker(std::string name, TransportType transport) : name_(std::move(name)) {
        ClientOptions options;
        options.transportFactory =
            std::make_shared<DefaultTransportFactory>(transport, TransportConfiguration::Default);
        options.makeLocalToken = avatar::MakeLocalToken;
        client_ = ClientCore::Create(Log::GetLogger("peer"), std::move(options));
        const auto listen = [this](auto& event, auto handler) { subscriptions_.push_back(event.Subscribe(handler)); };
        listen(client_->OnConnected, [this](ClientID id) {
            Say("{0}: connected as client {1} over {2}", name_, id, client_->DebugGetTransportDescription());
            std::vector<ComponentRecord> records = avatar::Records(name_, Place(0), Frame());
            avatar_ = client_->CreateEntity(records);
        });
        listen(client_->OnConnectionError,
               [this](const ConnectionException& e) { Say("{0}: {1}", name_, e.Message()); });
        listen(client_->OnDisconnected, [this](ConnectionCloseReason reason) {
            Say("{0}: disconnected, {1}", name_, reason);
            hasEnded_ = true;
        });
        listen(client_->OnEntityCreated, [this](Entity entity, IncomingEntityUpdate& update) {
            others_.Read(entity, update.Components);
            if (const avatar::Avatar* other = others_.Find(entity)) Say("{0}: sees {1} come", name_, *other);
        });
        listen(client_->OnEntityUpdated,
               [this](Entity entity, IncomingEntityUpdate& update) { others_.Read(entity, update.Components); });
        listen(client_->OnEntityDestroyed, [this](Entity entity, DestroyReason) {
            if (const avatar::Avatar* other = others_.Find(entity)) Say("{0}: sees {1} leave", name_, other->name);
            others_.Remove(entity);
        });
        listen(client_->OnCommand, [this](const CommandRecord& command, MessageTarget, Entity entity) {
            const avatar::Avatar* other = others_.Find(entity);
            if (const auto greeting = avatar::ReadGreeting(command))
                Say("{0}: hears {1} say \"{2}\"", name_, other ? other->name : "somebody", *greeting);
        });
    }

    void Connect(const EndpointData& endpoint) { client_->Connect(endpoint); }

    /// One frame, 60 times a second.
    void Update(double time) {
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
        client_->Stats().Flush(++frame_, 1.0 / 60);
        const SimpleStats &in = client_->Stats().FetchSimpleInStats(), &out = client_->Stats().FetchSimpleOutStats();
        octetsIn_ += in.OctetTotalSize;
        octetsOut_ += out.OctetTotalSize;
    }
    void Disconnect() { client_->Disconnect(); }
    bool HasEnded() const { return hasEnded_; }

private:
    AbsoluteSimulationFrame Frame() const { return client_->NetworkTime().ClientSimulationFrame(); }
    Vector3 Place(double time) const {
        const double angle = time * 0.6 + static_cast<double>(std::hash<std::string>()(name_) % 628) / 100;
        return {float(8 * std::cos(angle)), 0, float(8 * std::sin(angle))};
    }
    void Greet(double time) {
        if (nextGreeting_ > 0)
            client_->SendCommand(avatar::Greeting("Hello from " + name_), MessageTarget::Other, avatar_);
        nextGreeting_ = time + 5;
    }
    void Report(double time) {
        if (nextReport_ > 0) {
            std::string places;
            others_.ForEach([&](const avatar::Avatar& other) { places += " " + other.ToString(); });
            Say("{0}: ping {1} ms, {2} octets in and {3} out per second;{4}", name_,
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
    double nextGreeting_ = 0, nextReport_ = 0;
    int64_t octetsIn_ = 0, octetsOut_ = 0;
    int32_t frame_ = 0;
    bool hasEnded_ = false;
    std::vector<Subscription> subscriptions_;
};

}  // namespace

int main() {
    for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, [](int) { isStopping = 1; });
    SendConsoleToOutput();
    try {
        const std::vector<std::string>& arguments = CommandLine::Arguments();
        const bool usesTcp = std::ranges::find(arguments, "--tcp") != arguments.end();
        EndpointData endpoint;
        endpoint.host = Option("--host", "127.0.0.1");
        endpoint.port = ParseInteger<int32_t>(Option("--port", "32001")).value_or(0);
        endpoint.roomId = ParseInteger<uint16_t>(Option("--room-id", "0")).value_or(0);
        endpoint.uniqueRoomId = ParseInteger<uint64_t>(Option("--unique-room-id", "0")).value_or(0);
        endpoint.roomSecret = Option("--room-secret", "");
        endpoint.authToken = Option("--token", "");
        endpoint.customLocalToken = !endpoint.authToken.empty();
        endpoint.region = Option("--region", std::string(EndpointData::LocalRegion));
        endpoint.schemaId = Definition::schemaId;
        const double seconds = ParseDouble(Option("--seconds", "0")).value_or(0);

        Walker walker(Option("--name", "Nobody"), usesTcp ? TransportType::TCPOnly : TransportType::UDPWithTCPFallback);
        walker.Connect(endpoint);
        const auto start = Clock::now();
        for (auto next = start; !isStopping && !walker.HasEnded(); std::this_thread::sleep_until(next)) {
            const double time = std::chrono::duration<double>(Clock::now() - start).count();
            if (seconds > 0 && time >= seconds) break;
            walker.Update(time);
            next += std::chrono::microseconds(16'667);
        }
        const bool wasDropped = walker.HasEnded();
        walker.Disconnect();
        return wasDropped ? 1 : 0;
    } catch (const std::exception& exception) {
        std::fprintf(stderr, "%s\n", exception.what());
        return 1;
    }
}

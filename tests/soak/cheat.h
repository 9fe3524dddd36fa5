#pragma once

#include <functional>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "local/replication/rate_limiter.h"
#include "tests/support/world.h"

namespace tessary::game {

/// The name of the game's method that a command calls, without its class. For other commands, the type's name.
std::string_view MethodOf(const CommandType& type);

/// A client without a toolkit that sends random, well-formed messages to do harm. Every few seconds it changes what it
/// sends and how fast, and it reconnects when it is thrown out.
class Cheat {
public:
    static constexpr std::string_view Signature = "CHEAT";         ///< in all its strings except those for signing in
    static constexpr std::string_view ForgedLine = "\nFORGED";     ///< in most of its strings
    static constexpr std::string_view Quest = "quest#New Places";  ///< the honest players have it too
    static constexpr int AccountCount = 60;
    static constexpr std::string_view Password = "password";
    static std::string Email(int account) { return Format("cheat{0}@x", account); }

    /// The world must outlive the cheat.
    Cheat(local::World& world, uint32_t seed);
    /// Disconnects, or just stops sending.
    ~Cheat();

    /// Call it once in each frame.
    void Act();

private:
    using Action = void (Cheat::*)();
    struct Mood {
        int frames = 0;
        double actionsPerFrame = 0;
        std::vector<Action> actions;
        std::string_view favouriteRequest;  ///< empty for any
        bool isCareful = false;             ///< whether it stays within its allowance
        int framesPerPacket = 1;            ///< more than 1 makes it acknowledge slowly
    };

    void ChangeMood();
    void Reconnect();
    void RemoveClient();
    void Prepare();

    void SendAnyCommand();
    void SendFittingCommand();
    void SendRequest();
    void SignInAnew();
    void CreateEntity();
    void ChangeEntity();
    void DestroyEntity();
    void LinkEntity();
    void MoveAuthority();

    void Request(std::string_view method);
    void CreateTrainer();
    void Send(CommandRecord command, Entity target, MessageTarget routing);
    bool MaySpend(double cost);

    CommandRecord RandomCommand(const CommandType& type);
    ComponentRecord RandomRecord(const ComponentType& type);
    ComponentRecord RandomRecord();
    template <class T>
    T RandomValue();
    Vector3 SomePlace();
    Entity RandomEntity(const std::function<bool(Entity)>& fits = {});
    Entity RandomEntityOf(std::string_view templateId);
    Entity RandomOwnEntity();
    size_t Below(size_t limit) { return random_() % limit; }
    bool OneIn(size_t count) { return Below(count) == 0; }
    template <class T>
    T OneOf(std::initializer_list<T> values) {
        return values.begin()[Below(values.size())];
    }
    AbsoluteSimulationFrame Now() const { return client_->core->NetworkTime().ClientSimulationFrame(); }

    local::World& world_;
    std::mt19937 random_;
    /// Each seed keeps half of them.
    std::vector<Action> actions_{&Cheat::SendAnyCommand, &Cheat::SendFittingCommand, &Cheat::SendRequest,
                                 &Cheat::SignInAnew,     &Cheat::CreateEntity,       &Cheat::ChangeEntity,
                                 &Cheat::DestroyEntity,  &Cheat::LinkEntity,         &Cheat::MoveAuthority};
    Mood mood_;
    double actionsDue_ = 0;

    // For the current connection.
    local::TestClient* client_ = nullptr;
    std::optional<local::RateLimiter> allowance_;
    Entity trainer_, newest_;
    std::optional<int> framesSinceLogin_;
};

}  // namespace tessary::game

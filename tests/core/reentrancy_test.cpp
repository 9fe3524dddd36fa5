/*
 * Lets a handler of each event disconnect, reconnect, destroy entities, delete the client or
 * throw, while the client is still in the middle of raising that event. For each pair of event and
 * action, a new client goes through Live, which drives it from connecting to the server's
 * farewell, and then through ExpectCleanStart if it still exists. Since an action can end the
 * connection or the client at any step, Live goes through Try and TrySlot, which also swallow the
 * exceptions of handlers. A second test swaps the connection during the receipt of a packet.
 */
#include "tests/core/client_fixture.h"

namespace tessary {
namespace {

using Action = std::function<void()>;

/// Subscribes an action to one event, whatever the event tells.
template <auto Member>
Subscription On(ClientCore& core, const Action& action) {
    // The handler keeps its own copy of the action, because the caller may pass a temporary that
    // is gone once the subscription is made.
    return (core.*Member).Subscribe([action](auto&&...) { action(); });
}
template <auto Member>
Subscription OnClock(ClientCore& core, const Action& action) {
    return (core.NetworkTime().*Member).Subscribe([action](auto&&...) { action(); });
}

/// Subscribes an action to a jump of the clock during the connection, which arrives together with new entities.
Subscription OnClockJump(ClientCore& core, const Action& action) {
    // The first reset after subscribing is skipped: the exchange returns true once and false from
    // then on. The flag lives in the handler, hence the mutable lambda.
    return core.NetworkTime().OnTimeReset.Subscribe([action, isFirst = true]() mutable {
        if (!std::exchange(isFirst, false)) action();
    });
}

struct EventCase {
    std::string_view name;
    Subscription (*subscribe)(ClientCore&, const Action&);
};
constexpr EventCase allEvents[] = {
    {"endpoint", On<&ClientCore::OnConnectedEndpoint>},
    {"connected", On<&ClientCore::OnConnected>},
    {"disconnected", On<&ClientCore::OnDisconnected>},
    {"error", On<&ClientCore::OnConnectionError>},
    {"created", On<&ClientCore::OnEntityCreated>},
    {"updated", On<&ClientCore::OnEntityUpdated>},
    {"destroyed", On<&ClientCore::OnEntityDestroyed>},
    {"command", On<&ClientCore::OnCommand>},
    {"authority requested", On<&ClientCore::OnAuthorityRequested>},
    {"authority refused", On<&ClientCore::OnAuthorityRequestRejected>},
    {"authority", On<&ClientCore::OnAuthorityChange>},
    {"authority transferred", On<&ClientCore::OnAuthorityTransferred>},
    {"scene", On<&ClientCore::OnSceneIndexChanged>},
    {"entity acknowledged", On<&ClientCore::DebugOnEntityAcked>},
    {"packet sent", On<&ClientCore::DebugOnPacketSent>},
    {"packet received", On<&ClientCore::DebugOnPacketReceived>},
    {"time reset", OnClock<&NetworkTime::OnTimeReset>},
    {"clock jump", OnClockJump},
    {"server frame", OnClock<&NetworkTime::OnServerSimulationFrameReceived>},
    {"fixed update", OnClock<&NetworkTime::OnFixedNetworkUpdate>},
};

/// Plays a connection in which every event happens, several times where it can.
class Reentrancy : public ClientFixture {
protected:
    /// Does something with the client, if it is still there and connected.
    template <class Step>
    void Try(Step step) {
        try {
            // Asked anew before each step, because an earlier step may have deleted core or closed
            // its connection.
            if (core && core->IsConnected()) step();
        } catch (const Exception&) {
            // handlers may throw
        }
    }
    void TrySlot() {
        try {
            Slot();
        } catch (const Exception&) {
        }
    }
    void ServerCreates(uint16_t index, AuthorityType authority) {
        const Entity entity(index, 0, Entity::Relative);
        // Set before the entity is created, so that Describe finds the authority when the server
        // writes the update.
        server->Authority.Set(entity, authority);
        ComponentRecord records[] = {Component(number, index), Component(position, {})};
        server->Out.CreateEntity(entity, records);
    }

    void Live() {
        core->Connect(Endpoint());
        for (int i = 0; i < 3; ++i) TrySlot();
        std::vector<Entity> own;
        Try([&] {
            for (int i = 0; i < 4; ++i) {
                ComponentRecord records[] = {Component(number, i)};
                own.push_back(core->CreateEntity(records, i == 3));
            }
        });
        for (uint16_t index = 10; index < 14; ++index) ServerCreates(index, AuthorityType::None);
        // The jump follows the creation of entities 10 to 13 without a slot in between, which
        // brings about the case that OnClockJump waits for.
        frame = frame.Frame + 1000;
        for (int i = 0; i < 4; ++i) TrySlot();

        const std::vector<uint16_t> indices{10, 11, 12};
        for (const uint16_t index : indices) {
            const Entity entity(index, 0, Entity::Relative);
            // These entities were created without authority, so the update brings a change from
            // None to Full.
            server->Authority.Set(entity, AuthorityType::Full);
            ComponentRecord records[] = {Component(number, 1)};
            server->Out.UpdateEntity(entity, records);
            // Three entities, two channels and four commands make 24 commands, so most handlers of
            // commands are called again after the action has run.
            for (const ChannelID channel : {ChannelID::Default, ChannelID::Ordered}) {
                CommandRecord commands[] = {Definition::CreateSceneIndexChangedCommand(entity, 1),
                                            Definition::CreateAuthorityRequest(entity, {}, AuthorityType::Full),
                                            Definition::CreateAuthorityTransfer(entity, {}, false, AuthorityType::Full),
                                            CommandRecord(FindCommand("PersistenceReady"), entity)};
                for (CommandRecord& command : commands) {
                    command.ChannelID = channel;
                    server->Out.PushCommand(command);
                }
            }
        }
        for (int i = 0; i < 3; ++i) TrySlot();
        Try([&] { core->SendAuthorityTransfer(own.at(0), ClientID(9), true, AuthorityType::Full); });
        // The time grows by 1 here, four times the FixedTimeStep of 0.25 that the test sets.
        Try([&] { core->NetworkTime().Step(now += 1); });
        for (int i = 0; i < 3; ++i) TrySlot();
        for (const uint16_t index : indices) server->Out.DestroyEntity({index, 0, Entity::Relative});
        for (int i = 0; i < 3; ++i) TrySlot();
        // Nothing else in Live ends the connection, so without this request a handler of the
        // disconnected event would not run.
        if (core && core->IsConnected()) server->SendControl(DisconnectRequest{ConnectionCloseReason::ServerHighLoad});
        for (int i = 0; i < 2; ++i) TrySlot();
    }

    /// Nothing of earlier connections is left.
    void ExpectCleanStart() {
        // Asks for IsDisconnected rather than IsConnected, because a client that reconnected late
        // may still be connecting.
        if (!core->IsDisconnected()) core->Disconnect();
        Connect();
        ComponentRecord records[] = {Component(number, 1)};
        // The client's first index must come up again, although Live has already created entities
        // of its own.
        EXPECT_EQ(core->CreateEntity(records), Entity(32768, 0, Entity::Relative));
        const Entity entity(10, 0, Entity::Relative);
        EXPECT_FALSE(core->EntityExists(entity));
        EXPECT_FALSE(core->HasAuthorityOverEntity(entity, AuthorityType::Input));
        ComponentRecord theirs[] = {Component(number, 77)};
        // Live gave entity 10 full authority, which would otherwise be sent along with the new
        // entity.
        server->Authority.Clear();
        server->Out.CreateEntity(entity, theirs);
        Slot(4);
        // The whole list is compared, so a late event of an earlier connection fails the test as
        // well.
        EXPECT_EQ(events, Lines{"created 10: 77"});
        EXPECT_EQ(server->Log, Lines{"Create 32768"});
    }

    double now = 0;
};

TEST_F(Reentrancy, HandlersMayDoAnything) {
    // The actions read core when they run, not when they are made, because each pair gets another
    // client.
    const std::pair<std::string_view, Action> actions[] = {
        {"disconnects", [this] { core->Disconnect(); }},
        {"reconnects",
         [this] {
             core->Disconnect();
             core->Connect(Endpoint());
         }},
        {"destroys all entities",
         [this] {
             // Covers the server's entities 10 to 13 and the client's own 32768 to 32771. Those
             // without state authority are left alone.
             for (const uint16_t first : {10, 32768})
                 for (uint16_t i = 0; i < 4; ++i) {
                     const Entity entity(first + i, 0, Entity::Relative);
                     if (core->HasAuthorityOverEntity(entity, AuthorityType::State)) core->DestroyEntity(entity);
                 }
         }},
        {"lets go", [this] { core.reset(); }},
        {"throws", [] { throw Exception("a handler"); }},
    };
    for (const auto& [event, subscribe] : allEvents) {
        for (const auto& [what, action] : actions) {
            SCOPED_TRACE(Format("a handler of '{0}' {1}", event, what));
            NewClient();
            core->NetworkTime().FixedTimeStep = 0.25;
            bool hasActed = false;
            const Subscription subscription = subscribe(*core, [&] {
                // The flag is set before the action runs, so events that the action itself raises
                // do not start it again.
                if (std::exchange(hasActed, true)) return;
                events.clear();
                action();
            });
            Live();
            EXPECT_TRUE(hasActed);
            if (what == "disconnects" || what == "lets go") {
                // The farewell may be reported after the list was cleared, so it is allowed. What
                // remains in the list must have come after the action.
                std::erase(events, "disconnected GracefulClose");
                EXPECT_EQ(events, Lines{});  // nothing more of the old connection
            }
            EXPECT_EQ(core == nullptr, what == "lets go");
            if (core) ExpectCleanStart();
        }
    }
}

TEST_F(Reentrancy, AnOldPacketCannotEndANewConnection) {
    Connect();
    Subscription subscription = core->DebugOnPacketReceived.Subscribe([&](int32_t) {
        core->Disconnect();
        core->Connect(Endpoint());
        // The exception leaves the handler when the new connection has already begun, so whoever
        // catches it must not close that one for it.
        throw Exception("a handler");
    });
    ServerCreates(10, AuthorityType::None);
    Slot(2);
    // Without this, the next packet would make the handler reconnect again.
    subscription.Reset();
    Slot(3);
    EXPECT_TRUE(core->IsConnected());
}

}  // namespace
}  // namespace tessary

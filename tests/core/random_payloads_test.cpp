/*
 * Feeds damaged payloads to a connected client and accepts a disconnect for invalid data as the
 * worst result. Two peers first talk to each other to record valid payloads; each round then
 * damages one of these, or makes up random bytes, and sends them behind intact headers.
 */
#include "tests/core/client_fixture.h"
#include "tests/support/random_input.h"

namespace tessary {
namespace {

class RandomPayloads : public ClientFixture {
protected:
    /// What a server says in its first packets: entities with all kinds of components, and every command.
    std::vector<std::vector<uint8_t>> ValidPayloads() {
        std::vector<std::vector<uint8_t>> payloads;
        Peer source(clock), listener(clock);
        uint16_t index = 0;
        const auto send = [&] {
            while (source.Out.Changes().HasChanges()) {
                source.Update(frame);
                listener.Receive(source.Sent.back());
                payloads.push_back(listener.LastPayload);
                listener.Update(frame);
                source.Receive(listener.Sent.back());
            }
        };
        std::vector<ComponentRecord> records;
        for (const ComponentType& type : songs::definition.ComponentTypes()) {
            records.emplace_back(type).ResetFrame(frame);
            // Ten components share an entity. The address of the last type marks the end of the
            // list, so that a remainder is sent too: 23 types would give entities of 10, 10 and 3.
            if (records.size() < 10 && &type != &songs::components.back()) continue;
            source.Out.CreateEntity({++index, 0, Entity::Relative}, records);
            records.clear();
        }
        send();
        for (const CommandType& type : songs::definition.CommandTypes()) {
            // Maps the type to an existing entity, 1 to index: with three entities, id 7 goes to 1
            // + 7 % 3 = 2.
            CommandRecord command(type, {static_cast<uint16_t>(1 + type.id % index), 0, Entity::Relative});
            command.ChannelID = type.id % 2 ? ChannelID::Ordered : ChannelID::Default;
            source.Out.PushCommand(command);
        }
        send();
        for (uint16_t i = 1; i <= index; ++i) source.Out.DestroyEntity({i, 0, Entity::Relative});
        send();
        return payloads;
    }
};

TEST_F(RandomPayloads, AtWorstDisconnect) {
    const auto valid = ValidPayloads();
    ASSERT_GE(valid.size(), 3u);
    RandomInput random;
    int disconnects = 0;
    for (int i = 0; i < 3'000; ++i) {
        if (!core->IsConnected()) Connect();
        std::vector<uint8_t> payload = random.Damaged(valid[random.Below(static_cast<uint32_t>(valid.size()))]);
        if (random.Below(4) == 0) {
            payload = random.Octets(1200);
            payload.insert(payload.begin(), random.Below(2) ? 0x20 : 0x28);
        }
        server->SendPayload(payload);
        Exchange();
        events.clear();
        Slot();
        if (core->IsConnected()) continue;
        ++disconnects;
        EXPECT_EQ(events.back(), "disconnected InvalidData");
    }
    // The bounds check the test itself: the damage must often be noticed, but must also often
    // leave a payload that the client accepts.
    EXPECT_GT(disconnects, 100);
    EXPECT_LT(disconnects, 2'900);
}

}  // namespace
}  // namespace tessary

/*
 * Checks that two peers agree after a network has lost, repeated and reordered their packets. A
 * Changer alters the sender's entities at random and records the expected result in State, while
 * two BadNetwork objects carry packets each way. All randomness comes from one generator, so a
 * seed fixes the whole run. Changes stop after 400 slots, the peers get time to catch up, and then
 * entities and commands are compared.
 */
#include <cstdlib>
#include <map>
#include <numeric>
#include <set>

#include "tests/core/peers.h"

namespace tessary {
namespace {

/// Loses, repeats, delays and reorders the packets of one direction.
class BadNetwork {
public:
    BadNetwork(Peer& from, Peer& to, std::mt19937& random) : from_(from), to_(to), random_(random) {}
    void Step(bool isBroken) {
        ++time_;
        for (; !from_.Sent.empty(); from_.Sent.pop_front()) {
            if (isBroken || Happens(20)) continue;
            // Each copy draws its own delay of 0 to 3 steps, and the map sorts by arrival. A
            // packet of step 9 with delay 3 thus arrives at 12, after one of step 10 with delay 0.
            for (int copies = Happens(10) ? 2 : 1; copies > 0; --copies)
                onTheWay_.emplace(time_ + random_() % 4, from_.Sent.front());
        }
        for (; !onTheWay_.empty() && onTheWay_.begin()->first <= time_; onTheWay_.erase(onTheWay_.begin()))
            to_.Receive(onTheWay_.begin()->second);
    }
    bool Happens(uint32_t percent) { return random_() % 100 < percent; }

private:
    Peer& from_;
    Peer& to_;
    std::mt19937& random_;
    std::multimap<int, std::vector<uint8_t>> onTheWay_;
    int time_ = 0;
};

/// The values of an entity, for comparing both sides.
std::string Describe(const ComponentChanges& state) {
    // The text follows the order of Updates(), so both sides must also list the components in the
    // same order to be equal.
    std::string text;
    for (const ComponentRecord& record : state.Updates()) {
        text += ToText(record.GetComponentType()) + ':';
        if (record.Type().id == position.type->id) text += ToText(record.Get(position));
        if (record.Type().id == number.type->id) text += ToText(record.Get(number));
        if (record.Type().id == parent.type->id) text += ToText(record.Get(parent));
        text += ' ';
    }
    return text;
}

/// Makes random changes on one side and keeps what the other side should end up with.
class Changer {
public:
    Changer(Peer& peer, std::mt19937& random) : peer_(peer), random_(random) {
        Create();  // this one stays, for commands
    }

    void Change(AbsoluteSimulationFrame frame) {
        const uint32_t what = random_() % 100;
        if (what < 15) {
            Create();
        } else if (what < 20 && State.Count() > 1) {
            // Skips position 0, whose entity the commands and parents refer to: with four
            // entities, 1 + random % 3 picks 1, 2 or 3.
            const Entity entity = State.At(1 + random_() % (State.Count() - 1)).entity;
            peer_.Out.DestroyEntity(entity);
            State.Remove(entity);
        } else if (what < 25) {
            auto& [entity, state] = State.At(random_() % State.Count());
            const uint32_t types[] = {number.type->id};
            peer_.Out.RemoveComponents(entity, types);
            state.Drop(number.type->id);
        } else if (what < 35) {
            // Both counters advance together, so one list of numbers later serves to check both
            // channels.
            Send(ChannelID::Ordered, Ordered);
            Send(ChannelID::Default, Unordered);
        } else {
            auto& [entity, state] = State.At(random_() % State.Count());
            std::vector<ComponentRecord> records;
            if (random_() % 2) records.push_back(Component(position, {float(random_() % 1000), 0, 0}, frame));
            if (random_() % 2) records.push_back(Component(number, static_cast<int32_t>(random_()), frame));
            if (random_() % 8 == 0) records.push_back(Component(parent, State.At(0).entity, frame));
            for (const ComponentRecord& record : records) state.Update(record);
            if (!records.empty()) peer_.Out.UpdateEntity(entity, records);
        }
    }

    EntityMap<ComponentChanges> State;
    int32_t Ordered = 0, Unordered = 0;

private:
    void Create() {
        const Entity entity(++lastIndex_, 0, Entity::Relative);
        ComponentRecord records[] = {Component(position, {1, 2, 3}), Component(number, lastIndex_)};
        for (const ComponentRecord& record : records) State[entity].Update(record);
        peer_.Out.CreateEntity(entity, records);
    }
    void Send(ChannelID channel, int32_t& count) {
        CommandRecord command = Definition::CreateSceneIndexChangedCommand(State.At(0).entity, count++);
        command.ChannelID = channel;
        peer_.Out.PushCommand(command);
    }

    Peer& peer_;
    std::mt19937& random_;
    uint16_t lastIndex_ = 0;
};

void Synchronise(uint32_t seed) {
    SCOPED_TRACE(Format("TESSARY_SEED={0} repeats this run", seed));
    std::mt19937 random(seed);
    const auto clock = std::make_shared<SettableClock>();
    Peer sender(clock), receiver(clock);
    // Of the seeds 1 to 40, the five multiples of 8 run with debug streams.
    sender.isTagged = seed % 8 == 0;
    BadNetwork there(sender, receiver, random), back(receiver, sender, random);
    Changer changer(sender, random);
    AbsoluteSimulationFrame frame = 1000;
    const auto step = [&](int slot) {
        frame = frame.Frame + 3;
        clock->now += std::chrono::milliseconds(50);
        sender.Update(frame);
        receiver.Update(frame);
        const bool isBroken = slot >= 100 && slot < 180;  // four seconds without a network
        there.Step(isBroken);
        back.Step(isBroken);
    };
    for (int slot = 0; slot < 400; ++slot) {
        for (uint32_t changes = random() % 8; changes > 0; --changes) changer.Change(frame);
        step(slot);
    }
    // 600 slots of 50 milliseconds give the peers thirty seconds to repeat what was lost.
    for (int slot = 400; slot < 1000; ++slot) step(slot);
    // Receive sets LastPayload for packets that are not control messages, so it stays empty if
    // only acknowledgements arrive in the last 20 slots.
    receiver.LastPayload.clear();
    for (int slot = 1000; slot < 1020; ++slot) step(slot);
    EXPECT_TRUE(receiver.LastPayload.empty());  // nothing is left to tell

    // The loop below visits the sender's entities only, so a surplus entity on the receiver shows
    // up just in this count.
    ASSERT_EQ(receiver.Entities.Count(), changer.State.Count());
    for (auto& [entity, state] : changer.State)
        ASSERT_EQ(Describe(receiver.Entities[entity]), Describe(state)) << entity.ToString();
    std::vector<int32_t> ordered;
    std::multiset<int32_t> unordered;
    for (const auto& [channel, count] : receiver.Commands)
        if (channel == ChannelID::Ordered)
            ordered.push_back(count);
        else
            unordered.insert(count);
    std::vector<int32_t> all(changer.Ordered);
    std::iota(all.begin(), all.end(), 0);
    // After three commands, the ordered channel must give exactly 0, 1, 2. The other may give 2,
    // 0, 1, but the multiset still reveals a lost or repeated one.
    EXPECT_EQ(ordered, all);
    EXPECT_EQ(unordered, std::multiset<int32_t>(all.begin(), all.end()));
}

TEST(Synchronisation, BothSidesAgreeAfterABadNetwork) {
    if (const char* seed = std::getenv("TESSARY_SEED")) return Synchronise(static_cast<uint32_t>(std::atoi(seed)));
    // Stops at the first seed that fails, so the log names the one to repeat.
    for (uint32_t seed = 1; seed <= 40 && !HasFailure(); ++seed) Synchronise(seed);
}

}  // namespace
}  // namespace tessary

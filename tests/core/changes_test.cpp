/*
 * Checks how entity changes and commands get from one peer to another in the same process when
 * packets are lost, delayed or too small. A test queues changes on the sender, Send turns them
 * into a packet, and the test passes that to Deliver or drops it. The sender learns of a loss
 * through Acknowledge, so a repeat that depends on the loss can come with the Send after it at the
 * earliest. Results are read from the sender's queue and from the receiver's Entities, Log and
 * Commands. Both peers share one clock, which stands still unless a test advances it.
 */
#include "tests/core/peers.h"

namespace tessary {
namespace {

constexpr Entity lamb(40000, 0, Entity::Relative), goat(40001, 0, Entity::Relative);

/// A sender whose packets the test delivers or loses one by one.
class Changes : public testing::Test {
protected:
    void Create(Entity entity, std::vector<ComponentRecord> records) { sender.Out.CreateEntity(entity, records); }
    // The first record has a parameter of its own, so a call needs at least one, and a call with a
    // vector picks the overload above.
    template <class... Records>
    void Create(Entity entity, ComponentRecord first, Records... records) {
        ComponentRecord list[] = {std::move(first), std::move(records)...};
        sender.Out.CreateEntity(entity, list);
    }
    template <class... Records>
    void Update(Entity entity, Records... records) {
        ComponentRecord list[] = {std::move(records)...};
        sender.Out.UpdateEntity(entity, list);
    }
    /// Sends one packet and keeps it back.
    std::vector<uint8_t> Send() {
        // Moves on by three frames and keeps the new frame for Acknowledge. The last packet is
        // returned, or an empty one if the peer sent nothing, and Sent is emptied, so a test loses
        // a packet by ignoring the result. If Update throws, Sent is not emptied here.
        sender.Update(frame = frame.Frame + 3);
        std::vector<uint8_t> packet = sender.Sent.empty() ? std::vector<uint8_t>() : sender.Sent.back();
        sender.Sent.clear();
        return packet;
    }
    void Deliver(const std::vector<uint8_t>& packet) {
        // The log then covers this packet alone. Commands and CommandTypes are not cleared here,
        // so their counts run on through a test.
        receiver.Log.clear();
        receiver.Receive(packet);
    }
    /// The receiver tells which packets it got.
    void Acknowledge() {
        // The reply is the receiver's next packet. back() relies on this Update having sent one,
        // since it must not be called on an empty container.
        receiver.Update(frame);
        sender.Receive(receiver.Sent.back());
        receiver.Sent.clear();
    }
    int32_t Number(Entity entity) {
        const ComponentRecord* record = receiver.Entities[entity].Find(number.type->id);
        return record ? record->Get(number) : -1;
    }

    // Has to stay above the peers: members are initialized in the order of their declaration, and
    // both peers take the clock.
    std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
    Peer sender{clock}, receiver{clock};
    AbsoluteSimulationFrame frame = 1000;
    using Lines = std::vector<std::string>;
};

TEST_F(Changes, UnsentEntitiesNeedNoDestroy) {
    Create(lamb, Component(number, 1));
    sender.Out.DestroyEntity(lamb);
    EXPECT_FALSE(sender.Out.Changes().HasChanges());

    Create(goat, Component(number, 1), Component(position, {}));
    const uint32_t types[] = {number.type->id};
    // The create has not left yet, so the removal takes the number out of it and one component of
    // the two arrives.
    sender.Out.RemoveComponents(goat, types);
    Deliver(Send());
    EXPECT_EQ(receiver.Entities[goat].Updates().size(), 1u);
    Acknowledge();

    sender.Out.DestroyEntity(goat);
    Deliver(Send());
    Acknowledge();
    Create(goat, Component(number, 1));  // the id has a second life
    // The first life ended with an acknowledged destroy and has no say here. This create has not
    // left, so its destroy cancels it and nothing remains to be sent.
    sender.Out.DestroyEntity(goat);
    EXPECT_FALSE(sender.Out.Changes().HasChangesFor(goat));
}

TEST_F(Changes, ALostCreateIsResentWithTheLatestState) {
    Create(lamb, Component(number, 1));
    Send();  // lost
    Update(lamb, Component(number, 2));
    Deliver(Send());
    EXPECT_TRUE(receiver.Log.empty());  // an update of an unknown entity waits
    Acknowledge();
    Deliver(Send());
    // The repeated create carries the 2, not the 1 that it first had. One line in the log means
    // that the update that waited is not reported separately.
    EXPECT_EQ(receiver.Log, Lines{"Create 40000"});
    EXPECT_EQ(Number(lamb), 2);
}

TEST_F(Changes, ADestroyIsSentAfterALostCreate) {
    Create(lamb, Component(number, 1));
    Send();  // lost
    sender.Out.DestroyEntity(lamb);
    EXPECT_FALSE(sender.Out.Changes().HasChanges());  // the create may still arrive
    sender.Out.DestroyEntity(lamb);                   // as for one that leaves a query twice
    EXPECT_GT(sender.Out.Changes().PriorityOf(lamb), 0);
    // The first acknowledgement shows that the packet with the create is missing. The further
    // rounds give whatever follows from that the time to be sent and acknowledged as well.
    for (int slot = 0; slot < 3; ++slot) {
        Deliver(Send());
        Acknowledge();
    }
    EXPECT_FALSE(sender.Out.Changes().HasChangesFor(lamb));  // else the id could not be used again
}

TEST_F(Changes, ARemovalReachesAPeerWithAnEarlierUpdate) {
    Create(lamb, Component(number, 1), Component(position, {}));
    Send();  // lost
    Update(lamb, Component(number, 2));
    Deliver(Send());  // waits there for the create
    Acknowledge();
    const uint32_t types[] = {number.type->id};
    // Leaving the number out of the repeated create would not be enough. The receiver still holds
    // the update with the 2, which would bring the number back as soon as the create arrives, so
    // the removal has to be sent too.
    sender.Out.RemoveComponents(lamb, types);
    Deliver(Send());
    EXPECT_TRUE(receiver.Entities[lamb].Find(position.type->id));
    EXPECT_FALSE(receiver.Entities[lamb].Find(number.type->id));
}

TEST_F(Changes, ALostUpdateDoesNotRestoreOldValues) {
    Create(lamb, Component(number, 1), Component(position, {1, 0, 0}));
    Deliver(Send());
    Acknowledge();
    Update(lamb, Component(number, 2), Component(position, {2, 0, 0}));
    Send();  // lost
    Update(lamb, Component(number, 3));
    Deliver(Send());
    // The sender now knows that the packet with number 2 and position 2 was lost and that number 3
    // arrived. The position has to be sent again, but the old number must not be, or it would
    // replace the 3.
    Acknowledge();
    Deliver(Send());
    EXPECT_EQ(Number(lamb), 3);
    EXPECT_EQ(receiver.Entities[lamb].Find(position.type->id)->Get(position), Vector3(2, 0, 0));
}

TEST_F(Changes, AParentLinkIsRepeatedUntilAcknowledged) {
    Create(lamb, Component(number, 1));
    Create(goat, Component(number, 1));
    Deliver(Send());
    Acknowledge();
    Update(lamb, Component(parent, goat));
    Send();  // lost, but the sender does not know yet
    // This update does not mention the parent. Its packet must carry the link all the same,
    // because the one before has not been acknowledged.
    Update(lamb, Component(number, 2));
    Deliver(Send());
    ASSERT_TRUE(receiver.Entities[lamb].Find(parent.type->id));
    EXPECT_EQ(receiver.Entities[lamb].Find(parent.type->id)->Get(parent), goat);

    // An update that waits behind others meanwhile has a copy of the link, which need not be repeated either.
    for (uint16_t index = 1; index <= 300; ++index)
        for (int time = 0; time < 2; ++time) Update(Entity(index, 0, Entity::Relative), Component(number, time));
    // The 300 other entities have two updates each and rank above this single one, so it does not
    // fit into the next packet; the 2 checked below confirms that. Meanwhile the packet with the
    // link is acknowledged.
    Update(lamb, Component(number, 3));
    Deliver(Send());
    ASSERT_EQ(Number(lamb), 2);
    Acknowledge();
    Deliver(Send());
    ASSERT_EQ(Number(lamb), 3);
    // Dropped on the receiving side alone, so that a further repeat would be seen: it would put
    // the parent back.
    receiver.Entities[lamb].Drop(parent.type->id);
    Update(lamb, Component(number, 4));
    for (int slot = 0; slot < 3; ++slot) Deliver(Send());
    EXPECT_EQ(Number(lamb), 4);
    EXPECT_FALSE(receiver.Entities[lamb].Find(parent.type->id));
}

TEST_F(Changes, ANewParentIsSentBeforeOtherCreates) {
    Create(lamb, Component(number, 1));
    Deliver(Send());
    for (uint16_t index = 1; index <= 1000; ++index) {
        Create(Entity(index, 0, Entity::Relative), Component(number, index));
        Update(Entity(index, 0, Entity::Relative), Component(number, 0));  // so that it ranks higher
    }
    Create(goat, Component(number, 1));
    // The goat has one change and the thousand others have two each, so by rank its create would
    // come after theirs. The link has to pull it forward, or lamb's update would still be waiting
    // for an unknown parent after two packets.
    Update(lamb, Component(parent, goat));
    for (int slot = 0; slot < 2; ++slot) Deliver(Send());
    EXPECT_EQ(receiver.Entities[lamb].TryGet(parent), goat);
}

TEST_F(Changes, ThePriorityOfAWaitingChangeGrows) {
    Create(lamb, Component(number, 1));
    Update(lamb, Component(number, 2));
    Update(lamb, Component(number, 3));
    EXPECT_EQ(sender.Out.Changes().PriorityOf(lamb), 102);
    EXPECT_NE(sender.Out.Changes().ToString().find("\tEntity: 40000 => Op: Create Prio: 102 Comps: "),
              std::string::npos);
    Deliver(Send());
    Acknowledge();
    sender.Out.DestroyEntity(lamb);
    EXPECT_EQ(sender.Out.Changes().PriorityOf(lamb), 1000);
    Send();  // lost
    Send();
    Deliver(Send());
    // The receiver got the third packet since the destroy, so the first one, which held it, counts
    // as lost and the destroy is queued again. Its priority does not start over at 1000 but has at
    // least doubled.
    Acknowledge();
    EXPECT_GE(sender.Out.Changes().PriorityOf(lamb), 2000);
}

/// A text field that takes 63 octets on the wire; so many of them fit into no packet.
std::vector<ComponentRecord> Texts(size_t count) {
    // Takes types in the order of the definition, so calls with the same count give the same list.
    // The result is shorter than count if the definition has too few such types.
    std::vector<ComponentRecord> records;
    for (const ComponentType& type : songs::definition.ComponentTypes()) {
        if (records.size() == count) break;
        if (type.fields.size() != 1 || type.fields[0].kind != KindOf<std::string_view>()) continue;
        ComponentRecord record(type);
        record.Set(record.FieldAt<std::string_view>(0), std::string(63, 'x'), 1);
        records.push_back(std::move(record));
    }
    return records;
}

TEST_F(Changes, ComponentsBeyondARecordFollowAsUpdates) {
    std::vector<ComponentRecord> many;  // their count has five bits
    // Five bits count to 31, so the 40 records are split: 31 go into the first packet and the
    // other 9 into the second.
    for (const ComponentType& type : std::span(builtin::componentTypes).subspan(18, 40)) many.emplace_back(type);
    Create(goat, std::move(many));
    Deliver(Send());
    EXPECT_EQ(receiver.Entities[goat].Count(), 31u);
    Deliver(Send());
    EXPECT_EQ(receiver.Entities[goat].Count(), 40u);

    Create(lamb, Texts(25));  // 1600 octets
    Send();                   // lost
    Deliver(Send());          // the rest waits there
    Acknowledge();
    Deliver(Send());
    const uint32_t last[] = {Texts(25).back().GetComponentType()};
    sender.Out.RemoveComponents(lamb, last);
    Deliver(Send());
    EXPECT_EQ(receiver.Entities[lamb].Count(), 24u);
}

TEST_F(Changes, RemovedComponentsStayRemovedWithALinkInFlight) {
    const auto types = std::span(builtin::componentTypes).subspan(18, 40);  // more than a record can remove
    const auto makeRecords = [&](size_t count) {
        std::vector<ComponentRecord> records;
        for (const ComponentType& type : types.first(count)) records.emplace_back(type);
        return records;
    };
    Create(goat, Component(number, 1));
    Create(lamb, makeRecords(40));
    for (int slot = 0; slot < 2; ++slot) Deliver(Send());
    Acknowledge();

    std::vector<ComponentRecord> moved = makeRecords(20);
    moved.push_back(Component(parent, goat));
    sender.Out.UpdateEntity(lamb, moved);
    // There is no Acknowledge here, so the 20 components and the link stay in flight. The link may
    // be repeated with the removals that follow, but the components must not come back with it;
    // the parent is the one component left.
    Deliver(Send());
    std::vector<uint32_t> ids;
    for (const ComponentType& type : types) ids.push_back(type.id);
    sender.Out.RemoveComponents(lamb, ids);
    for (int slot = 0; slot < 2; ++slot) Deliver(Send());
    EXPECT_EQ(receiver.Entities[lamb].Count(), 1u);

    // A link that follows in the next record is still repeated after the removals have been acknowledged.
    Acknowledge();
    std::vector<ComponentRecord> restored = makeRecords(40);
    sender.Out.UpdateEntity(lamb, restored);
    for (int slot = 0; slot < 2; ++slot) Deliver(Send());
    Acknowledge();
    receiver.Entities[lamb].Drop(parent.type->id);
    sender.Out.RemoveComponents(lamb, ids);
    Update(lamb, Component(parent, goat));
    Deliver(Send());
    // The removals have filled the first record and the link is still to come. If it were here
    // already, the rest of the test would show nothing.
    ASSERT_FALSE(receiver.Entities[lamb].Find(parent.type->id));
    Acknowledge();
    // This packet has the link. The acknowledgement above was for the record before it and must
    // not count for the link, so the next update has to bring it again.
    Send();  // lost
    Update(lamb, Component(number, 1));
    Deliver(Send());
    EXPECT_TRUE(receiver.Entities[lamb].Find(parent.type->id));
}

/// Many wide fields and a byte array; the last thing on the wire is a number of 32 bits.
std::vector<ComponentRecord> WideFields(size_t byteCount) {
    std::vector<ComponentRecord> records = Texts(8);
    const std::vector<uint8_t> bytes(byteCount);
    // The slice relies on a type's id being its index in the table: the first id + 1 types then
    // end with GenericFieldColor1.
    for (const ComponentType& type :
         std::span(builtin::componentTypes).first(FindComponent("GenericFieldColor1").id + 1)) {
        // A type that does not have exactly one field gets the kind bool, which is not in the list
        // below, and is skipped.
        const FieldKind kind = type.fields.size() == 1 ? type.fields[0].kind : KindOf<bool>();
        const FieldKind wide[] = {KindOf<Vector2>(), KindOf<Vector3>(),  KindOf<Quaternion>(), KindOf<Color>(),
                                  KindOf<int64_t>(), KindOf<uint64_t>(), KindOf<Octets>()};
        if (std::ranges::find(wide, kind) == std::end(wide)) continue;
        records.emplace_back(type).ResetFrame(1);
        if (kind == KindOf<Octets>()) records.back().Set(records.back().FieldAt<Octets>(0), bytes, 1);
    }
    return records;
}

TEST_F(Changes, ARecordOfAnySizeArrives) {
    for (int i = 0; i < 100; ++i) {  // across the size of a packet, an octet at a time
        Peer from(clock), to(clock);
        std::vector<ComponentRecord> records = WideFields(400 + i);
        from.Out.CreateEntity(lamb, records);
        from.Out.UpdateEntity(lamb, {});  // so that it goes first
        ComponentRecord small[] = {Component(number, 5)};
        from.Out.CreateEntity(goat, small);
        // No acknowledgement comes back, so three packets have to be enough without a repeat. The
        // goat follows the large record, and its arrival shows that the receiver could still read
        // what came after it.
        for (int slot = 0; slot < 3; ++slot) from.Update(frame);
        for (const auto& packet : from.Sent) to.Receive(packet);
        EXPECT_TRUE(to.Known.Contains(goat)) << i;
        EXPECT_EQ(to.Entities[lamb].Count(), WideFields(0).size()) << i;
    }
}

TEST_F(Changes, UnwritableChangesAreLoggedAndDropped) {
    ComponentRecord tooLong(FindComponent("GenericFieldBytes0"));
    tooLong.Set(tooLong.FieldAt<Octets>(0), std::vector<uint8_t>(600), 1);
    Create(lamb, std::move(tooLong));
    Create(goat, Component(number, 5));
    try {
        Send();
        FAIL();
    } catch (const SerializerException& exception) {
        EXPECT_EQ(exception.Section, "EcsWorldUpdate");
        EXPECT_EQ(exception.EntityId, lamb);
        EXPECT_EQ(exception.Message(), "GenericFieldBytes0 of entity 40000 cannot be sent");
        EXPECT_NE(
            exception.ToStringEx("Lamb").find("[PacketSection=EcsWorldUpdate, Entity=(40000, 'Lamb'), Component="),
            std::string::npos);
    }
    // The failed change has left the queue. If it had stayed, this Send would throw again and the
    // goat would not get through.
    Deliver(Send());
    EXPECT_EQ(Number(goat), 5);
}

TEST_F(Changes, AFailedSendLosesNothing) {
    Create(lamb, Component(number, 5));
    sender.Out.PushCommand(Definition::CreateSceneIndexChangedCommand(lamb, 9));
    sender.failsToSend = true;
    EXPECT_THROW(Send(), Exception);
    // The exception left Send before it could empty Sent. The failed packet still counts as one
    // that was sent, so its create and its command return by way of the acknowledgement that
    // reports it as lost. The single command at the end shows that it does not arrive twice.
    sender.Sent.clear();
    Deliver(Send());
    Acknowledge();  // reports the first packet as lost
    Deliver(Send());
    EXPECT_EQ(Number(lamb), 5);
    EXPECT_EQ(receiver.Commands.size(), 1u);
}

TEST_F(Changes, OrderedCommandsAreSentInABusyWorld) {
    Create(lamb, Component(number, 1));
    Deliver(Send());
    Acknowledge();
    for (int i = 0; i < 3; ++i) {
        const std::vector<uint8_t> data(100);
        CommandRecord command(FindCommand("GenericCommand"), lamb);
        command.Set(FindArgument<Octets>("GenericCommand", "commandData"), data);
        command.ChannelID = ChannelID::Ordered;
        sender.Out.PushCommand(command);
    }
    for (int slot = 0; slot < 10; ++slot) {
        // The updates are renewed in each slot, so no gap opens in the packets, and the commands
        // need a share of the space to arrive within ten slots.
        for (uint16_t index = 1; index < 400; ++index)  // more than a packet can carry
            Update(Entity(index, 0, Entity::Relative), Component(number, slot));
        Deliver(Send());
        Acknowledge();
    }
    EXPECT_EQ(receiver.CommandTypes.size(), 3u);
}

TEST_F(Changes, CommandsWaitForAnAuthorityTransfer) {
    Create(lamb, Component(number, 1));
    Deliver(Send());
    Acknowledge();
    std::vector<Entity> transferred;
    const Subscription subscription =
        sender.Out.OnAuthorityTransferred.Subscribe([&](Entity entity) { transferred.push_back(entity); });
    Update(lamb, Component(number, 2));
    // The update with the 2 still goes out, but later ones are refused. The command pushed next
    // must not overtake it and waits until it is acknowledged, which is also when the transfer is
    // announced.
    sender.Out.HoldChangesForEntity(lamb);
    sender.Out.PushCommand(Definition::CreateSceneIndexChangedCommand(lamb, 1));
    Update(lamb, Component(number, 3));  // refused
    Deliver(Send());
    EXPECT_TRUE(receiver.Commands.empty() && transferred.empty());
    Acknowledge();
    Deliver(Send());
    Deliver(Send());
    EXPECT_EQ(transferred.size(), 1u);
    EXPECT_EQ(receiver.Commands.size(), 1u);
    EXPECT_EQ(Number(lamb), 2);
}

TEST_F(Changes, UpdatesWaitForTheirReferences) {
    Create(goat, Component(number, 1));
    Create(lamb, Component(parent, goat));
    const std::vector<uint8_t> both = Send();
    Deliver(both);
    EXPECT_EQ(receiver.Log, (Lines{"Create 40001", "Create 40000"}));  // the parent first

    const Entity missing(40009, 0, Entity::Relative), child(40010, 0, Entity::Relative),
        grandchild(40011, 0, Entity::Relative);
    Create(child, Component(parent, missing));
    Create(grandchild, Component(parent, child));
    Update(goat, Component(parent, missing));
    Update(lamb, Component(parent, goat));
    Deliver(Send());
    EXPECT_EQ(receiver.Log, (Lines{"Update 40000"}));  // the goat is known, although its own update waits
    Create(missing, Component(number, 1));
    Deliver(Send());
    // The new entity frees three changes that waited: the child, the grandchild that waited for
    // the child, and the goat's update. With its own create that makes 1 + 3 = 4 lines.
    EXPECT_EQ(receiver.Log.size(), 4u);
    EXPECT_EQ(receiver.Log[0], "Create 40009");
}

TEST_F(Changes, NothingWaitsForADestroyedEntity) {
    // Its create has not left, a reference to it and a command have.
    Create(goat, Component(number, 1));
    sender.Out.ForgetChangesOf(goat);
    Create(lamb, Component(parent, goat));
    for (const Entity target : {goat, lamb}) {
        CommandRecord command = Definition::CreateSceneIndexChangedCommand(target, target.Index);
        command.ChannelID = ChannelID::Ordered;
        sender.Out.PushCommand(command);
    }
    Deliver(Send());
    Acknowledge();
    // The destroy tells the receiver to stop waiting for the goat. Lamb is then created with an
    // invalid parent, and the goat's command, which was first in order and held up lamb's, is
    // dropped.
    sender.Out.DestroyEntity(goat);
    Deliver(Send());
    EXPECT_EQ(receiver.Entities[lamb].TryGet(parent), Entity::InvalidRelative);
    EXPECT_EQ(receiver.Commands.size(), 1u);
}

TEST_F(Changes, CommandsArriveWithoutTheirDestroyedArguments) {
    Create(lamb, Component(number, 1));
    Deliver(Send());
    const auto name = [&](Entity entity) {
        CommandRecord command(FindCommand("GenericCommand"), lamb);
        command.Set(FindArgument<Entity>("GenericCommand", "entityParam1"), entity);
        sender.Out.PushCommand(command);
    };
    Create(goat, Component(number, 2));
    name(goat);
    sender.Out.DestroyEntity(goat);  // before its create is sent
    Deliver(Send());
    EXPECT_EQ(receiver.Commands.size(), 1u);

    const Entity hen(40002, 0, Entity::Relative);
    Create(hen, Component(number, 3));
    Deliver(Send());
    name(hen);
    Send();  // lost, and sent again after the destroy
    sender.Out.DestroyEntity(hen);
    Deliver(Send());
    Acknowledge();
    Deliver(Send());
    EXPECT_EQ(receiver.Commands.size(), 2u);
}

TEST_F(Changes, ATransferArrivesAfterItsUpdates) {
    Create(lamb, Component(number, 1));
    Deliver(Send());
    Update(lamb, Component(parent, goat));
    sender.Out.PushCommand(Definition::CreateAuthorityTransfer(lamb, ClientID(2), true, AuthorityType::Full));
    Deliver(Send());
    // Nine seconds exceed the five after which the last test of this fixture sees commands expire.
    // The transfer survives because it waits for an update of a known entity, whose link needs the
    // goat. Flush lets the receiver act on the new time without a packet.
    clock->now += std::chrono::seconds(9);
    receiver.In.Flush();
    EXPECT_TRUE(receiver.Commands.empty());
    Create(goat, Component(number, 1));
    Deliver(Send());
    EXPECT_EQ(receiver.Commands.size(), 1u);
}

TEST_F(Changes, CommandsForAnUnknownEntityExpire) {
    for (const ChannelID channel : {ChannelID::Default, ChannelID::Ordered}) {
        for (const Entity target : {goat, lamb}) {
            // The scene index is the index of the target, so the value that arrives tells whose
            // command it was.
            CommandRecord command = Definition::CreateSceneIndexChangedCommand(target, target.Index);
            command.ChannelID = channel;
            sender.Out.PushCommand(command);
        }
    }
    Create(lamb, Component(number, 1));
    Deliver(Send());
    using Commands = std::vector<std::pair<ChannelID, int32_t>>;
    EXPECT_EQ(receiver.Commands, (Commands{{ChannelID::Default, 40000}}));  // in order means: the first one blocks
    // The goat's commands have now waited too long and are given up, so its ordered one no longer
    // blocks lamb's. No 40001 appears in the list.
    clock->now += std::chrono::seconds(5);
    Update(lamb, Component(number, 2));
    Deliver(Send());
    EXPECT_EQ(receiver.Commands, (Commands{{ChannelID::Default, 40000}, {ChannelID::Ordered, 40000}}));
}

}  // namespace
}  // namespace tessary

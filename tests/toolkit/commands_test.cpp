/*
 * Sends commands between three games that share one object, and checks who runs them, with which
 * arguments and in which order. Herald records each call it receives, and the tests read and empty
 * these records after letting the network run. Many tests run twice, once with a baked script that
 * maps typed command records to methods, and once with bindings that are found by name and sent as
 * generic records. The definition and the script rows have to be registered before the object is
 * spawned. Refused or forged commands must leave the records empty and a matching problem in the
 * log.
 */
#include <random>

#include "core/client_core.h"
#include "engine/describe.h"
#include "tests/support/network_fixture.h"
#include "toolkit/impl.h"
#include "toolkit/shared_instances.h"
#include "toolkit/sync/baked_script.h"

namespace tessary {
namespace {

using engine::Ref;
using engine::SceneObject;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using enum MessageTarget;

/// Records the commands that it receives.
class Herald : public engine::Component {
public:
    using Thing = Ref<SceneObject>;

    // Each Mark applies to the field or method just before it. Think is described without a mark,
    // so it is known but is no command, and Dream is not described at all. Both serve as wrong
    // targets in the tests.
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Herald, Component>("Herald")
                                                  .Field<&Herald::volume>("volume")
                                                  .Mark(SyncAttribute{})
                                                  .Method<&Herald::Say>("Say", "text")
                                                  .Mark(CommandAttribute{})
                                                  .Method<&Herald::Hit>("Hit", "victim", "damage", "isCritical")
                                                  .Mark(CommandAttribute{})
                                                  .Method<&Herald::Buy>("Buy", "buyer", "id", "name", "coins", "amount")
                                                  .Mark(CommandAttribute{})
                                                  .Method<&Herald::Obey>("Obey")
                                                  .Mark(CommandAttribute{AuthorityOnly})
                                                  .Method<&Herald::Gather>("Gather", "a", "b", "c", "d", "e")
                                                  .Mark(CommandAttribute{})
                                                  .Method<&Herald::Store>("Store", "bytes")
                                                  .Mark(CommandAttribute{})
                                                  .Method<&Herald::Think>("Think");
        return info;
    }

    void Say(const std::string& text) { Receive(text); }
    void Hit(Thing victim, float damage, bool isCritical) {
        lastVictim = victim;
        Receive(Format("hit {0} {1}", damage, isCritical ? "hard" : "softly"));
    }
    // The reference may be null, which is written as "nobody" instead of being dereferenced.
    void Buy(Ref<TessarySync> buyer, const std::string& id, const std::string& name, int32_t coins, int32_t amount) {
        Receive(Format("{0} buys {1} {2} {3} {4}", buyer ? buyer->AssetId() : "nobody", id, name, coins, amount));
    }
    void Obey() { Receive("obey"); }
    void Gather(Thing, Thing, Thing, Thing, Thing) { Receive("gather"); }
    void Store(const std::vector<uint8_t>& bytes) { Receive(Format("{0} bytes", bytes.size())); }
    void Think() { Receive("think"); }
    void Dream() {}

    // Returns the records and leaves none behind, so each check sees only the commands since the
    // previous one.
    std::vector<std::string> Take() { return std::exchange(received_, {}); }

    int32_t volume = 0;
    Thing lastVictim;
    // Runs once, for the next command only, and has to be set again after that.
    std::function<void()> onReceived;

private:
    // Stores the text first, so a command counts as received even if the callback throws. The
    // callback is moved out before it runs, and no member is used afterwards, because it may
    // destroy this very object.
    void Receive(std::string text) {
        received_.push_back(std::move(text));
        if (onReceived) std::exchange(onReceived, {})();
    }
    std::vector<std::string> received_;
};

/// Describes a command of its base again, because it has a method of its own for it.
struct Crier : Herald {
    // Hides the method of the base rather than overriding it. The added mark shows which of the
    // two ran.
    void Say(const std::string& text) { Herald::Say(text + "!"); }
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info =
            engine::Describe<Crier, Herald>("Crier").Method<&Crier::Say>("Say", "text").Mark(CommandAttribute{});
        return info;
    }
};

namespace heralds {
constexpr auto say = Fields(Field<std::string_view>("text"));
// An object argument travels as the entity it belongs to, so each receiver can look up its own
// object for it.
constexpr auto hit = Fields(Field<Entity>("victim"), Field<float>("damage"), Field<bool>("isCritical"));
constexpr auto buy = Fields(Field<Entity>("buyer"), Field<std::string_view>("id"), Field<std::string_view>("name"),
                            Field<int32_t>("coins"), Field<int32_t>("amount"));
constexpr auto obey = Fields();
constexpr auto prey = Fields(Field<Entity>("prey"));
// Store and Gather have no record here, so a script cannot send them. For Buy, the sender has to
// own the entity in the first field, which is the buyer.
constexpr auto commands = GameTypes(std::to_array<CommandType>({
    {"_herald_Say", say, SentBy::Anybody},
    {"_herald_Hit", hit, SentBy::Anybody},
    {"_herald_Buy", buy, SentBy::OwnerOfFirstEntity},
    {"_herald_Obey", obey, SentBy::Anybody},
    {"_herald_SayToo", say, SentBy::Anybody},
    {"_hunter_Chase", prey, SentBy::Anybody},
    {"_hunter_Catch", prey, SentBy::Anybody},
}));
constexpr Definition definition{.commands = commands};

// The row for SayToo has to stay the last one, since Start cuts off exactly one row from the end
// when the object has a single herald.
constexpr BakedCommand rows[] = {
    {"herald", "Say", "Herald", "Say"},   {"herald", "Hit", "Herald", "Hit"},    {"herald", "Buy", "Herald", "Buy"},
    {"herald", "Obey", "Herald", "Obey"}, {"herald", "SayToo", "Herald", "Say"},  // only for objects with two heralds
};
}  // namespace heralds

/// Has overloads that take the same record, in either order.
struct Hunter : engine::Component {
    static const engine::ClassInfo& Class() {
        // Chase lists the overload for objects first and Catch the one for syncs, so a choice by
        // position would give different results for the two.
        static const engine::ClassInfo info = engine::Describe<Hunter, Component>("Hunter")
                                                  .Method<&Hunter::ChaseObject>("Chase", "prey")
                                                  .Method<&Hunter::ChaseSync>("Chase", "prey")
                                                  .Method<&Hunter::CatchSync>("Catch", "prey")
                                                  .Method<&Hunter::CatchObject>("Catch", "prey");
        return info;
    }
    void ChaseObject(Ref<SceneObject>) {}
    void ChaseSync(Ref<TessarySync>) {}
    void CatchObject(Ref<SceneObject>) {}
    void CatchSync(Ref<TessarySync>) {}
};

TEST(BakedScriptsTest, TheOrderOfOverloadsDoesNotMatter) {
    engine::RegisterClasses({&Hunter::Class()});
    engine::Engine engine;
    // Set before Register is called, because the rows name commands of this definition.
    engine.Get<SharedInstances>().definition = heralds::definition;
    BakedScripts& scripts = engine.Get<BakedScripts>();
    constexpr BakedCommand rows[] = {{"hunter", "Chase", "Hunter", "Chase"}, {"hunter", "Catch", "Hunter", "Catch"}};
    scripts.Register({.commands = rows});
    const auto commands = scripts.Find("TessarySync_hunter")->Commands();
    // Both commands end up with the overload that takes a sync, whether it was described first or
    // second.
    EXPECT_EQ(commands[0].method, Hunter::Class().FindMethod<&Hunter::ChaseSync>());
    EXPECT_EQ(commands[1].method, Hunter::Class().FindMethod<&Hunter::CatchSync>());
}

/// Anna holds a herald, of which Bert and Cleo have copies.
class HeraldTest : public NetworkTest {
protected:
    struct Peer {
        TestGame* game;
        Sync sync;
        Ref<Herald> herald;
    };

    HeraldTest() : NetworkTest({.definition = heralds::definition}) {}

    // Prepares the three peers in an order that matters: classes before the template that names
    // them, and script rows in each game before Anna spawns the herald. Anna gets the authority by
    // spawning it. The object parameter adds raw JSON to the template, and component selects the
    // class that sits on it.
    void Start(bool withScript, const std::string& object = {}, const std::string& component = "Herald") {
        engine::RegisterClasses({&Herald::Class(), &Crier::Class()});
        // Starts with a comma because it is appended to the lifetime setting in the same JSON
        // object.
        const std::string script = R"(, "usingReflection": false, "bakedScriptType": "TessarySync_herald")";
        // Persistent, so the entity remains without an owner when Anna disconnects, which a test
        // for orphaned objects needs.
        AddTemplate("herald", {.sync = R"("lifetimeType": "Persistent")" + (withScript ? script : ""),
                               .components = R"({"class": ")" + component + R"("})",
                               .object = object});
        AddTemplate("lamb");
        for (Peer* peer : {&anna, &bert, &cleo}) {
            peer->game = &Join();
            const std::span rows(heralds::rows);
            // Without extra JSON there is one herald and the last row is left out, so 4 of the 5
            // rows are registered.
            peer->game->engine->Get<BakedScripts>().Register(
                {.commands = object.empty() ? rows.first(rows.size() - 1) : rows});
        }
        anna.game->Spawn("herald");
        Run();
        for (Peer* peer : {&anna, &bert, &cleo}) {
            peer->sync = peer->game->First("herald");
            // Also finds a Crier, as that derives from Herald, so the tests can use the same
            // reference for both.
            peer->herald = peer->sync->GetObject().Get<Herald>();
        }
    }
    /// The initials of the peers that received a command, once for each command.
    std::string Receivers() {
        Run();
        std::string who;
        for (const auto& [initial, peer] : {std::pair('A', &anna), {'B', &bert}, {'C', &cleo}})
            if (peer->herald) who.append(peer->herald->Take().size(), initial);
        return who;
    }
    // The answer has already been computed when this is called. Receivers runs the network before
    // the log is read, so a command that was sent in spite of the answer would still be noticed.
    void ExpectRefused(bool answer, const std::string& logged) {
        SCOPED_TRACE(logged);
        EXPECT_FALSE(answer);
        EXPECT_EQ(Receivers(), "");
        EXPECT_THAT(TakeProblems(), testing::Contains(HasSubstr(logged)));
    }
    static bool Say(const Peer& peer, MessageTarget target, const std::string& text = "hello") {
        return peer.sync->SendCommand<&Herald::Say>(peer.herald, target, text);
    }
    /// Past the toolkit, as a peer can that means harm.
    void Forge(CommandRecord record, MessageTarget target = Other) {
        // Goes straight to the client and so skips the checks that SendCommand of the sync makes
        // on the sender's side. Whatever is refused then is refused by a receiver.
        bert.game->bridge->Client()->SendCommand(std::move(record), target, bert.sync->EntityID());
    }
    // Uses the identifier of the binding if Bert's herald has one by that name, and otherwise the
    // name itself, which makes it possible to send a record for something that does not exist.
    CommandRecord Generic(std::string_view bindingName, const std::vector<uint8_t>& data = {}) {
        const Binding* const binding = bert.sync->bindings.Find(*bert.herald, bindingName);
        return *Impl::CreateGenericCommand({}, binding ? binding->guid : bindingName, data, {}, bert.sync->GetLogger());
    }

    Peer anna, bert, cleo;
};

/// Once with a script and once by names.
class CommandsTest : public HeraldTest, public testing::WithParamInterface<bool> {};
// Gives the two runs readable names, with true standing for the script.
INSTANTIATE_TEST_SUITE_P(, CommandsTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Script" : "Names"; });

TEST_P(CommandsTest, EachTargetRunsOnceOnTheRightPeers) {
    Start(GetParam());
    // The authority is Anna in each row. Other leaves out the sender, so it is "BC" from Anna but
    // "AC" from Bert.
    const std::tuple<Peer*, MessageTarget, std::string> cases[] = {
        {&anna, AuthorityOnly, "A"}, {&anna, All, "ABC"}, {&anna, Other, "BC"},
        {&bert, AuthorityOnly, "A"}, {&bert, All, "ABC"}, {&bert, Other, "AC"}};
    for (const auto& [sender, target, who] : cases) {
        EXPECT_TRUE(Say(*sender, target));
        EXPECT_EQ(Receivers(), who) << ToText(target);
    }
    // A number outside the enumeration must be rejected and not treated as one of the targets.
    EXPECT_THROW(Say(anna, static_cast<MessageTarget>(3)), ArgumentOutOfRangeException);

    anna.game->bridge->Disconnect();
    // Anna still holds her object, so both targets run on it locally even without a connection.
    for (const MessageTarget target : {AuthorityOnly, All}) {
        EXPECT_TRUE(Say(anna, target));
        EXPECT_EQ(Receivers(), "A");
    }
    ExpectRefused(Say(anna, Other), "ToolkitCommandBridgeDisconnected");
    // Bert is still connected and has the object, but nobody has the authority since Anna left, so
    // there is no one to run the command.
    ExpectRefused(Say(bert, AuthorityOnly), "ToolkitCommandValidateAuthorityOrphaned");
}

TEST_P(CommandsTest, ObjectArgumentsReferToTheReceiversObjects) {
    Start(GetParam());
    const Sync lamb = bert.game->Spawn("lamb");
    Run();
    // The three sends use different forms: the method with a reference, the class with a name and
    // a list, and the method with the component itself. All have to reach the same method in the
    // order of sending.
    EXPECT_TRUE(bert.sync->SendOrderedCommand<&Herald::Hit>(bert.herald, All, lamb->GetObject(), 2.5f, true));
    EXPECT_TRUE(bert.sync->SendOrderedCommand<Herald>("Say", All, {std::string("größer")}));
    EXPECT_TRUE(bert.sync->SendOrderedCommand<&Herald::Say>(*bert.herald, All, ""));
    Run();
    for (const Peer& peer : {anna, bert}) {
        EXPECT_THAT(peer.herald->Take(), ElementsAre("hit 2.5 hard", "größer", ""));
        // Compares with the lamb of the receiver's own game. Sender and receiver never share an
        // object, only its entity.
        EXPECT_EQ(peer.herald->lastVictim.OrNull(), &peer.game->First("lamb")->GetObject());
    }
    // A null object is a valid argument and arrives as an empty reference.
    EXPECT_TRUE(bert.sync->SendCommand<&Herald::Hit>(bert.herald, AuthorityOnly, nullptr, 1.f, false));
    Run();
    EXPECT_THAT(anna.herald->Take(), ElementsAre("hit 1 softly"));
    EXPECT_FALSE(anna.herald->lastVictim);
}

TEST_P(CommandsTest, OrderedCommandsKeepTheirOrderOverABadNetwork) {
    Start(GetParam());
    // Each of the two games gets its own second argument, so their losses need not coincide.
    anna.game->Lose(0.2f, 1);
    bert.game->Lose(0.2f, 2);
    std::vector<std::string> sent;
    for (int i = 0; i < 60; ++i) {
        // The text is kept in the list as it is sent, so the final comparison finds commands that
        // are missing, doubled or swapped.
        bert.sync->SendOrderedCommand<&Herald::Say>(bert.herald, AuthorityOnly, sent.emplace_back(ToText(i)));
        RunFrame();
    }
    Run(4);
    EXPECT_EQ(anna.herald->Take(), sent);
}

TEST_P(CommandsTest, RefusedCommandsAreLoggedAndNotRun) {
    const bool withScript = GetParam();
    Start(withScript);
    TessarySync& sync = *anna.sync;
    // Without a script, several different mistakes end in this one message, because the binding is
    // simply not found.
    const std::string unknown = "ToolkitCommandSendReflectedBindings";
    ExpectRefused(sync.SendCommand<Herald>("Shout", All), withScript ? "No method by the name 'Shout'" : unknown);
    ExpectRefused(sync.SendCommand<&Herald::Think>(anna.herald, All),
                  withScript ? "has been marked as a command" : unknown);
    ExpectRefused(sync.SendCommand<&Herald::Dream>(anna.herald, All), "ToolkitSyncCommandInvalidName");
    // A number in place of the text. The script looks for a method with that signature and finds
    // none, while the bindings compare the argument types.
    ExpectRefused(sync.SendCommand<Herald>("Say", All, {3}), withScript
                                                                 ? "command Herald.Say(System.Int32) was not found"
                                                                 : "Expected System.String but got System.Int32");
    ExpectRefused(sync.SendCommand<Herald>("Say", All),
                  withScript ? "ToolkitCommandBakedSendMissing" : "Expected 1 but got 0");
    ExpectRefused(sync.SendCommand<&Herald::Say>(nullptr, All, ""), "ToolkitSyncCommandNonComponent");
    // A herald of the right class, but on Bert's object in another game, so Anna's sync does not
    // know it.
    ExpectRefused(sync.SendCommand<&Herald::Say>(bert.herald, All, ""), withScript ? "is not registered" : unknown);
    // Obey is marked for the authority only, so asking for a wider target is refused before
    // sending.
    ExpectRefused(sync.SendCommand<&Herald::Obey>(anna.herald, All), "ToolkitSyncCommandInvalidRouting");
    ExpectRefused(sync.SendCommand<&Herald::Hit>(anna.herald, All, anna.game->engine->Create("Stone"), 1.f, true),
                  "is not synchronized with the network");

    const Ref<SceneObject> self = sync.GetObject();
    ExpectRefused(sync.SendCommand<&Herald::Gather>(anna.herald, All, self, self, self, self, self),
                  withScript ? "Try rebuilding Network code" : "ToolkitGenericCommandSendMaxRefs");
    // The rest concerns generic records only, since no script row exists for Store.
    if (withScript) return;
    // Checks both sides of the limit: 510 bytes are refused and 509 arrive at all three peers.
    ExpectRefused(sync.SendCommand<&Herald::Store>(anna.herald, All, std::vector<uint8_t>(510)), "ByteArgTooLong");
    EXPECT_TRUE(sync.SendCommand<&Herald::Store>(anna.herald, All, std::vector<uint8_t>(509)));
    EXPECT_EQ(Receivers(), "ABC");
}

TEST_P(CommandsTest, ASenderCannotWidenTheRouting) {
    Start(GetParam());
    // Bert asks for all peers although the command is for the authority only. The receivers have
    // to check the target themselves, because the record did not pass the sender's check.
    Forge(GetParam() ? CommandRecord(FindCommand("_herald_Obey", heralds::commands)) : Generic("Obey"), All);
    EXPECT_EQ(Receivers(), "");
    EXPECT_THAT(TakeProblems(), AllOf(Not(IsEmpty()), Each(HasSubstr("Received message with invalid routing."))));
    EXPECT_TRUE(bert.sync->SendCommand<&Herald::Obey>(bert.herald, AuthorityOnly));
    EXPECT_EQ(Receivers(), "A");
}

TEST_P(CommandsTest, ACommandMayDestroyItsObject) {
    Start(GetParam());
    anna.herald->onReceived = [] { throw InvalidOperationException("hoarse"); };
    // The sender runs its own copy of the command directly, so the exception comes out of the
    // call. Only "A" is recorded, which shows that the local run comes before the sending.
    EXPECT_THROW(Say(anna, All), InvalidOperationException);
    EXPECT_EQ(Receivers(), "A");

    // The entity outlives a copy, so the others still receive the command.
    bert.herald->onReceived = [&] { engine::DestroyNow(bert.sync->GetObject()); };
    // Ends the connection while a command from it is still being handled.
    cleo.herald->onReceived = [&] { cleo.game->bridge->Disconnect(); };
    EXPECT_TRUE(Say(bert, All));
    Run();
    EXPECT_THAT(anna.herald->Take(), ElementsAre("hello"));
    EXPECT_FALSE(cleo.game->bridge->IsConnected());
    // Bert destroyed an object over which he has no authority, which is logged although it is
    // carried out.
    EXPECT_THAT(TakeProblems(), testing::Contains(HasSubstr("ToolkitSyncDestroyNonAuthority")));

    // The local run removes the bridge before anything is sent. The send that follows has to
    // notice this and answer false.
    anna.herald->onReceived = [&] { engine::DestroyNow(anna.game->bridge->GetObject()); };
    EXPECT_FALSE(Say(anna, All));
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("ToolkitGenericCommandSendNotExist")));
}

TEST_P(CommandsTest, SeveralReceiversMustBeRequested) {
    Start(GetParam(), R"("children": [{"name": "Page", "components": [{"class": "Herald"}]}])");
    const auto pageOf = [](const Peer& peer) {
        // Relies on Page being the first child, so the template must not put another one before
        // it.
        return peer.sync->GetTransform().Children()[0]->GetObject().Get<Herald>();
    };
    const std::string both = "both";
    // Names the class only, and both the object and its child have a Herald, so the receiver is
    // ambiguous.
    ExpectRefused(anna.sync->SendCommand<Herald>("Say", All, {both}),
                  GetParam() ? "bound to more than one component" : "- Page");
    // The call for children accepts several receivers and reaches the herald on the object as well
    // as the one on the page.
    EXPECT_TRUE(anna.sync->SendOrderedCommandToChildren<Herald>("Say", All, {both}));
    EXPECT_TRUE(anna.sync->SendOrderedCommand<&Herald::Say>(pageOf(anna), All, "page"));
    // Counts the heralds on the object itself. Each got "both" once, while "page" went to the
    // child alone.
    EXPECT_EQ(Receivers(), "ABC");
    for (const Peer& peer : {anna, bert}) EXPECT_THAT(pageOf(peer)->Take(), ElementsAre("both", "page"));
}

TEST_P(CommandsTest, ACommandThatADerivedClassDescribesAgainRunsOnce) {
    Start(GetParam(), {}, "Crier");
    EXPECT_TRUE(Say(anna, All));
    Run();
    // Say is described in the base and in the derived class. One entry with one mark shows that
    // only the derived method ran, and only once.
    for (const Peer& peer : {anna, bert, cleo}) EXPECT_THAT(peer.herald->Take(), ElementsAre("hello!"));
    EXPECT_TRUE(bert.sync->SendCommand<Crier>("Say", All, {std::string("hello")}));
    EXPECT_EQ(Receivers(), "ABC");
    EXPECT_EQ(anna.sync->usingReflection, !GetParam());
}

TEST_F(HeraldTest, NobodyCanBuyForAnotherPlayer) {
    Start(true);
    bert.game->Spawn("lamb");
    Run();
    const auto buy = [](const Peer& peer, const Sync& buyer) {
        return peer.sync->SendCommand<&Herald::Buy>(peer.herald, AuthorityOnly, buyer, "a1", "apple", -5, 2);
    };
    // The lamb is Bert's, so Anna may not name it as the buyer. A missing buyer is refused in the
    // same way, as it has no owner either.
    ExpectRefused(buy(anna, anna.game->First("lamb")), "no state authority");
    ExpectRefused(buy(anna, nullptr), "no state authority");
    EXPECT_TRUE(buy(anna, anna.sync));
    EXPECT_TRUE(buy(bert, bert.game->First("lamb")));
    Run();
    // The negative number arrives unchanged, so signed values survive the way through the record.
    EXPECT_THAT(anna.herald->Take(), ElementsAre("herald buys a1 apple -5 2", "lamb buys a1 apple -5 2"));

    // A generic record for an object that works with a script. No row handles it, so the method
    // does not run even though the binding exists.
    Forge(Generic("Say"), AuthorityOnly);
    EXPECT_EQ(Receivers(), "");
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("Unhandled command: Tessary.Generated.GenericCommand.")));
}

TEST_F(HeraldTest, ForgedCommandsAreLoggedWithoutTheirArguments) {
    Start(false);
    // A typed record for an object that works by names, so its receiver has no script to handle
    // it.
    CommandRecord foreign(FindCommand("_herald_Say", heralds::commands));
    foreign.Set(foreign.FieldAt<std::string_view>(0), "secret");
    // Each record fails at a later step than a sound one would: at the type of the record, the
    // name of the binding, its kind or the arguments. The line break in a name is replaced by a
    // question mark, so it cannot start a new line in the log.
    std::pair<CommandRecord, std::string> cases[] = {
        {std::move(foreign), "ToolkitGenericMessageReceiveUnknown"},
        {Generic("nowhere"), "ToolkitSyncCommandGenericNotFound"},
        {Generic("no\nwhere"), "no?where"},
        {Generic("volume"), "ToolkitSyncCommandUnexpectedBindingType"},
        {Generic("Hit", {0x80, 0x00}), "The method is not called"},
        {Generic("Gather", {0x00}), "The method is not called"},  // five objects, and the record has four
    };
    for (auto& [record, logged] : cases) {
        Forge(std::move(record), AuthorityOnly);
        EXPECT_EQ(Receivers(), "");
        EXPECT_THAT(TakeProblems(), ElementsAre(AllOf(HasSubstr(logged), Not(HasSubstr("secret")))));
    }

    // A fixed seed, so each run sends the same noise and a failure can be repeated.
    std::mt19937 random(1);
    size_t arrived = 0;
    // Counts arrivals before the outcome is known, which separates commands that were lost from
    // commands that were refused.
    subscriptions.Listen(anna.sync->NetworkCommandReceived, [&](Octets) { ++arrived; });
    for (int i = 0; i < 200; ++i) {
        std::vector<uint8_t> noise(random() % 24);
        for (uint8_t& octet : noise) octet = static_cast<uint8_t>(random());
        // Cycles through four methods, so each gets 50 of the 200 records, with 0 to 23 random
        // bytes as arguments.
        Forge(Generic(std::array{"Say", "Hit", "Buy", "Store"}[i % 4], noise), AuthorityOnly);
        RunFrame();
    }
    Run();
    EXPECT_EQ(arrived, 200u);
    const std::vector<std::string> problems = TakeProblems();
    // Some noise happens to be valid and runs. Each record must either run or be logged once, so
    // the two numbers add up to 200.
    EXPECT_EQ(anna.herald->Take().size() + problems.size(), 200u);
    EXPECT_THAT(problems, Each(HasSubstr("The method is not called")));
}

TEST_F(HeraldTest, AnObjectOutsideTheSchemaRefusesCommands) {
    engine::RegisterClasses({&Herald::Class()});
    AddTemplate("herald", {.components = R"({"class": "Herald"})"});
    TestGame& game = Join();
    // Changed after the join but before the spawn, so the new object already finds itself
    // excluded.
    game.Config("herald").IncludeInSchema = false;
    const Sync sync = game.Spawn("herald");
    // The game spawned the object itself and the target suits Obey, so the schema is the only
    // ground for refusing.
    EXPECT_FALSE(sync->SendCommand<&Herald::Obey>(sync->GetObject().Get<Herald>(), AuthorityOnly));
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("excluded from the schema")));
}

}  // namespace
}  // namespace tessary

/*
 * Checks the rows that say which members a template syncs and which commands it takes, and the
 * schema that belongs to them. A fixture builds one object per placement from the rows, spawns it
 * on a game server and looks at its copy on a client. The tests set members directly on the
 * components and compare both sides, or send commands and compare the text of what was heard with
 * the text of what was sent. Both games run in one process, so the hearing classes can write into
 * one shared list. The last two tests need no running game.
 */
#include "game/templates.h"

#include "engine/describe.h"
#include "engine_extras/looks/animator.h"
#include "game/classes.h"
#include "game/creatures/grovlin_controller.h"
#include "game/trainer/dialogue_sync.h"
#include "game_schema/definition.h"
#include "tests/support/game_fixture.h"
#include "toolkit/shared_instances.h"

namespace tessary::game {
namespace {

using engine::Ref;
using engine::SceneObject;
using testing::AllOf;
using testing::HasSubstr;

// Values as text, with an object as the id of its template, of which a test has one each.
std::string Told(const auto& value) { return ToText(value); }
// Rounded to hundredths, so that a value that lost a little precision on its way gives the same
// text: 2.004 and 2 both become 200.
std::string Told(const Vector3& value) { return ToText(glm::round(value * 100.0f)); }
// Two quaternions of opposite sign are the same rotation, so the text shows what the rotation does
// to a vector, whose three unequal lengths reveal a turn about either axis.
std::string Told(const Quaternion& value) { return Told(value * Vector3(1, 2, 3)); }
// A lost reference becomes "none" and so shows as a difference in a comparison. An object given
// here needs a TessarySync.
std::string Told(const Ref<SceneObject>& object) { return object ? object->Get<TessarySync>()->AssetId() : "none"; }
template <std::derived_from<engine::Component> T>
std::string Told(const Ref<T>& component) {
    // Goes by way of the object, so a reference to a Transform and one to its object give the same
    // text.
    return component ? Told(Ref<SceneObject>(component->GetObject())) : "none";
}

/// A value of each type that members and arguments have, which differs from the defaults and from number to number.
struct Samples {
    // The number 3 gives false, 3, 3.5, "text 3", the vector (3, 2, 3) and a turn by 3, and the
    // references lead to the other object whatever the number is. A bool has two values, so it
    // changes from one number to the next but is the same again for the one after.
    Samples(int32_t number, TessarySync& other)
        : values(number % 2 == 0, number, number + 0.5f, Format("text {0}", number), Vector3(number, 2, 3),
                 engine::FromEulerAngles({0, number, 0}), other.GetObject(), other, other.GetTransform()) {}

    /// With the value of that type.
    void Visit(const engine::ValueType* type, auto visit) const {
        // There is one valueType object per type, so comparing addresses is enough to tell the
        // types apart.
        const auto tryOne = [&]<class T>(const T& value) {
            if (type != &engine::valueType<T>) return false;
            visit(value);
            return true;
        };
        // The fold stops at the first type that fits, so visit runs at most once. When no type
        // fits it does not run, and the expectation fails with the name of the type.
        EXPECT_TRUE(std::apply([&](const auto&... all) { return (tryOne(all) || ...); }, values)) << type->fullName();
    }

    // The order must be that of the constructor's initialisers. If members or parameters get a new
    // type, it needs an entry here, or Visit fails for it.
    std::tuple<bool, int32_t, float, std::string, Vector3, Quaternion, Ref<SceneObject>, Ref<TessarySync>,
               Ref<engine::Transform>>
        values;
};

// Filled by the three hearing classes in the order in which calls arrive, on the server or on the
// client. It outlives a test, so a test that counts its entries has to clear it first.
std::vector<std::string> heardCommands;

// Writes the name and then the arguments with a blank before each, as in "AddExp 5". The command
// test builds its expected text in the same form, so the two have to change together.
void Hear(std::string call, const auto&... arguments) {
    heardCommands.push_back((call + ... + (" " + Told(arguments))));
}

using Text = const std::string&;
using Thing = Ref<SceneObject>;
using Synced = Ref<TessarySync>;

// Derives from the real service, so a row that names PlayerHandler still finds it by IsA. The part
// of the described name after "Hearing." must equal the last part of the real class name, since
// AddTemplateOf builds the name that way to look for a replacement.
struct HearingService : PlayerHandler {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<HearingService, PlayerHandler>("Hearing.PlayerHandler");
        return info;
    }
    void KillGrovlin(Thing a) override { Hear("KillGrovlin", a); }
    void RelocateCompanion(Thing a) override { Hear("RelocateCompanion", a); }
    void PlayerLogin(Thing a, Text b, Text c) override { Hear("PlayerLogin", a, b, c); }
    void SpawnCompanion(Thing a) override { Hear("SpawnCompanion", a); }
    void PickItem(Synced a, Synced b) override { Hear("PickItem", a, b); }
    void DropItem(Synced a, Text b) override { Hear("DropItem", a, b); }
    void BuyItem(Synced a, Text b, Text c, int32_t d, int32_t e) override { Hear("BuyItem", a, b, c, d, e); }
    void UpdateGrovlinStats(Thing a) override { Hear("UpdateGrovlinStats", a); }
    void UpdateQuestVariable(Synced a, Text b, Text c) override { Hear("UpdateQuestVariable", a, b, c); }
    void AbandonCompanionAuthority(Synced a, Synced b) override { Hear("AbandonCompanionAuthority", a, b); }
    void AddGvlExp(Synced a, int32_t b, int32_t c, bool d) override { Hear("AddGvlExp", a, b, c, d); }
};

// A command whose override did not reach Hear would leave the command test waiting for an entry
// until it gives up, so a command added to MPlayerController needs an override here as well.
struct HearingTrainer : MPlayerController {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info =
            engine::Describe<HearingTrainer, MPlayerController>("Hearing.MPlayerController");
        return info;
    }
    void AssignCompanion(Thing a) override { Hear("AssignCompanion", a); }
    void LoginError(Text a) override { Hear("LoginError", a); }
    void CompanionDied(const Vector3& a) override { Hear("CompanionDied", a); }
    void NewDamageEvent(Synced a, float b, bool c) override { Hear("NewDamageEvent", a, b, c); }
    void SetBattleUI() override { Hear("SetBattleUI"); }
    void Notify(Text a) override { Hear("Notify", a); }
    void SetQuestVariable(Text a, Text b) override { Hear("SetQuestVariable", a, b); }
    void TakeItemSuccess(Text a, Text b, int32_t c, bool d) override { Hear("TakeItemSuccess", a, b, c, d); }
    void ClearBattleUI(bool a) override { Hear("ClearBattleUI", a); }
    void AddStat(Synced a, Text b, float c, Thing d) override { Hear("AddStat", a, b, c, d); }
    void RemoveStat(Synced a, Text b, float c, Thing d) override { Hear("RemoveStat", a, b, c, d); }
    void UpdateCompanionExp(int32_t a, bool b) override { Hear("UpdateCompanionExp", a, b); }
    void SendFloatingSpheresToCompanionExpUI(Synced a) override { Hear("SendFloatingSpheresToCompanionExpUI", a); }
    void SendBattleMoveNotification(Text a, Text b, Text c) override { Hear("SendBattleMoveNotification", a, b, c); }
    void LoginSuccess(Text a, Text b, Text c) override { Hear("LoginSuccess", a, b, c); }
};

// AttackNow has three overloads: without an argument, with a number and with an object. Since Hear
// writes the arguments behind the name, the text also shows which of them was called.
struct HearingBrain : GrovlinController {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info =
            engine::Describe<HearingBrain, GrovlinController>("Hearing.GrovlinController");
        return info;
    }
    void AttackNow() override { Hear("AttackNow"); }
    void AttackNow(int32_t a) override { Hear("AttackNow", a); }
    void SetGrovlinTarget(Thing a) override { Hear("SetGrovlinTarget", a); }
    void SetPlayerTargetAndFollow() override { Hear("SetPlayerTargetAndFollow"); }
    void DestroyGrovlin(float a) override { Hear("DestroyGrovlin", a); }
    void AddExp(int32_t a) override { Hear("AddExp", a); }
    void AttackNow(Thing a) override { Hear("AttackNow", a); }
    void SetPlayerTarget() override { Hear("SetPlayerTarget"); }
};

/// One object of each template, made from its rows alone, on a game server and as a copy on a client.
class AllTemplatesTest : public GameTest {
protected:
    // The order matters. AddTemplateOf asks whether a hearing class is registered and would
    // otherwise put the real class into the template, and a template has to be written before it
    // can be spawned.
    AllTemplatesTest() {
        engine::RegisterClasses({&HearingService::Class(), &HearingTrainer::Class(), &HearingBrain::Class()});
        WriteContent("configs/registry", R"({"class": "Tessary.Toolkit.TessarySyncConfigRegistry"})");
        for (const BakedPlacement& row : TemplateRows().placements) AddTemplateOf(std::string(row.templateId));
        server = &AddGame();
        Connect(*server, ConnectionType::Simulator);
        client = &Join();
        client->engine->Create("Dialogue").Add<GvlDialogueSync>();  // a creature whose level rises looks for it
        for (const BakedPlacement& row : TemplateRows().placements) objects.push_back(server->Spawn(row.templateId));
        // Gives the spawned objects time to reach the client, where the tests look for their
        // copies.
        Run();
    }

    // Gathers what the rows of one template refer to and writes a template with just that. A
    // Transform or TextLabel row adds a child of its own and an Animator row an animator, while
    // another class is added once, however many rows name it.
    void AddTemplateOf(const std::string& id) {
        std::vector<std::string> components, children;
        std::set<std::string_view> classes;
        for (const BakedGroup& row : TemplateRows().groups) {
            if (row.templateId != id) continue;
            // The child serves both kinds of row, since an object with a TextLabel has a Transform
            // too.
            if (row.component.ends_with("Transform") || row.component.ends_with("TextLabel")) {
                children.push_back(R"({"name": "Child", "components": [{"class": "OrvelEngine.TextLabel"}]})");
            } else if (row.component.ends_with("Animator")) {
                components.push_back(AnimatorFor(Format("_{0}_{1}", id, row.record)));
            } else {
                classes.insert(row.component);
            }
        }
        // A component can take commands without syncing a member, and then no group names it.
        for (const BakedCommand& row : TemplateRows().commands)
            if (row.templateId == id) classes.insert(row.component);
        for (const std::string_view name : classes) {
            // Replaces what stands before the last dot, so "Some.Name.GrovlinController" becomes
            // "Hearing.GrovlinController". A name without a dot is kept whole, because npos + 1 is
            // 0.
            const std::string hearing = Format("Hearing.{0}", name.substr(name.rfind('.') + 1));
            // Written as disabled, so that it does not walk the object away from the values that a
            // test has set.
            const bool walks = name.ends_with("AnimalController");
            components.push_back(R"({"class": ")" + (engine::FindClass(hearing) ? hearing : std::string(name)) +
                                 (walks ? R"(", "enabled": false})" : "\"}"));
        }
        AddTemplate(id, {.sync = R"("usingReflection": false, "bakedScriptType": "TessarySync_)" + id + '"',
                         .components = tessary::Join(components, ", "),
                         .object = R"("children": [)" + tessary::Join(children, ", ") + "]"});
    }

    // Takes the parameters from the schema component with the given name, which must exist, and
    // sorts them by kind, since an animator lists integers, floats and bools apart. An integer
    // field named State becomes "State": 0.
    static std::string AnimatorFor(const std::string& record) {
        const auto list = [&](auto kind, std::string value) {
            std::vector<std::string> entries;
            for (const FieldSpec& field :
                 std::ranges::find(game_schema::components, record, &ComponentType::name)->fields)
                if (field.kind == kind) entries.push_back(Format("\"{0}\": {1}", field.name, value));
            return "{" + tessary::Join(entries, ", ") + "}";
        };
        return R"({"class": "OrvelEngine.Animator", "parameters": {"integers": )" + list(KindOf<int32_t>(), "0") +
               R"(, "floats": )" + list(KindOf<float>(), "0") + R"(, "bools": )" + list(KindOf<bool>(), "false") + "}}";
    }

    /// Found as the row says, not through the binding.
    static engine::Component& ComponentOf(const Sync& sync, const engine::ClassInfo& type, size_t occurrence) {
        // Counts among the components of the given type or of one derived from it, which lets a
        // hearing class answer for the real one. With fewer than the row asks for, at() throws.
        auto all = sync->GetObject().GetAll<engine::Component>(engine::Where::Children);
        std::erase_if(all, [&](const auto& component) { return !component->GetClass().IsA(type); });
        return *all.at(occurrence);
    }

    /// Sets the member when asked to, and tells what it holds.
    static std::string Access(const Sync& sync, const TessarySyncBaked::Member& member, const Samples& samples,
                              bool sets) {
        engine::Component& component = ComponentOf(sync, *member.component, member.occurrence);
        // The parameters of an animator are not described members but are found by the hash of
        // their name, so reading and writing take two different ways below.
        auto* const animator = dynamic_cast<engine::Animator*>(&component);
        const engine::Member* const described = animator ? nullptr : member.component->FindMember(member.name);
        // The binding is asked for the type of the value and nothing else. Reading through it as
        // well would hide a binding that leads to the wrong member.
        const auto binding = std::ranges::find(sync->bindings, member.id, &Binding::guid);
        std::string told;
        samples.Visit((*binding)->GetDescriptor()->valueType, [&]<class T>(const T& value) {
            if (described) {
                if (sets) described->Set(component, value);
                told = Told(described->Get<T>(component));
            } else if constexpr (engine::AnimatorValue<T>) {
                // Visit compiles this code for all nine sample types, so the condition above keeps
                // out those that an animator cannot hold.
                if (sets) animator->Set(engine::HashName(member.name), value);
                told = Told(animator->Get<T>(engine::HashName(member.name)));
            }
        });
        return told;
    }

    TestGame *server, *client;
    // The objects at the server, in the order of the placement rows. CopyOf finds the one at the
    // client that belongs to them.
    std::vector<Sync> objects;
};

TEST_F(AllTemplatesTest, EachMemberIsSyncedSeparately) {
    size_t count = 0, most = 0, ids = 0;
    for (const Sync& sync : objects) {
        count += sync->BakedScript()->Members().size();
        most = std::max(most, sync->BakedScript()->Members().size());
    }
    // A row lists its ids with blanks between them, so "a b c" counts as three members. The sum
    // must match what the scripts have made of the rows.
    for (const BakedPlacement& row : TemplateRows().placements) ids += Split(row.ids, ' ').size();
    for (const BakedGroup& row : TemplateRows().groups) ids += Split(row.ids, ' ').size();
    EXPECT_EQ(count, ids);

    // The n-th member of all templates at once. One that lands in another's place shows in the comparison of all.
    for (size_t place = 0; place < most; ++place) {
        // Serves for reading: without sets, Access uses the sample to find the type and ignores
        // its value.
        const Samples any(0, *objects.front());
        for (const Sync& sync : objects) {
            if (place >= sync->BakedScript()->Members().size()) continue;
            const TessarySyncBaked::Member& member = sync->BakedScript()->Members()[place];
            const std::string before = Access(sync, member, any, false);
            // Runs from 2 to 9 and starts again: place 0 gives 2, place 7 gives 9 and place 8
            // gives 2. Neighbouring places get different numbers, so two members that have changed
            // places do not look right by chance.
            const int32_t number = static_cast<int32_t>(place % 8 + 2);  // within all bounds
            // The sample may equal what the member holds, such as true for a bool that is true
            // already. The next number then turns it over, because without a change the comparison
            // would prove nothing about syncing.
            if (Access(sync, member, {number, *objects.back()}, true) == before) {
                EXPECT_NE(Access(sync, member, {number + 1, *objects.back()}, true), before) << member.name;
            }
        }
        Run(1.5);
        for (const Sync& sync : objects)
            for (const TessarySyncBaked::Member& member : sync->BakedScript()->Members())
                ASSERT_EQ(Access(CopyOf(sync, *client), member, any, false), Access(sync, member, any, false))
                    << sync->AssetId() << " " << member.name << " after place " << place;
    }
}

TEST_F(AllTemplatesTest, EachCommandCallsItsMethodWithItsArguments) {
    std::vector<std::string> sent;
    heardCommands.clear();
    int32_t number = 0;
    for (const Sync& sync : objects)
        for (const TessarySyncBaked::Command& command : sync->BakedScript()->Commands()) {
            // A deque leaves its elements where they are when it grows at the end, so references
            // to earlier samples stay valid until the command is sent.
            std::deque<Samples> samples;
            std::vector<engine::Argument> arguments;
            std::string call = command.method->name;
            // The number runs on over parameters and commands, so two numbers or texts in one call
            // differ and show when they are swapped. References change too, as the number also
            // picks the object.
            for (size_t i = 0; i < command.method->parameters.size(); ++i, ++number) {
                const engine::Method::Parameter& parameter = command.method->parameters[i];
                EXPECT_EQ(parameter.name, command.type->fields[i].name);
                samples.emplace_back(number, *objects[number % objects.size()])
                    .Visit(parameter.type, [&](const auto& value) {
                        arguments.emplace_back(value);
                        call += " " + Told(value);
                    });
            }
            sent.push_back(call);
            // Uses the class of the component that is really on the object, which is the hearing
            // one where there is one.
            EXPECT_TRUE(sync->SendCommand(ComponentOf(sync, *command.component, 0).GetClass(), command.method->name,
                                          MessageTarget::Other, std::span<const engine::Argument>(arguments)));
            // Waiting for one command before the next is sent fixes the order of the list, and a
            // failure names the command that did not arrive.
            ASSERT_TRUE(RunUntil([&] { return heardCommands.size() == sent.size(); })) << call;
        }
    EXPECT_EQ(sent.size(), TemplateRows().commands.size());
    EXPECT_EQ(heardCommands, sent);
}

TEST_F(AllTemplatesTest, AnimatorIntegersAreClampedOnlyOnRemoteCopies) {
    const auto animator = [](const TestGame* game) {
        return game->First(templates::russet)->GetObject().Get<engine::Animator>();
    };
    // The value 25 lies above the limit that the client's copy keeps to, so the copy shows 20
    // while the server still holds its 25.
    animator(server)->Set(engine::HashName("State"), 25);
    Run();
    EXPECT_EQ(animator(client)->Get<int32_t>(engine::HashName("State")), 20);
    EXPECT_EQ(animator(server)->Get<int32_t>(engine::HashName("State")), 25);
}

TEST(TemplateRowsTest, PlayersSendOnlyRequestsAndOrders) {
    using enum SentBy;
    // Goes by the method name, so the overloads of AttackNow share one entry. A creature's method
    // that is missing here is not checked.
    const std::map<std::string_view, SentBy> ofCreatures{
        {"AttackNow", Master},       {"SetPlayerTarget", Master},         {"SetPlayerTargetAndFollow", Master},
        {"AddExp", SimulatorOrHost}, {"DestroyGrovlin", SimulatorOrHost}, {"SetGrovlinTarget", SimulatorOrHost}};
    for (const BakedCommand& row : TemplateRows().commands) {
        SCOPED_TRACE(row.method);
        // The schema names a command type after the template and the id of the row, and it has to
        // contain one for each row.
        const CommandType& type = *game_schema::definition.FindCommandType(Format("_{0}_{1}", row.templateId, row.id));
        if (row.templateId == templates::playerService) {
            EXPECT_EQ(type.sentBy, OwnerOfFirstEntity);
            // The permission depends on who owns the first entity, so the first field has to be
            // one.
            EXPECT_EQ(type.fields[0].kind, KindOf<Entity>());
            // The two requests named here must cost at least 20 and the others at least 1, so that
            // none is free.
            EXPECT_GE(type.traits.cost, row.method == "PlayerLogin" || row.method == "SpawnCompanion" ? 20 : 1);
        } else if (row.templateId == templates::trainer || row.templateId == templates::spareTrainer) {
            EXPECT_EQ(type.sentBy, SimulatorOrHost);
        } else if (const auto known = ofCreatures.find(row.method); known != ofCreatures.end()) {
            EXPECT_EQ(type.sentBy, known->second);
        }
    }
}

TEST(TemplateRowsTest, AWrongRowStopsTheStartWithAnErrorNamingIt) {
    // The wrong rows below are copies of valid ones with one field changed, so the error can be
    // traced to that field.
    const BakedGroup group = TemplateRows().groups[1];
    const BakedCommand command = TemplateRows().commands[0];
    const BakedGroup noClass{group.templateId, group.record, "GrovlinIten", 0, group.ids};
    const BakedGroup noMember{group.templateId, group.record, "Owner", 0, group.ids};
    // The method itself exists on GrovlinController. The row is wrong because its id belongs to
    // another command.
    const BakedCommand noMethod{command.templateId, command.id, command.component, "DestroyGrovlin"};
    const std::tuple<BakedRows, std::string_view, std::string> cases[] = {
        {{.groups = {&noClass, 1}}, group.templateId, "no class GrovlinIten"},
        {{.groups = {&noMember, 1}}, group.templateId, "Owner has no public member taken"},
        {{.commands = {&noMethod, 1}}, command.templateId, "GrovlinController.DestroyGrovlin"}};
    // There is no fixture that registers classes here. Without them the cases would fail for want
    // of a class and not with the errors they expect.
    RegisterGameClasses();
    for (const auto& [rows, templateId, text] : cases) {
        // A new engine for each case keeps the rows of one case from affecting the next. It needs
        // the schema before Register is called.
        engine::Engine engine;
        engine.Get<SharedInstances>().definition = game_schema::definition;
        EXPECT_THAT([&] { engine.Get<BakedScripts>().Register(rows); },
                    testing::ThrowsMessage<InvalidOperationException>(
                        AllOf(HasSubstr(std::string(templateId)), HasSubstr(text))));
    }
}

}  // namespace
}  // namespace tessary::game

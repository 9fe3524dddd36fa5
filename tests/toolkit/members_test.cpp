/*
 * Checks that component members, placement, tags and references arrive at other peers, whether a
 * baked script or a list of member names describes them. The beast template exists in both forms,
 * and the parameterized tests run the same steps on each: one game changes its object, frames run,
 * and the copy in another game is compared. Further tests cover interpolation, changes of
 * authority, shifting origins, physics bodies, and callbacks that destroy objects or disconnect
 * while an update is being applied. The script tests register faulty rows and expect errors that
 * name them.
 */
#include <limits>
#include <random>

#include "core/client_core.h"
#include "engine_extras/classes.h"
#include "engine_extras/looks/animator.h"
#include "engine_extras/physics/rigidbody.h"
#include "engine_extras/physics/rigidbody_2d.h"
#include "engine_extras/screen/text_label.h"
#include "interpolation/binding_interpolator.h"
#include "schema/registry.h"
#include "tests/support/all_types.h"
#include "tests/support/network_fixture.h"
#include "toolkit/sync/baked_script.h"
#include "toolkit/sync/sync_updater.h"
#include "wire/streams/bit_streams.h"

namespace tessary {
namespace {

using engine::Ref;
using sample::AllTypes;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Has the members of the record "_beast_stats", and two more.
struct BeastStats : engine::Component {
    static const engine::ClassInfo& Class() {
        using T = BeastStats;
        const SyncAttribute sync;
        // clang-format off
        static const engine::ClassInfo info = engine::Describe<T, Component>("Test.BeastStats")
            .Field<&T::level>("level").Mark(sync).Mark(OnValueSyncedAttribute{"OnLevel"})
            .Field<&T::exp>("exp").Mark(sync)
            .Field<&T::maxHealth>("maxHealth").Mark(sync)
            .Field<&T::currentTarget>("currentTarget").Mark(sync)
            .Field<&T::birthday>("birthday").Mark(SyncAttribute{SyncMode::CreationOnly})
            .Field<&T::rival>("rival").Mark(sync)
            .Method<&T::OnLevel>("OnLevel", "oldLevel", "newLevel")
            .Method<&T::AddExp>("AddExp", "newExp");
        // clang-format on
        return info;
    }
    // Stores the pair before running the hook, because a test's hook may destroy or deactivate
    // this object or cut the connection. Nothing may be touched after the hook.
    void OnLevel(int32_t oldLevel, int32_t newLevel) {
        levels.emplace_back(oldLevel, newLevel);
        if (onLevel) onLevel();
    }
    // Its signature is all that counts: the baked command "AddExp" needs a public method that
    // takes one int32_t.
    void AddExp(int32_t) {}

    int32_t level = 0, exp = 0, birthday = 0;
    float maxHealth = 0;
    Ref<engine::Transform> currentTarget;
    Ref<TessarySync> rival;
    std::vector<std::pair<int32_t, int32_t>> levels;
    std::function<void()> onLevel;
};

namespace beasts {
// A baked group lists one id for each of these fields, in this order, and the component needs a
// member of the same name. The target travels as an Entity, while BeastStats holds a reference to
// a Transform.
constexpr auto stats =
    Fields(Field<int32_t>("level"), Field<int32_t>("exp"), Field<float>("maxHealth"), Field<Entity>("currentTarget"));
constexpr auto place = Fields(Field<Vector3>("position"));
constexpr auto label = Fields(Field<std::string_view>("text"));
// The range is what clamps an animator's State on its way: a value of 99 arrives as 30.
constexpr auto steps = Fields(Ranged("State", -1, 30), Field<float>("Vertical"), Field<bool>("Strafe"));
constexpr auto components = GameTypes(std::to_array<ComponentType>({{"_beast_stats", stats},
                                                                    {"_beast_head", place, {.frames = true}},
                                                                    {"_beast_label", label},
                                                                    {"_dancer_steps", steps}}));
constexpr auto addExp = Fields(Field<int32_t>("newExp"));
constexpr auto commands = GameTypes(std::to_array<CommandType>({{"_beast_AddExp", addExp, SentBy::Anybody}}));
constexpr Definition definition{.components = components, .commands = commands};
}  // namespace beasts

constexpr std::string_view beastId = "beast", dancerId = "dancer";
constexpr BakedPlacement samplePlacements[] = {{beastId, "p r s"}, {dancerId, "p"}};
// A row names the script, the record, the component class, which component of that class in the
// object is meant, and an id for each field. "beast" and "stats" lead to the record
// "_beast_stats". The 1 for the Transform means the second one, that of the child Head, as 0 is
// the root's own.
constexpr BakedGroup sampleGroups[] = {
    {beastId, "stats", "Test.BeastStats", 0, "s1 s2 s3 s4"},
    {beastId, "head", "OrvelEngine.Transform", 1, "head"},
    {beastId, "label", "OrvelEngine.TextLabel", 0, "label"},
    {dancerId, "steps", "OrvelEngine.Animator", 0, "a b c"},
};
constexpr BakedCommand sampleCommands[] = {{beastId, "AddExp", "Test.BeastStats", "AddExp"}};

std::string ScriptSettings(std::string_view id) {
    return Format(R"("usingReflection": false, "bakedScriptType": "TessarySync_{0}")", id);
}

/// The same beast with a script and by member names.
class MembersTest : public NetworkTest {
protected:
    // The classes have to be known before a template names them. Both templates share components
    // and children and differ in the sync part alone: "named" lists bindings for placement and
    // label, while the members of BeastStats are found through their sync marks.
    MembersTest() : NetworkTest({.definition = beasts::definition}) {
        engine::RegisterExtraClasses();
        engine::RegisterClasses({&BeastStats::Class(), &AllTypes::Class()});
        WriteContent("smooth", R"({"class": "Tessary.Interpolation.InterpolationSettings", "maxDistance": 50})");
        TemplateText text{
            .sync = ScriptSettings(beastId),
            .components = R"({"class": "Test.BeastStats"}, {"class": "Test.AllTypes"})",
            .object = R"("children": [{"name": "Head", "components": [{"class": "OrvelEngine.TextLabel"}]}])"};
        AddTemplate(baked, text);
        text.sync = R"("bindings": [
            {"component": "named:Tessary.Toolkit.TessarySync", "name": "tessaryPosition", "interpolationSettings": "smooth"},
            {"component": "named:Tessary.Toolkit.TessarySync", "name": "tessaryRotation", "interpolationSettings": "smooth"},
            {"component": "named:Tessary.Toolkit.TessarySync", "name": "tessaryLocalScale"},
            {"component": "named/Head", "name": "localPosition", "interpolationSettings": "smooth"},
            {"component": "named/Head:OrvelEngine.TextLabel", "name": "text"}])";
        AddTemplate("named", text);
    }

    // The rows are registered before the game connects, so that copies of the baked beast that
    // arrive from others find their script as well.
    TestGame& JoinWithScripts() {
        TestGame& game = AddGame();
        const auto smooth = game.engine->assets.Load<InterpolationSettings>("smooth");
        game.engine->Get<BakedScripts>().Register({samplePlacements, sampleGroups, sampleCommands, smooth, smooth});
        Connect(game);
        return game;
    }
    // Waits until the game has an object of this template. A timeout fails the test but does not
    // stop it, so the returned reference can be empty.
    Sync AwaitCopy(const TestGame& game, const std::string& id) {
        EXPECT_TRUE(RunUntil([&] { return bool(game.First(id)); }));
        return game.First(id);
    }
    template <class T = BeastStats>
    static T& Of(const Sync& sync) {
        // Children are searched too, which is how the TextLabel of Head is found. The result is
        // dereferenced without a check, so the component has to exist.
        return *sync->GetObject().Get<T>(engine::Where::Children);
    }
    /// Collects the names of the records that a game receives.
    void CollectRecords(const TestGame& game, std::vector<std::string>& names) {
        // Adds one name for each record in an update, so a component whose members travel in
        // several records is counted several times.
        subscriptions.Listen(game.bridge->Client()->OnEntityUpdated, [&](Entity, const IncomingEntityUpdate& update) {
            for (const ComponentRecord& record : update.Components.Updates()) names.emplace_back(record.Type().name);
        });
    }

    const std::string baked{beastId};
    std::vector<std::string> recordNames;
};

class MembersOnBothPaths : public MembersTest, public testing::WithParamInterface<bool> {
protected:
    // Members are initialized in the order of declaration, and beast needs both id and anna. The
    // parameter true selects the template with the script.
    const std::string id = GetParam() ? baked : "named";
    TestGame &anna = JoinWithScripts(), &bert = JoinWithScripts();
    const Sync beast = anna.Spawn(id, {1, 2, 3});
};
INSTANTIATE_TEST_SUITE_P(WithScriptOrNot, MembersOnBothPaths, testing::Bool());

TEST_P(MembersOnBothPaths, EveryValueAlsoReachesALateJoiner) {
    // Both values are set before the object is first sent, so the copy must hold them as soon as
    // it appears, not a few frames later.
    Of(beast).level = 3;
    Of(beast).birthday = 7;
    const Sync copy = AwaitCopy(bert, id);
    EXPECT_EQ(copy->BakedScript() != nullptr, GetParam());
    EXPECT_EQ(Of(copy).level, 3) << "the object is complete from its first frame";

    Of<AllTypes>(beast).Fill(1);
    Of(beast).level = 5;
    Of(beast).exp = -9;
    Of(beast).maxHealth = 0.1f;
    // birthday is sent at creation only. This 8 therefore stays local, and both the copy and the
    // late joiner are expected to show 7.
    Of(beast).birthday = 8;
    Of<engine::TextLabel>(beast).text = "Wolly";
    beast->GetTransform().SetPosition({4, 5, 6});
    beast->GetTransform().SetEulerAngles({0, 90, 0});
    beast->GetTransform().SetLocalScale({2, 2, 2});
    beast->GetTransform().Child(0).SetLocalPosition({0, 1, 0});
    Run(3);
    const Sync late = AwaitCopy(JoinWithScripts(), id);
    Run();
    EXPECT_EQ(late->TessaryRotation(), copy->TessaryRotation());
    // The callback also ran for the value that came with the creation, from the default 0 to 3.
    EXPECT_THAT(Of(copy).levels, ElementsAre(std::pair(0, 3), std::pair(3, 5)));
    for (const Sync& seen : {copy, late}) {
        EXPECT_TRUE(Of<AllTypes>(seen).Values() == Of<AllTypes>(beast).Values());
        EXPECT_EQ(std::tuple(Of(seen).level, Of(seen).exp, Of(seen).maxHealth, Of(seen).birthday),
                  std::tuple(5, -9, 0.1f, 7));
        EXPECT_EQ(Of<engine::TextLabel>(seen).text, "Wolly");
        EXPECT_EQ(seen->GetTransform().Position(), Vector3(4, 5, 6));
        EXPECT_NEAR(seen->GetTransform().EulerAngles().y, 90, 0.01);
        EXPECT_EQ(seen->GetTransform().LocalScale(), Vector3(2, 2, 2));
        EXPECT_EQ(seen->GetTransform().Child(0).LocalPosition(), Vector3(0, 1, 0));
    }

    CollectRecords(bert, recordNames);
    // Two members of one component change together. The script packs them into the one record
    // "_beast_stats", while member names give a record to each member.
    ++Of(beast).exp;
    ++Of(beast).maxHealth;
    Run();
    EXPECT_EQ(recordNames.size(), GetParam() ? 1u : 2u) << "a script has one record for the component";
}

TEST_P(MembersOnBothPaths, ReferencesFindTheirObjectWhenItAppears) {
    // The prey uses the template that the beast does not, so that looking it up by its asset id
    // cannot return the beast's own copy.
    const Sync prey = anna.Spawn(GetParam() ? "named" : baked);
    // A disabled sync is not on the network, so the references have nothing to point to at bert's
    // end and must stay empty until it is enabled.
    prey->SetEnabled(false);
    Of(beast).currentTarget = prey->GetTransform();
    Of(beast).rival = prey;
    const Sync copy = AwaitCopy(bert, id);
    Run();
    EXPECT_FALSE(Of(copy).rival);
    prey->SetEnabled(true);
    ASSERT_TRUE(RunUntil([&] { return Of(copy).rival && Of(copy).currentTarget; }));
    EXPECT_EQ(Of(copy).rival, bert.First(prey->AssetId()));
    EXPECT_EQ(&*Of(copy).currentTarget, &Of(copy).rival->GetTransform());
}

TEST_P(MembersOnBothPaths, ATakeOverSendsNoUnchangedMembers) {
    Of<AllTypes>(beast).Fill(1);
    beast->tessaryTag = "wild";
    const Sync copy = AwaitCopy(bert, id);
    Run(2);
    // Listening starts after the first values have settled. A record that reaches anna from here
    // on would mean that the new owner sent members it had not changed.
    CollectRecords(anna, recordNames);
    copy->RequestAuthority(AuthorityType::Full);
    ASSERT_TRUE(RunUntil([&] { return copy->HasStateAuthority(); }));
    Run();
    EXPECT_THAT(recordNames, IsEmpty());
    EXPECT_EQ(copy->TessaryPosition(), Vector3(1, 2, 3));

    // Taken back in full run: it goes on from exactly where its owner left it.
    beast->RequestAuthority(AuthorityType::Full);
    // The copy keeps moving for as long as it has authority. The comparison below is exact, so a
    // former owner that stopped at an interpolated or older position would fail it.
    ASSERT_TRUE(RunUntil([&] {
        if (copy->HasStateAuthority()) {
            copy->SetTessaryPosition(copy->TessaryPosition() + Vector3(0.1f, 0, 0));
            ++Of(copy).exp;
        }
        return beast->HasStateAuthority();
    }));
    EXPECT_EQ(beast->TessaryPosition(), copy->TessaryPosition());
    EXPECT_EQ(Of(beast).exp, Of(copy).exp);
}

TEST_P(MembersOnBothPaths, AReconnectRestoresAllMembers) {
    Of<AllTypes>(beast).Fill(2);
    Of(beast).birthday = 7;
    beast->tessaryTag = "wild";
    AwaitCopy(bert, id);
    anna.bridge->Disconnect();
    // Waits for the old copy to go, or the next AwaitCopy could return it instead of the new one.
    ASSERT_TRUE(RunUntil([&] { return !bert.First(id); }));
    Connect(anna);
    const Sync copy = AwaitCopy(bert, id);
    Run();
    EXPECT_TRUE(Of<AllTypes>(copy).Values() == Of<AllTypes>(beast).Values());
    // The reconnect creates the object anew for the others, so a member that is sent at creation
    // only is sent once more.
    EXPECT_EQ(Of(copy).birthday, 7);
    EXPECT_EQ(copy->tessaryTag, "wild");
    // An empty tag is a change like any other and has to reach the copy.
    beast->tessaryTag = "";
    EXPECT_TRUE(RunUntil([&] { return copy->tessaryTag.empty(); }));
}

TEST_F(MembersTest, AnInterpolatorTellsWhichMomentACopyShows) {
    TestGame &anna = Join(), &bert = Join();
    const Sync beast = anna.Spawn("named"), copy = AwaitCopy(bert, "named");
    // Moves 0.1 per frame at an even pace, so that a distance on the x axis can be read as time:
    // 0.4 is four frames.
    for (int i = 0; i < 120; ++i) {
        beast->SetTessaryPosition({i * 0.1f, 0, 0});
        RunFrame();
    }
    const Binding* const binding = copy->bindings.Find(PlacementPart::Position);
    const BindingInterpolator<Vector3>* const position = copy->Interpolator<Vector3>(binding);
    ASSERT_TRUE(position);
    const double now = bert.bridge->Client()->NetworkTime().TimeAsDouble();
    // The copy shows the past, behind the present by the interpolator's delay. Evaluated at that
    // earlier moment, the interpolator has to agree with the copy to within four frames; evaluated
    // at the present, it has to be further ahead than that.
    EXPECT_NEAR(position->GetValueAt(now - position->Delay()).x, copy->TessaryPosition().x, 0.4);
    EXPECT_GT(position->GetValueAt(now).x, copy->TessaryPosition().x + 0.4);
    // The binding holds a Vector3, so asking for an interpolator of another type yields null.
    EXPECT_FALSE(copy->Interpolator<float>(binding));
}

TEST_F(MembersTest, ANewOwnersCallbackReportsTheLastValue) {
    WriteContent("late", R"({"class": "Tessary.Interpolation.InterpolationSettings",
                             "latencySettings": {"additionalLatency": 1}})");
    AddTemplate("heir", {.sync = R"("bindings": [
                             {"component": "heir:Test.BeastStats", "name": "level", "interpolationSettings": "late"}])",
                         .components = R"({"class": "Test.BeastStats"})"});
    TestGame &anna = Join(), &bert = Join();
    const ClientID toAnna = anna.bridge->ClientID(), toBert = bert.bridge->ClientID();
    // The extra latency in "late" still holds back the 5 when authority changes. The new owner
    // must report it at the take-over, once, as the step from 0 to 5. In the second round the
    // callback itself gives the authority back, and the event for a new owner must then not be
    // raised.
    for (const bool isGivenBack : {false, true}) {
        const Sync beast = anna.Spawn("heir"), copy = AwaitCopy(bert, "heir");
        bool wasOwner = false;
        subscriptions.Listen(copy->OnStateAuthority, [&] { wasOwner = true; });
        Of(copy).onLevel = [&] {
            if (isGivenBack) copy->TransferAuthority(toAnna);
        };
        Of(beast).level = 5;
        beast->TransferAuthority(toBert);
        Run();
        EXPECT_THAT(Of(copy).levels, ElementsAre(std::pair(0, 5)));
        EXPECT_EQ(wasOwner, !isGivenBack);
        copy->TransferAuthority(toAnna);
        Run(2);
        EXPECT_THAT(Of(copy).levels, ElementsAre(std::pair(0, 5)));
        // Removes the object before the next round, in which AwaitCopy looks for the same template
        // again.
        beast->ReleaseInstance();
        Run();
    }
}

TEST_F(MembersTest, ATagChangedDuringATakeOverIsNotLost) {
    TestGame &anna = Join(), &bert = Join();
    const Sync beast = anna.Spawn("named");
    const Sync copy = AwaitCopy(bert, "named");
    anna.Lose(0.5f);
    // Four hand-overs alternate between the games while anna loses packets. Each new owner appends
    // to the tag it took over, so one hand-over that started from an outdated tag would cost an x.
    for (const auto& [from, to] : {std::pair(beast, copy), {copy, beast}, {beast, copy}, {copy, beast}}) {
        from->TransferAuthority(to->TessaryBridge()->ClientID());
        ASSERT_TRUE(RunUntil([&] { return to->HasStateAuthority(); }));
        to->tessaryTag += 'x';
    }
    EXPECT_TRUE(RunUntil([&] { return copy->tessaryTag == beast->tessaryTag; }));
    EXPECT_EQ(copy->tessaryTag, "xxxx");
}

TEST_F(MembersTest, ObjectsKeepTheirPlaceInTheWorldWhenOriginsMove) {
    AddTemplate("unbound");
    TestGame &anna = Join(), &bert = Join();
    const Sync beast = anna.Spawn("named", {1, 0, 0}), unbound = anna.Spawn("unbound");
    const Sync copy = AwaitCopy(bert, "named");
    Run(2);
    // The object is at 1 in the world, so with bert's origin at 100 its copy belongs at 1 - 100 =
    // -99. Anna's own shift must not change the world position, so the copy has to stay there in
    // every frame checked.
    bert.bridge->SetFloatingOrigin({100, 0, 0});
    anna.bridge->SetFloatingOrigin({0, 0, 30});
    // An object without bindings is shifted along with the origin, and at once, without waiting
    // for a frame.
    EXPECT_EQ(unbound->TessaryPosition(), Vector3(0, 0, -30));
    EXPECT_FALSE(RunUntil([&] { return copy->TessaryPosition() != Vector3(-99, 0, 0); }, 1)) << "not for one frame";

    // In this mode the object keeps its local position and travels with the origin. A shift of 5
    // takes it from 1 to 6 in the world, which bert sees at 6 - 100 = -94.
    beast->floatingOriginMode = FloatingOriginMode::MoveWithFloatingOrigin;
    anna.bridge->TranslateFloatingOrigin(Vector3(5, 0, 0));
    Run(3);
    EXPECT_EQ(copy->TessaryPosition(), Vector3(-94, 0, 0));
}

TEST_F(MembersTest, ObjectsInFoldersKeepTheirPlaceWhenOriginsMove) {
    AddTemplate("unbound");
    TestGame &anna = Join(), &bert = Join();
    // An infinite position cannot be shifted in a meaningful way. The object is there to show that
    // it does not disturb the others.
    anna.Spawn("unbound")->GetTransform().SetPosition({std::numeric_limits<float>::infinity(), 0, 0});
    const Sync own = anna.Spawn("named", {1, 0, 0}), copy = AwaitCopy(bert, "named");
    const Sync given = bert.Spawn("named", {2, 0, 0});
    engine::Transform& moved = anna.engine->Create("Folder").GetTransform();
    engine::Transform& fixed = bert.engine->Create("Folder").GetTransform();
    own->GetTransform().SetParent(moved);
    for (const Sync& sync : {copy, given}) sync->GetTransform().SetParent(fixed);
    Run();
    given->TransferAuthority(anna.bridge->ClientID());
    Run(2);

    // The game moves the folder itself when the origin shifts. As own is a child, it must not be
    // shifted a second time: -30 for the folder and 1 within it give -29, still 1 in the world.
    subscriptions.Listen(anna.bridge->OnFloatingOriginShifted(), [&](auto&) { moved.SetPosition({-30, 0, 0}); });
    anna.bridge->SetFloatingOrigin({30, 0, 0});
    EXPECT_FALSE(RunUntil([&] { return copy->TessaryPosition() != Vector3(1, 0, 0); }, 1)) << "not for one frame";
    // No new sample comes from the owner for this shift, so bert has to convert what he already
    // has. For given that includes a position that dates from his own time as owner.
    bert.bridge->SetFloatingOrigin({0, 0, 30});
    Run();
    EXPECT_EQ(copy->TessaryPosition(), Vector3(1, 0, -30));
    EXPECT_EQ(given->TessaryPosition(), Vector3(2, 0, -30)) << "its new owner has never sent it";
}

TEST_F(MembersTest, ABodyMovesWhileTheOriginShiftsInEachFrame) {
    AddTemplate("ball", {.sync = R"("RigidbodyUpdateMode": "Interpolated", "bindings": [
                                        {"component": "ball:Tessary.Toolkit.TessarySync", "name": "tessaryPosition"}])",
                         .components = R"({"class": "OrvelEngine.Rigidbody", "isKinematic": true})"});
    TestGame &anna = Join(), &bert = Join();
    const Sync ball = anna.Spawn("ball"), copy = AwaitCopy(bert, "ball");
    copy->GetTransform().SetParent(bert.engine->Create("Folder").GetTransform());
    ball->GetTransform().SetPosition({0, 5, 0});
    for (int frame = 0; frame < 30; ++frame) {
        // The body is due to move to y = 5 while x changes by -1 in each of the 30 frames. A
        // physics move that aimed at a target from before the shift would undo part of it.
        bert.bridge->TranslateFloatingOrigin(Vector3(1, 0, 0));
        RunFrame();
    }
    EXPECT_EQ(copy->TessaryPosition(), Vector3(-30, 5, 0));
}

/// Runs game code when one of its members is read.
struct Teller : engine::Component {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Teller, Component>("Test.Teller")
                                                  .Field<&Teller::first>("first")
                                                  .Mark(SyncAttribute{})
                                                  .Property<&Teller::Last, &Teller::SetLast>("last")
                                                  .Mark(SyncAttribute{});
        return info;
    }
    // The hook runs in the middle of sampling, when the sender reads the object's members. It is
    // set on the owner's side alone, so reading the copy does not trigger it.
    std::string Last() const {
        if (onRead) onRead();
        return last;
    }
    void SetLast(const std::string& value) { last = value; }

    int32_t first = 0;
    std::string last;
    std::function<void()> onRead;
};

TEST_F(MembersTest, AGetterMayMakeAnotherObjectSendOrDisconnect) {
    engine::RegisterClasses({&Teller::Class()});
    AddTemplate("teller", {.components = R"({"class": "Test.Teller"})"});
    TestGame &anna = Join(), &bert = Join();
    const Sync own = anna.Spawn("teller"), other = anna.Spawn("named");
    const Sync copy = AwaitCopy(bert, "teller"), otherCopy = AwaitCopy(bert, "named");
    Teller& teller = Of<Teller>(own);
    // Sends the other object while this one is still being sampled. Both must come through
    // complete, which fails if the two share buffers during sampling.
    teller.onRead = [&] { other->Updater().ManuallySendAllChanges(true); };
    for (int32_t i = 1; i <= 5; ++i) {
        Of(other).level = teller.first = i;
        teller.last = ToText(i);
        Run();
        EXPECT_EQ(std::tuple(Of<Teller>(copy).first, Of<Teller>(copy).last, Of(otherCopy).level),
                  std::tuple(i, ToText(i), i));
    }
    // This time the connection goes away under the object that is being sampled. Run has to return
    // normally.
    teller.onRead = [&] { anna.bridge->Disconnect(); };
    ++teller.first;
    Run();
    EXPECT_FALSE(anna.bridge->IsConnected());
    own->Updater().ManuallySendAllChanges(true);  // has no effect while disconnected
}

/// Notes in which parts of a frame its object turns out to have moved.
struct MovementWatch : engine::Component {
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<MovementWatch, Component>("Test.MovementWatch");
        return info;
    }
    void OnFixedUpdate() override { Look(InterpolationLoop::FixedUpdate); }
    void OnUpdate() override { Look(InterpolationLoop::Update); }
    void OnLateUpdate() override { Look(InterpolationLoop::LateUpdate); }
    void Look(InterpolationLoop loop) {
        // A move is credited to the first callback that runs after it, because the place is
        // replaced at each look. The flags add up over many frames, so a location that stands for
        // two stages shows both bits.
        if (std::exchange(place, GetTransform().Position()) != place) loops |= static_cast<int32_t>(loop);
    }

    Vector3 place{0};
    int32_t loops = 0;
};

TEST_F(MembersTest, TheInterpolationLocationSelectsTheStage) {
    TestGame &anna = JoinWithScripts(), &bert = JoinWithScripts();
    // The copy starts at the origin, as the watch does, so adding the watch does not count as a
    // movement.
    const Sync beast = anna.Spawn(baked), copy = AwaitCopy(bert, baked);
    MovementWatch& watch = copy->GetObject().Add<MovementWatch>();
    int64_t newestFrame = 0;
    subscriptions.Listen(bert.bridge->Client()->OnEntityUpdated, [&](Entity, const IncomingEntityUpdate& update) {
        if (const ComponentRecord* record = update.Components.Find(FindComponent("WorldPosition").id))
            newestFrame = std::max(newestFrame, record->GetSimulationFrames()[0].Frame);
    });
    using enum InterpolationLoop;
    for (const auto location : {LateUpdate, FixedUpdate, UpdateAndFixedUpdate, LateUpdateAndFixedUpdate, Update}) {
        SCOPED_TRACE(ToText(location));
        for (const Sync& sync : {beast, copy}) sync->SetInterpolationLocationConfig(location);
        watch.loops = 0;
        for (int frame = 0; frame < 60; ++frame) {
            // 0.125 is exact in binary, so repeated additions bring in no rounding error.
            beast->SetTessaryPosition(beast->TessaryPosition() + Vector3(0.125f, 0, 0));
            RunFrame();
        }
        Run(1);
        EXPECT_EQ(watch.loops, static_cast<int32_t>(location));
        EXPECT_NEAR(copy->TessaryPosition().x, beast->TessaryPosition().x, 0.01f);

        const int64_t now = anna.bridge->NetworkTime()->ClientSimulationFrame().Frame;
        // Makes one last sample whose frame can be predicted. The reset and the manual send take
        // it at once, and freezing the game keeps its position from changing afterwards.
        beast->SetTessaryPosition(beast->TessaryPosition() + Vector3(1, 0, 0));
        beast->ResetInterpolation(false);
        beast->Updater().ManuallySendAllChanges(true);
        anna.isFrozen = true;  // so that no later sample replaces this one before its send slot
        for (int frame = 0; frame < 10; ++frame) {
            // A frozen game does not send by itself, so this has to be called in its place until
            // the send slot comes.
            anna.bridge->Client()->UpdateSending();
            RunFrame();
        }
        anna.isFrozen = false;
        // With FixedUpdate alone, the sample belongs to the last fixed step and carries the frame
        // before. The combined locations also sample in a later stage and carry the current one.
        EXPECT_EQ(newestFrame, location == FixedUpdate ? now - 1 : now);
        Run(1);
    }
}

TEST_F(MembersTest, ThePhysicsModeDecidesHowABodyIsMoved) {
    TestGame& game = AddGame();
    const auto make = [&]<class Body>(std::type_identity<Body>, RigidbodyMode mode, bool isBound) {
        engine::SceneObject& object = game.engine->Create("Ball");
        // The object is configured while inactive, so that the sync starts with its mode and
        // bindings in place. Gravity is off because a falling body would spoil the exact
        // comparisons.
        object.SetActive(false);
        object.Add<Body>().usesGravity = false;
        TessarySync& sync = object.Add<TessarySync>();
        sync.RigidbodyUpdateMode = mode;
        for (const char* name : {"tessaryPosition", "tessaryRotation"})
            if (isBound)
                sync.bindings.Bind(sync, name).interpolationSettings =
                    game.engine->assets.Load<InterpolationSettings>("smooth");
        object.SetActive(true);
        return Sync(sync);
    };
    const auto check = [&](auto body) {
        const Sync moved = make(body, RigidbodyMode::Interpolated, true);
        // 1 is below the maxDistance of 50 in "smooth", so the move waits for the physics step.
        // The 60 below is above it, so the body is placed there at once. The two rotations are
        // expected to behave in the same way.
        moved->SetTessaryPosition({1, 0, 0});
        moved->SetTessaryRotation(engine::FromEulerAngles({0, 0, 10}));
        EXPECT_EQ(moved->TessaryPosition().x, 0) << "that is left to the next physics step";
        EXPECT_NEAR(moved->GetTransform().EulerAngles().z, 0, 0.01);
        moved->SetTessaryPosition({60, 0, 0});
        moved->SetTessaryRotation(engine::FromEulerAngles({0, 0, 270}));
        EXPECT_EQ(moved->TessaryPosition().x, 60);
        EXPECT_NEAR(moved->GetTransform().EulerAngles().z, 270, 0.01);
        // 59 is near enough to be left to physics again. The reset has to drop that pending move,
        // so the body is still at 60 afterwards.
        moved->SetTessaryPosition({59, 0, 0});
        moved->ResetInterpolation(true);
        Run(0.1);
        EXPECT_EQ(moved->TessaryPosition().x, 60) << "a take-over calls the move off";
        // Without a binding there are no interpolation settings that could supply a distance; the
        // call merely has to complete.
        make(body, RigidbodyMode::Interpolated, false)->SetTessaryPosition({60, 0, 0});

        const Sync manual = make(body, RigidbodyMode::Manual, true);
        // Both events add to one sum. A body raises the one for its own dimension, giving 2; if
        // both were raised, it would be 4. The body itself stays at 0, because moving it is left
        // to the listener.
        float reported = 0;
        Subscriptions listening;
        listening.Listen(manual->OnRigidbody3DPositionUpdate, [&](Vector3 position) { reported += position.x; });
        listening.Listen(manual->OnRigidbody2DPositionUpdate, [&](Vector2 position) { reported += position.x; });
        manual->SetTessaryPosition({2, 0, 0});
        EXPECT_EQ(std::pair(reported, manual->TessaryPosition().x), std::pair(2.0f, 0.0f));

        const Sync direct = make(body, RigidbodyMode::Direct, true);
        direct->SetTessaryPosition({3, 0, 0});
        EXPECT_EQ(direct->GetTransform().Position().x, 3);
    };
    check(std::type_identity<engine::Rigidbody>());
    check(std::type_identity<engine::Rigidbody2D>());
}

TEST_F(MembersTest, CallbacksMayEndTheirObjectOrTheConnection) {
    TestGame &anna = Join(), &bert = Join();
    // The order matters at the end: the last plan disconnects bert, after which no further copy
    // could arrive.
    const std::function<void(const Sync&)> plans[] = {
        [](const Sync& sync) { engine::DestroyNow(sync->GetObject()); },
        [](const Sync& sync) { engine::DestroyNow(Of<AllTypes>(sync)); },
        [](const Sync& sync) { sync->GetObject().SetActive(false); },
        [](const Sync& sync) {
            sync->SetEnabled(false);
            sync->SetEnabled(true);
            engine::Destroy(sync->GetObject());
        },
        [&](const Sync&) { bert.bridge->Disconnect(); },
    };
    for (const auto& plan : plans) {
        const Sync beast = anna.Spawn("named");
        const Sync copy = AwaitCopy(bert, "named");
        bool hasRun = false;
        Of(copy).onLevel = [&] {
            hasRun = true;
            plan(copy);
        };
        // level and the members of AllTypes change together, so that the update still has values
        // to apply after the callback has destroyed, disabled or disconnected its target.
        Of(beast).level = 1;
        Of<AllTypes>(beast).Fill(1);
        ASSERT_TRUE(RunUntil([&] { return hasRun; }));
        // Sends a second update to what the plan has left of the copy.
        Of<AllTypes>(beast).Fill(2);
        Run();
        engine::Destroy(beast->GetObject());
        Run();
    }
    EXPECT_THAT(TakeProblems(), testing::Each(HasSubstr("ToolkitSyncDestroyNonAuthority")));
}

TEST_F(MembersTest, UnknownRecordsAreLoggedAndDoNotBlockOthers) {
    TestGame &anna = Join(), &bert = Join();
    anna.Spawn("named");
    const Sync copy = AwaitCopy(bert, "named");
    ComponentChanges changes;
    // Five records that are out of the ordinary: a removal, a scene record, a field without a
    // binding, a bool with the largest possible frame, and an entity that does not exist, with a
    // negative frame. The first three are logged, and the bool must be applied all the same.
    changes.Remove(FindComponent("GenericFieldInt9").id);
    for (const char* name : {"Scene", "GenericFieldFloat9", "GenericFieldBool0", "GenericFieldEntity0"}) {
        ComponentRecord record(*Definition().FindComponentType(name));
        // name is a char pointer, so the string_view is needed to compare the text instead of the
        // addresses.
        if (name == std::string_view("GenericFieldBool0")) record.Set(record.FieldAt<bool>(0), true, INT64_MAX);
        if (name == std::string_view("GenericFieldEntity0")) record.Set(record.FieldAt<Entity>(0), {999, 3, false}, -5);
        changes.Update(std::move(record));
    }
    copy->Updater().ApplyUpdate(changes, 0);
    Run();
    EXPECT_TRUE(Of<AllTypes>(copy).flag);
    EXPECT_THAT(TakeProblems(), ElementsAre(HasSubstr("Destroy component is not supported"),
                                            HasSubstr("Scene updates should be filtered out"),
                                            HasSubstr("any binding for component 'GenericFieldFloat9'")));
}

TEST_P(MembersOnBothPaths, ACopyRecoversFromRandomRecords) {
    const Sync copy = AwaitCopy(bert, id);
    // A fixed seed gives the same noise in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::vector<uint8_t> noise(600);
    for (int frame = 0; frame < 60; ++frame, RunFrame()) {
        ComponentChanges changes;
        for (const ComponentType& type : beasts::definition.ComponentTypes()) {
            if (random() % 2) continue;
            // Many ones make the values that are no numbers.
            std::ranges::generate(noise, [&] { return random() % 2 ? 255 : random(); });
            InBitStream bits(noise, 8 * 600);
            try {
                // Half of the records refer to the current frame and half to a random one, so that
                // values arrive which claim to be far older or newer than what the owner will
                // send.
                const int64_t reference =
                    random() % 2 ? bert.bridge->NetworkTime()->ClientSimulationFrame().Frame : random();
                std::vector<ComponentRecord> records;
                // Noise may ask for more bits than there are. The exception then skips this type,
                // and the records read so far are still applied together.
                beasts::definition.ReadComponentUpdate(type.id, reference, bits, records);
                changes.Update(std::move(records.front()));
            } catch (const EndOfStreamException&) {
            }
        }
        copy->Updater().ApplyUpdate(changes, 0);
    }
    // Discards the log, as the noise may well produce entries.
    TakeProblems();

    // Noise can attach the copy to another entity. The owner never had such a link and so sends
    // nothing that would undo it, which is why it is removed by hand.
    ComponentChanges unlink;
    unlink.Remove(FindComponent("ConnectedEntity").id);
    copy->Updater().ApplyUpdate(unlink, 0);
    Of<AllTypes>(beast).Fill(1);
    beast->GetTransform().SetPosition({4, 5, 6});
    beast->GetTransform().SetEulerAngles({0, 90, 0});
    beast->GetTransform().SetLocalScale({2, 2, 2});
    // After this run the owner's real values must have won over the noise, whatever frames the
    // noise carried.
    Run(12);
    EXPECT_TRUE(Of<AllTypes>(copy).Values() == Of<AllTypes>(beast).Values());
    EXPECT_EQ(copy->GetTransform().Position(), Vector3(4, 5, 6));
    EXPECT_NEAR(copy->GetTransform().EulerAngles().y, 90, 0.01);
    EXPECT_EQ(copy->GetTransform().LocalScale(), Vector3(2, 2, 2));
}

// Scripts.

TEST_F(MembersTest, AnimatorIntegersAreClamped) {
    const std::string id(dancerId);
    AddTemplate(id, {.sync = ScriptSettings(id), .components = R"({"class": "OrvelEngine.Animator", "parameters": {
        "integers": {"State": 0}, "floats": {"Vertical": 0}, "bools": {"Strafe": true}}})"});
    TestGame &anna = JoinWithScripts(), &bert = JoinWithScripts();
    auto& own = Of<engine::Animator>(anna.Spawn(id));
    // 99 is beyond the upper bound of 30 in dancers' "State" field. The value is clamped on the
    // wire, so the copy gets 30 while the owner's animator keeps 99.
    own.Set(engine::HashName("State"), 99);
    own.Set(engine::HashName("Vertical"), 0.5f);
    own.Set(engine::HashName("Strafe"), false);
    const auto& seen = Of<engine::Animator>(AwaitCopy(bert, id));
    EXPECT_EQ(seen.Get<int32_t>(engine::HashName("State")), 30);
    EXPECT_EQ(seen.Get<float>(engine::HashName("Vertical")), 0.5f);
    EXPECT_FALSE(seen.Get<bool>(engine::HashName("Strafe")));
    EXPECT_EQ(own.Get<int32_t>(engine::HashName("State")), 99);
}

TEST_F(MembersTest, AWrongRowStopsTheStartWithAnErrorNamingIt) {
    // Registers the rows in a fresh game each time and returns the message, or "none" if nothing
    // was thrown, which then matches no expected text.
    const auto failure = [&](const BakedRows& rows) -> std::string {
        try {
            AddGame().engine->Get<BakedScripts>().Register(rows);
            return "none";
        } catch (const InvalidOperationException& exception) {
            return exception.Message();
        }
    };
    // Each row breaks one condition: the class exists, the record "_beast_" plus name exists,
    // there is an id for each field, the class has a member for each field, and the object has
    // enough components. Index 1 asks for a second TextLabel, and the beast has one.
    const std::pair<BakedGroup, const char*> groups[] = {
        {{beastId, "stats", "Nobody", 0, "a b c d"}, "there is no class Nobody"},
        {{beastId, "1", "Test.BeastStats", 0, "a"}, "there is no record 1"},
        {{beastId, "stats", "Test.BeastStats", 0, "a b"}, "has 2 ids for 4 fields"},
        {{beastId, "stats", "Test.AllTypes", 0, "a b c d"}, "Test.AllTypes has no public member level"},
        {{beastId, "label", "OrvelEngine.TextLabel", 1, "a"}, "needs 2 of OrvelEngine.TextLabel and has 1"},
    };
    for (const auto& [row, text] : groups)
        EXPECT_THAT(failure({.groups = {&row, 1}}), AllOf(HasSubstr(baked), HasSubstr(text)));
    // LoseExp is no method of the class. OnLevel is one, but takes two numbers, while the record
    // AddExp has one field.
    const std::pair<BakedCommand, const char*> commands[] = {
        {{beastId, "AddExp", "Test.BeastStats", "LoseExp"}, "no public method Test.BeastStats.LoseExp"},
        {{beastId, "AddExp", "Test.BeastStats", "OnLevel"}, "OnLevel takes the record AddExp"},
    };
    for (const auto& [row, text] : commands) EXPECT_THAT(failure({.commands = {&row, 1}}), HasSubstr(text));

    // The binding with the guid "AddExp" belongs to Test.AllTypes here, whereas the row in
    // sampleCommands names Test.BeastStats. Register is expected to throw because the two
    // disagree.
    AddTemplate(baked, {.sync = ScriptSettings(beastId) + Format(R"(, "bindings": [
                            {"component": "{0}:Test.AllTypes", "name": "AddExp", "guid": "AddExp"}])",
                                                                 baked),
                        .components = R"({"class": "Test.BeastStats"}, {"class": "Test.AllTypes"})"});
    TestGame& game = AddGame();
    TakeProblems();  // the registry now lists the config twice
    EXPECT_THROW(game.engine->Get<BakedScripts>().Register({.commands = sampleCommands}), InvalidOperationException);
}

TEST_F(MembersTest, AnObjectWithoutItsScriptIsSyncedByMemberNames) {
    // "nameless" turns member names off without naming a script. "misfit" names the beast's script
    // but has none of the components it needs, which comes to light when the object is spawned,
    // not when the rows are registered.
    AddTemplate("nameless", {.sync = R"("usingReflection": false)"});
    AddTemplate("misfit", {.sync = ScriptSettings(beastId), .config = R"("objectProvider":
        {"class": "Tessary.Toolkit.ResourcesProvider", "resourcesPath": "templates/misfit"})"});
    // This game has registered no rows, so even the regular beast falls back to member names.
    EXPECT_TRUE(AddGame().Spawn(baked)->usingReflection);
    TestGame& anna = JoinWithScripts();
    EXPECT_TRUE(anna.Spawn("nameless")->usingReflection);
    EXPECT_TRUE(anna.Spawn("misfit")->usingReflection);
    EXPECT_THAT(TakeProblems(),
                ElementsAre(HasSubstr("Type not found: TessarySync_" + baked), HasSubstr("(no type stored)"),
                            HasSubstr("misfit needs 1 of Test.BeastStats")));
}

TEST_F(MembersTest, AnInstantiatorCanReadTheInitialComponents) {
    TestGame &anna = JoinWithScripts(), &bert = JoinWithScripts();
    const Sync beast = anna.Spawn(baked, {1, 2, 3});
    Of(beast).exp = 12;
    const auto arrived = std::make_shared<ComponentChanges>();
    RecordList records;
    // Takes the records straight from the owner, without a network in between, and files them as
    // if they had arrived for a spawn.
    beast->Updater().Members().GetComponentUpdates(records, 0, 0, true);
    for (const ComponentRecord& record : records.Records()) arrived->Update(record);
    const SpawnInfo info{.prefab = bert.Config(baked).Provider()->LoadAsset(baked), .ComponentUpdates = arrived};
    // exp travels inside the record "_beast_stats" and is still found by its member name. The type
    // has to fit exactly, as the same member asked for as a float throws.
    EXPECT_EQ(info.GetBindingValue<int32_t>("exp"), 12);
    EXPECT_THROW(info.GetBindingValue<float>("exp"), Exception);
    EXPECT_THROW(info.GetBindingValue<Vector3>("localPosition"), Exception) << "it has not been sampled yet";
}

}  // namespace
}  // namespace tessary

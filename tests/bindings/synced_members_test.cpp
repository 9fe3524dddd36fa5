/*
 * Runs both ends of the member synchronization in one process: one object is sampled, its changes
 * become records, and a second object receives, interpolates and reports them. Tests bind the same
 * members on both sides, activate them, change the first lamp and then look at the names of the
 * records sent and at the second lamp. Frame counter and time belong to the fixture, so sample
 * rates, smoothing and clock jumps are exact and repeatable. Later tests hand authority from one
 * side to the other, or change the object from inside its own setters and callbacks.
 */
#include <random>

#include "engine_extras/looks/animator.h"
#include "engine_extras/screen/rectangle.h"
#include "interpolation/interpolation_settings.h"
#include "schema/definition.h"
#include "tests/support/all_types.h"
#include "tests/support/engine_fixture.h"
#include "tests/support/log_lines.h"
#include "tests/support/sample_objects.h"

namespace tessary::sample {
namespace {

using engine::Ref;
using engine::SceneObject;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The component whose members are synchronized. Its setter and callbacks write to events, so a
// test can check which of them ran, in what order and with which values. A test can also set plan,
// to act on the object in the middle of such a call.
struct Lamp : engine::Component {
    static const engine::ClassInfo& Class() {
        // A Mark applies to the field before it: a change of mood calls OnMood, a change of target
        // calls OnTarget. The attribute finds its method by name, so its text has to match the
        // name given to Method.
        static const engine::ClassInfo info = engine::Describe<Lamp, Component>("Test.Lamp")
                                                  .Field<&Lamp::level>("level")
                                                  .Field<&Lamp::serial>("serial")
                                                  .Field<&Lamp::power>("power")
                                                  .Field<&Lamp::bytes>("bytes")
                                                  .Field<&Lamp::id>("id")
                                                  .Field<&Lamp::mood>("mood")
                                                  .Mark(OnValueSyncedAttribute{"OnMood"})
                                                  .Method<&Lamp::OnMood>("OnMood", "oldMood", "newMood")
                                                  .Property<&Lamp::Glow, &Lamp::SetGlow>("glow")
                                                  .Field<&Lamp::object>("object")
                                                  .Field<&Lamp::sync>("sync")
                                                  .Field<&Lamp::box>("box")
                                                  .Field<&Lamp::target>("target")
                                                  .Mark(OnValueSyncedAttribute{"OnTarget"})
                                                  .Method<&Lamp::OnTarget>("OnTarget", "a", "b");
        return info;
    }
    void OnMood(int32_t oldMood, int32_t newMood) { Record(Format("{0}>{1}", oldMood, newMood)); }
    void OnTarget(Ref<engine::Transform> a, Ref<engine::Transform> b) {
        Record(Format("{0}>{1}", a ? a->Name() : "none", b ? b->Name() : "none"));
    }
    int32_t Glow() const { return glow; }
    // The value is stored before Record runs, because plan may destroy the lamp. Nothing may touch
    // a member after that call.
    void SetGlow(int32_t value) {
        glow = value;
        Record("glow");
    }
    // The event is added first, so it is there even when plan throws or destroys the lamp. For the
    // same reason plan comes last.
    void Record(const std::string& what) {
        events.push_back(what);
        if (plan) plan();
    }

    int32_t level = 0, serial = 0, mood = 0, glow = 0;
    float power = 0;
    std::vector<uint8_t> bytes;
    Entity id;
    Ref<SceneObject> object;
    Ref<Sync> sync;
    Ref<engine::Rectangle> box;
    Ref<engine::Transform> target;
    std::vector<std::string> events;
    std::function<void()> plan;
};

// The position in this list is the bakedField of a binding: level is 1 and power is 2. No test
// binds isOn, so a record also has to work with a field that nobody fills.
constexpr auto lampStats = Fields(Field<bool>("isOn"), Field<int32_t>("level"), Field<float>("power"));
constexpr auto lampRecords = GameTypes(std::to_array<ComponentType>({{"LampStats", lampStats}}));

/// An object and its remote copy. Step is one frame of both, with the records handed over at once.
class SyncedMembersTest : public engine::EngineTest {
protected:
    // Registers the new object under its index in the given map, through which references find
    // their target. The two sides use separate maps, so index 1 is the own object here and its
    // copy there. An index that is already taken passes to the new object.
    Sync& Make(const std::string& name, Sync::Entities& entities, uint16_t index) {
        Sync& sync = engine->Create(name).Add<Sync>();
        sync.entity = {index, 0, false};
        sync.entities = &entities;
        entities[index] = sync;
        return sync;
    }
    /// Binds the same members of the lamp on both sides.
    void Bind(std::initializer_list<const char*> names, std::function<void(Binding&)> edit = {}) {
        // Generic records are numbered per type in the order of binding, so the second int is
        // GenericFieldInt1. Both sides therefore have to bind in the same order, or a record would
        // land in another member.
        for (const char* name : names)
            for (Sync* sync : {&own, &copy}) {
                engine::Component* component = &*sync->GetObject().Get<Lamp>();
                // Names that begin with "tessary" are members of the Sync itself, such as
                // tessaryPosition. Other names are looked up in the lamp.
                Binding& binding =
                    sync->bindings.Bind(std::string_view(name).starts_with("tessary") ? *sync : *component, name);
                if (edit) edit(binding);
            }
    }
    // With false, bindings that name a baked record use it and the rest still use generic records.
    // With true, the generic records serve them all.
    void Activate(bool usingReflection = true) {
        for (Sync* sync : {&own, &copy}) sync->members.Activate(usingReflection);
    }
    std::function<void(Binding&)> Smooth() {
        // The settings are created once, when Smooth is called, and the bindings edited by the
        // returned function share them.
        return [settings = Ref(InterpolationSettings::CreateDefault(*engine))](Binding& binding) {
            binding.interpolationSettings = settings;
        };
    }
    // Runs at 60 frames per second. The extra millisecond keeps the time just after the start of
    // the frame and not on its edge: frame 600 is 10.001 s.
    double Time() const { return static_cast<double>(frame) / 60 + 0.001; }

    /// The names of the records that went from one to the other, with a "!" where a value has come to rest.
    std::vector<std::string> Step(int frames = 3) { return Step(own, copy, frames); }
    // The default of three frames covers one sampling at the normal rate, which is 20 per second
    // and so every third frame at 60. A change made before a call is thus sent once within it.
    std::vector<std::string> Step(Sync& from, Sync& to, int frames = 3) {
        std::vector<std::string> sent;
        while (frames-- > 0) {
            ++frame;
            records.Clear();
            // Values have to be sampled before the updates are collected. The same frame number
            // and time go to both calls.
            from.members.Sample(Time());
            from.members.GetComponentUpdates(records, Time(), frame, false);
            for (const ComponentRecord& record : records.Records()) {
                sent.push_back(std::string(record.Type().name) + (record.StoppedMask ? "!" : ""));
                // Receive also returns true for a value that the copy then ignores, for instance
                // one that it predicts. It returns false when no member belongs to the record.
                EXPECT_TRUE(to.members.Receive(record, frame, delta));
            }
            // Values are applied first and callbacks run afterwards, so a callback sees the new
            // state of the frame.
            to.members.Interpolate(Time());
            to.members.InvokeCallbacks();
        }
        return sent;
    }

    // The order of these members matters, as they are initialized from top to bottom: Make stores
    // the address of a map, and the lamps are added to objects that Make has created.
    Sync::Entities here, there;
    Sync& own = Make("Own", here, 1);
    Sync& copy = Make("Copy", there, 1);
    Lamp& lamp = own.GetObject().Add<Lamp>();
    Lamp& lampCopy = copy.GetObject().Add<Lamp>();
    int64_t frame = 600;
    Vector3 delta{0, 0, 0};
    RecordList records;
    LogLines log;
};

TEST_F(SyncedMembersTest, EveryTypeIsSentOnlyWhenChanged) {
    AllTypes& values = own.GetObject().Add<AllTypes>();
    AllTypes& copied = copy.GetObject().Add<AllTypes>();
    for (Sync* sync : {&own, &copy}) sync->bindings.AddRequired(sync->GetObject());
    Activate();
    EXPECT_EQ(Step().size(), 18u) << "also values that are zero go out once";
    values.Fill(1);
    EXPECT_EQ(Step().size(), 18u);
    EXPECT_TRUE(copied.Values() == values.Values());
    EXPECT_THAT(Step(30), IsEmpty());
    // Changes one byte inside the same vector, so the comparison has to look at the contents and
    // not just at the size or the storage.
    values.bytes[0] = 7;
    EXPECT_THAT(Step(), ElementsAre("GenericFieldBytes0"));

    // The second half repeats the transfer with interpolation on every binding. The settings
    // change after the first Activate, so it is called again. Two seconds without smoothing have
    // to end on exactly the sent values, also for types that have nothing between two values, and
    // without a warning.
    auto& settings = InterpolationSettings::CreateDefault(*engine);
    settings.smoothing = SmoothingSettings::Empty;
    for (Sync* sync : {&own, &copy})
        for (const auto& binding : sync->bindings) binding->interpolationSettings = settings;
    Activate();
    Step(30);
    values.Fill(3);
    Step(120);
    EXPECT_TRUE(copied.Values() == values.Values());
    EXPECT_THAT(log.lines, IsEmpty());
}

TEST_F(SyncedMembersTest, MembersAreTestedAtTheirOwnRate) {
    Bind({"level"});
    Bind({"power"}, [](Binding& binding) {
        binding.CreateArchetypeData(SchemaType::Float, 1);
        binding.archetypeData->sampleRate = 5;
    });
    Activate();
    // Twelve frames are one full period at 5 per second, so the first values of both members have
    // gone out before the counting starts.
    Step(12);
    std::map<std::string, int> counts;
    // Both members change in each of the 60 frames, so only their rates limit the records: one
    // second gives 20 for level and 5 for power.
    for (int i = 0; i < 60; ++i) {
        ++lamp.level;
        ++lamp.power;
        for (const std::string& name : Step(1)) ++counts[name];
    }
    EXPECT_EQ(counts["GenericFieldInt0"], 20);
    EXPECT_EQ(counts["GenericFieldFloat0"], 5);
}

TEST_F(SyncedMembersTest, ZeroEqualsItsNegativeAndNotANumberDiffers) {
    Bind({"power"});
    Activate();
    Step();
    // Negative zero compares equal to zero, so nothing is sent although the bits differ.
    lamp.power = -0.0f;
    EXPECT_THAT(Step(), IsEmpty());
    // NaN is unequal to itself and therefore counts as changed at each sampling: nine frames hold
    // three samplings, hence three records.
    lamp.power = NAN;
    EXPECT_EQ(Step(9).size(), 3u);
}

TEST_F(SyncedMembersTest, AnInterpolatedMemberMovesSmoothlyAndStopsOnce) {
    Bind({"tessaryPosition"}, Smooth());
    Activate();
    // The first value goes out once, and one further record says that it has come to rest. Without
    // that the copy could not tell a resting value from a late one.
    EXPECT_THAT(Step(30), ElementsAre("WorldPosition", "WorldPosition!"));
    float largestStep = 0;
    // The object moves 0.1 per frame but is sampled every third frame. A copy that merely took
    // over the samples would jump by 0.3, so a largest step below 0.15 shows that it interpolates.
    // Being past 4 when the source is at 6 limits the lag to 20 frames.
    for (int i = 1; i <= 60; ++i) {
        own.SetPosition({i * 0.1f, 0, 0});
        const float before = copy.Position().x;
        Step(1);
        largestStep = std::max(largestStep, std::abs(copy.Position().x - before));
    }
    EXPECT_LT(largestStep, 0.15f);
    EXPECT_GT(copy.Position().x, 4);
    EXPECT_EQ(std::ranges::count(Step(300), "WorldPosition!"), 1);
    EXPECT_NEAR(copy.Position().x, 6, 1e-4);

    copy.SetPosition({0, 9, 0});
    Step(300);
    EXPECT_NEAR(glm::distance(copy.Position(), own.Position()), 0, 1e-4) << "also a member that had settled goes back";
}

TEST_F(SyncedMembersTest, ARotationAtRestIsNotSentWhenFramesAreUneven) {
    Bind({"tessaryRotation"}, Smooth());
    Activate();
    // Without a seed the generator gives the same sequence in each run, so a failure can be
    // repeated.
    std::minstd_rand dice;
    size_t sent = 0;
    for (int i = 0; i < 1200; ++i, ++frame) {
        // Each new rotation has 30 frames to go out and settle. Records are counted only after
        // that, up to the next turn.
        if (i % 120 == 0) own.SetRotation(engine::FromEulerAngles({dice() % 90, dice() % 360, 0}));
        // The time is shifted by less than 6 ms. Frames are about 16.7 ms apart, so it still
        // increases from frame to frame.
        const double time = Time() + static_cast<double>(dice() % 6000) / 1e6;
        records.Clear();
        own.members.Sample(time);
        own.members.GetComponentUpdates(records, time, frame, false);
        if (i % 120 > 30) sent += records.Records().size();
    }
    EXPECT_EQ(sent, 0u);
}

TEST_F(SyncedMembersTest, AnInterpolatedCopyNeverShowsNotANumber) {
    Bind({"power"}, Smooth());
    Activate();
    lamp.power = 2;
    Step(60);
    // The record is made by hand and marked as stopped, which is the hardest case: NaN claims to
    // be the final value, and no later sample replaces it.
    ComponentRecord record(FindComponent("GenericFieldFloat0"));
    record.Set(record.FieldAt<float>(0), NAN, frame);
    record.StoppedMask = 1;
    copy.members.Receive(record, frame, delta);
    for (int i = 0; i < 300; ++i) {
        Step(1);
        ASSERT_FALSE(std::isnan(lampCopy.power)) << i;
    }
    // The argument says whether this side has authority from now on. A new owner takes over the
    // last received value, and here that is the NaN.
    copy.members.ResetInterpolation(true);
    EXPECT_FALSE(std::isnan(lampCopy.power)) << "nor does a new owner go on from it";
}

TEST_F(SyncedMembersTest, APredictedMemberIsSentWhenAuthorityComesBack) {
    Bind({"level"}, [](Binding& binding) { binding.predictionMode = PredictionMode::Always; });
    Activate();
    lamp.level = 1;
    Step();
    own.members.ResetInterpolation(false);
    lampCopy.level = 5;
    // The copy is the sender now and its 5 reaches the first object. The member is predicted
    // there, so lamp.level stays at 1 and the two sides disagree.
    Step(copy, own);
    // Authority returns. The value 1 equals what this side sent last, so a comparison with its own
    // old record would find no change. It has to be compared with the 5 received in between.
    own.members.ResetLastSentData();
    own.members.ResetInterpolation(true);
    EXPECT_THAT(Step(), ElementsAre("GenericFieldInt0")) << "the other peers have 5, and it has 1";
    EXPECT_EQ(lamp.level, 1);
}

TEST_F(SyncedMembersTest, BindingsThatCannotWorkAreRefused) {
    InterpolationSettings& settings = InterpolationSettings::CreateDefault(*engine);
    settings.interpolator.reset();
    Bind({"level"});
    own.bindings.Bind(lamp, "power").interpolationSettings = settings;
    // The descriptor is bound twice: to an animator that has no such parameter, and to a lamp,
    // which is no animator. Both are reported with the same text, and neither keeps level from
    // being sent.
    const Descriptor& unknown = Descriptor::OfAnimatorParameter("Unknown", engine::valueType<float>);
    own.bindings.AddBinding(own.GetObject().Add<engine::Animator>(), unknown);
    own.bindings.AddBinding(lamp, unknown);
    Activate();
    EXPECT_THAT(Step(), ElementsAre("GenericFieldInt0"));
    EXPECT_THAT(log.lines,
                ElementsAre(HasSubstr("no interpolator"), HasSubstr("not an animator"), HasSubstr("not an animator")));
}

TEST_F(SyncedMembersTest, EverythingIsSentAgainAfterTheClockJumpsBack) {
    Bind({"level"});
    Bind({"tessaryPosition"}, Smooth());
    Activate();
    Step(300);
    // Time falls from frame 900 back to the start. A sender that waited for its next sampling time
    // would be silent for 15 seconds, but level has to arrive within one frame.
    frame = 1;
    lamp.level = 4;
    own.SetPosition({1, 0, 0});
    Step(1);
    EXPECT_EQ(lampCopy.level, 4);
    Step(120);
    EXPECT_NEAR(copy.Position().x, 1, 1e-3);
}

TEST_F(SyncedMembersTest, OnlyThePositionIsShiftedWithTheOrigin) {
    Bind({"tessaryPosition", "tessaryLocalScale"});
    Activate();
    own.SetPosition({1, 2, 3});
    // The delta is added on arrival: (1, 2, 3) + (10, 0, -5) = (11, 2, -2). The scale passes
    // through the same call and stays as it was.
    delta = {10, 0, -5};
    EXPECT_THAT(Step(), ElementsAre("WorldPosition", "GenericScale"));
    EXPECT_EQ(copy.Position(), Vector3(11, 2, -2));
    EXPECT_EQ(copy.Scale(), Vector3(1, 1, 1));
    // Moves the samples already received the other way, by subtraction: 11 - 10 = 1. The next
    // frames then apply the shifted sample again without a new record.
    copy.members.Find(PlacementPart::Position)->ShiftSamples({10, 0, 0});
    Step();
    EXPECT_EQ(copy.Position(), Vector3(1, 2, -2));
}

TEST_F(SyncedMembersTest, ACopyUndoesLocalChangesUnlessItPredicts) {
    Bind({"level"});
    Bind({"serial"}, [smooth = Smooth()](Binding& binding) {
        smooth(binding);
        binding.predictionMode = PredictionMode::InputAuthority;
    });
    Activate();
    std::vector<int32_t> samples;
    // Declared after samples and so destroyed before it, which keeps the captured reference valid
    // for as long as the handlers can run.
    Subscriptions listening;
    for (const auto& binding : copy.bindings)
        listening.Listen(binding->OnNetworkSampleReceived, [&](const std::any& value, bool, AbsoluteSimulationFrame) {
            samples.push_back(std::any_cast<int32_t>(value));
        });
    copy.hasInputAuthority = true;
    lamp.level = 1;
    lamp.serial = 2;
    Step();
    // Both members are changed on the receiving side. The next frames put level back to 1, while
    // serial keeps the 9, because input authority makes it predicted.
    lampCopy.level = lampCopy.serial = 9;
    Step();
    EXPECT_EQ(std::pair(lampCopy.level, lampCopy.serial), std::pair(1, 9));
    EXPECT_THAT(samples, ElementsAre(1, 2, 2)) << "the last one says that it has stopped";
    lamp.serial = 30;
    Step();
    // Prediction ends here. The 30 that arrived meanwhile has to appear after a single frame,
    // without a way through the older 2.
    copy.hasInputAuthority = false;
    Step(1);
    EXPECT_EQ(lampCopy.serial, 30) << "it does not go back to a value from before the prediction";
}

TEST_F(SyncedMembersTest, CallbacksReceiveTheLastChangeAndMayThrow) {
    Bind({"mood"});
    Activate();
    // Two values are received and applied in the same frame with no InvokeCallbacks in between, so
    // one callback is left to run. It reports the last change, 1>2, and neither two calls nor 0>2.
    for (const int32_t mood : {1, 2}) {
        lamp.mood = mood;
        records.Clear();
        // The last argument asks for the record at once. Without it the second value would wait
        // for the next sampling, and Records()[0] would not exist.
        own.members.GetComponentUpdates(records, Time(), frame, true);
        copy.members.Receive(records.Records()[0], frame, delta);
        copy.members.Interpolate(Time());
    }
    lampCopy.plan = [] { throw Exception("moody"); };
    // Nine frames follow the exception, yet the event is there once: a callback that throws is
    // logged and not called again.
    Step(9);
    EXPECT_THAT(lampCopy.events, ElementsAre("1>2"));
    EXPECT_THAT(log.lines, ElementsAre(HasSubstr("OnValueSynced exception in handler")));
}

TEST_F(SyncedMembersTest, AReferenceResolvesWhenItsObjectAppears) {
    Bind({"object", "sync", "box", "target"});
    Activate();
    Sync& sheep = Make("Sheep", here, 2);
    lamp.object = sheep.GetObject();
    lamp.sync = sheep;
    lamp.target = sheep.GetTransform();
    lamp.box = sheep.GetObject().Add<engine::Rectangle>();
    // The target has no entity yet, so the first records cannot name it. Once the entity is set,
    // all four references are sent again although the members did not change.
    sheep.entity = {};
    Step();
    sheep.entity = {2, 0, false};
    EXPECT_EQ(Step().size(), 4u) << "sent again once the target has an entity";
    lampCopy.events.clear();
    // The entity is known but has no object on this side. The member is tried again each frame,
    // and each try calls back with none>none, twice in two frames.
    Step(2);
    EXPECT_THAT(lampCopy.events, ElementsAre("none>none", "none>none"));

    Sync& sheepCopy = Make("Sheep copy", there, 2);
    // Resolving ends the retries: nine frames add just one event, none>Sheep copy.
    Step(9);
    EXPECT_EQ(lampCopy.object.OrNull(), &sheepCopy.GetObject());
    EXPECT_EQ(lampCopy.sync.OrNull(), &sheepCopy);
    EXPECT_FALSE(lampCopy.box) << "the copy has no rectangle";
    // Destroys the target on the sending side only. The copy of the sheep still exists, so
    // lampCopy.object is cleared by the record and not because its target is gone.
    engine::DestroyNow(sheep.GetObject());
    Step();
    EXPECT_FALSE(lampCopy.object);
    EXPECT_THAT(lampCopy.events, ElementsAre("none>none", "none>none", "none>Sheep copy", "Sheep copy>none"));
}

TEST_F(SyncedMembersTest, AReferenceIsKeptWhileItsTargetMayGetItsEntityBack) {
    Bind({"target"});
    Activate();
    Sync &sheep = Make("Sheep", here, 2), &wolf = Make("Wolf", here, 3);
    // Takes the entity from both animals and gives index 2 to the owner, or to nobody for null.
    // Map and entity fields change together, as a lookup goes from entity to object and back.
    const auto give = [&](Sync* owner) {
        sheep.entity = wolf.entity = {};
        here[2] = owner;
        if (owner) owner->entity = {2, 0, false};
    };
    lamp.target = sheep.GetTransform();
    Sync& sheepCopy = Make("Sheep copy", there, 2);
    Step();
    // The entity is gone, but no other object has taken it. The sender stays silent, and the copy
    // keeps its reference for the case that it returns.
    give(nullptr);
    EXPECT_THAT(Step(), IsEmpty());
    EXPECT_EQ(lampCopy.target.OrNull(), &sheepCopy.GetTransform());
    give(&sheep);
    EXPECT_THAT(Step(), IsEmpty());
    give(&wolf);
    EXPECT_EQ(Step().size(), 1u) << "another object has the entity";
    give(&sheep);
    EXPECT_EQ(Step().size(), 1u);
    give(nullptr);
    lamp.target = wolf.GetTransform();
    EXPECT_EQ(Step().size(), 1u) << "the new target has no entity";
    // An index from ClientInitialIndex on is not kept in this way. When that entity goes, the
    // reference is sent as empty at once.
    wolf.entity = {Entity::ClientInitialIndex, 0, false};
    Step();
    wolf.entity = {};
    EXPECT_EQ(Step().size(), 1u) << "the entity would return with another id";
}

TEST_F(SyncedMembersTest, ANewOwnerSendsOnlyItsOwnChanges) {
    Bind({"level", "serial", "mood", "bytes"});
    Bind({"tessaryPosition"}, [smooth = Smooth()](Binding& binding) {
        smooth(binding);
        binding.predictionMode = PredictionMode::InputAuthority;
    });
    Activate();
    lamp.level = 1;
    lamp.serial = 2;
    lamp.mood = 3;
    lamp.bytes = {4};
    Step(30);
    own.SetPosition({5, 0, 0});
    Step(9);
    EXPECT_LT(copy.Position().x, 5);
    // Authority changes while the copy is still on its way to 5. It has to jump to the last
    // received position, or it would send the lagging one as its own change.
    own.members.ResetInterpolation(false);
    copy.hasInputAuthority = true;  // gained together with the state, so it has predicted nothing yet
    copy.members.ResetLastSentData();
    copy.members.ResetInterpolation(true);
    EXPECT_EQ(copy.Position().x, 5);
    lampCopy.level = 7;
    // Clearing the sent data alone would make every member look new. The received values count as
    // known to the others, so over 30 frames only level goes out.
    EXPECT_THAT(Step(copy, own, 30), ElementsAre("GenericFieldInt0"));
    EXPECT_EQ(lamp.level, 7);
}

TEST_F(SyncedMembersTest, CreationOnlyMembersAreSentAgainForTheNextEntity) {
    Bind({"serial"}, [](Binding& binding) { binding.syncMode = SyncMode::CreationOnly; });
    Bind({"level"});
    Activate();
    lamp.serial = 1;
    Step();
    // From here on the changed serial stays at home, and the copy keeps the 1 while level moves on
    // to 3.
    for (Sync* sync : {&own, &copy}) sync->members.EndInitialSync();
    lamp.serial = 2;
    lamp.level = 3;
    // Bound without another Activate. The new member takes the next free record, GenericFieldInt2,
    // and the others keep theirs.
    Bind({"mood"});
    EXPECT_THAT(Step(), testing::UnorderedElementsAre("GenericFieldInt1", "GenericFieldInt2"))
        << "a new binding disturbs no other";
    EXPECT_EQ(std::pair(lampCopy.serial, lampCopy.level), std::pair(1, 3));

    // Restart begins a new initial phase, so all three members are sent once more, and serial with
    // its present value 2.
    for (Sync* sync : {&own, &copy}) sync->members.Restart();
    EXPECT_EQ(Step().size(), 3u);
    EXPECT_EQ(lampCopy.serial, 2);
}

TEST_F(SyncedMembersTest, ACreationOnlyMemberAcceptsOneLateValue) {
    const auto creationOnly = [](Binding& binding) { binding.syncMode = SyncMode::CreationOnly; };
    Bind({"serial", "tessaryPosition"}, creationOnly);
    Activate();
    // Only the receiver ends its initial phase, and it has not seen a value yet. It therefore
    // accepts the first one that arrives. The sender is still in that phase and sends the second
    // value too, which the copy ignores.
    copy.members.EndInitialSync();
    for (const int32_t value : {1, 2}) {
        lamp.serial = value;
        own.GetTransform().SetPosition(Vector3(value));
        EXPECT_EQ(Step().size(), 2u);
        EXPECT_EQ(lampCopy.serial, 1);
        EXPECT_EQ(copy.GetTransform().Position(), Vector3(1));
    }

    own.members.EndInitialSync();
    copy.members.Restart();
    EXPECT_EQ(Step(copy, own).size(), 2u);
    EXPECT_EQ(lamp.serial, 2) << "the peer that sent the first value accepts no other";
}

TEST_F(SyncedMembersTest, BakedMembersShareOneRecord) {
    // The record type from above, with both members in one record. They take no generic record, so
    // serial becomes GenericFieldInt0.
    const ComponentType& stats = lampRecords[0];
    Bind({"level", "power"}, [&](Binding& binding) {
        binding.bakedRecord = &stats;
        binding.bakedField = binding.name == "level" ? 1 : 2;
        binding.CreateArchetypeData(binding.GetDescriptor()->typeData->schemaType, 1);
        // On the baked path the range acts on level, and 7 arrives as 5.
        binding.archetypeData->SetRange(-5, 5);
        binding.archetypeData->fields[0].floatCompression = FloatCompression::Truncated;
        binding.archetypeData->fields[0].bits = 10;
    });
    Bind({"serial", "mood"});
    Activate(false);
    lamp.level = 7;
    lamp.power = 1;
    lamp.serial = 8;
    lamp.mood = 9;
    EXPECT_THAT(Step(), ElementsAre(stats.name, "GenericFieldInt0", "GenericFieldInt1"));
    EXPECT_EQ(std::tuple(lampCopy.level, lampCopy.serial, lampCopy.mood), std::tuple(5, 8, 9));
    // Ten bits leave one fraction bit, so 1.1 has the same key as 1 and does not count as a
    // change. 7.6 has another key and is sent in full precision.
    lamp.power = 1.1f;
    EXPECT_THAT(Step(), IsEmpty());
    lamp.power = 7.6f;
    Step();
    EXPECT_EQ(lampCopy.power, 7.6f) << "the value travels, not its key";

    Activate(true);
    Step();
    // With the same 10 bits 7.61 and 7.6 would share a key. It arrives nevertheless, so the
    // compression plays no part on this path, and level comes through as 7 without the range.
    lamp.power = 7.61f;
    Step();
    EXPECT_EQ(std::pair(lampCopy.level, lampCopy.power), std::pair(7, 7.61f)) << "neither acts on the reflection path";
}

TEST_F(SyncedMembersTest, AnimatorParametersAreMembers) {
    // Only the first animator starts with values that differ from zero, so what the copy shows
    // must have been sent. The parameters are added before they are bound by name.
    for (Sync* sync : {&own, &copy}) {
        auto& animator = sync->GetObject().Add<engine::Animator>();
        animator.Add<int32_t>("State", sync == &own ? 3 : 0);
        animator.Add<float>("speed", sync == &own ? 0.5f : 0);
        animator.Add<bool>("Grounded", sync == &own);
        for (const char* name : {"State", "speed", "Grounded"}) sync->bindings.Bind(animator, name);
    }
    Activate();
    Step();
    const auto animator = copy.GetObject().Get<engine::Animator>();
    EXPECT_EQ(animator->Get<int32_t>(engine::HashName("State")), 3);
    EXPECT_EQ(animator->Get<float>(engine::HashName("speed")), 0.5f);
    EXPECT_TRUE(animator->Get<bool>(engine::HashName("Grounded")));
}

TEST_F(SyncedMembersTest, MembersThatCannotBeSentAreLogged) {
    Bind({"id", "bytes", "level"});
    AllTypes& second = own.GetObject().Add<AllTypes>();
    own.bindings.Bind(second, "bytes");
    own.bindings.Bind(second, "flag");
    // Makes the bytes too long to serialize. This shows up when the record is written, not when
    // the member is bound.
    lamp.bytes.resize(512);
    Activate();
    // Samples first and destroys the component afterwards, so that the updates meet a binding
    // whose component has gone in between.
    own.members.Sample(Time());
    engine::DestroyNow(second);
    // Many samplings pass, yet each problem is logged once. The type of id is reported twice
    // because it is bound on both sides.
    EXPECT_THAT(Step(30), ElementsAre("GenericFieldInt0"));
    EXPECT_THAT(log.lines,
                ElementsAre(HasSubstr("unexpected type: "),
                            HasSubstr("We can only synchronize 1 variables of type Byte[] on the same"),
                            HasSubstr("We can't serialize the binding 'bytes'"),
                            HasSubstr("Invalid binding on \"Own\" for component group \"GenericFieldBool0\""),
                            HasSubstr("unexpected type: ")));
    EXPECT_FALSE(copy.members.Receive(ComponentRecord(FindComponent("GenericFieldInt5")), frame, delta));
}

TEST_F(SyncedMembersTest, SettersAndCallbacksMayDoAnythingToTheirObject) {
    // Each plan pulls something away from under the code that is calling it: it activates and
    // interpolates again, resets, removes all bindings, or destroys the component.
    const std::function<void(Sync&, Lamp&)> plans[] = {
        [](Sync& sync, Lamp&) {
            sync.members.Activate(true);
            sync.members.Interpolate(0);
        },
        [](Sync& sync, Lamp&) { sync.members.ResetInterpolation(true); },
        [](Sync& sync, Lamp& lamp) {
            while (!sync.bindings.empty()) sync.bindings.RemoveBinding(lamp, *sync.bindings[0].GetDescriptor());
            sync.members.Interpolate(0);
        },
        [](Sync&, Lamp& lamp) { engine::DestroyNow(lamp); },
    };
    Bind({"glow", "mood", "level", "bytes"});
    lamp.mood = lamp.level = 1;
    // With glow at 1 the setter runs and the plan strikes while values are being applied. With 0
    // the victim already has the value, its setter is not called, and the plan runs in the
    // callback of mood.
    for (const int32_t glow : {0, 1})
        for (const auto& plan : plans) {
            Sync& victim = Make("Victim", there, 1);
            // Keeps the memory of the lamp, so its events can still be read after the last plan
            // has destroyed it.
            const auto victimLamp = engine::KeepMemory(victim.GetObject().Add<Lamp>());
            for (const char* name : {"glow", "mood", "level", "bytes"}) victim.bindings.Bind(*victimLamp, name);
            victimLamp->plan = [&] { plan(victim, *victimLamp); };
            lamp.glow = glow;
            // Activating again makes the sender forget what it has sent, so each new victim
            // receives all members.
            own.members.Activate(true);
            ++frame;
            Step(own, victim, 1);
            victim.members.Interpolate(Time());
            EXPECT_EQ(victimLamp->events.at(0), glow ? "glow" : "0>1");
        }
}

TEST_F(SyncedMembersTest, ATemplateStoresBindingsAndEachCopyGetsItsOwn) {
    engine::RegisterClasses({&Sync::Class(), &Lamp::Class()});
    WriteContent("Torch", R"({"name": "Torch", "components": [{"class": "Test.Lamp"},
        {"class": "Tessary.Toolkit.TessarySync", "bindings": [
            {"component": "Torch:Test.Lamp", "name": "level", "syncMode": "CreationOnly",
             "archetypeData": {"type": "Int", "maxRange": 9, "fields": [{"bits": 4}]}},
            {"component": "Torch:Test.Lamp", "name": "OnMood", "routing": "Other"},
            {"component": "Torch:Test.Lamp", "name": "nothing", "guid": "0123"}]}]})");
    // A second engine loads the file from the content directory of this process, so nothing can
    // come from objects that the first one already has.
    engine::Engine other(
        {.content = std::filesystem::path(testing::TempDir()) / ("engine-" + std::to_string(getpid()))});
    other.scenes.Create("Other");
    const auto source = other.assets.Load<SceneObject>("Torch");
    Sync& torch = *engine::Instantiate(source).Get<Sync>();
    ASSERT_EQ(torch.bindings.size(), 3u);
    // The reference has to lead to the lamp of the new object and not to the one in the template.
    EXPECT_EQ(torch.bindings[0].component.OrNull(), torch.GetObject().Get<Lamp>().OrNull());
    EXPECT_EQ(torch.bindings[0].GetSyncMode(), SyncMode::CreationOnly);
    EXPECT_EQ(torch.bindings[0].archetypeData->GetLODstep(0)->bits, 4);
    EXPECT_EQ(torch.bindings[0].guid, own.bindings.Bind(lamp, "level").guid) << "every peer comes to the same id";
    EXPECT_EQ(torch.bindings[1].Routing(), MessageTarget::Other);
    EXPECT_EQ(torch.bindings[1].GetMethodInfo()->name, "OnMood");
    EXPECT_EQ(torch.bindings.TryGetBindingByGuid("0123"), &torch.bindings[2]);
    // The binding without a matching member stays in the list with its guid. It is reported here,
    // when the members are put to use.
    torch.members.Interpolate(0);
    EXPECT_THAT(log.lines, ElementsAre("Warning Test.Lamp.nothing failed to reload FieldInfo."));
}

}  // namespace
}  // namespace tessary::sample

#include <random>

#include "bindings/generic_command_args.h"
#include "engine_extras/screen/rectangle.h"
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
using Bytes = std::vector<uint8_t>;
using Args = GenericNetworkCommandArgs;

struct Bell : engine::Component {
    static const engine::ClassInfo& Class() {
        using Mark = OnValueSyncedAttribute;
        // clang-format off
        static const engine::ClassInfo info = engine::Describe<Bell, Component>("Test.Bell")
            .Field<&Bell::a>("swapped").Mark(Mark{"Swapped"})
            .Field<&Bell::a>("swappedOnPurpose").Mark(Mark{.Callback = "Swapped", .SuppressParamOrderError = true})
            .Field<&Bell::a>("missing").Mark(Mark{"Nothing"})
            .Field<&Bell::a>("missingOnPurpose").Mark(Mark{"Nothing", true})
            .Field<&Bell::a>("misfit").Mark(Mark{"Ring"})
            .Field<&Bell::id>("id").Mark(Mark{"Swapped"})
            .Field<&Bell::a>("pitch").FormerName("tone").Mark(SyncAttribute{SyncMode::CreationOnly})
            .Field<&Bell::a>("secret").NotPublic()
            .Field<&Bell::a>("outdated").Mark(ObsoleteAttribute{})
            .Method<&Bell::Swapped>("Swapped", "NewValue", "b").NotPublic()
            .Method<&Bell::Ring>("Ring", "times").Mark(CommandAttribute{MessageTarget::AuthorityOnly, "Chime", "(System.String)"})
            .Method<&Bell::Blob>("Ring", "first", "second")
            .Method<&Bell::Numbers>("Numbers", "a", "b", "c", "d", "e", "f", "g", "h", "i", "j", "k", "l")
            .Method<&Bell::Others>("Others", "a", "b", "c", "d", "e", "f", "g", "h", "i", "j")
            .Method<&Bell::Toll>("Toll").Mark(ObsoleteAttribute{})
            .Method<&Bell::Pitch>("Pitch")
            .Method<&Bell::Crowd>("Crowd", "a", "b", "c", "d", "e");
        // clang-format on
        return info;
    }
    void Swapped(float, float) {}
    void Ring(int32_t) {}
    void Toll() {}
    float Pitch() { return a; }
    void Blob(const Bytes&, const Bytes&) {}
    void Numbers(bool, uint8_t, int8_t, int16_t, uint16_t, char16_t, int32_t, uint32_t, int64_t, uint64_t, float,
                 double) {}
    void Others(Vector2, Vector3, Quaternion, Color, const std::string&, const Bytes&, Ref<SceneObject>,
                Ref<engine::Transform>, Ref<engine::Rectangle>, Ref<Sync>) {}
    void Crowd(Ref<Sync>, Ref<Sync>, Ref<Sync>, Ref<Sync>, Ref<Sync>) {}
    float a = 0;
    Entity id;
};

class DescriptorTest : public engine::EngineTest {
protected:
    DescriptorTest() {
        sync.entity = {7, 0, false};
        sync.entities = &entities;
    }

    static const engine::Method& MethodOf(std::string_view name) { return *Bell::Class().FindMethod(name); }
    std::optional<Args::Packed> Pack(std::string_view method, std::initializer_list<engine::Argument> arguments) {
        return Args::SerializeCommandArgs(MethodOf(method), sync, {arguments.begin(), arguments.size()}, sync.logger);
    }
    std::optional<ArgumentValues> Unpack(std::string_view method, const Args::Packed& packed) {
        return Args::DeserializeCommandArgs(MethodOf(method), sync, packed.data, packed.entityIDs, sync.logger);
    }
    template <class... T>
    void ExpectRoundTrip(std::string_view method, const T&... values) {
        auto unpacked = Unpack(method, Pack(method, {values...}).value());
        size_t i = 0;
        const bool isEqual[] = {(*static_cast<T*>(unpacked.value().ValueAt(i++)) == values)...};
        EXPECT_THAT(isEqual, testing::Each(true));
    }

    Sync& sync = engine->Create("Tower").Add<Sync>();
    Bell& bell = sync.GetObject().Add<Bell>();
    Sync::Entities entities{{7, sync}};
    LogLines log;
};

TEST_F(DescriptorTest, FaultyCallbacksAreLoggedOnceUnlessSuppressed) {
    const struct {
        const char* member;
        bool hasCallback;
        std::string error;
    } cases[] = {
        {"swapped", true, "A part of the first parameter (NewValue) of the 'Swapped' method"},
        {"swappedOnPurpose", true},
        {"missing", false, "Callback method 'Nothing' not found. To suppress"},
        {"missingOnPurpose", false},
        {"misfit", false, "exactly 2 arguments of type float. To suppress"},
        {"id", false, "targets invalid binding type Entity. To suppress"},
    };
    for (const auto& [member, hasCallback, error] : cases) {
        SCOPED_TRACE(member);
        log.lines.clear();
        sync.bindings.Bind(sync.GetObject().Add<Bell>(), member);
        EXPECT_EQ(sync.bindings.Bind(bell, member).GetDescriptor()->valueSyncCallback != nullptr, hasCallback);
        ASSERT_EQ(log.lines.size(), error.empty() ? 0u : 1u);
        if (!error.empty()) {
            EXPECT_THAT(log.lines[0], HasSubstr(error));
        }
    }
}

TEST_F(DescriptorTest, CallbacksOfUnsyncedMembersAreReportedOnRequest) {
    for (const char* name : {"swappedOnPurpose", "missingOnPurpose", "pitch"})
        Binding(Descriptor::Of(Bell::Class(), *Bell::Class().FindMember(name)), bell).ValidateNotBound();
    EXPECT_THAT(log.lines, ElementsAre(HasSubstr("'Test.Bell.swappedOnPurpose' has a OnValueSyncedAttribute, but")));
}

TEST_F(DescriptorTest, PlacementBindingsAreValidOnRootsOrChildren) {
    const auto answers = [&] {
        std::vector<std::string> reasons;
        for (const char* name : {"tessaryPosition", "tessaryRotation", "tessaryLocalScale"})
            reasons.push_back(sync.bindings.Bind(sync, name).IsBindingValid().second);
        for (const char* name : {"localPosition", "position"})
            reasons.push_back(sync.bindings.Bind(sync.GetTransform(), name).IsBindingValid().second);
        return reasons;
    };
    EXPECT_THAT(answers(), ElementsAre("", "", "", "Local position binding shouldn't be in a root object.", ""));
    sync.GetTransform().SetParent(engine->Create("Parent").GetTransform());
    EXPECT_THAT(answers(), ElementsAre("", "World rotation binding shouldn't be in a child object.",
                                       "World scale binding shouldn't be in a child object.", "", ""));
}

TEST_F(DescriptorTest, MarkedMembersAreBoundDownToTheNextNetworkedObject) {
    SceneObject& child = engine->Create("Child");
    SceneObject& guest = engine->Create("Guest");
    guest.Add<Sync>();
    for (SceneObject* below : {&child, &guest}) {
        below->Add<Bell>();
        below->GetTransform().SetParent(sync.GetTransform());
    }
    sync.bindings.AddRequired(sync.GetObject());
    sync.bindings.AddRequired(sync.GetObject());
    ASSERT_EQ(sync.bindings.size(), 4u);
    EXPECT_EQ(sync.bindings[0].GetSyncMode(), SyncMode::CreationOnly);
    EXPECT_EQ(sync.bindings[1].FullName(), "Test.Bell.Ring");
    EXPECT_EQ(sync.bindings[1].Routing(), MessageTarget::AuthorityOnly);
    EXPECT_NE(sync.bindings[1].guid, sync.bindings[3].guid);
    EXPECT_EQ(&sync.bindings.Bind(bell, "tone"), &sync.bindings[0]);
    EXPECT_EQ(&sync.bindings.Bind(bell, "Chime"), &sync.bindings[1]);
    EXPECT_EQ(&sync.bindings.Bind(bell, "Chime", "(System.String)"), &sync.bindings[1]);

    Binding& overload = sync.bindings.Bind(bell, "Ring", "(System.Byte[]System.Byte[])");
    EXPECT_EQ(overload.GetDescriptor()->Signature(), "Ring(Byte[], Byte[])");
    EXPECT_EQ(overload.Routing(), MessageTarget::All);
    for (const char* name : {"secret", "outdated", "Swapped", "Toll", "nothing"})
        EXPECT_THROW(sync.bindings.Bind(bell, name), ArgumentException);

    engine::DestroyNow(bell);
    EXPECT_EQ(sync.bindings.TryGetBinding(Bell::Class(), "pitch"), &sync.bindings[2]);
}

TEST_F(DescriptorTest, LongNamesAndManyObjectsNeedAScript) {
    using enum TypeUtils::MethodCompatibility;
    EXPECT_EQ(TypeUtils::GetMethodCompatibility(MethodOf("Ring"), std::string(58, 'x')), Full);
    EXPECT_EQ(TypeUtils::GetMethodCompatibility(MethodOf("Ring"), std::string(59, 'x')), FullWithoutReflected);
    EXPECT_EQ(static_cast<int32_t>(TypeUtils::GetMethodCompatibility(MethodOf("Crowd"), "Bell")), -2);
}

TEST_F(DescriptorTest, TheStateOfAMethodSaysWhyItCannotBeACommand) {
    EXPECT_EQ(TypeUtils::GetBindingState(MethodOf("Ring")), BindingState::Valid);
    EXPECT_EQ(TypeUtils::GetBindingState(MethodOf("Toll")), BindingState::Obsolete);
    EXPECT_EQ(TypeUtils::GetBindingState(MethodOf("Pitch")), BindingState::Incompatible);
    engine::Method inherited = MethodOf("Pitch");
    inherited.owner = engine::Component::Class;
    EXPECT_EQ(TypeUtils::GetBindingState(inherited), BindingState::UnsuppotedType);
    EXPECT_EQ(TypeUtils::NamespacedMethodName(MethodOf("Ring")), "Test.Bell.Ring");
}

TEST(TypeUtilsTest, FindsTypesByTheirSchemaNames) {
    using engine::valueType;
    const struct {
        SchemaType type;
        const engine::ValueType* value;
        int32_t size;
        bool isUnsigned;
        std::optional<InputFieldType> input;
    } cases[] = {
        {SchemaType::Vector2, &valueType<Vector2>, 8, false, InputFieldType::Axis2D},
        {SchemaType::Bool, &valueType<bool>, 1, false, InputFieldType::Button},
        {SchemaType::Float, &valueType<float>, 4, false, InputFieldType::Axis},
        {SchemaType::String, &valueType<std::string>, 16, false, InputFieldType::String},
        {SchemaType::Vector3, &valueType<Vector3>, 12, false, InputFieldType::Axis3D},
        {SchemaType::Quaternion, &valueType<Quaternion>, 16, false, InputFieldType::Rotation},
        {SchemaType::Int, &valueType<int32_t>, 4, false, InputFieldType::Integer},
        {SchemaType::Char, &valueType<char16_t>, 4, true},
        {SchemaType::UInt64, &valueType<uint64_t>, 8, true},
        {SchemaType::Bytes, &valueType<Bytes>, 16, false},
        {SchemaType::Entity, &valueType<Entity>, 4, false},
    };
    for (const auto& [type, value, size, isUnsigned, input] : cases) {
        const std::string name = ToText(type);
        SCOPED_TRACE(name);
        EXPECT_EQ(TypeUtils::GetValueTypeForSchemaType(name), value);
        EXPECT_EQ(TypeUtils::GetFieldOffsetForSchemaType(type), size);
        EXPECT_EQ(TypeUtils::IsUnsigned(value), isUnsigned);
        EXPECT_EQ(TypeUtils::GetInputTypeForSchemaType(name), input.value_or(InputFieldType::Axis2D));
        if (input) {
            EXPECT_EQ(TypeUtils::GetSchemaTypeForInputType(*input), type);
        }
    }
    EXPECT_EQ(TypeUtils::GetValueTypeForSchemaType("int"), nullptr);
    EXPECT_EQ(TypeUtils::GetSchemaTypeForInputType(InputFieldType{7}), SchemaType::Unknown);
    EXPECT_THAT([] { TypeUtils::GetFieldOffsetForSchemaType(SchemaType::Unknown); },
                testing::ThrowsMessage<Exception>("Unexpected field type : Unknown"));
    EXPECT_EQ(TypeUtils::GetStringifiedBitMask(INT32_MIN + 6), "10000000000000000000000000000110");
}

TEST_F(DescriptorTest, ArgumentsOfEveryTypeArePackedAndUnpacked) {
    ExpectRoundTrip("Numbers", true, uint8_t{200}, int8_t{-100}, int16_t{-30000}, uint16_t{60000}, u'€', INT32_MIN + 1,
                    UINT32_MAX, int64_t{INT64_MIN}, uint64_t{UINT64_MAX}, -1.5f, 1e300);
    ExpectRoundTrip("Others", Vector2(1, 2), Vector3(3, 4, 5), Quaternion(-1, 0, 0, 0), Color{0, 1, 0.2f, 1},
                    std::string("größe"), Bytes{0, 255}, Ref(sync.GetObject()), Ref<engine::Transform>(),
                    Ref(sync.GetObject().Add<engine::Rectangle>()), Ref(sync));
    EXPECT_THAT(Pack("Ring", {int32_t{1}})->data, ElementsAre(0x80, 0, 0, 1));
    EXPECT_THAT(Pack("Ring", {std::string("A"), Ref<Sync>()})->data, ElementsAre(0x02, 0x83));
    EXPECT_THAT(log.lines, IsEmpty());
}

TEST_F(DescriptorTest, InvalidArgumentsAreRefused) {
    EXPECT_TRUE(Pack("Ring", {Bytes(509)}));
    EXPECT_FALSE(Pack("Ring", {Bytes(510)}));
    EXPECT_FALSE(Pack("Ring", {Bytes(300), Bytes(300)}));
    EXPECT_FALSE(Pack("Ring", {Entity()}));
    EXPECT_FALSE(Unpack("Ring", {{1, 2, 3}}));
    EXPECT_FALSE(Unpack("Crowd", {{0}, std::vector<Entity>(4, sync.entity)}));
    EXPECT_THAT(log.lines, ElementsAre(HasSubstr("for Ring is too long: 510 bytes. Max is 509 bytes."),
                                       HasSubstr("too big to be sent. method=Ring"), HasSubstr("Can't send "),
                                       HasSubstr("Ring is too short"), HasSubstr("Crowd is too short")));
}

TEST_F(DescriptorTest, RandomDataIsReadCompletelyOrRefused) {
    std::mt19937 random(1);
    int complete = 0;
    for (int i = 0; i < 500; ++i) {
        Args::Packed packed{Bytes(random() % 200), std::vector<Entity>(random() % 5, Entity(random() % 9, 0, false))};
        std::ranges::generate(packed.data, std::ref(random));
        if (const auto values = Unpack("Others", packed)) complete += MethodOf("Others").Takes(values->Arguments());
    }
    EXPECT_GT(complete, 0);
    EXPECT_EQ(complete + log.lines.size(), 500u);
}

}  // namespace
}  // namespace tessary::sample

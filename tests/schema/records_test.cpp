/*
 * Checks what records do: the exact bits they are written as, reading them back, merging, moving,
 * mapping their entities and showing them as text. Broad tests run over the types of the farm
 * definition with sample values, while others use tables in which a small function fills a fresh
 * record and the row holds the expected result. A component keeps one mask of present fields and
 * one of stopped fields, with bit 0 for the first field, and many of the rules tested here concern
 * these masks.
 */
#include <gmock/gmock.h>

#include "schema/registry.h"
#include "tests/support/log_lines.h"
#include "tests/support/sample_records.h"

namespace tessary {
namespace {

using farm::definition;
using testing::ElementsAre;
using testing::ThrowsMessage;

TEST(RecordsTest, EveryComponentIsWrittenReadMergedAndCloned) {
    for (const ComponentType& type : definition.ComponentTypes()) {
        SCOPED_TRACE(type.name);
        // Frames travel only with some types, and then as the distance from the reference.
        const AbsoluteSimulationFrame frame = type.traits.frames ? reference.Frame + 17 : 0;
        ComponentRecord written = SampleComponent(type, 1, frame);
        // Stops every second field, starting with the first, so that a shifted mask shows up.
        written.StoppedMask = type.InitialFieldsMask() & 0x55555555;
        for (const bool isTagged : {false, true}) {
            TestPacket packet(
                [&](auto& out) {
                    EXPECT_EQ(definition.WriteComponentUpdate(written, type.id, true, reference, out, logger), 0u);
                },
                isTagged);
            EXPECT_EQ(ReadComponent(type.id, reference, *packet.in), written);
            EXPECT_TRUE(packet.in->IsEof());
        }

        // Cloned before the merge, as it serves both as the base of the expected result and as
        // proof that merging leaves a clone alone.
        const ComponentRecord older = written.Clone();
        EXPECT_EQ(older, written);
        ComponentRecord newer = SampleComponent(type, 2, 5000);
        // Keeps the first two of each four fields, so that a type with three or more fields has
        // some to replace and some to keep.
        newer.FieldsMask &= 0x33333333;
        ComponentRecord expected = older.Clone();
        SetSamples(expected, 2, [&](auto field, const auto& value) {
            if (newer.FieldsMask & field.Mask()) expected.Set(field, value, 5000);
        });
        // A field that arrives again is no longer stopped.
        expected.StoppedMask &= ~newer.FieldsMask;
        written.MergeWith(newer);
        EXPECT_EQ(written, expected);
        // A type without fields gives an empty newer mask, and the merge must then change nothing.
        EXPECT_EQ(written == older, newer.FieldsMask == 0);
    }
}

TEST(RecordsTest, AMovedFromRecordEqualsANewOne) {
    for (const ComponentType& type : definition.ComponentTypes()) {
        ComponentRecord first = SampleComponent(type, 1, 5), third = SampleComponent(type, 2, 6);
        ComponentRecord second = std::move(first);
        third = std::move(second);
        // Using moved-from records is intended: a move must leave them equal to a new record of
        // their type, not just in some valid state.
        EXPECT_EQ(first, ComponentRecord(type));
        EXPECT_EQ(second, ComponentRecord(type));
        EXPECT_EQ(third, SampleComponent(type, 1, 5));
    }
}

TEST(RecordsTest, EveryCommandIsWrittenReadAndCloned) {
    for (const CommandType& type : definition.CommandTypes()) {
        SCOPED_TRACE(type.name);
        CommandRecord written = SampleCommand(type, 2);
        written.Entity = Entity(7, 1, Entity::Relative);
        written.Routing = MessageTarget::Other;
        TestPacket packet([&](auto& out) {
            // ReadCommand expects this header before the arguments, and WriteCommand does not
            // write it.
            out.WriteEntity(written.Entity);
            out.WriteBits(static_cast<uint32_t>(written.Routing), 2);
            out.WriteBits(type.id, 16);
            definition.WriteCommand(written, type.id, out, logger);
        });
        EXPECT_EQ(definition.ReadCommand(*packet.in), written);
        EXPECT_TRUE(packet.in->IsEof());
        EXPECT_EQ(written.Clone(), written);
    }
}

constexpr auto joy = FindField<int32_t>("_lamb_mood", "joy", farm::components);

const ComponentType& Component(std::string_view name) { return *definition.FindComponentType(name); }

using Fill = std::function<void(ComponentRecord&)>;

/// Sets one field, by default the first.
template <class T>
Fill Value(T value, AbsoluteSimulationFrame frame = reference, size_t index = 0) {
    // Set also marks the field as present. Texts and octets are captured as views, so what they
    // point to must outlive the returned function.
    return [=](ComponentRecord& record) { record.Set(record.FieldAt<T>(index), value, frame); };
}
// Overwrites both masks, including the presence bit of a Value before it. The order in a sum
// therefore matters: Value(x) + Masks(0, 0) leaves a value in a field that counts as absent.
Fill Masks(uint32_t fields, uint32_t stopped) {
    return [=](ComponentRecord& record) {
        record.FieldsMask = fields;
        record.StoppedMask = stopped;
    };
}
Fill operator+(Fill first, Fill second) {
    return [=](ComponentRecord& record) {
        first(record);
        second(record);
    };
}

const float nan = std::numeric_limits<float>::quiet_NaN(), infinity = std::numeric_limits<float>::infinity();
constexpr uint8_t octets[] = {1, 0xFF};

TEST(RecordsTest, ComponentBodiesHaveTheirLayout) {
    // A body starts with one bit that tells whether fields are stopped, and the stopped mask
    // follows if it is 1. Then each field has a presence bit and, if present, its frame, for types
    // that send frames, and its value. ConnectedEntity with Masks(2, 2) gives 1 and 0010, then 0
    // for the first field, 1 and 96 bits for the second, and 0 for each of the other two.
    const struct {
        std::string_view component;
        Fill fill;
        // An int32_t is sent as its distance from the lowest value, so 0 becomes x80000000. With
        // the reference at 100, frame 105 is sent as 5, frame 400 is cut from 300 to 255, and
        // frame 99 is raised to 0. Limited fields are cut as well: 25 in _lamb_mood becomes 20 and
        // is sent as 20 + 5, which is 11001.
        std::string_view bits;
        // Serialize returns the bits of the present mask that belong to no field, shifted down by
        // the number of fields. Mask 5 on one field leaves 5 >> 1 = 2, and on Global, which has no
        // fields, it stays 5.
        uint32_t result = 0;
    } rows[] = {
        // Each kind of value: not stopped, present, at the reference frame, value.
        {"GenericFieldInt0", Value(int32_t{0}), "0 1 0 x80000000"},
        {"GenericFieldUInt0", Value(uint32_t{0xFFFFFFFF}), "0 1 0 xFFFFFFFF"},
        {"GenericFieldBool0", Value(true), "0 1 0 1"},
        {"GenericFieldFloat0", Value(-infinity), "0 1 0 xFF800000"},
        {"GenericFieldDouble0", Value(1.5), "0 1 0 x3FF8000000000000"},
        {"GenericField2dVector0", Value(Vector2(1, 2)), "0 1 0 x3F800000 x40000000"},
        {"GenericFieldVector0", Value(Vector3(1, 2, nan)), "0 1 0 x3F800000 x40000000 x7FC00000"},
        {"GenericFieldString0", Value<std::string_view>("é"), "0 1 0 000010 xC3A9"},
        {"GenericFieldQuaternion0", Value(Quaternion(-0.1f, 1, 0, 0)), "0 1 0 x7FFFFFFF x00000000 x00000000 1"},
        {"GenericFieldEntity0", Value(Entity(0x1234, 5, false)), "0 1 0 x1234 x5"},
        {"GenericFieldBytes0", Value<Octets>(octets), "0 1 0 000000010 x01FF"},
        {"GenericFieldByte0", Value(uint8_t{255}), "0 1 0 xFF"},
        {"GenericFieldSByte0", Value(int8_t{-2}), "0 1 0 xFE"},
        {"GenericFieldUShort0", Value(uint16_t{65535}), "0 1 0 xFFFF"},
        {"GenericFieldChar0", Value(char16_t{0xD800}), "0 1 0 xD800"},
        {"GenericFieldLong0", Value(int64_t{-2}), "0 1 0 xFFFFFFFFFFFFFFFE"},
        {"GenericFieldULong0", Value(uint64_t{1}), "0 1 0 x0000000000000001"},
        {"GenericFieldColor0", Value(Color{1, 0, 0, 2}), "0 1 0 x3F800000 x00000000 x00000000 x40000000"},
        // A frame is 0 to 255 frames newer than the reference.
        {"GenericFieldShort0", Value(int16_t{-2}, 105), "0 1 110 0101 xFFFE"},
        {"GenericFieldShort0", Value(int16_t{-2}, 400), "0 1 111 xFF xFFFE"},
        {"GenericFieldShort0", Value(int16_t{-2}, 99), "0 1 0 xFFFE"},
        {"GenericFieldShort0", Value(int16_t{-2}, INT64_MIN), "0 1 0 xFFFE"},
        // Masks.
        {"GenericFieldInt0", Masks(0, 1), "1 1 0"},
        {"GenericFieldBool0", Value(true) + Masks(5, 0), "0 1 0 1", 2},
        {"Global", Masks(5, 0), "0", 5},
        {"ConnectedEntity", Masks(2, 2), "1 0010 0 1 x000000000000000000000000 0 0"},
        // What breaks the pattern.
        {"WorldPosition", Value(Vector3(nan, infinity, -infinity)), "0 1 0 x00000000 x7F7FFFFF xFF7FFFFF"},
        {"WorldPosition", Value(Vector3(nan)) + Masks(0, 0), "0 0"},
        {"Connection", Value(uint32_t{0xFFFFFFFF}) + Value(int32_t{8}, 0, 1), "0 1 1111111 xFFFFFF 1 111"},
        {"Connection", Value(int32_t{-5}, 0, 1), "0 0 1 000"},
        {"Scene", Value(uint32_t{0xFFFFFFFF}), "0 1 x7FFFFFFF"},
        {"ConnectionScene", Value(uint32_t{0xFFFFFFFF}), "0 1 xFFFFFFFF"},
        {"AssetId", Value(INT32_MIN), "0 1 x00000000 0"},
        {"_lamb_mood", Value(int32_t{25}, 0, 1) + Value(true, 0, 3), "0 0 1 11001 0 1 1 00"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.component << " " << row.bits);
        ComponentRecord record(Component(row.component));
        row.fill(record);
        const ComponentRecord before = record.Clone();
        uint32_t result = 0;
        const TestPacket packet([&](auto& out) { result = record.Serialize(out, true, reference, logger); });
        EXPECT_EQ(packet.Bits(), Bits(row.bits));
        EXPECT_EQ(result, row.result);
        EXPECT_EQ(record, before) << "limits hold on the wire alone";
    }
}

TEST(RecordsTest, CommandBodiesContainOnlyTheArguments) {
    const struct {
        uint32_t type;
        std::function<void(CommandRecord&)> fill;
        // Arguments have no presence bit and no frame, so one that was not set is written too. In
        // type 10 only the second text is set: the others are a length of six zero bits, and the
        // unset number is x80000000.
        std::string_view bits;
    } rows[] = {
        {0, [](auto& c) { c.Set(c.template FieldAt<int32_t>(1), 3); }, "x00000000 11"},
        {2, [](auto& c) { c.Set(c.template FieldAt<bool>(1), true); }, "0 1"},
        {3, [](auto&) {}, ""},
        {5, [](auto& c) { c.Set(c.template FieldAt<int32_t>(0), -1); }, "x7FFFFFFF"},
        {8,
         [](auto& c) {
             c.Set(c.template FieldAt<Vector3>(0), {0, 0, 1});
         },
         "x00000000 x00000000 x3F800000"},
        {10, [](auto& c) { c.Set(c.template FieldAt<std::string_view>(1), "A"); },
         "000000 000001 x41 000000 x80000000 0"},
        {100, [](auto& c) { c.Set(c.template FieldAt<int32_t>(0), 27); }, "x8000001B"},
    };
    for (const auto& row : rows) {
        CommandRecord command(*definition.FindCommandType(row.type));
        row.fill(command);
        EXPECT_EQ(TestPacket([&](auto& out) { command.Serialize(out); }).Bits(), Bits(row.bits)) << row.type;
    }
}

TEST(RecordsTest, RefuseValuesThatCannotBeWritten) {
    // One octet more than a length of nine bits can express.
    const std::vector<uint8_t> tooLong(512);
    const struct {
        std::string_view component;
        Fill fill;
        // The stopped mask has one bit per field on the wire, so mask 2 does not fit Tag with its
        // single field. Surplus bits of the present mask, in contrast, are returned and do not
        // throw.
        std::string_view message;
    } rows[] = {
        {"Global", Masks(0, 1), "insufficient bits (0) for value (1), max value is 0"},
        {"Tag", Masks(0, 2), "insufficient bits (1) for value (2), max value is 1"},
        {"GenericFieldEntity0", Value(Entity(5, 0, true)), "expected relative entityID, got absolute 5"},
        {"GenericFieldBytes0", Value<Octets>(tooLong), "Array too long. Max size: 511 bytes."},
    };
    for (const auto& row : rows) {
        ComponentRecord record(Component(row.component));
        row.fill(record);
        TestPacket([&](auto& out) {
            EXPECT_THAT([&] { record.Serialize(out, true, reference, logger); },
                        ThrowsMessage<Exception>(std::string(row.message)));
        });
    }
    TestPacket([](auto& out) {
        // Creating the command accepts the value 4. It is refused when it has to fit into two
        // bits.
        const CommandRecord request = Definition::CreateAuthorityRequest({}, {}, static_cast<AuthorityType>(4));
        EXPECT_THAT([&] { request.Serialize(out); },
                    ThrowsMessage<Exception>("insufficient bits (2) for value (4), max value is 3"));
    });
}

TEST(RecordsTest, ReadingDoesNotCheckValues) {
    // All bits of a field that is held to -5 ... 20 when written, and a frame without a reference.
    TestPacket lamb([](auto& out) { out.WriteBits(0b001'11111'0000, 12); });
    const ComponentRecord mood = ReadComponent(Component("_lamb_mood").id, reference, *lamb.in);
    EXPECT_EQ(mood.Get(joy), 26);
    EXPECT_EQ(mood.FieldsMask, 2u);
    EXPECT_TRUE(lamb.in->IsEof());

    ComponentRecord scale(FindComponent("GenericScale"));
    scale.Set(FindField<Vector3>("GenericScale", "value"), {1, 2, 3}, 7);
    TestPacket packet([&](auto& out) { scale.Serialize(out, false, 500, logger); });
    // Frame 7 does not survive: read against an invalid reference, the frame comes back as
    // Invalid.
    const ComponentRecord read = ReadComponent(17, AbsoluteSimulationFrame::Invalid, *packet.in);
    EXPECT_EQ(*read.GetMinSimulationFrame(), AbsoluteSimulationFrame::Invalid);
}

TEST(RecordsTest, ANonFinitePositionIsLogged) {
    constexpr auto position = FindField<Vector3>("WorldPosition", "value");
    ComponentRecord record(FindComponent("WorldPosition"));
    LogLines log;
    // The finite position logs nothing. The infinite one comes twice to show that each write logs
    // again, with the value as it was set and not as it was cut for the wire.
    for (const Vector3& value : {Vector3(1, 2, 3), Vector3(0, 0, infinity), Vector3(0, 0, infinity)}) {
        record.Set(position, value, reference);
        TestPacket([&](auto& out) { record.Serialize(out, true, reference, logger); });
    }
    const std::string warning = "Warning Detected invalid position. position=(0, 0, Infinity)";
    EXPECT_THAT(log.lines, ElementsAre(warning, warning));
}

TEST(RecordsTest, MergingKeepsFieldsThatTheNewerRecordLacks) {
    const struct {
        // The expected mask is (stopped & ~newerFields) | newerStopped. In the first row 10 stays,
        // as only field 01 arrives, and the newer 01 joins it to give 11. In the second row the
        // arriving field clears its own bit.
        uint32_t stopped, newerFields, newerStopped, expected;
    } rows[] = {{0b10, 0b01, 0b01, 0b11}, {0b01, 0b01, 0, 0}, {0b01, 0, 0b10, 0b11}};
    for (const auto& row : rows) {
        ComponentRecord record(FindComponent("AssetId")), newer(FindComponent("AssetId"));
        record.StoppedMask = row.stopped;
        newer.FieldsMask = row.newerFields;
        newer.StoppedMask = row.newerStopped;
        record.MergeWith(newer);
        EXPECT_EQ(record.StoppedMask, row.expected);
    }
    ComponentRecord tag(FindComponent("Tag"));
    const ComponentRecord query(FindComponent("TagQuery"));
    EXPECT_THROW(tag.MergeWith(query), InvalidCastException);
    EXPECT_THAT([&] { tag.DiffWith(tag); }, ThrowsMessage<NotSupportedException>("DiffWith is not supported in Orvel"));
    // A field handle is bound to the type it was found in, and below, FieldAt also refuses a value
    // type that differs from that of the field.
    EXPECT_THROW(tag.Get(FindField<std::string_view>("TagQuery", "tag")), InvalidCastException);
    EXPECT_THROW(tag.FieldAt<int32_t>(0), InvalidCastException);
}

TEST(RecordsTest, TextsOfOneRecordAreIndependent) {
    constexpr auto title = FindArgument<std::string_view>("_shepherd_read", "title", farm::commands);
    constexpr auto text = FindArgument<std::string_view>("_shepherd_read", "text", farm::commands);
    constexpr auto author = FindArgument<std::string_view>("_shepherd_read", "author", farm::commands);
    CommandRecord command(FindCommand("_shepherd_read", farm::commands));
    command.Set(author, "Anna");
    command.Set(title, "The Lamb");
    command.Set(text, "a text that needs memory of its own");
    command.Set(title, "");
    // The new value comes from another text of the same record, so storing it must not disturb the
    // characters being read.
    command.Set(text, command.Get(author));
    EXPECT_EQ(command.Get(title), "");
    EXPECT_EQ(command.Get(text), "Anna");
    EXPECT_EQ(command.Get(author), "Anna");
}

TEST(RecordsTest, EachFieldHasItsOwnFrame) {
    ComponentRecord scale(FindComponent("GenericScale"));
    EXPECT_EQ(scale.GetMinSimulationFrame(), nullptr);
    scale.ResetFrame(600);
    EXPECT_EQ(*scale.GetMinSimulationFrame(), AbsoluteSimulationFrame(600));
    EXPECT_THAT(scale.GetSimulationFrames(), ElementsAre(600));

    ComponentRecord mood(Component("_lamb_mood"));
    mood.ResetFrame(600);
    // ResetFrame marks all six fields as present, although none was set: 2^6 - 1 = 63.
    EXPECT_EQ(mood.FieldsMask, 63u);
    EXPECT_EQ(mood.GetFrame(joy), 600);
    // This type sends no frames. The frame is stored and can be read for a field, but the record
    // reports none.
    EXPECT_EQ(mood.GetMinSimulationFrame(), nullptr);
    EXPECT_TRUE(mood.GetSimulationFrames().empty());
}

/// Maps an entity to the one behind it, up to a limit.
struct NextEntity : IEntityMapper {
    std::vector<bool> mayCreate;
    Error Map(Entity entity, bool create, Entity& mapped, bool isAbsolute) {
        mayCreate.push_back(create);
        // Filled in even when the call fails, so the tests can tell that a record keeps its own
        // entity after an error: 100 stays 100 and does not become 101.
        mapped = Entity(entity.Index + 1, 0, isAbsolute);
        return entity.Index < 100 ? Error::None : Error::TooManyEntities;
    }
    Error MapToAbsoluteEntity(Entity entity, bool create, Entity& mapped) override {
        return Map(entity, create, mapped, true);
    }
    Error MapToRelativeEntity(Entity entity, bool create, Entity& mapped) override {
        return Map(entity, create, mapped, false);
    }
};

template <class R>
std::vector<int> References(const R& record) {
    std::vector<int> indices;
    record.VisitEntityRefs([&](Entity entity) { indices.push_back(entity.Index); });
    return indices;
}

TEST(RecordsTest, EntitiesInComponentsCanBeReplacedAndMapped) {
    ComponentRecord link(FindComponent("ConnectedEntity"));
    EXPECT_THAT(References(link), ElementsAre(0)) << "an absent, invalid one counts too";
    EXPECT_EQ(link.ReplaceReferences(Entity(5, 0, false), Entity(6, 0, false)), 0u);
    EXPECT_EQ(link.FieldsMask, 0u);
    // The result counts the replaced entities. The empty entity of the absent field matches {},
    // and replacing it makes the field present.
    EXPECT_EQ(link.ReplaceReferences({}, Entity(6, 0, false)), 1u);
    EXPECT_EQ(link.FieldsMask, 1u);
    // Relative and absolute entities must not be mixed: looking for an absolute 6 where the record
    // holds a relative one throws instead of finding no match.
    EXPECT_ANY_THROW(link.ReplaceReferences(Entity(6, 0, true), {}));

    NextEntity mapper;
    EXPECT_EQ(link.MapToAbsolute(mapper), IEntityMapper::Error::None);
    EXPECT_TRUE(Definition::ExtractConnectedEntityID(link).Equals(Entity(7, 0, true)));
    EXPECT_EQ(link.MapToRelative(mapper), IEntityMapper::Error::None);
    // Mapping a component to relative lets the mapper create an entity, while mapping it to
    // absolute does not.
    EXPECT_THAT(mapper.mayCreate, ElementsAre(false, true));
    link.ReplaceReferences(Entity(8, 0, false), Entity(100, 0, false));
    EXPECT_EQ(link.MapToRelative(mapper), IEntityMapper::Error::TooManyEntities);
    EXPECT_THAT(References(link), ElementsAre(100));
    EXPECT_EQ(ComponentRecord(FindComponent("Tag")).MapToRelative(mapper), IEntityMapper::Error::None);
}

TEST(RecordsTest, EntitiesInCommandsCanBeClearedAndMapped) {
    CommandRecord command(FindCommand("GenericCommand"), Entity(1, 0, false));
    const auto setAll = [&](std::vector<uint16_t> indices) {
        // The entities among the arguments of GenericCommand start at index 2.
        for (size_t i = 0; i < indices.size(); ++i) command.Set(command.FieldAt<Entity>(i + 2), {indices[i], 0, false});
    };
    setAll({1, 2, 1, 3});
    command.NullEntityRefs(Entity(1, 0, false));
    EXPECT_THAT(References(command), ElementsAre(0, 2, 0, 3));
    EXPECT_EQ(command.Entity.Index, 1) << "the target stays";

    setAll({10, 100, 12, 13});
    NextEntity mapper;
    // The target is mapped first, from 1 to 2. Then 10 becomes 11, 100 fails, and 12 and 13 are
    // not tried. What was mapped before the failure stays mapped, so a caller cannot treat the
    // command as unchanged.
    EXPECT_EQ(command.MapToRelative(mapper), IEntityMapper::Error::TooManyEntities);
    EXPECT_THAT(References(command), ElementsAre(11, 100, 12, 13)) << "the first failure ends it";
    EXPECT_EQ(command.Entity.Index, 2);
    EXPECT_THAT(mapper.mayCreate, ElementsAre(false, false, false));
}

TEST(RecordsTest, ComponentsHaveATextForm) {
    const struct {
        std::string_view component;
        Fill fill;
        // Absent fields are shown too. Masks are binary with at least one digit per field, so mask
        // 5 on a single field widens to 101. The number in parentheses is the low octet of the
        // frame: 300 - 256 = 44.
        std::string_view text;
    } rows[] = {
        {"Global", Masks(0, 0), "Global( Mask: 0, Stopped: 0)"},
        {"ConnectedEntity", Masks(1, 0),
         "ConnectedEntity( value: 0 pos: (0, 0, 0) rot: (0, 0, 0, 0) scale: (0, 0, 0) Mask: 0001, Stopped: 0000)"},
        {"GenericFieldInt0", Value(5, 300),
         "GenericFieldInt0( number: 5, numberSimFrame: [simframe 300 (44)] Mask: 1, Stopped: 0)"},
        {"GenericFieldString0", Value<std::string_view>("abc", 0) + Masks(5, 0),
         "GenericFieldString0( name: abc, nameSimFrame: [simframe 0 (0)] Mask: 101, Stopped: 0)"},
        {"GenericFieldChar0", Value(u'é', 0),
         "GenericFieldChar0( number: é, numberSimFrame: [simframe 0 (0)] Mask: 1, Stopped: 0)"},
        {"AssetId", Value(-3) + Value(true, 0, 1), "AssetId( value: -3 isFromGroup: True Mask: 11, Stopped: 00)"},
    };
    for (const auto& row : rows) {
        ComponentRecord record(Component(row.component));
        row.fill(record);
        EXPECT_EQ(ToText(record), row.text);
    }
}

// Satisfied when a call of AppendText with the type compiles, which makes a missing overload
// testable.
template <class T>
concept HasText = requires(std::string& out, const T& value) {
    AppendText(out, value);
};
// Stops the build as soon as a command can be passed to AppendText, even if no code does so yet.
static_assert(HasText<ComponentRecord> && !HasText<CommandRecord>, "a command may carry a password");

}  // namespace
}  // namespace tessary

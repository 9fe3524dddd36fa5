/*
 * Tests how a definition finds component, command and input types by id, and how it builds, reads
 * and writes their records. A definition joins the core types with those of one game, so the farm
 * game is compared with a second small game and with a default definition without game types. A
 * callback fills each packet, which is then read through its input stream; the position carries
 * over from read to read unless the stream is copied. Unknown ids throw when read but are only
 * logged when written.
 */
#include "schema/definition.h"

#include <gmock/gmock.h>

#include "schema/name_mangler.h"
#include "tests/support/log_lines.h"
#include "tests/support/random_input.h"
#include "tests/support/sample_records.h"

namespace tessary {
namespace {

using farm::definition;
using testing::ElementsAre;
using testing::ThrowsMessage;

TEST(DefinitionTest, TypesHaveTheirIds) {
    const struct {
        uint32_t id;
        std::string_view name;
    } components[] = {{0, "WorldPosition"},          {17, "GenericScale"},       {18, "GenericFieldInt0"},
                      {75, "GenericField2dVector3"}, {92, "GenericFieldBytes0"}, {152, "GenericFieldColor1"},
                      {153, "_lamb_mood"},           {154, "_shepherd_name"},    {155, ""}};
    // The core types end at 152 and those of a game follow from 153. An id past the last type,
    // here 155, gives an empty name and no error.
    for (const auto& row : components) EXPECT_EQ(definition.ComponentNameForTypeId(row.id), row.name);
    for (uint32_t id : {0, 7, 200}) EXPECT_FALSE(Definition::IsSendOrderedComponent(id));
    EXPECT_TRUE(Definition::IsSendOrderedComponent(6));

    const struct {
        uint32_t id;
        std::string_view name;
    } commands[] = {{6, "GenericCommand"}, {7, "_barn_sell"}, {10, "_shepherd_read"}, {100, "_lamb_grow"}};
    for (const auto& row : commands) {
        ASSERT_TRUE(definition.FindCommandType(row.id)) << row.id;
        EXPECT_EQ(definition.FindCommandType(row.id)->name, row.name);
    }
    // Command ids may have gaps: 11 and 99 lie between the known 10 and 100. A lookup that settles
    // for the nearest id would fail here.
    for (const uint32_t id : {11u, 99u, 101u, UINT32_MAX}) EXPECT_FALSE(definition.FindCommandType(id)) << id;
}

// Another game, which has a component with the same id.
constexpr auto fleece = Fields(Field<float>("length"));
// No id is given here. Fleece is the first type of its game and so gets 153, the id of _lamb_mood
// in the farm game.
constexpr auto lambComponents = GameTypes(std::to_array<ComponentType>({{"Fleece", fleece}}));
constexpr Definition lambs{.schemaId = "lambs", .components = lambComponents};

TEST(DefinitionTest, EachGameReadsItsOwnTypes) {
    const ComponentRecord written = SampleComponent(FindComponent("Fleece", lambComponents), 1, 0);
    TestPacket packet([&](auto& out) { written.Serialize(out, true, reference, logger); });
    std::vector<ComponentRecord> records;
    InBitStream stream = *packet.in;
    lambs.ReadComponentUpdate(153, reference, stream, records);
    EXPECT_EQ(records.at(0), written);
    // Types are told apart by address and not by id, as both are 153 here. A core type such as Tag
    // is one object that the games share.
    EXPECT_NE(definition.FindComponentType(153), &written.Type());
    EXPECT_EQ(Definition().FindComponentType(153), nullptr);
    EXPECT_EQ(lambs.FindComponentType("Tag"), definition.FindComponentType("Tag"));
}

TEST(DefinitionTest, UnknownTypesCannotBeRead) {
    // The same bits serve commands and inputs, which both begin with a count in one octet, the
    // entity, two bits of routing and a 16 bit type id.
    TestPacket packet([](auto& out) {
        out.WriteByte(1);
        out.WriteEntity({});
        out.WriteBits(0, 2);
        out.WriteBits(65, 16);
        out.WriteLong(5);
    });
    EXPECT_THAT(
        [&] { ReadComponent(200, 0, *packet.in); },
        ThrowsMessage<ArgumentOutOfRangeException>("Missing serialization implementation for a component: 200"));
    // The type is looked up before the body is read, so a refused component leaves the stream
    // where it was.
    EXPECT_EQ(packet.in->Position(), 0u);
    // Reading commands consumes the header before the id is refused. The copy keeps the original
    // at its start for ReadInputs.
    InBitStream commands = *packet.in;
    EXPECT_THAT([&] { definition.ReadCommands(commands); },
                ThrowsMessage<ArgumentOutOfRangeException>("Missing serialization implementation for a command: 65"));
    EXPECT_THAT([&] { Definition::ReadInputs(*packet.in); },
                ThrowsMessage<ArgumentOutOfRangeException>("Missing serialization implementation for an input: 65"));
    // The input reader also takes the 64 bit value after the id before it refuses the type, so
    // nothing is left.
    EXPECT_TRUE(packet.in->IsEof());

    // Two zero octets serve two calls: ReadCommands takes the first as its count and ReadInputs
    // the second.
    TestPacket empty([](auto& out) { out.WriteUShort(0); });
    EXPECT_TRUE(definition.ReadCommands(*empty.in).empty());
    EXPECT_TRUE(Definition::ReadInputs(*empty.in).empty());
}

TEST(DefinitionTest, UnknownTypesAreLoggedInsteadOfWritten) {
    const ComponentRecord tag(FindComponent("Tag"));
    const CommandRecord adopt = Definition::CreateAdoptOrphanCommand();
    const ComponentRecord lamb = SampleComponent(*definition.FindComponentType(153), 1, 0);
    const CommandRecord sale = SampleCommand(*definition.FindCommandType(7), 1);
    LogLines log;
    const TestPacket packet([&](auto& out) {
        // The message names the type of the record, 12, and not the 300 that was passed. For
        // commands and inputs it shows the passed id, as with 70 and 9.
        EXPECT_EQ(definition.WriteComponentUpdate(tag, 300, true, 0, out, logger), 0u);
        EXPECT_EQ(Definition().WriteComponentUpdate(lamb, 153, true, 0, out, logger), 0u);
        definition.WriteCommand(adopt, 70, out, logger);
        Definition().WriteCommand(sale, 7, out, logger);
        // The frame goes out before the type is looked up, so its 64 bits are all that the packet
        // contains in the end.
        Definition::WriteInput({.Frame = 5}, 9, out, logger);
        // A known id that belongs to another type than the record throws, where an unknown id is
        // only logged.
        EXPECT_THROW(definition.WriteComponentUpdate(tag, 13, true, 0, out, logger), InvalidCastException);
        EXPECT_THROW(definition.WriteCommand(adopt, 4, out, logger), InvalidCastException);
    });
    EXPECT_EQ(packet.Bits(), Bits("x0000000000000005"));
    EXPECT_THAT(log.lines, ElementsAre("Error Missing serialization implementation for a component. component=12",
                                       "Error Missing serialization implementation for a component. component=153",
                                       "Error Missing serialization implementation for a command. command=70",
                                       "Error Missing serialization implementation for a command. command=7",
                                       "Error Missing serialization implementation for an input. input=9"));
}

TEST(DefinitionTest, ReadsTheCommandsOfAMessageInOrder) {
    const Entity target(500, 3, Entity::Relative);
    TestPacket packet([&](auto& out) {
        out.WriteByte(2);
        for (const MessageTarget routing : {MessageTarget::All, MessageTarget::Other}) {
            // WriteCommand writes the arguments alone. The caller has to write the target, the
            // routing and the type id first, in the order in which ReadCommands takes them.
            out.WriteEntity(target);
            out.WriteBits(static_cast<uint32_t>(routing), 2);
            out.WriteBits(5, 16);
            definition.WriteCommand(Definition::CreateSceneIndexChangedCommand({}, -1), 5, out, logger);
        }
    });
    const std::vector<CommandRecord> commands = definition.ReadCommands(*packet.in);
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_EQ(commands[0].Routing, MessageTarget::All);
    EXPECT_EQ(commands[1].Routing, MessageTarget::Other);
    EXPECT_EQ(commands[1].Entity, target);
    EXPECT_EQ(Definition::TryGetSceneIndexChangedCommand(commands[1]), -1);
}

TEST(DefinitionTest, CreatesAndReadsTheRecordsOfTheCore) {
    const Entity entity(9, 1, Entity::Relative);
    const CommandRecord request = Definition::CreateAuthorityRequest(entity, ClientID(4), AuthorityType::Full);
    const CommandRecord transfer = Definition::CreateAuthorityTransfer(entity, ClientID(5), true, AuthorityType::State);
    const CommandRecord adopt = Definition::CreateAdoptOrphanCommand();
    EXPECT_EQ(request.Entity, entity);
    EXPECT_EQ(request.Routing, MessageTarget::All);
    EXPECT_EQ(adopt.Routing, MessageTarget::AuthorityOnly);

    const auto readRequest = Definition::TryGetAuthorityRequestCommand(request);
    ASSERT_TRUE(readRequest);
    EXPECT_EQ(readRequest->requester, ClientID(4));
    EXPECT_EQ(readRequest->authorityType, AuthorityType::Full);
    const auto readTransfer = Definition::TryGetAuthorityTransferCommand(transfer);
    ASSERT_TRUE(readTransfer);
    EXPECT_EQ(readTransfer->newAuthority, ClientID(5));
    EXPECT_TRUE(readTransfer->accepted);
    EXPECT_EQ(readTransfer->authorityType, AuthorityType::State);
    // A TryGet call returns nothing for a command of another type, while ExtractTessaryTag below
    // throws for a wrong component.
    EXPECT_FALSE(Definition::TryGetAuthorityRequestCommand(transfer));
    EXPECT_FALSE(Definition::TryGetAuthorityTransferCommand(adopt));
    EXPECT_FALSE(Definition::TryGetSceneIndexChangedCommand(request));

    const ComponentRecord id = Definition::GenerateTessaryUUIDData("some id", 7);
    EXPECT_EQ(Definition::ExtractTessaryUUID(id), "some id");
    EXPECT_EQ(id.FieldsMask, 1u);
    EXPECT_THROW(Definition::ExtractTessaryTag(id), InvalidCastException);
    EXPECT_FALSE(Definition::IsConnectedEntity(id));
    EXPECT_TRUE(Definition::IsConnectedEntity(ComponentRecord(FindComponent("ConnectedEntity"))));
    EXPECT_EQ(Definition::GenerateGlobalQueryComponent().Type().name, "GlobalQuery");
    EXPECT_EQ(Definition::GeneratePersistenceData().Type().name, "Persistence");
}

TEST(EntityArchetypeTest, TheDistanceSelectsTheLevel) {
    constexpr std::pair<uint32_t, uint32_t> replacements[] = {{18, 19}};
    constexpr uint32_t excluded[] = {7};
    const EntityArchetypeLOD levels[] = {{0, 5, replacements, excluded}, {1, 10, {}, {}}, {2, 20, {}, {}}};
    const EntityArchetype archetype{levels};
    // The last level whose distance is reached applies, with the limit included: 5 gives level 0,
    // and 15 gives level 1 because 20 is not reached. Below the first limit the result is null.
    EXPECT_EQ(archetype.LODForDistance(3), nullptr);
    EXPECT_EQ(archetype.LODForDistance(5)->Level, 0u);
    EXPECT_EQ(archetype.LODForDistance(15)->Level, 1u);
    EXPECT_EQ(archetype.LODForDistance(20)->Level, 2u);
    EXPECT_TRUE(archetype.LODs[0].IsExcludedComponentType(7));
    EXPECT_EQ(archetype.LODs[0].SpecializedComponentType(18), 19u);
    EXPECT_EQ(archetype.LODs[1].SpecializedComponentType(18), std::nullopt);
}

TEST(DefinitionTest, SurvivesAnyInput) {
    RandomInput random;
    TestPacket valid([](auto& out) {
        out.WriteByte(1);
        out.WriteEntity({});
        out.WriteBits(1, 2);
        out.WriteBits(6, 16);
        SampleCommand(FindCommand("GenericCommand"), 2).Serialize(out);
    });
    std::vector<uint8_t> octets;
    for (InBitStream in = *valid.in; in.RemainingBits() >= 8;) octets.push_back(in.ReadUint8());
    for (uint32_t i = 0; i < 20000; ++i) {
        // Commands are read when i is a multiple of 4, so they get damaged copies of the valid
        // packet. Components get random octets for odd i and damaged copies for the other even
        // values.
        const std::vector<uint8_t> packet = i % 2 ? random.Octets(600) : random.Damaged(octets);
        InBitStream stream(packet, static_cast<uint32_t>(packet.size() * 8), i % 16 == 0);
        // The library's own exceptions are an accepted answer to bad input. Anything else that is
        // thrown fails the test.
        try {
            if (i % 4 == 0) {
                for (const CommandRecord& command : definition.ReadCommands(stream))
                    command.VisitEntityRefs([](Entity) {});
            } else {
                const auto type = random.Below(160);
                const ComponentRecord record = ReadComponent(type, static_cast<int64_t>(random.Number()), stream);
                // A record that was read may hold values outside the limits of its fields, and
                // showing or writing it has to cope with them.
                ToText(record);
                const TestPacket again([&](auto& out) { record.Serialize(out, true, reference, logger); });
            }
        } catch (const Exception&) {
        }
    }
}

TEST(NameManglerTest, ReplacesCharactersThatAreInvalidInIdentifiers) {
    // A replaced character becomes its decimal UTF-16 code between underscores, so ö is _246_ and
    // the emoji gives two codes, one for each surrogate. Only the schema form, in the second
    // column, replaces letters outside ASCII, and only the third column replaces a digit at the
    // start.
    const std::tuple<const char*, const char*, const char*> cases[] = {{"", "", ""},
                                                                       {"a-b_1", "a_45_b_1", "a_45_b_1"},
                                                                       {"1größe", "1gr_246__223_e", "_49_größe"},
                                                                       {"x😀", "x_55357__56832_", "x_55357__56832_"}};
    for (const auto& [text, schemaIdentifier, identifier] : cases) {
        EXPECT_EQ(NameMangler::MangleSchemaIdentifier(text), schemaIdentifier);
        EXPECT_EQ(NameMangler::MangleIdentifier(text), identifier);
    }
}

}  // namespace
}  // namespace tessary

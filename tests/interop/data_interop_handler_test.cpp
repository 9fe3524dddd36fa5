#include "interop/data_interop_handler.h"

#include <gmock/gmock.h>

#include "schema/registry.h"
#include "tests/support/sample_records.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::ThrowsMessage;

// Octets of each packed record, in the order of the ids.
constexpr uint32_t componentSizes[] = {
    12, 16, 4, 16, 4, 0, 44, 16, 8,  4,  0, 0, 16, 16, 0,  4,  5,  12, 4,  4,  4, 4, 4, 4, 4, 4, 4, 4,  4,  4,  4,
    4,  4,  4, 4,  4, 4, 4,  1,  1,  1,  1, 1, 1,  1,  1,  1,  1,  4,  4,  4,  4, 4, 4, 4, 4, 4, 4, 8,  8,  8,  8,
    8,  8,  8, 8,  8, 8, 12, 12, 12, 12, 8, 8, 8,  8,  16, 16, 16, 16, 16, 16, 4, 4, 4, 4, 4, 4, 4, 4,  4,  4,  16,
    1,  1,  1, 1,  1, 1, 1,  1,  1,  1,  1, 1, 1,  1,  1,  1,  1,  1,  1,  1,  2, 2, 2, 2, 2, 2, 2, 2,  2,  2,  2,
    2,  2,  2, 2,  2, 2, 2,  2,  2,  4,  4, 4, 4,  4,  4,  4,  4,  4,  4,  8,  8, 8, 8, 8, 8, 8, 8, 16, 16, 30, 16};
constexpr uint32_t commandSizes[] = {8, 9, 2, 0, 0, 4, 48, 12, 12, 4, 53, 4};

/// Takes packed records and makes new records of them, while the call lasts.
struct RecordingCore : INativeCoreComponentUpdater, INativeCoreCommandSender {
    void UpdateComponent(InteropEntity entity, uint32_t componentId, Octets component, uint32_t fieldMask,
                         uint32_t stoppedMask, std::span<const AbsoluteSimulationFrame> frames) override {
        EXPECT_EQ(entity.Index, 9);
        masks = {fieldMask, stoppedMask};
        octets.assign(component.begin(), component.end());
        const std::vector<InteropAbsoluteSimulationFrame> simFrames(frames.begin(), frames.end());
        this->component =
            DataInteropHandler::GetComponent(farm::definition, componentId, component.data(), Size(component),
                                             simFrames.data(), static_cast<int32_t>(simFrames.size()));
    }
    bool SendCommand(InteropEntity, MessageTarget target, uint32_t commandType, Octets message) override {
        EXPECT_EQ(target, MessageTarget::Other);
        octets.assign(message.begin(), message.end());
        command = DataInteropHandler::GetCommand(farm::definition, commandType, message.data(), Size(message));
        return isSent;
    }
    static int32_t Size(Octets octets) { return static_cast<int32_t>(octets.size()); }

    std::optional<ComponentRecord> component;
    std::optional<CommandRecord> command;
    std::vector<uint8_t> octets;
    std::pair<uint32_t, uint32_t> masks;
    bool isSent = true;
};
const InteropEntity entity(Entity(9, 0, false));

TEST(DataInteropHandlerTest, ConvertsEveryTypeInBothDirections) {
    RecordingCore core;
    const uint32_t* size = componentSizes;
    for (const ComponentType& type : farm::definition.ComponentTypes()) {
        SCOPED_TRACE(type.name);
        ComponentRecord record = SampleComponent(type, 2, type.traits.frames ? 77 : 0);
        record.StoppedMask = 1;
        DataInteropHandler::UpdateComponent(farm::definition, core, entity, record);
        ASSERT_NE(size, std::end(componentSizes));
        EXPECT_EQ(core.octets.size(), *size++);
        EXPECT_EQ(core.masks, std::pair(type.InitialFieldsMask(), 1u));
        record.FieldsMask = record.StoppedMask = 0;
        EXPECT_EQ(core.component, record);
    }
    size = commandSizes;
    for (const CommandType& type : farm::definition.CommandTypes()) {
        SCOPED_TRACE(type.name);
        ASSERT_NE(size, std::end(commandSizes));
        const CommandRecord command = SampleCommand(type, 2);
        EXPECT_TRUE(DataInteropHandler::SendCommand(farm::definition, core, entity, MessageTarget::Other, command));
        EXPECT_EQ(core.octets.size(), *size++);
        EXPECT_EQ(core.command, command);
    }
    core.isSent = false;
    EXPECT_FALSE(DataInteropHandler::SendCommand(farm::definition, core, entity, MessageTarget::Other,
                                                 Definition::CreateAdoptOrphanCommand()));
}

TEST(DataInteropHandlerTest, PacksFieldsWithoutGaps) {
    RecordingCore core;
    ComponentRecord mood(FindComponent("_lamb_mood", farm::components));
    mood.Set(FindField<int32_t>("_lamb_mood", "joy", farm::components), 7, 0);
    mood.Set(FindField<bool>("_lamb_mood", "isWet", farm::components), true, 0);
    DataInteropHandler::UpdateComponent(farm::definition, core, entity, mood);
    EXPECT_THAT(std::span(core.octets).first(22),
                ElementsAre(0, 7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1))
        << "an empty text has no address";

    ComponentRecord link(FindComponent("ConnectedEntity"));
    link.Set(FindField<Entity>("ConnectedEntity", "value"), {0x1234, 5, true}, 0);
    link.Set(FindField<Quaternion>("ConnectedEntity", "rot"), Quaternion(4, 1, 2, 3), 0);
    DataInteropHandler::UpdateComponent(farm::definition, core, entity, link);
    EXPECT_THAT(std::span(core.octets).first(4), ElementsAre(0x34, 0x12, 5, 1));
    EXPECT_THAT(std::span(core.octets).subspan(16, 16),
                ElementsAre(0, 0, 0x80, 0x3F, 0, 0, 0, 0x40, 0, 0, 0x40, 0x40, 0, 0, 0x80, 0x40));
}

TEST(DataInteropHandlerTest, AcceptsAnyOctetsForFlagsAndCharacters) {
    const uint8_t assetId[] = {1, 0, 0, 0, 2}, owner[] = {1, 0, 0xFF, 7}, character[] = {0x41, 0, 0xFF, 0xFF};
    const InteropAbsoluteSimulationFrame frame(5);
    const auto asset = DataInteropHandler::GetComponent(farm::definition, 16, assetId, 5, nullptr, 0);
    EXPECT_TRUE(asset.Get(asset.FieldAt<bool>(1)));
    const auto owned = DataInteropHandler::GetComponent(farm::definition, 82, owner, 4, &frame, 1);
    EXPECT_TRUE(owned.Get(owned.FieldAt<Entity>(0)).Equals(Entity(1, 0xFF, true)));
    const auto letter = DataInteropHandler::GetComponent(farm::definition, 133, character, 4, &frame, 1);
    EXPECT_EQ(letter.Get(letter.FieldAt<char16_t>(0)), u'A');
}

TEST(DataInteropHandlerTest, NeverReadsBeyondTheData) {
    const uint8_t octets[] = {0x41, 0xFF};
    const InteropAbsoluteSimulationFrame frame(5);
    const auto bytes = [&](const uint8_t* data, int64_t length) {
        const ByteArray array{data, length};
        const auto record = DataInteropHandler::GetComponent(farm::definition, 92,
                                                             reinterpret_cast<const uint8_t*>(&array), 16, &frame, 1);
        return record.Get(record.FieldAt<Octets>(0)).size();
    };
    const auto text = [&](const uint8_t* data, int64_t length) {
        const ByteArray array{data, length};
        const auto record = DataInteropHandler::GetComponent(farm::definition, 12,
                                                             reinterpret_cast<const uint8_t*>(&array), 16, nullptr, 0);
        return std::string(record.Get(record.FieldAt<std::string_view>(0)));
    };
    EXPECT_EQ(bytes(nullptr, 0), 0u);
    EXPECT_EQ(bytes(octets, (int64_t{7} << 32) + 2), 2u) << "the low half counts";
    EXPECT_THROW(bytes(nullptr, 1), ArgumentNullException);
    EXPECT_THROW(bytes(octets, -1), ArgumentOutOfRangeException);
    EXPECT_EQ(text(octets, 2), "A\uFFFD");
    EXPECT_EQ(text(nullptr, 5), "");
    EXPECT_THROW(text(octets, -1), ArgumentOutOfRangeException);
    EXPECT_THROW(DataInteropHandler::GetComponent(farm::definition, 18, octets, 4, nullptr, 1), ArgumentNullException);
    EXPECT_THROW(DataInteropHandler::GetComponent(farm::definition, 12, nullptr, 16, nullptr, 0),
                 ArgumentNullException);
    EXPECT_EQ(DataInteropHandler::GetComponent(farm::definition, 10, nullptr, 0, nullptr, 0).Type().name, "Global");
}

TEST(DataInteropHandlerTest, ErrorsNameTheMismatch) {
    static constexpr auto pigs = GameTypes(std::to_array<ComponentType>({{"_pig_name", farm::name}}));
    RecordingCore core;
    const ComponentRecord mood(FindComponent("_lamb_mood", farm::components));
    const CommandRecord sell(farm::commands[0]);
    const struct {
        std::function<void()> call;
        std::string message;
    } rows[] = {
        {[] { DataInteropHandler::GetComponent(farm::definition, 82, nullptr, 5, nullptr, 2); },
         "Given data size is not equal to the struct size. (5 != 4) for component with ID 82"},
        {[] { DataInteropHandler::GetComponent(farm::definition, 10, nullptr, 0, nullptr, 1); },
         "Given simFrames size is not equal to the expected length. (1 != 0) for component with ID 10"},
        {[] { DataInteropHandler::GetCommand(farm::definition, 7, nullptr, -1); },
         "Given data size is not equal to the struct size. (-1 != 12) for command with ID 7"},
        {[] { DataInteropHandler::GetComponent(farm::definition, 200, nullptr, 0, nullptr, 0); },
         "Unkown component type 200"},
        {[] { DataInteropHandler::GetCommand(farm::definition, 65, nullptr, 0); }, "Unkown command type 65"},
        {[] { DataInteropHandler::GetInput(0, nullptr, 0); }, "Unknown input type 0"},
        {[&] { DataInteropHandler::UpdateComponent({}, core, entity, mood); },
         "Failed to update a component with type 153."},
        {[&] { DataInteropHandler::UpdateComponent({.components = pigs}, core, entity, mood); },
         "The record has type _lamb_mood, not _pig_name."},
        {[&] { DataInteropHandler::SendCommand({}, core, entity, MessageTarget::All, sell); },
         "Failed to send a command with type 7."},
    };
    for (const auto& row : rows) EXPECT_THAT(row.call, ThrowsMessage<Exception>(row.message));
    EXPECT_TRUE(core.octets.empty());
}

}  // namespace
}  // namespace tessary

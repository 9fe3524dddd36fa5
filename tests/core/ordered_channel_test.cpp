#include "core/payload/payload_header.h"
#include "tests/core/peers.h"

namespace tessary {
namespace {

TEST(SequenceBuffer, AcceptsOnlyCertainSizes) {
    const std::pair<int, std::string> cases[] = {
        {2, "Invalid buffer size 2. Must be power of two"},
        {100, "Invalid buffer size 100. Must be power of two"},
        {32, "Invalid buffer size 32. Min=64, Max=4096"},
        {8192, "Invalid buffer size 8192. Min=64, Max=4096"},
        {64, ""},
        {4096, ""},
    };
    for (const auto& [size, message] : cases) {
        try {
            EXPECT_EQ(SequenceBuffer<int>(size).Size(), size);
            EXPECT_EQ(message, "");
        } catch (const ArgumentException& exception) {
            EXPECT_EQ(exception.Message(), message);
        }
    }
}

class OrderedChannel : public testing::Test {
protected:
    /// A payload with commands of these numbers, whose argument is the number too.
    std::vector<uint8_t> Payload(std::span<const uint16_t> ids) {
        OutOctetStream octets(1280);
        PayloadHeader().Write(octets);
        OutBitStream stream(octets);
        PayloadWriter writer(stream, logger);
        writer.WriteFloatingOrigin({});
        writer.WriteChannelID(ChannelID::Ordered);
        std::vector<SerializedEntityMessage> commands;
        for (const uint16_t id : ids)
            commands.push_back(
                SerializeMessage(Definition::CreateSceneIndexChangedCommand(target, id), false, UINT32_MAX, logger));
        std::vector<OrderedMessage> messages;
        for (size_t i = 0; i < ids.size(); ++i) messages.push_back({MessageID(ids[i]), &commands[i]});
        EXPECT_EQ(WriteOrderedCommands(messages, writer), ids.size());
        writer.WriteEndOfMessages();
        writer.WriteEndOfChannels();
        stream.Flush();
        return {octets.Written().begin(), octets.Written().end()};
    }

    const Entity target{7, 0, Entity::Relative};
    const Logger logger;
    std::shared_ptr<SettableClock> clock = std::make_shared<SettableClock>();
};

TEST_F(OrderedChannel, ReleasesCommandsInOrder) {
    const std::pair<std::vector<uint16_t>, std::vector<int32_t>> cases[] = {
        {{1, 2}, {}},        // 0 is missing
        {{0}, {0, 1, 2}},    //
        {{1, 2, 0}, {}},     // again
        {{4, 4, 515}, {}},   // the last one lies too far ahead
        {{514, 3}, {3, 4}},  //
        {{32767, 5, 6}, {5, 6}},
    };
    Peer receiver(clock);
    receiver.Known.Add(target);
    for (const auto& [ids, released] : cases) {
        receiver.Commands.clear();
        const std::vector<uint8_t> payload = Payload(ids);
        InOctetStream stream{Octets(payload)};
        receiver.In.ProcessIncomingPacket(stream);
        std::vector<int32_t> numbers;
        for (const auto& [channel, number] : receiver.Commands) numbers.push_back(number);
        EXPECT_EQ(numbers, released);
    }
}

TEST_F(OrderedChannel, ContinuesAfterTheLastNumber) {
    Peer sender(clock), receiver(clock);
    receiver.Known.Add(target);
    constexpr int count = 34'000;  // the numbers end at 32767
    int pushed = 0;
    for (int slot = 0; slot < 4000 && receiver.Commands.size() < count; ++slot) {
        for (int i = 0; i < 200 && pushed < count; ++i) {  // more than a packet holds: the window fills up
            CommandRecord command = Definition::CreateSceneIndexChangedCommand(target, pushed++);
            command.ChannelID = ChannelID::Ordered;
            sender.Out.PushCommand(command);
        }
        sender.Update(slot);
        receiver.Update(slot);
        if (slot % 7 != 0) receiver.Receive(sender.Sent.back());
        sender.Receive(receiver.Sent.back());
        sender.Sent.clear();
        receiver.Sent.clear();
    }
    ASSERT_EQ(receiver.Commands.size(), static_cast<size_t>(count));
    for (int i = 0; i < count; ++i) ASSERT_EQ(receiver.Commands[i].second, i);
}

}  // namespace
}  // namespace tessary

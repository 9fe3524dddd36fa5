/*
 * Pins down the wire format of control messages and of named versions, in both directions. Hex()
 * serialises a message and prints the octets; Read() parses octets and insists that none is left
 * over. The main test chains them: each row is written, read back and written again, and must give
 * the same octets. The other tests feed texts that are too long and octets that are cut short or
 * unknown, which must end in an exception.
 */
#include "wire/control_messages.h"

#include <gmock/gmock.h>

namespace tessary {
namespace {

using testing::ThrowsMessage;

// Version 4 ends the connect request and its answer with the MTU, version 1 leaves it out, so the
// version must be the same for writing and reading.
std::string Hex(const OobMessage& message, uint32_t protocolVersion = 4) {
    OutOctetStream stream(40000);
    SerializeOobMessage(stream, message, protocolVersion);
    return InOctetStream(stream.Written()).ToString();
}
OobMessage Read(std::vector<uint8_t> octets, uint32_t protocolVersion = 4) {
    InOctetStream stream(octets);
    const OobMessage message = DeserializeOobMessage(stream, protocolVersion);
    EXPECT_EQ(stream.RemainingOctetCount(), 0u);
    return message;
}

const ConnectInfo joining{.RoomUid = 1, .SchemaId = "ab"};

TEST(ControlMessagesTest, HaveTheirBinaryFormat) {
    ConnectInfo full{.ProtocolVersion = 4,
                     .RoomUid = 0x0102,
                     .SchemaId = "s",
                     .AuthToken = "tok",
                     .RoomSecret = "x",
                     .IsSimulator = true,
                     .Scene = 3,
                     .RSVersion = "v1",
                     .MTU = 1400};
    // A request of version 1 ends with the zero length of the empty RSVersion. The 00-05 that
    // closes the row above it is the MTU, 1280 = 0x0500, lowest octet first.
    ConnectInfo old = joining;
    old.ProtocolVersion = 1;
    struct {
        OobMessage message;
        bool isReliable;
        const char* octets;
        const char* text;
    } const cases[] = {
        {ChangeSendFrequencyRequest{30}, true, "01-1E", "ChangeSendFrequencyRequest: [ SendFrequency: 30 ]"},
        {KeepAlive{}, false, "02", "KeepAlive"},
        {ConnectRequest{joining}, false,
         "07-04-00-00-00-01-00-00-00-00-00-00-00-02-61-62-00-00-00-00-00-00-00-00-00-00-05",
         "ConnectRequest: [ Info: ConnectInfo: [Version: 4, RoomUID: 1, SchemaID: ab, AuthToken: , RoomSecret: False, "
         "IsSimulator: False, MTU: 1280] ]"},
        {ConnectRequest{old}, false, "07-01-00-00-00-01-00-00-00-00-00-00-00-02-61-62-00-00-00-00-00-00-00-00-00",
         "ConnectRequest: [ Info: ConnectInfo: [Version: 1, RoomUID: 1, SchemaID: ab, AuthToken: , RoomSecret: False, "
         "IsSimulator: False, MTU: 1280] ]"},
        {ConnectRequest{full}, false,
         "07-04-00-00-00-02-01-00-00-00-00-00-00-01-73-03-00-74-6F-6B-01-78-01-03-00-00-00-02-76-31-78-05",
         "ConnectRequest: [ Info: ConnectInfo: [Version: 4, RoomUID: 258, SchemaID: s, AuthToken: ********, "
         "RoomSecret: True, IsSimulator: True, MTU: 1400] ]"},
        {ConnectResponse{ClientID(7), 20, 0x010203, 1300}, false, "08-07-00-00-00-14-03-02-01-00-00-00-00-00-14-05",
         "ConnectResponse: [ ClientID: 7, SendFreq: 20, SimFrame: 66051 ]"},
        {DisconnectRequest{ConnectionCloseReason::RoomFull}, false, "09-04", "DisconnectRequest: [ Reason: RoomFull ]"},
        {Ack{}, true, "0B", "Ack"},
        {KeepAlive{.IsReliable = true}, true, "02", "KeepAlive"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(Hex(row.message), row.octets);
        EXPECT_EQ(IsReliable(row.message), row.isReliable);
        // The text hides what must not reach a log: the token "tok" is shown as asterisks, and of
        // the room secret only whether there is one.
        EXPECT_EQ(ToText(row.message), row.text);

        OutOctetStream stream(100);
        SerializeOobMessage(stream, row.message);
        const OobMessage read = Read({stream.Written().begin(), stream.Written().end()});
        // Reliability is not part of the octets, as both KeepAlive rows give 02. Thus the message
        // read back is compared by type and octets only.
        EXPECT_EQ(TypeOf(read), TypeOf(row.message));
        EXPECT_EQ(Hex(read), row.octets);
    }
    EXPECT_EQ(Hex(ConnectResponse{ClientID(7), 20, 0, 1300}, 1), "08-07-00-00-00-14-00-00-00-00-00-00-00-00");
    // Without an MTU in the octets the reader falls back to 1280.
    EXPECT_EQ(std::get<ConnectResponse>(Read({8, 7, 0, 0, 0, 20, 0, 0, 0, 0, 0, 0, 0, 0}, 1)).MTU, 1280);
}

TEST(ControlMessagesTest, TextsMustFitTheirLengthFields) {
    // Returns "fits" or the message of the exception. The stream has room for the longest token,
    // so only the length check can refuse a text.
    auto length = [](std::string ConnectInfo::*text, size_t size) {
        ConnectRequest request{joining};
        request.Info.*text = std::string(size, 'x');
        OutOctetStream stream(40000);
        try {
            SerializeOobMessage(stream, request);
            return std::string("fits");
        } catch (const ArgumentException& error) {
            // The lengths are checked before the first octet is written, so a refused message
            // leaves the stream as it was.
            EXPECT_EQ(stream.Position(), 0u);
            return error.Message();
        }
    };
    EXPECT_EQ(length(&ConnectInfo::RoomSecret, 255), "fits");
    // The token's length takes two octets and is signed, hence 32767; the other texts have one
    // octet for it, hence 255.
    EXPECT_EQ(length(&ConnectInfo::AuthToken, 32767), "fits");
    EXPECT_EQ(length(&ConnectInfo::RoomSecret, 256), "Invalid RoomSecret length. Max serialized size: 255, was: 256");
    EXPECT_EQ(length(&ConnectInfo::SchemaId, 300), "Invalid SchemaId length. Max serialized size: 255, was: 300");
    EXPECT_EQ(length(&ConnectInfo::RSVersion, 256), "Invalid RSVersion length. Max serialized size: 255, was: 256");
    EXPECT_EQ(length(&ConnectInfo::AuthToken, 32768),
              "Invalid AuthToken length. Max serialized size: 32767, was: 32768");
}

TEST(ControlMessagesTest, InvalidMessagesThrow) {
    EXPECT_THAT([] { Read({3}); }, ThrowsMessage<Exception>("Unexpected Oob packet type: 3"));
    // The client ID takes four octets, and only two are there.
    EXPECT_THROW(Read({8, 7, 0}), Exception);
    EXPECT_THROW(Read({7, 4, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF}), Exception);  // a length of -1
}

TEST(ControlMessagesTest, ANamePrecedesItsVersion) {
    OutOctetStream out(600);
    const NameVersion tooLong{.Version = {.Prerelease = std::string(256, 'x')}};
    // The refused name must leave nothing behind, since the octets compared below start with the
    // name "a".
    EXPECT_THROW(tooLong.Serialize(out), ArgumentException);
    NameVersion{{1, 2, 0x304, "rc"}, "a"}.Serialize(out);
    NameVersion{{1, 0, 0}, "b"}.Serialize(out);
    InOctetStream in(out.Written());
    EXPECT_EQ(in.ToString(), "01-61-01-00-02-00-04-03-02-72-63-01-62-01-00-00-00-00-00-00");
    EXPECT_EQ(NameVersion::Deserialize(in).ToString(), "a 1.2.772-rc");
    EXPECT_EQ(NameVersion::Deserialize(in).ToString(), "b 1.0.0");
}

}  // namespace
}  // namespace tessary

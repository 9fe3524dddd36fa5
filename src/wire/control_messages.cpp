/*
 * Converts control messages and name records to and from octets, and describes them as text. One
 * Transfer function per type lists its fields and runs with either a Writer or a Reader, which
 * keeps the order the same in both directions. SerializeOobMessage puts a type octet in front, by
 * which DeserializeOobMessage chooses what to read. Text lengths are checked before anything is
 * written, because the Writer itself cuts them to the width of their prefix.
 */
#include "wire/control_messages.h"

namespace tessary {

namespace {

/// Writes fields to a stream.
struct Writer {
    // Needs the same function names as Reader, because Transfer is compiled against both.
    OutOctetStream& stream;
    uint32_t protocolVersion;

    // The type of the message field selects the overload, so changing that type changes the format
    // on the wire.
    void Number(uint8_t value) { stream.WriteUint8(value); }
    void Number(uint16_t value) { stream.WriteUint16(value); }
    void Number(uint32_t value) { stream.WriteUint32(value); }
    void Number(uint64_t value) { stream.WriteUint64(value); }
    template <class T>
    void Octet(T value) {
        stream.WriteUint8(static_cast<uint8_t>(value));
    }
    void ShortText(const std::string& text) {
        // The size is cut to 8 bits: a text of 300 octets would get the prefix 44. Callers must
        // check the length first.
        stream.WriteUint8(static_cast<uint8_t>(text.size()));
        Text(text);
    }
    void LongText(const std::string& text) {
        stream.WriteUint16(static_cast<uint16_t>(text.size()));
        Text(text);
    }
    void Text(const std::string& text) {
        stream.WriteOctets({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    }
};

/// Reads fields from a stream.
struct Reader {
    InOctetStream& stream;
    uint32_t protocolVersion;

    void Number(uint8_t& value) { value = stream.ReadUint8(); }
    void Number(uint16_t& value) { value = stream.ReadUint16(); }
    void Number(uint32_t& value) { value = stream.ReadUint32(); }
    void Number(uint64_t& value) { value = stream.ReadUint64(); }
    template <class T>
    void Octet(T& value) {
        // Any octet is accepted, including one that no enumerator names. For a bool, every value
        // but 0 becomes true.
        value = static_cast<T>(stream.ReadUint8());
    }
    void ShortText(std::string& text) { Text(text, stream.ReadUint8()); }
    // The prefix is taken as signed, so lengths from 32768 on turn negative. This is why Validate
    // allows an AuthToken only 32767 octets.
    void LongText(std::string& text) { Text(text, static_cast<int16_t>(stream.ReadUint16())); }
    void Text(std::string& text, int32_t length) {
        const Octets octets = stream.ReadOctets(length);
        text = ToValidUtf8({reinterpret_cast<const char*>(octets.data()), octets.size()});
    }
};

// The fields of each message, listed once for both directions.
void Transfer(auto&, KeepAlive&) {}
// Without fields, the type octet is the whole message. The overload is still needed, because
// std::visit must compile for every alternative.
void Transfer(auto&, Ack&) {}
void Transfer(auto& fields, ChangeSendFrequencyRequest& message) { fields.Number(message.sendFrequency); }
void Transfer(auto& fields, DisconnectRequest& message) { fields.Octet(message.Reason); }
void Transfer(auto& fields, ConnectResponse& message) {
    fields.Number(message.ClientID.value);
    fields.Number(message.SendFrequency);
    fields.Number(message.SimulationFrame);
    // The response does not carry a version, so both ends must pass the same one. Below that
    // version the field is neither written nor read, and the receiver keeps its default.
    if (fields.protocolVersion >= Version::VersionIncludesConnectInfoMTU) fields.Number(message.MTU);
}
void Transfer(auto& fields, ConnectRequest& message) {
    ConnectInfo& info = message.Info;
    // Has to come before the test at the end: when reading, this value decides whether an MTU
    // follows. The version given by the caller plays no part here.
    fields.Number(info.ProtocolVersion);
    fields.Number(info.RoomUid);
    fields.ShortText(info.SchemaId);
    fields.LongText(info.AuthToken);
    fields.ShortText(info.RoomSecret);
    fields.Octet(info.IsSimulator);
    fields.Number(info.Scene);
    fields.ShortText(info.RSVersion);
    if (info.ProtocolVersion >= Version::VersionIncludesConnectInfoMTU) fields.Number(info.MTU);
}
void Transfer(auto& fields, NameVersion& record) {
    fields.ShortText(record.Name);
    fields.Number(record.Version.Major);
    fields.Number(record.Version.Minor);
    fields.Number(record.Version.Patch);
    fields.ShortText(record.Version.Prerelease);
}

// Counts octets, not characters, as the length prefixes do.
void CheckLength(std::string_view name, const std::string& text, size_t maxSize) {
    if (text.size() > maxSize)
        throw ArgumentException(
            Format("Invalid {0} length. Max serialized size: {1}, was: {2}", name, maxSize, text.size()));
}

template <class Message>
OobMessage Read(Reader& fields) {
    Message message;
    Transfer(fields, message);
    return message;
}

}  // namespace

// Takes the message by value, because Transfer needs a mutable reference even when it only writes.
void SerializeOobMessage(OutOctetStream& stream, OobMessage message, uint32_t protocolVersion) {
    // Comes before the type octet, so that a refused request leaves nothing in the stream.
    if (const auto* request = std::get_if<ConnectRequest>(&message)) request->Info.Validate();
    stream.WriteUint8(static_cast<uint8_t>(TypeOf(message)));
    Writer fields{stream, protocolVersion};
    std::visit([&](auto& m) { Transfer(fields, m); }, message);
}

OobMessage DeserializeOobMessage(InOctetStream& stream, uint32_t protocolVersion) {
    const uint8_t type = stream.ReadUint8();
    Reader fields{stream, protocolVersion};
    // There is no default case, so an unknown type leaves the switch and reaches the exception.
    switch (static_cast<OobMessageType>(type)) {
        case OobMessageType::ChangeSendFrequencyRequest:
            return Read<ChangeSendFrequencyRequest>(fields);
        case OobMessageType::KeepAlive:
            return KeepAlive{};
        case OobMessageType::ConnectRequest:
            return Read<ConnectRequest>(fields);
        case OobMessageType::ConnectResponse:
            return Read<ConnectResponse>(fields);
        case OobMessageType::DisconnectRequest:
            return Read<DisconnectRequest>(fields);
        case OobMessageType::Ack:
            return Ack{};
    }
    throw Exception(Format("Unexpected Oob packet type: {0}", type));
}

// The lambdas here and in the next two functions compile for each alternative, so a new message
// needs Type, IsReliable and ToString.
OobMessageType TypeOf(const OobMessage& message) {
    return std::visit([](const auto& m) { return m.Type; }, message);
}
bool IsReliable(const OobMessage& message) {
    return std::visit([](const auto& m) { return m.IsReliable; }, message);
}
void AppendText(std::string& out, const OobMessage& message) {
    std::visit([&](const auto& m) { out += m.ToString(); }, message);
}

// The limits follow from the prefixes that Transfer uses. Moving a text between ShortText and
// LongText requires a new limit here.
void ConnectInfo::Validate() const {
    CheckLength("RoomSecret", RoomSecret, 255);
    CheckLength("SchemaId", SchemaId, 255);
    CheckLength("RSVersion", RSVersion, 255);
    CheckLength("AuthToken", AuthToken, 32767);
}

// The token is masked, and of the room secret only its presence is shown, so that neither ends up
// in a log.
std::string ConnectInfo::ToString() const {
    return Format(
        "ConnectInfo: [Version: {0}, RoomUID: {1}, SchemaID: {2}, AuthToken: {3}, RoomSecret: {4}, IsSimulator: {5}, "
        "MTU: {6}]",
        ProtocolVersion, RoomUid, SchemaId, AuthToken.empty() ? "" : "********", !RoomSecret.empty(), IsSimulator, MTU);
}
std::string ChangeSendFrequencyRequest::ToString() const {
    return Format("ChangeSendFrequencyRequest: [ SendFrequency: {0} ]", sendFrequency);
}
std::string ConnectRequest::ToString() const { return Format("ConnectRequest: [ Info: {0} ]", Info); }
std::string ConnectResponse::ToString() const {
    return Format("ConnectResponse: [ ClientID: {0}, SendFreq: {1}, SimFrame: {2} ]", ClientID, SendFrequency,
                  SimulationFrame);
}
std::string DisconnectRequest::ToString() const { return Format("DisconnectRequest: [ Reason: {0} ]", Reason); }

std::string Version::ToString() const {
    // The dash appears only with a prerelease: 1.2.3 becomes 1.2.3-beta if Prerelease is beta.
    return Format("{0}.{1}.{2}{3}{4}", Major, Minor, Patch, Prerelease.empty() ? "" : "-", Prerelease);
}

void NameVersion::Serialize(OutOctetStream& stream) const {
    // Both checks come before the first write, so a failure leaves no partial record.
    CheckLength("Name", Name, 255);
    CheckLength("Prerelease", Version.Prerelease, 255);
    // The protocol version is left at 0, since the layout of this record does not depend on it.
    Writer fields{stream};
    NameVersion copy = *this;
    Transfer(fields, copy);
}

// Expects the record alone, with no type octet in front, just as Serialize writes it.
NameVersion NameVersion::Deserialize(InOctetStream& stream) {
    Reader fields{stream};
    NameVersion record;
    Transfer(fields, record);
    return record;
}

}  // namespace tessary

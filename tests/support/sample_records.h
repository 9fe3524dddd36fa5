#pragma once

#include <functional>
#include <optional>
#include <ostream>
#include <string>

#include "schema/definition.h"
#include "wire/streams/field_streams.h"

namespace tessary {

/// A small game. The player service is a barn, and each player has a shepherd, who commands a lamb. Its records have
/// what the built-in ones lack: several texts, fields that are not aligned, and a gap between the ids of the commands.
namespace farm {

inline constexpr std::string_view barn = "barn", shepherd = "shepherd", lamb = "lamb";

inline constexpr auto name = Fields(Field<std::string_view>("name"));
inline constexpr auto mood = Fields(Field<bool>("isAwake"), Ranged("joy", -5, 20), Field<std::string_view>("song"),
                                    Field<bool>("isWet"), Field<float>("wool"), Field<Entity>("friend"));
inline constexpr auto components =
    GameTypes(std::to_array<ComponentType>({{"_lamb_mood", mood}, {"_shepherd_name", name}}));

inline constexpr auto sell = Fields(Field<int32_t>("coins"), Field<Entity>("seller"), Field<Entity>("buyer"));
inline constexpr auto come = Fields(Field<Vector3>("place"));
inline constexpr auto adopt = Fields(Field<Entity>("lamb"));
inline constexpr auto read = Fields(Field<std::string_view>("title"), Field<std::string_view>("text"),
                                    Field<std::string_view>("author"), Field<int32_t>("page"), Field<bool>("isLast"));
inline constexpr auto grow = Fields(Field<int32_t>("by"));
inline constexpr auto firstCommands = std::to_array<CommandType>({
    {"_barn_sell", sell, SentBy::OwnerOfFirstEntity, {.cost = 20}},
    {"_lamb_come", come, SentBy::Master},
    {"_shepherd_adopt", adopt, SentBy::SimulatorOrHost, {.assignsMaster = true}},
    {"_shepherd_read", read, SentBy::SimulatorOrHost},
});
inline constexpr auto laterCommands = std::to_array<CommandType>({{"_lamb_grow", grow, SentBy::SimulatorOrHost}});
inline constexpr auto commands = Joined(GameTypes(firstCommands), Numbered(laterCommands, 100));

inline constexpr Definition definition{
    .schemaId = "farm",
    .components = components,
    .commands = commands,
    .playerService = barn,
    .playerTemplate = shepherd,
};

}  // namespace farm

// Helpers for the record tests: sample values for every field, and packets written as strings of bits.

inline const Logger logger;
constexpr AbsoluteSimulationFrame reference = 100;

inline void PrintTo(const ComponentRecord& record, std::ostream* out) { *out << record.ToString(); }

/// Returns a value that a field can send without a change. It differs for each number from 1 to 3.
template <class T>
T Sample(const FieldSpec& field, int number) {
    static const std::string texts[] = {"", "one", "a text that needs memory of its own", "three"};
    if constexpr (std::is_same_v<T, bool>) {
        return number % 2 == 1;
    } else if constexpr (std::is_same_v<T, int32_t> || std::is_same_v<T, uint32_t>) {
        return static_cast<T>(field.offset + number);
    } else if constexpr (std::is_arithmetic_v<T>) {
        return static_cast<T>(number * 37);
    } else if constexpr (std::is_same_v<T, char16_t>) {
        return static_cast<char16_t>(u'A' + number);
    } else if constexpr (std::is_same_v<T, Vector2>) {
        return Vector2(number, -0.5f);
    } else if constexpr (std::is_same_v<T, Vector3>) {
        return Vector3(number, -0.5f, 1e10f);
    } else if constexpr (std::is_same_v<T, Quaternion>) {
        return number % 2 == 1 ? Quaternion(-1, 0, 0, 0) : Quaternion(0, 0, 1, 0);
    } else if constexpr (std::is_same_v<T, Color>) {
        return Color{0.25f, 0.5f, 0.75f, static_cast<float>(number)};
    } else if constexpr (std::is_same_v<T, Entity>) {
        return Entity(static_cast<uint16_t>(1000 + number), 15, Entity::Relative);
    } else if constexpr (std::is_same_v<T, std::string_view>) {
        return texts[number];
    } else {
        return Octets(reinterpret_cast<const uint8_t*>(texts[number].data()), texts[number].size());
    }
}

/// Calls set(field, sample) for each field of a record.
template <class Set>
void SetSamples(const Record& record, int number, Set&& set) {
    for (size_t i = 0; i < record.Fields().size(); ++i)
        WithFieldType(record.Fields()[i].kind, [&]<class T>(std::type_identity<T>) {
            set(record.FieldAt<T>(i), Sample<T>(record.Fields()[i], number));
        });
}

inline ComponentRecord SampleComponent(const ComponentType& type, int number, AbsoluteSimulationFrame frame) {
    ComponentRecord record(type);
    SetSamples(record, number, [&](auto field, const auto& value) { record.Set(field, value, frame); });
    return record;
}

inline CommandRecord SampleCommand(const CommandType& type, int number) {
    CommandRecord command(type);
    SetSamples(command, number, [&](auto field, const auto& value) { command.Set(field, value); });
    return command;
}

/// A packet that is written once and read from its start.
class TestPacket {
public:
    explicit TestPacket(const std::function<void(OutProtocolBitStream&)>& write, bool isTagged = false) {
        OutBitStream bits(octets_, isTagged);
        OutProtocolBitStream stream(bits, logger);
        write(stream);
        bits.Flush();
        in.emplace(octets_.Written(), bits.Position(), isTagged);
    }
    /// Returns the written bits as a string of 0 and 1.
    std::string Bits() const {
        std::string text;
        for (InBitStream bits = *in; !bits.IsEof();) text += bits.ReadBits(1) ? '1' : '0';
        return text;
    }

    std::optional<InBitStream> in;

private:
    OutOctetStream octets_{2048};
};

inline ComponentRecord ReadComponent(uint32_t type, AbsoluteSimulationFrame referenceFrame, InBitStream& stream) {
    std::vector<ComponentRecord> records;
    farm::definition.ReadComponentUpdate(type, referenceFrame, stream, records);
    return std::move(records.front());
}

/// Expands a string of bits. Spaces only group the bits, and a word that begins with x is hexadecimal.
inline std::string Bits(std::string_view pattern) {
    std::string bits;
    bool isHexadecimal = false;
    for (const char c : pattern) {
        if (c == ' ') {
            isHexadecimal = false;
        } else if (c == 'x') {
            isHexadecimal = true;
        } else if (!isHexadecimal) {
            bits += c;
        } else {
            const int digit = c <= '9' ? c - '0' : c - 'A' + 10;
            for (int bit = 3; bit >= 0; --bit) bits += digit >> bit & 1 ? '1' : '0';
        }
    }
    return bits;
}

}  // namespace tessary

#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "foundation/json.h"
#include "foundation/vectors.h"

namespace tessary::game {

/// The bytes that each account has for its items, quests and story variables, even in a full world. Raise this constant
/// if a new quest or kind of item does not fit: the content test AFullWorldHasRoomForTheStory then fails. Each 10 bytes
/// more cost a full world about 15 accounts.
inline constexpr size_t roomForQuestsAndItems = 400;

/// The persistent data of one player. It is a JSON object, so that the key order and unknown keys are preserved, and it
/// contains only the values that have been written so far. It accepts no value that could not be loaded again.
class PlayerRecord {
public:
    static constexpr std::string_view Place = "pos", Items = "items", Quests = "quests";
    static constexpr std::string_view Health = "companion.hp", Mana = "companion.mp", Experience = "companion.exp";

    /// An element "key:value" of the lists Items and Quests. Valid until the list changes.
    struct Entry {
        std::string_view key;
        std::optional<std::string_view> value;
    };

    PlayerRecord(std::string email, uint64_t& changeCount);
    ~PlayerRecord();

    const std::string& Email() const { return email_; }
    /// Returns the bytes that the record needs in a snapshot, with room for any position and any stats of the
    /// companion.
    size_t Size() const;

    // Position and stats are stored to a hundredth, from -999 to 9999. The setters ignore values that are not finite.
    std::optional<Vector3> Position() const;
    void SetPosition(const Vector3& position);
    std::optional<float> Float(std::string_view key) const;
    /// Returns whether the stored value has changed.
    bool SetFloat(std::string_view key, float value);
    std::optional<int32_t> Integer(std::string_view key) const;
    void SetInteger(std::string_view key, int32_t value);

    std::vector<Entry> Entries(std::string_view list) const;
    /// Returns the value of the first element that begins with the key and ":".
    std::optional<std::string_view> Value(std::string_view list, std::string_view key) const;
    /// Replaces that element, or appends one. A changed quest moves to the end, so that the list has the order of the
    /// changes.
    void SetValue(std::string_view list, std::string_view key, std::string_view value);

    /// Whether an entry with this id could be read again.
    static bool IsItemId(std::string_view itemId);
    /// Throws a FormatException unless the value of the entry is an integer.
    static int32_t AmountOf(const Entry& item);
    /// Does the same for the entry of an item. Returns 0 if there is none.
    int32_t AmountOf(std::string_view itemId) const;
    bool HasItem(std::string_view itemId) const { return Value(Items, itemId).has_value(); }
    /// Changes the amount, which can fall below 0 only if it is a debt of coins. Returns the actual change.
    int32_t AddItem(std::string_view itemId, int32_t change);

private:
    friend class PlayerRecords;
    const Json* Find(std::string_view key) const;
    bool Store(std::string_view key, Json value);

    std::string email_;
    std::unique_ptr<Json> json_;
    uint64_t& changeCount_;
    mutable std::optional<size_t> size_;  ///< cached until a list changes
};

/// The records of all players by e-mail address, in insertion order. This is plain data, with no objects or network.
///
/// All records share one row of the table, which has room for 400 KB. Each account has room of its own for all quests
/// and all kinds of items, and its record grows beyond that only while the world is less than half full. Ask HasRoomFor
/// before adding a record or changing a list. Position and stats need no check, because their room is always reserved.
class PlayerRecords {
public:
    PlayerRecords() = default;
    PlayerRecords(const PlayerRecords&) = delete;

    /// Returns null if there is none. The record is valid until the next Load.
    PlayerRecord* Find(std::string_view email);
    PlayerRecord& FindOrAdd(std::string_view email);

    /// Whether the account has a record, or a new one would fit.
    bool HasRoomFor(std::string_view email) const;
    /// Whether the record would still fit after the change, which is tried on a copy. True if it would not grow.
    bool HasRoomFor(const PlayerRecord& record, const std::function<void(PlayerRecord&)>& change) const;

    /// Increases with each change of a record.
    uint64_t ChangeCount() const { return changeCount_; }
    /// Returns the text of a snapshot.
    std::string Save() const;
    /// Replaces all records. If a known key has the wrong type, throws a JsonException and changes nothing.
    void Load(std::string_view text);

private:
    size_t SumOf(const std::function<size_t(const PlayerRecord&)>& sizeOf) const;

    uint64_t changeCount_ = 0;
    std::deque<PlayerRecord> records_;
    std::unordered_map<std::string_view, PlayerRecord*> byEmail_;
};

}  // namespace tessary::game

/*
 * Keeps the data of each player as a JSON object and limits the size of the snapshot that holds
 * them all. Numbers are written through Store and lists through SetValue, and both increase a
 * change counter that the records share. Numbers count with their longest text, so only a change
 * of a list can alter the size of a record. PlayerRecords adds up these sizes to decide what still
 * fits, but leaves it to the caller to ask first. Load checks the types of the known keys, and the
 * getters rely on that.
 */
#include "game/service/player_records.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "foundation/log/printable.h"
#include "foundation/numbers.h"
#include "game/items/item_database.h"

namespace tessary::game {
namespace {

constexpr size_t snapshotBudget = 409'000;  ///< of the 409,600 bytes of a row, which has other attributes too
constexpr size_t largestSize = 8000;        ///< limits the time to send a record at sign-in, and the cost of a change

bool IsStoredFloat(const Json& json) { return json.is_number() && std::isfinite(json.get<float>()); }
// Saturation changes a number outside the range, so the comparison fails: 3000000000 becomes
// 2147483647 and is refused. So is 7.0, which JSON parsing keeps as a floating-point number.
bool IsStoredInteger(const Json& json) {
    return json.is_number_integer() && json.get<double>() == SaturateCast<int32_t>(json.get<double>());
}
// Elements after the third are accepted, but Load drops them when it writes the position anew.
bool IsStoredPlace(const Json& json) {
    return json.is_array() && json.size() >= 3 && std::all_of(json.begin(), json.end(), IsStoredFloat);
}
bool IsStoredTextList(const Json& json) {
    return json.is_array() && std::all_of(json.begin(), json.end(), [](const Json& text) { return text.is_string(); });
}

struct KnownKey {
    std::string_view key, tag;
    bool (*fits)(const Json&);
    std::string_view longest = {};  ///< the longest text of a position or number, whose room is always reserved
};
// A longest text makes a row a number for IsNumber. Store accepts only such keys, and Size counts
// them with this text, so it must cover whatever the setters can write.
constexpr KnownKey knownKeys[] = {
    {PlayerRecord::Place, "floatList", IsStoredPlace, "[-998.99,-998.99,-998.99]"},
    {PlayerRecord::Health, "float", IsStoredFloat, "-998.99"},
    {PlayerRecord::Mana, "float", IsStoredFloat, "-998.99"},
    {PlayerRecord::Experience, "int", IsStoredInteger, "-2147483648"},
    {PlayerRecord::Items, "strList", IsStoredTextList},
    {PlayerRecord::Quests, "strList", IsStoredTextList},
};

bool IsNumber(std::string_view key) {
    return std::ranges::any_of(knownKeys, [&](auto& each) { return each.key == key && !each.longest.empty(); });
}

/// The size of a record without its address and lists.
constexpr size_t sizeOfNumbers = [] {
    size_t size = 3;  // a colon and two braces
    for (const KnownKey& known : knownKeys)
        if (!known.longest.empty()) size += known.key.size() + known.longest.size() + 4;  // two quotes, colon, comma
    // That is 3 + 32 for the position + 23 each for health and mana + 28 for experience = 109
    // bytes. A comma for each member is one more than the object needs, which pays for the comma
    // between two records.
    return size;
}();

/// Returns the size to which a record may always grow.
size_t OwnRoomOf(const PlayerRecord& record) {
    constexpr size_t quotes = 2;  // around the address
    // An address of 20 bytes gives 20 + 2 + 109 + 400 = 531.
    return record.Email().size() + quotes + sizeOfNumbers + roomForQuestsAndItems;
}

// A small record counts with its whole room, so that others cannot use up what it may still need.
size_t ReservedFor(const PlayerRecord& record) { return std::max(record.Size(), OwnRoomOf(record)); }

void CheckRecord(const std::string& email, const Json& record) {
    if (!record.is_object()) throw JsonException(Format("The record of {0} is not an object", email));
    for (const auto& [key, tag, fits, longest] : knownKeys)
        if (const auto value = record.find(key); value != record.end() && !fits(*value))
            throw JsonException(Format("\"{0}\" in the record of {1} is not a valid {2}", key, email, tag));
}

/// Returns what is stored of the value, in a text of at most seven characters, so that the numbers keep to their room.
double ToStored(float value) { return std::round(std::clamp(value, -999.0f, 9999.0f) * 100.0) / 100; }

std::string_view TextOfElement(const Json& element) { return element.get_ref<const std::string&>(); }

// The colon must follow directly, or the key "apple" would also find "applepie:3". With
// duplicates, the first element counts. A null list, as SetValue may pass, has no elements and
// gives end().
auto FindElement(auto& list, std::string_view key) {
    return std::find_if(list.begin(), list.end(), [&](const Json& element) {
        const std::string_view text = TextOfElement(element);
        return text.starts_with(key) && text.substr(key.size()).starts_with(':');
    });
}

// Without a colon, find returns npos and the whole text remains. IsItemId relies on this.
std::string_view BeforeColon(std::string_view text) { return text.substr(0, text.find(':')); }

int32_t LeastAmountOf(std::string_view itemId) { return itemId == coinItemId ? INT32_MIN : 0; }

}  // namespace

// The counter must outlive the record. HasRoomFor passes a local one, so that its trials do not
// count as changes.
PlayerRecord::PlayerRecord(std::string email, uint64_t& changeCount)
    : email_(std::move(email)), json_(std::make_unique<Json>(Json::object())), changeCount_(changeCount) {}

PlayerRecord::~PlayerRecord() = default;

size_t PlayerRecord::Size() const {
    if (size_) return *size_;
    std::string text;
    WriteJson(text, std::string_view(email_));
    for (const auto& [key, value] : json_->get_ref<const Json::object_t&>()) {
        // Their room is in sizeOfNumbers, whether they are stored yet or not. Unknown keys do
        // count here, because Save writes them too.
        if (IsNumber(key)) continue;
        text += ',';
        WriteJson(text, std::string_view(key));
        text += ':';
        WriteJson(text, value);
    }
    return size_.emplace(text.size() + sizeOfNumbers);
}

const Json* PlayerRecord::Find(std::string_view key) const {
    const auto found = json_->find(key);
    return found == json_->end() ? nullptr : &*found;
}

bool PlayerRecord::Store(std::string_view key, Json value) {
    // Store does not reset size_, so a key without reserved room would leave a wrong size in the
    // cache.
    if (!IsNumber(key)) throw ArgumentException(Format("\"{0}\" needs a row in knownKeys.", key), "key");
    Json& stored = (*json_)[std::string(key)];
    // A new member is null and thus differs from any number or position. Values that round to the
    // same hundredth, such as 10.001 and 10.004, are no change.
    if (stored == value) return false;
    stored = std::move(value);
    ++changeCount_;
    return true;
}

std::optional<Vector3> PlayerRecord::Position() const {
    const Json* const place = Find(Place);
    if (!place) return std::nullopt;
    return Vector3((*place)[0].get<float>(), (*place)[1].get<float>(), (*place)[2].get<float>());
}

void PlayerRecord::SetPosition(const Vector3& position) {
    if (!std::isfinite(position.x) || !std::isfinite(position.y) || !std::isfinite(position.z)) return;
    // ToStored returns doubles, because 0.1f, widened for JSON, would be written with far more
    // than seven characters.
    Store(Place, Json::array({ToStored(position.x), ToStored(position.y), ToStored(position.z)}));
}

std::optional<float> PlayerRecord::Float(std::string_view key) const {
    const Json* const value = Find(key);
    return value ? std::optional(value->get<float>()) : std::nullopt;
}

bool PlayerRecord::SetFloat(std::string_view key, float value) {
    return std::isfinite(value) && Store(key, ToStored(value));
}

std::optional<int32_t> PlayerRecord::Integer(std::string_view key) const {
    const Json* const value = Find(key);
    return value ? std::optional(value->get<int32_t>()) : std::nullopt;
}

void PlayerRecord::SetInteger(std::string_view key, int32_t value) { Store(key, value); }

std::vector<PlayerRecord::Entry> PlayerRecord::Entries(std::string_view list) const {
    std::vector<Entry> entries;
    const Json* const elements = Find(list);
    if (!elements) return entries;
    for (const Json& element : *elements) {
        const std::string_view text = TextOfElement(element);
        // The first colon separates: "a:b:c" has the key "a" and the value "b:c", "a:" has an
        // empty value, and "a" has none.
        Entry& entry = entries.emplace_back(Entry{BeforeColon(text)});
        if (entry.key.size() < text.size()) entry.value = text.substr(entry.key.size() + 1);
    }
    return entries;
}

std::optional<std::string_view> PlayerRecord::Value(std::string_view list, std::string_view key) const {
    const Json* const elements = Find(list);
    if (!elements) return std::nullopt;
    const auto found = FindElement(*elements, key);
    if (found == elements->end()) return std::nullopt;
    return TextOfElement(*found).substr(key.size() + 1);
}

void PlayerRecord::SetValue(std::string_view list, std::string_view key, std::string_view value) {
    // Built before the list changes, because key and value may be views into it.
    std::string text = Format("{0}:{1}", key, value);
    Json& elements = (*json_)[std::string(list)];
    ++changeCount_;
    size_.reset();
    if (const auto found = FindElement(elements, key); found != elements.end()) {
        *found = std::move(text);
        // Changing a in [a, b, c] gives [b, c, a].
        if (list == Quests) std::rotate(found, found + 1, elements.end());
    } else {
        // If the list did not exist, it is still null here, and push_back makes it an array.
        elements.push_back(std::move(text));
    }
}

// With the id "gem:2", the element "gem:2:1" would be read back as two of the item "gem".
bool PlayerRecord::IsItemId(std::string_view itemId) { return !itemId.empty() && BeforeColon(itemId) == itemId; }

int32_t PlayerRecord::AmountOf(const Entry& item) {
    if (const auto amount = ParseInteger<int32_t>(Trim(BeforeColon(item.value.value_or("")))))
        return std::max(*amount, LeastAmountOf(item.key));
    throw FormatException(Format("The item \"{0}\" has no amount.", ToPrintable(item.key)));
}

int32_t PlayerRecord::AmountOf(std::string_view itemId) const {
    return AmountOf({itemId, Value(Items, itemId).value_or("0")});
}

int32_t PlayerRecord::AddItem(std::string_view itemId, int32_t change) {
    // Taking 5 from 2 leaves 0 and returns -2 for an ordinary item, but leaves -3 and returns -5
    // for coins. The entry stays at 0, so HasItem remains true.
    const int32_t before = AmountOf(itemId), after = std::max(SaturateAdd(before, change), LeastAmountOf(itemId));
    SetValue(Items, itemId, ToText(after));
    return after - before;
}

PlayerRecord* PlayerRecords::Find(std::string_view email) {
    const auto found = byEmail_.find(email);
    return found == byEmail_.end() ? nullptr : found->second;
}

PlayerRecord& PlayerRecords::FindOrAdd(std::string_view email) {
    if (PlayerRecord* const found = Find(email)) return *found;
    // The index holds a pointer to the record and a view of its own address, not of the parameter.
    // Both stay valid because a deque does not move its elements when it grows at the end.
    PlayerRecord& record = records_.emplace_back(std::string(email), changeCount_);
    byEmail_[record.Email()] = &record;
    return record;
}

bool PlayerRecords::HasRoomFor(std::string_view email) const {
    if (byEmail_.contains(email)) return true;
    uint64_t changes = 0;
    return SumOf(ReservedFor) + ReservedFor(PlayerRecord(std::string(email), changes)) <= snapshotBudget;
}

bool PlayerRecords::HasRoomFor(const PlayerRecord& record, const std::function<void(PlayerRecord&)>& change) const {
    uint64_t changes = 0;
    PlayerRecord changed(record.email_, changes);
    *changed.json_ = *record.json_;
    change(changed);
    // Lets players give things away even when the world is over its budget.
    if (changed.Size() <= record.Size()) return true;
    // Always true, unless roomForQuestsAndItems has been raised in a full world. The accounts share the room that is
    // left.
    if (changed.Size() <= OwnRoomOf(record))
        return SumOf(std::mem_fn(&PlayerRecord::Size)) - record.Size() + changed.Size() <= snapshotBudget;
    // Growth beyond the own room must leave the sum within 204,500 bytes, with the unused room of
    // the others counted as taken. Among 385 accounts of 531 bytes, one could grow to 204,500 -
    // 384 * 531 = 596.
    return changed.Size() <= largestSize &&
           SumOf(ReservedFor) - ReservedFor(record) + changed.Size() <= snapshotBudget / 2;
}

size_t PlayerRecords::SumOf(const std::function<size_t(const PlayerRecord&)>& sizeOf) const {
    size_t sum = 0;
    // Visits all records on each call, which stays cheap because Size is cached.
    for (const PlayerRecord& record : records_) sum += sizeOf(record);
    return sum;
}

std::string PlayerRecords::Save() const {
    std::string text = "{";
    for (const PlayerRecord& record : records_) {
        if (text.size() > 1) text += ',';
        WriteJson(text, std::string_view(record.email_));
        text += ':';
        WriteJson(text, std::as_const(*record.json_));
    }
    return text += '}';
}

void PlayerRecords::Load(std::string_view text) {
    Json all = TessaryJson::DeserializeObject(text);
    if (!all.is_object()) throw JsonException("The snapshot is not an object");
    // Checks every record before the first one is removed, so that a bad snapshot leaves the old
    // records in place.
    ForEachMember(all, CheckRecord);
    byEmail_.clear();
    records_.clear();
    for (auto& [email, record] : all.get_ref<Json::object_t&>()) {
        // The record is new and has no cached size yet, so its JSON can be replaced without a
        // reset.
        PlayerRecord& added = FindOrAdd(email);
        *added.json_ = std::move(record);
        // Somebody may have edited the row, and longer numbers would need more than their room.
        if (const auto position = added.Position()) added.SetPosition(*position);
        // Experience needs no such step, because CheckRecord has limited it to 32 bits, which fit
        // its room.
        for (const std::string_view stat : {PlayerRecord::Health, PlayerRecord::Mana})
            if (const auto value = added.Float(stat)) added.SetFloat(stat, *value);
    }
}

}  // namespace tessary::game

/*
 * Checks the parts of the player service that work without a running game server: level
 * thresholds, the player records with their JSON text and size limits, companion rules, items,
 * position texts, the secret hash and the deployment file. Every test builds its own objects. The
 * record tests change a PlayerRecords object through its records and compare the text of Save()
 * exactly, so the order of keys and the rounding of numbers are part of what they fix.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "foundation/random.h"
#include "game/gvl_serializer.h"
#include "game/items/grovlin_item.h"
#include "game/items/item_database.h"
#include "game/level.h"
#include "game/service/companion_rules.h"
#include "game/service/deployment_settings.h"
#include "game/service/identity_service.h"
#include "game/service/player_records.h"

namespace tessary::game {
namespace {

TEST(LevelTest, ChangesExactlyAtEachThreshold) {
    // ExperienceOf gives the least experience of a level, so one point less must belong to the
    // level below. Level 1 has none below it, hence the start at 2. The 27 points of level 3 fit a
    // cube, and 1290 cubed is 2,146,689,000, the last cube within int32_t.
    for (int32_t level = 2; level <= 1290; ++level) {
        ASSERT_EQ(LevelOf(ExperienceOf(level)), level);
        ASSERT_EQ(LevelOf(ExperienceOf(level) - 1), level - 1);
    }
    for (const int32_t experience : {0, -27, INT32_MIN}) EXPECT_EQ(LevelOf(experience), 1);
    EXPECT_EQ(LevelOf(INT32_MAX), 1290);
    EXPECT_EQ(ExperienceOf(3), 27);
    // A threshold that does not fit into int32_t saturates instead of wrapping to a negative
    // number.
    EXPECT_EQ(ExperienceOf(INT32_MAX), INT32_MAX);
}

TEST(PlayerRecordsTest, KeepTheirOrderAndUnknownKeys) {
    PlayerRecords records;
    records.Load(R"({"z@x":{"hat":[1,{"a":null}],"companion.exp":12,"companion.hp":100},"a@x":{}})");
    PlayerRecord& record = *records.Find("z@x");
    EXPECT_EQ(record.Integer(PlayerRecord::Experience), 12);
    EXPECT_EQ(record.Float(PlayerRecord::Health), 100);
    EXPECT_EQ(record.Position(), std::nullopt);

    record.SetPosition({0.1f, 1.98f, -300});
    record.SetPosition({1, NAN, 1});
    // Numbers that are not finite are ignored: the position with NAN leaves the one before it, and
    // the health stays 100. So two changes count, the first position and the mana of the new
    // record.
    record.SetFloat(PlayerRecord::Health, INFINITY);
    records.FindOrAdd("m\"@x").SetFloat(PlayerRecord::Mana, 0.3f);
    EXPECT_EQ(records.ChangeCount(), 2u);
    EXPECT_EQ(records.Save(), R"({"z@x":{"hat":[1,{"a":null}],"companion.exp":12,"companion.hp":100,)"
                              R"("pos":[0.1,1.98,-300.0]},"a@x":{},"m\"@x":{"companion.mp":0.3}})");

    records.Load(R"({"a":{"pos":[420.12345,0.00123,7],"companion.mp":33.333332}})");
    EXPECT_EQ(records.Save(), R"({"a":{"pos":[420.12,0.0,7.0],"companion.mp":33.33}})");
    const uint64_t changes = records.ChangeCount();
    // 420.12345 and 0.001 round to the stored 420.12 and 0.0. Such a movement must not count as a
    // change, or a trainer that barely moves would cause uploads.
    records.Find("a")->SetPosition({420.12345f, 0.001f, 7});
    EXPECT_EQ(records.ChangeCount(), changes);
}

TEST(PlayerRecordsTest, NoPositionOrStatNeedsMoreThanTheirRoom) {
    PlayerRecords records;
    PlayerRecord& record = records.FindOrAdd("a@x");
    record.SetValue(PlayerRecord::Quests, "var#a", "1");
    size_t largest = 0;
    // These are candidates for the longest text: -998.99 and 9998.99 take seven characters each,
    // and the extremes would take far more if written in full. The reserved room must be reached
    // exactly, neither exceeded nor wasted.
    for (const float value : {-998.99f, 9998.99f, FLT_MAX, -FLT_MAX, FLT_TRUE_MIN, 7.038531e-26f}) {
        record.SetPosition(Vector3(value));
        record.SetFloat(PlayerRecord::Health, value);
        record.SetFloat(PlayerRecord::Mana, value);
        record.SetInteger(PlayerRecord::Experience, INT32_MIN);
        largest = std::max(largest, records.Save().size());
    }
    EXPECT_EQ(largest, record.Size() + 1);  // braces around all records, but no comma after the last one
    EXPECT_THROW(record.SetInteger("hat", 1), ArgumentException) << "no room is reserved for it";
}

TEST(PlayerRecordsTest, AnInvalidSnapshotChangesNothing) {
    PlayerRecords records;
    records.FindOrAdd("kept");
    // Loading replaces the records only after the whole text has proved valid, so "kept" survives
    // each attempt. Two numbers are just out of range: 1e39 for a float, and 2147483648 for an
    // int32_t.
    for (const char* text :
         {"", "[]", R"({"a":{)", R"({"a":3})", R"({"a":{"pos":[1,2]}})", R"({"a":{"pos":[1,2,"3"]}})",
          R"({"a":{"pos":[1,2,1e39]}})", R"({"a":{"items":"coin1:3"}})", R"({"a":{"quests":[1]}})",
          R"({"a":{"companion.hp":null}})", R"({"a":{"companion.mp":"1"}})", R"({"a":{"companion.exp":1.5}})",
          R"({"a":{"companion.exp":2147483648}})"}) {
        EXPECT_THROW(records.Load(text), JsonException) << text;
        EXPECT_EQ(records.Save(), R"({"kept":{}})");
    }
}

TEST(PlayerRecordsTest, FindEntriesByTheirWholeKeyAndLimitAmounts) {
    PlayerRecords records;
    PlayerRecord& record = records.FindOrAdd("a");
    // "var#a" is a prefix of "var#ab", so a search by prefix would change the wrong entry. The
    // value "12:30" shows that an entry is split at its first colon.
    for (const auto& [key, value] : {std::pair{"var#ab", "1"}, {"var#a", "2"}, {"var#a", "12:30"}})
        record.SetValue(PlayerRecord::Quests, key, value);
    EXPECT_EQ(record.Value(PlayerRecord::Quests, "var#a"), "12:30");
    EXPECT_EQ(record.Entries(PlayerRecord::Quests).at(1).value, "12:30");
    EXPECT_EQ(record.AddItem("coin1", -1), -1);
    // AddItem returns the change it could make. From -1 the amount can fall by INT32_MAX until it
    // is INT32_MIN, so the result is INT32_MIN + 1.
    EXPECT_EQ(record.AddItem("coin1", INT32_MIN), INT32_MIN + 1);
    EXPECT_EQ(record.AddItem("coin", INT32_MAX), INT32_MAX);
    EXPECT_EQ(record.AddItem("coin", 5), 0);
    EXPECT_EQ(record.AddItem("gem1", -1), 0) << "only coins can be owed";
    EXPECT_EQ(
        records.Save(),
        R"({"a":{"quests":["var#ab:1","var#a:12:30"],"items":["coin1:-2147483648","coin:2147483647","gem1:0"]}})");
}

TEST(PlayerRecordsTest, ARecordGrowsBeyondItsOwnRoomOnlyInAHalfEmptyWorld) {
    constexpr size_t ownRoom = 112 + roomForQuestsAndItems, ownRoomOfOther = ownRoom + 4, halfOfWorld = 204'500;
    constexpr size_t half = halfOfWorld / ownRoomOfOther;
    // A record may grow into what the others leave of half the world, up to 8000, but keeps its
    // own room in any case. With "half" others less than one room is left, so its own room is the
    // limit.
    const std::pair<size_t, size_t> cases[] = {
        {0, 8000}, {half - 4, halfOfWorld - (half - 4) * ownRoomOfOther}, {half, ownRoom}, {1500, ownRoom}};
    for (const auto& [others, largest] : cases) {
        PlayerRecords records;
        for (size_t i = 0; i < others; ++i) records.FindOrAdd(Format("p{0}", 1000 + i));
        PlayerRecord& record = records.FindOrAdd("a");
        std::string value;
        const auto store = [&](PlayerRecord& each) { each.SetValue(PlayerRecord::Quests, "v", value); };
        // The loop ends with a value one character longer than the stored one. Hence the size() -
        // 1 below: it gives a text of equal length, which must fit even after the world has been
        // overfilled.
        for (; records.HasRoomFor(record, store); value += 'x') store(record);
        EXPECT_EQ(record.Size(), largest) << others;

        for (int i = 0; i < 1200; ++i) records.FindOrAdd(Format("later{0}", i));
        value.assign(value.size() - 1, 'y');
        EXPECT_TRUE(records.HasRoomFor(record, store)) << "it does not grow";
    }
}

TEST(PlayerRecordsTest, AnOverfullWorldSharesTheRoomThatIsLeft) {
    PlayerRecords records;
    for (int i = 0; i < 1100; ++i) records.FindOrAdd(Format("player{0}@example.com", i));
    EXPECT_FALSE(records.HasRoomFor("new@example.com"));
    const auto store = [](PlayerRecord& each) { each.SetValue(PlayerRecord::Quests, "v", std::string(300, 'x')); };
    for (int i = 0; i < 1100; ++i) {
        PlayerRecord& record = *records.Find(Format("player{0}@example.com", i));
        if (records.HasRoomFor(record, store)) store(record);
    }
    size_t size = 0;
    for (int i = 0; i < 1100; ++i) size += records.Find(Format("player{0}@example.com", i))->Size();
    // The lower bound shows that the room is used up nearly to the limit of 409,000, not given
    // away too cautiously.
    EXPECT_THAT(size, testing::AllOf(testing::Gt(408'000u), testing::Le(409'000u)));
}

TEST(CompanionRulesTest, TheStorySelectsTheSpawnPoint) {
    PlayerRecords records;
    PlayerRecord& record = records.FindOrAdd("a");
    EXPECT_EQ(getPlayerSpawnPoint(record), Vector3(420, 1.98f, 465));
    for (const auto& [progress, spot] :
         {std::pair{"3", 0}, {"4", 1}, {"5", 1}, {"6", 2}, {"8", 2}, {"9", 0}, {"4.5", 0}, {"", 0}}) {
        record.SetValue(PlayerRecord::Quests, "var#main.progress", progress);
        EXPECT_EQ(getPlayerSpawnPoint(record), spawnSpots[spot]) << progress;
    }
}

TEST(CompanionRulesTest, RecognisesALostCompanion) {
    // Out of battle the limit lies at about 5 units, in battle at 50, where exactly 50 is still
    // allowed. A dead companion, or one whose trainer is in the air, does not count as lost.
    const std::pair<CompanionWhereabouts, bool> cases[] = {
        {{.heightAboveTrainer = -4.9f}, false},
        {{.heightAboveTrainer = -5.1f}, true},
        {{.isGrounded = false}, true},
        {{.isGrounded = false, .isInBattle = true, .heightAboveTrainer = 50}, false},
        {{.isInBattle = true, .heightAboveTrainer = 50.1f}, true},
        {{.isDead = true, .heightAboveTrainer = 99}, false},
        {{.isTrainerGrounded = false, .heightAboveTrainer = 99}, false}};
    for (const auto& row : cases) EXPECT_EQ(IsLost(row.first), row.second) << "row " << &row - cases;
}

TEST(ItemTest, AmountsSaturateAndUnknownItemsHaveData) {
    SystemRandom random(1);
    std::set<int32_t> rolled;
    for (int i = 0; i < 100; ++i) rolled.insert(Range{2, 5}.Roll(random));
    EXPECT_THAT(rolled, testing::ElementsAre(2, 3, 4, 5));
    EXPECT_EQ((Range{7, 3}.Roll(random)), 7);
    // An exclusive upper bound of INT32_MAX + 1 would overflow here.
    EXPECT_EQ((Range{INT32_MAX, INT32_MAX}.Roll(random)), INT32_MAX);
    EXPECT_EQ(GetItemData(gemItemId).Rarity, ItemRarity::Rare);
    EXPECT_EQ(GetItemData(coinItemId).Name, "Unknown Item");
}

TEST(GvlSerializerTest, ReadsOnlyValidPositions) {
    EXPECT_EQ(GvlSerializer::deserializeVector3(GvlSerializer::serialize({0.1f, -1e20f, 3})), Vector3(0.1f, -1e20f, 3));
    for (const char* text : {"", "1,2", "1,x,3", "1,2,nan"})
        EXPECT_THROW(GvlSerializer::deserializeVector3(text), FormatException) << text;
}

TEST(IdentityServiceTest, HashesEachCharacterOutsideAsciiAsAQuestionMark) {
    // The characters ö and € take two and three bytes in UTF-8, but each becomes a single question
    // mark before hashing.
    EXPECT_EQ(IdentityService::CreateSecretHash("jörg€@example.com", "client", "secret"),
              "4xl3tFDiLsJK4F2jWFyBChMENYfmRicgz9LKBy48BsM=");
}

TEST(DeploymentSettingsTest, NeedAllSecretsAndSecureEndpoints) {
    const std::string file = Format("{0}deployment-{1}.json", testing::TempDir(), getpid());
    const auto load = [&](const std::string& rest) {
        // The temporary stream closes at the end of this statement, so the file is complete when
        // Load reads it. The text lacks its closing brace, which "rest" supplies or leaves out.
        std::ofstream(file) << R"({"appClientId": "id", "APP_CLIENT_SECRET": "hush", "accessKeyId": "KEY")" + rest;
        return DeploymentSettings::Load(file);
    };
    const auto namesOnlyTheFile = testing::ThrowsMessage<IOException>(
        testing::AllOf(testing::HasSubstr(file), testing::Not(testing::HasSubstr("hush"))));
    EXPECT_EQ(load(R"(, "CRED_SECRET": "hush"})").tableEndpoint, "https://dynamodb.us-east-1.amazonaws.com");
    // In turn: a missing secret, JSON cut off inside a secret, a plain HTTP host that merely
    // begins with "localhost", and an empty partition.
    for (const char* rest : {"}", R"(, "CRED_SECRET": "hush)",
                             R"(, "CRED_SECRET": "hush", "identityEndpoint": "http://localhost.example.com"})",
                             R"(, "CRED_SECRET": "hush", "tablePartition": ""})"})
        EXPECT_THAT([&] { load(rest); }, namesOnlyTheFile) << rest;
    std::filesystem::remove(file);
    EXPECT_THAT([&] { DeploymentSettings::Load(file); }, namesOnlyTheFile);
}

}  // namespace
}  // namespace tessary::game

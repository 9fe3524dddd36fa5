/*
 * Tests the game's content files together with the code that uses them. The fixture WholeContent
 * reads the files as plain text and JSON, and its tests compare what they find there with what a
 * running engine loads. StoryPlayer plays the dialogue with random answers and keeps items and
 * level itself. It collects people and places when it is constructed, so the scene Client must be
 * loaded before. The later tests use such a playthrough to show that the story can be finished and
 * that the records of a full world have room for it.
 */
#include <fstream>
#include <nlohmann/json.hpp>
#include <regex>

#include "engine_extras/physics/physics.h"
#include "engine_extras/screen/sprite.h"
#include "engine_extras/sound/audio_clip.h"
#include "foundation/platform.h"
#include "foundation/random.h"
#include "game/creatures/grovlin_controller.h"
#include "game/creatures/gvl_spawner.h"
#include "game/creatures/move.h"
#include "game/find.h"
#include "game/items/grovlin_item.h"
#include "game/items/item_database.h"
#include "game/screen/chest_controller.h"
#include "game/screen/pictures.h"
#include "game/service/companion_rules.h"
#include "game/service/player_records.h"
#include "game/trainer/dialogue_sync.h"
#include "game/world/cones.h"
#include "packages/animals/animal_controller.h"
#include "packages/dialogue/conversation.h"
#include "packages/dialogue/dialogue.h"
#include "packages/dialogue/dialogue_database.h"
#include "packages/dialogue/selector.h"
#include "tests/support/game_fixture.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary::game {
namespace {

/// The loader refuses wrong classes, members, methods and references. These tests ask what it cannot know.
class WholeContent : public GameTest {
protected:
    using Path = std::filesystem::path;

    /// The paths of all files of the game; the others belong to examples, whose classes only their programs know.
    std::vector<std::string> Paths() const {
        // regex_match compares the whole path, so the trailing ".*" turns each alternative into a
        // prefix: "project" leaves out all paths that begin with it. The paths are relative to the
        // content folder and have no extension.
        const std::regex ofOthers("(examples/|gallery/|settings/|project|scenes/(Bell|Evening|Meadow|Trace)).*");
        std::vector<std::string> paths;
        for (const Path& file : std::filesystem::recursive_directory_iterator(content)) {
            const std::string path = file.lexically_relative(content).replace_extension();
            if (file.extension() == ".json" && !std::regex_match(path, ofOthers)) paths.push_back(path);
        }
        return paths;
    }

    // A file that cannot be opened gives an empty text and no exception.
    static std::string TextOf(const Path& file) { return (std::ostringstream() << std::ifstream(file).rdbuf()).str(); }

    /// The first group of each match.
    static std::vector<std::string> Matches(const std::string& text, const std::regex& pattern) {
        // Only group 1 is collected, so a pattern has to put the wanted part into its first
        // capturing group and use (?:...) for groups before it.
        return {std::sregex_token_iterator(text.begin(), text.end(), pattern, 1), {}};
    }

    /// What the game's code names right after this.
    std::set<std::string> NamedInCode(const std::string& before, const char* name) const {
        // The name must be group 1, therefore the text before it may hold only groups of the form
        // (?:...). With FindByName\( and [\w ]+ the pattern finds FindByName("Some Name") and
        // yields Some Name. Names that are computed at run time are not found.
        const std::regex pattern(before + "\"(" + name + ")\"");
        std::set<std::string> names;
        for (const Path& file : std::filesystem::recursive_directory_iterator(content.parent_path() / "src/game")) {
            if (!file.has_extension()) continue;
            for (const std::string& found : Matches(TextOf(file), pattern)) names.insert(found);
        }
        // Without this check, renaming a function in the game would leave an empty set, and the
        // caller's loop would pass without testing anything.
        EXPECT_FALSE(names.empty()) << before << name;
        return names;
    }

    // Visits an object before its parts and also descends into arrays. Numbers, texts and null end
    // the recursion, so the visitor can rely on getting an object.
    static void ForEachObject(const Json& json, const std::function<void(const Json&)>& visit) {
        if (json.is_object()) visit(json);
        if (json.is_structured())
            for (const Json& part : json) ForEachObject(part, visit);
    }

    /// The items that lie in the world, are dropped there or are in a chest.
    std::vector<std::string> ItemsToFind(engine::Engine& player) const {
        // The pattern works on the raw text and expects one space after the colon, as the scene
        // files are written.
        const std::regex source(R"re("(?:template|asset)": "(templates/[^"]+)")re");
        std::set<std::string> ids;
        for (const std::string& path : Matches(TextOf(content / "scenes/World.json"), source))
            if (const auto item = PartOf<GrovlinItem>(player.assets.Load<engine::SceneObject>(path)))
                ids.insert(item->itemId);
        // Chests come from the loaded scenes and not from the file, so the caller must have loaded
        // a scene that contains them. The set removes duplicates and sorts the ids, which keeps
        // the random picks of a seed repeatable.
        for (const auto& chest : player.scenes.FindAll<ChestItems>())
            for (const ChestItem& item : chest->items) ids.insert(item.id);
        return {ids.begin(), ids.end()};
    }

    const Path content = Platform::Current().contentPath;
};

TEST_F(WholeContent, EachFileLoadsAndIsComplete) {
    // One engine serves all asset loads, while each scene is loaded in a game of its own, so that
    // objects of one scene cannot affect the next.
    engine::Engine& engine = *AddGame().engine;
    std::map<int32_t, std::string> moves;
    for (const std::string& path : Paths()) {
        SCOPED_TRACE(path);
        // Broken JSON gives a discarded value here, which ForEachObject passes over, so the loop
        // goes on to the loads below.
        const Json json = Json::parse(TextOf(content / (path + ".json")), nullptr, /*allow_exceptions*/ false);
        ForEachObject(json, [](const Json& row) {
            // A missing chance counts as 0.
            for (const char* chance : {"probability", "criticalChance"})
                if (row.value(chance, 0.0) > 1)
                    ADD_FAILURE() << "A " << chance << " is at most 1, so write 0.6 for 60 %: " << row;
            // Equal limits are allowed, and a row with only one of the two is not compared.
            for (const auto& [least, most] : {std::pair("minAmount", "maxAmount"), {"minimum", "maximum"}})
                if (row.contains(least) && row.contains(most) && row[least] > row[most])
                    ADD_FAILURE() << least << " is more than " << most << ": " << row;
        });
        if (path.starts_with("scenes/")) {
            EXPECT_NO_THROW(AddGame().engine->scenes.LoadNow(path.substr(path.find('/') + 1)));
            continue;
        }
        EXPECT_TRUE(engine.assets.Load<engine::Object>(path));
        // The typed loads that follow are tested for null first, so each check applies only to
        // files of its own type.
        const auto sprite = engine.assets.Load<engine::Sprite>(path);
        EXPECT_FALSE(sprite && sprite->shapes.empty());
        const auto clip = engine.assets.Load<engine::AudioClip>(path);
        EXPECT_FALSE(clip && clip->NotesEnd() == 0);
        const auto move = engine.assets.Load<Move>(path);
        EXPECT_FALSE(move && !move->State);
        // emplace keeps the first path when the Id is already known, so the message can still name
        // the earlier move.
        if (move && !moves.emplace(move->Id, path).second)
            ADD_FAILURE() << "This move has the same Id as " << moves[move->Id] << ": " << move->Id;

        const auto object = engine.assets.Load<engine::SceneObject>(path);
        if (const auto sync = PartOf<TessarySync>(object); sync && sync->tessarySyncConfig) {
            const auto& registry = engine.Get<TessarySyncConfigRegistry>();
            // The lookup must lead back to the very same config. If two configs had the same ID,
            // one of them would be found in place of the other.
            EXPECT_EQ(registry.TryGetFromAssetId(sync->tessarySyncConfig->ID()), sync->tessarySyncConfig);
            const auto creature = object->Get<GrovlinController>();
            const auto isFree = [](const auto& each) { return each->Energy == 0 && each->Cooldown == 0; };
            // A creature needs at least one move that costs no energy and has no cooldown. none_of
            // is also true for an empty list, so a creature without moves fails as well.
            EXPECT_FALSE(creature && std::ranges::none_of(creature->Moves, isFree)) << "it would wait for ever";
            EXPECT_FALSE(creature && !engine.assets.Load<engine::AudioClip>("SFX/" + ToLower(creature->grovlinName)));
        }
    }
}

TEST_F(WholeContent, EachNameInTheCodeExists) {
    engine::Engine& engine = *AddPlayer().engine;
    const std::vector<std::string> files = Paths();
    // A literal may be a file, a folder or the start of a path that the code completes. "SFX/"
    // matches what lies below that folder. For a name without a final slash one is added, so
    // "Moves/Icon" is not satisfied by a file in "Moves/Icons/".
    for (const std::string& path : NamedInCode("", R"((?:SFX|Music|Moves|Tags|looks)/[\w /-]+)"))
        EXPECT_TRUE(std::ranges::any_of(files, [&](const std::string& file) {
            return file == path || file.starts_with(path.ends_with('/') ? path : path + '/');
        })) << path;
    for (const char* folder : {"Types", "Gvl", "Moves/Icons", "ItemImages"})
        EXPECT_TRUE(engine.assets.Load<engine::Sprite>(Format("{0}/default", folder))) << folder;
    for (const std::string& name : NamedInCode(R"(FindByName\()", R"([\w ]+)"))
        EXPECT_TRUE(engine.scenes.FindByName(name)) << name;
    for (const std::string& tag : NamedInCode(R"(FindByTag\()", R"(\w+)"))
        EXPECT_FALSE(engine.scenes.FindByTag(tag, engine::Inactive::Include).empty()) << tag;

    // The template is instantiated before the transforms are collected, so that paths to its
    // children can be found among them.
    Instantiate(engine.assets.Load<engine::SceneObject>("templates/Sprig"));
    const auto places = engine.scenes.FindAll<engine::Transform>(engine::Inactive::Include);
    // The code does not tell on which object a path is looked up, so it is enough that one
    // transform has such a child.
    for (const std::string& path : NamedInCode(R"((?:ChildAt\([^"\n]*, |GetTransform\(\)\.Find\())", R"([\w /]+)"))
        EXPECT_TRUE(std::ranges::any_of(places, [&](const auto& place) { return bool(place->Find(path)); })) << path;
}

TEST_F(WholeContent, AllLuaCompilesAndUsesExistingNames) {
    engine::Dialogue& story = AddPlayer().engine->Get<engine::Dialogue>();
    // All four patterns capture just the name. The variable pattern covers Lua code,
    // Variable['x'], and spoken text, [var=x].
    const std::regex function(R"((\w+)\()"), variable(R"((?:Variable\['|\[var=)([^'\]]+))"),
        item(R"((?:HasItem|BuyItem|ItemCount)\('(\w+))"), quest(R"(QuestState\('([^']+))");
    const Json database = Json::parse(TextOf(content / "dialogue/Story.json"));
    std::set<std::string> titles, names;
    for (const Json& quest : database["quests"]) titles.insert(quest["title"]);
    for (const auto& [name, first] : database["variables"].items()) names.insert(name);
    // The tests below store these names under keys such as "var#" + name and "quest#" + title.
    for (const auto& list : {titles, names})
        for (const std::string& name : list)
            if (name.find_first_of(":#") != name.npos)
                ADD_FAILURE() << "A player's record cannot hold a quest or variable with \":\" or \"#\": " << name;

    std::vector<std::string> chunks;
    // A condition is an expression and compiles as a chunk only after "return ", whereas scripts
    // and the arguments of RunLuaCode are statements already.
    const auto gather = [&](const Json& part) {
        if (part.contains("condition")) chunks.push_back("return " + part.value("condition", ""));
        if (part.contains("script")) chunks.push_back(part["script"]);
        if (part.value("method", "") == "RunLuaCode") chunks.push_back(part["argument"]);
    };
    for (const std::string& path : Paths()) {
        const std::string text = TextOf(content / (path + ".json"));
        if (!path.starts_with("dialogue/") && text.find("condition") == text.npos) continue;
        ForEachObject(Json::parse(text), gather);
        // The search covers the whole text of the file and not just the gathered chunks, because
        // [var=...] also stands in spoken lines.
        for (const std::string& name : Matches(text, variable))
            EXPECT_TRUE(names.contains(name)) << path << ": " << name;
    }
    // Without any chunk the loop below would pass without having tested anything.
    ASSERT_FALSE(chunks.empty());
    for (const std::string& chunk : chunks) {
        SCOPED_TRACE(chunk);
        EXPECT_NO_THROW(story.Compile(chunk));
        // An unknown global is nil in Lua and would fail only when the line is run, so compiling
        // alone does not find a misspelled function.
        for (const std::string& name : Matches(chunk, function)) EXPECT_TRUE(story.Holds(name + " ~= nil")) << name;
        // The data must carry the id that was asked for, which tells a real item from any other
        // answer.
        for (const std::string& id : Matches(chunk, item)) EXPECT_EQ(GetItemData(id).id, id);
        for (const std::string& title : Matches(chunk, quest)) EXPECT_TRUE(titles.contains(title)) << title;
    }
}

/// The scene Client without a network. The player's items and the companion's level are plain numbers.
class StoryPlayer {
public:
    /// Begins the story again.
    StoryPlayer(engine::Engine& played, uint64_t seed)
        : random(seed),
          people(played.scenes.FindAll<engine::Usable>(engine::Inactive::Include)),
          places(played.scenes.FindAll<FrustrumDetector>(engine::Inactive::Include)),
          engine_(played) {
        // The functions registered below hold this pointer, so the story must not call them after
        // the StoryPlayer is gone. A new StoryPlayer registers them under the same names again.
        engine::Dialogue& story = Story();
        // Reading a missing item through operator[] adds it with the amount 0, so the story may
        // ask for items the player never had.
        const auto amount = [this](engine::LuaArguments given) {
            return int64_t{items[engine::TextArgument(given, 0)]};
        };
        story.Register("HasCoin", [this](auto given) { return items["coin1"] >= engine::NumberArgument(given, 0); });
        story.Register("HasItem", [=](auto given) { return amount(given) >= engine::NumberArgument(given, 1); });
        story.Register("ItemCount", amount);
        story.Register("GetCompanionLevel", [this](auto) { return int64_t{level}; });
        // Reads the id, the price and the amount from arguments 0, 2 and 3. The balance is not
        // checked here, so coins can fall below zero. Only a price above 0 counts as a purchase; a
        // gift leaves hasPaid_ as it is.
        story.Register("BuyItem", [this](auto given) {
            const int price = static_cast<int>(engine::NumberArgument(given, 2));
            items[engine::TextArgument(given, 0)] += static_cast<int>(engine::NumberArgument(given, 3));
            items["coin1"] -= price;
            hasPaid_ |= price > 0;
            return engine::LuaValue();
        });
        story.Reset();
        FindOne<GvlDialogueSync>(engine_)->TrackQuestVariables();
    }
    engine::Dialogue& Story() const { return engine_.Get<engine::Dialogue>(); }
    /// Whether all quests have succeeded. If not, the result names the first that has not.
    testing::AssertionResult HasFinished() const {
        // The result converts to bool, so Finish can use it as its loop condition while
        // EXPECT_TRUE prints the quest that is left.
        for (const auto& quest : engine_.assets.Load<engine::DialogueDatabase>("dialogue/Story")->quests)
            if (const std::string state = Story().QuestState(quest.title); state != "Success")
                return testing::AssertionFailure() << "The quest \"" << quest.title << "\" is still " << state << ".";
        return testing::AssertionSuccess();
    }

    void Visit(const engine::Ref<FrustrumDetector>& place) {
        // Raises the event directly instead of moving a body into the place. Inactive places do
        // nothing, but time passes there, too.
        if (place->IsActive()) place->onTargetEnter.Raise();
        LetTimePass();
    }
    /// Talks until the conversation has ended without a purchase. That must be possible for the rich, too.
    void TalkTo(const engine::Ref<engine::Usable>& person) {
        if (!person->IsActive()) return;
        const int coins = items["coin1"];
        // The last part of the loop header also runs after continue, so the first attempt uses the
        // real coins and each later one a million. Example: with 10 coins the player buys
        // something for 5, tries again as a rich one and leaves without buying; then it has 10
        // coins again. What it bought on the way stays in items.
        for (int attempt = 0; attempt < 50; ++attempt, items["coin1"] = 1'000'000) {
            hasPaid_ = false;
            if (!HasHeardAll(*person) || hasPaid_) continue;
            if (attempt > 0) items["coin1"] = coins;
            return;
        }
        throw Exception(person->Name() + " lets nobody go who buys nothing. Add an answer such as \"Goodbye\".");
    }
    /// Chooses responses at random. Returns whether the conversation has ended.
    bool HasHeardAll(const engine::Usable& person) {
        Story().StartConversation(person.conversation);
        EXPECT_TRUE(Story().IsTalking()) << person.Name() << " has nothing to say";
        // The limit of 30 lines ends conversations that go in circles. They count as not ended,
        // and TalkTo tries again with other random answers.
        for (int line = 0; line < 30 && Story().IsTalking(); ++line) {
            const auto& [conversation, actor, listener, text, responses] = Story().GetSpeech();
            EXPECT_LE(responses.size(), 3u) << "The screen has no button for more: " << text;
            if (responses.empty()) {
                Story().Continue();
            } else {
                // The upper bound must be exclusive, since the result is an index into the
                // responses.
                Story().Respond(random.NextInteger(0, static_cast<int32_t>(responses.size())));
            }
            LetTimePass();
        }
        // This has to be read before EndConversation, after which the answer would no longer tell
        // whether the talk ended by itself.
        const bool hasEnded = !Story().IsTalking();
        Story().EndConversation();
        return hasEnded;
    }
    /// Has all that can be found, and talks and walks until all quests are finished or it has tried often enough.
    void Finish(const std::vector<std::string>& finds) {
        // The high level and 1000 more of each find rule out a lack of these as the reason for an
        // unfinished quest.
        level = 12;
        for (const std::string& item : finds) items[item] += 1000;
        // Each round talks to everyone and then visits each place, since one quest can open the
        // next. The loop may give up after 100 rounds without saying so, therefore callers must
        // check HasFinished themselves.
        for (int round = 0; round < 100 && !HasFinished(); ++round) {
            for (const auto& person : people) TalkTo(person);
            for (const auto& place : places) Visit(place);
        }
    }
    // Evaluates the conditions first and then runs three frames of 0.02 seconds, so that the
    // engine can react to what has changed before the next action.
    void LetTimePass() {
        FindOne<GvlDialogueSync>(engine_)->ExecuteConditions();
        for (int frame = 0; frame < 3; ++frame) engine_.RunFrame(0.02);
    }

    SystemRandom random;
    const std::vector<engine::Ref<engine::Usable>> people;
    const std::vector<engine::Ref<FrustrumDetector>> places;
    std::map<std::string, int> items{{"coin1", 10}};
    int level = 1;

private:
    engine::Engine& engine_;
    // Set by BuyItem, and cleared by TalkTo before each attempt so that it tells only about that
    // attempt.
    bool hasPaid_ = false;
};

TEST_F(WholeContent, TheStoryCanBeFinishedFromAnyState) {
    engine::Engine& engine = *AddGame().engine;
    engine.scenes.LoadNow("Client");
    PlayerRecords records;
    PlayerRecord& record = records.FindOrAdd("anna@x");
    // Each change is written to a record at once, and the spawn point is computed from it again.
    // This checks the states in the middle of the story and not only its end.
    subscriptions.Listen(engine.Get<engine::Dialogue>().onVariableChanged, [&](const std::string& name, auto& value) {
        record.SetValue(PlayerRecord::Quests, "var#" + name, engine::LuaText(value));
        EXPECT_EQ(getPlayerSpawnPoint(record), spawnSpots[0]) << name << " leads to an island without a way back";
    });
    const std::vector<std::string> finds = ItemsToFind(engine);
    // The seed decides all random choices, so the one in the trace is enough to repeat a failure.
    // The loop stops at the first seed that fails.
    for (uint64_t seed = 1; seed <= 40 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        StoryPlayer player(engine, seed);
        const auto pick = [&](const auto& list) { return list[player.random.NextInteger(0, std::size(list))]; };
        // Takes 0 to 59 random steps to reach some state of the story. Actions run from 0 to 5:
        // one in six each visits a place, finds an item or gains a level, and the other three
        // talk, so talking makes up half of the steps.
        for (int step = player.random.NextInteger(0, 60); step > 0; --step) {
            const int32_t action = player.random.NextInteger(0, 6);
            if (action == 0) player.Visit(pick(player.places));
            if (action == 1) ++player.items[pick(finds)];
            if (action == 2) ++player.level;
            if (action > 2) player.TalkTo(pick(player.people));
        }
        player.Finish(finds);
        EXPECT_TRUE(player.HasFinished());
    }
}

TEST_F(WholeContent, TheGuideShowsTheWayToEachAcceptedQuest) {
    engine::Engine& engine = *AddGame().engine;
    engine.scenes.LoadNow("Client");
    engine::Dialogue& story = engine.Get<engine::Dialogue>();
    // Asks the guide, picks the response with exactly this text and joins all lines that follow.
    // The response must be on offer, because find would otherwise give an index past the last one.
    // The limit of 1000 characters ends a conversation that leads back to itself.
    const auto textsAfter = [&](std::string_view answer) {
        story.StartConversation(engine.assets.Load<engine::Conversation>("dialogue/Guide"));
        const std::vector<std::string>& offered = story.GetSpeech().responses;
        story.Respond(std::ranges::find(offered, answer) - offered.begin());
        std::string texts;
        for (; story.IsTalking() && texts.size() < 1000; story.Continue()) texts += story.GetSpeech().text;
        return texts;
    };
    // Each phrase stands for one quest: "burr patch" for New Places and "dark hollow" for The Lost
    // Armor.
    const auto places = testing::HasSubstr("burr patch"), hollow = testing::HasSubstr("dark hollow");
    const char* const question = "Where should we go?";
    story.Set("main.progress", int64_t{3});
    for (const char* quest : {"New Places", "The Lost Armor"}) story.SetQuestState(quest, "Grantable");

    // Both quests are open here. The two specific answers must each lead to one way only, while
    // the general question must name both.
    EXPECT_THAT(textsAfter("Where are they?"), testing::AllOf(places, testing::Not(hollow)));
    EXPECT_THAT(textsAfter("We will"), testing::AllOf(hollow, testing::Not(places)));
    EXPECT_THAT(textsAfter(question), testing::AllOf(places, hollow));
    story.SetQuestState("The Lost Armor", "Success");
    EXPECT_THAT(textsAfter(question), testing::AllOf(places, testing::Not(hollow)));
    story.SetQuestState("New Places", "Success");
    // The hint for a quest has to appear in the state Active just as it did in Grantable, and to
    // vanish with Success.
    story.SetQuestState("The Lost Armor", "Active");
    EXPECT_THAT(textsAfter(question), testing::AllOf(hollow, testing::Not(places)));
}

/// In a world that is full of accounts, everybody can finish everything.
TEST_F(WholeContent, AFullWorldHasRoomForTheStory) {
    engine::Engine& engine = *AddGame().engine;
    engine.scenes.LoadNow("Client");
    StoryPlayer player(engine, 1);
    std::map<std::string, std::string> entries;  // with the longest values, which many have in the middle of a quest
    // Keeps the longest value seen for a key, not the latest. If a quest goes from "Active" to
    // "Success" and back, "Success" stays, as it has 7 characters and "Active" only 6.
    const auto note = [&](const std::string& key, const std::string& value) {
        if (std::string& longest = entries[key]; longest.size() < value.size()) longest = value;
    };
    const auto noteVariable = [&](const std::string& name, const engine::LuaValue& value) {
        if (name != "PlayerName" && name != "Alert") note("var#" + name, engine::LuaText(value));
    };
    // The starting values are noted by hand, because the listeners are added only after the story
    // was reset, and a variable that does not change later would be missing.
    for (const auto& [name, value] : engine.assets.Load<engine::DialogueDatabase>("dialogue/Story")->variables.all)
        noteVariable(name, value);
    subscriptions.Listen(player.Story().onVariableChanged, noteVariable);
    subscriptions.Listen(player.Story().onQuestChanged,
                         [&](const std::string& title) { note("quest#" + title, player.Story().QuestState(title)); });
    player.Finish(ItemsToFind(engine));
    ASSERT_TRUE(player.HasFinished());

    // Takes each quoted word in these folders as a possible id and keeps those that GetItemData
    // knows under the same id. Coins are added beforehand, so they count even if no file names
    // them.
    std::set<std::string> items{std::string(coinItemId)};
    for (const char* folder : {"dialogue", "scenes", "templates"})
        for (const Path& file : std::filesystem::directory_iterator(content / folder))
            for (const std::string& id : Matches(TextOf(file), std::regex(R"(['"](\w+)['"])")))
                if (GetItemData(id).id == id) items.insert(id);
    // Guards against a pattern that no longer fits the files, which would make the records below
    // too small.
    EXPECT_GE(items.size(), 9u);

    // Fills a record with values that are long when written out: INT32_MIN takes 11 characters and
    // -998.99 takes 7. The same function is used to measure one record, to ask for room and to
    // fill the world, so the three always speak of the same change.
    const auto finish = [&](PlayerRecord& record) {
        for (const std::string& id : items) record.AddItem(id, id == coinItemId ? 9999 : 99);
        for (const auto& [key, value] : entries) record.SetValue(PlayerRecord::Quests, key, value);
        for (const std::string_view stat : {PlayerRecord::Health, PlayerRecord::Mana}) record.SetFloat(stat, -998.99f);
        record.SetPosition(Vector3(-998.99f));
        record.SetInteger(PlayerRecord::Experience, INT32_MIN);
    };
    PlayerRecords emptyWorld;
    PlayerRecord& finished = emptyWorld.FindOrAdd("anna@x");
    // The size of a new record is subtracted, so that only what finish adds is compared with the
    // reserve.
    const size_t sizeAtStart = finished.Size();
    finish(finished);
    ASSERT_LE(finished.Size() - sizeAtStart, roomForQuestsAndItems)
        << "Raise roomForQuestsAndItems in src/game/service/player_records.h.";

    // Runs once with addresses of 26 characters and once with 63, since longer ones leave room for
    // fewer accounts.
    for (const auto& [lengthOfAddress, accounts] : {std::pair(26, 750), {63, 700}}) {
        PlayerRecords records;
        // Four digits follow the letters, so each address has exactly the wanted length: for 26,
        // number 0 gives 22 letters and "1000". This holds up to number 8999.
        const auto emailOf = [&](int number) { return std::string(lengthOfAddress - 4, 'e') + ToText(1000 + number); };
        int count = 0;
        while (records.HasRoomFor(emailOf(count))) records.FindOrAdd(emailOf(count++));
        EXPECT_GE(count, accounts) << "Correct the number in README.md, docs/game.md and docs/operating.md.";
        // The world accepts no further account now, and still each record must have room to grow
        // to its full size. The room is asked for again before each one, because the records
        // filled earlier have already used theirs.
        for (int i = 0; i < count; ++i) {
            PlayerRecord& record = *records.Find(emailOf(i));
            ASSERT_TRUE(records.HasRoomFor(record, finish)) << i;
            finish(record);
        }
        EXPECT_LE(records.Save().size(), 409'000u);
    }
}

TEST_F(WholeContent, ObjectsStandOnTheGroundAndSpawnersCreateNetworkedOnes) {
    engine::Engine &world = *StartGameServer().engine, &player = *AddPlayer().engine;
    // The ray runs from 0.2 above the position to 0.2 below it, so a thing may float or sink by
    // that much at most.
    const auto expectGroundUnder = [&](const engine::Component& thing) {
        const Vector3 place = thing.GetTransform().Position(), step(0, 0.2f, 0);
        EXPECT_TRUE(world.Get<engine::Physics>().Raycast(place + step, place - step)) << thing.Name();
    };
    const auto isNetworked = [](const engine::Ref<engine::SceneObject>& source) {
        const auto sync = PartOf<TessarySync>(source);
        return sync && sync->tessarySyncConfig;
    };
    // The people are taken from the player's scene, but the rays are cast in the server's physics,
    // so both must agree on where things are.
    for (const auto& person : player.scenes.FindAll<engine::AnimalController>()) expectGroundUnder(*person);
    for (const auto& person : player.scenes.FindAll<engine::Usable>()) {
        // The ray starts one unit to the side at a height of 1 and ends at the person's axis, so a
        // collider has to lie between the two.
        const Vector3 hip = person->GetTransform().Position() + Vector3(0, 1, 0);
        EXPECT_TRUE(world.Get<engine::Physics>().Raycast(hip + Vector3(1, 0, 0), hip))
            << "Companions walk through " << person->Name() << ": add a collider there to scenes/World.json";
    }
    // Maps each name to a list of positions, as several objects may share one. Positions are kept
    // as texts, so they are equal only if they are written out alike. Objects without a name are
    // left out.
    const auto placesIn = [&](const char* scene) {
        std::map<std::string, std::vector<std::string>> places;
        const Json json = Json::parse(TextOf(content / scene));
        for (const Json& thing : json["objects"]) {
            std::string name;
            // An object without a position counts as standing at the origin.
            Vector3 place(0, 0, 0);
            JsonRecord members(thing);
            members("name", name)("position", place);
            if (!name.empty()) places[name].push_back(ToText(place));
        }
        return places;
    };
    // This map is not const because operator[] adds an empty list for a name that only the client
    // has. The matcher accepts the empty list, so only names found in both scenes are compared.
    auto atServer = placesIn("scenes/World.json");
    for (const auto& [name, places] : placesIn("scenes/Client.json"))
        for (const std::string& place : places)
            EXPECT_THAT(atServer[name], testing::AnyOf(testing::IsEmpty(), testing::Contains(place)))
                << name << " is elsewhere in scenes/World.json. Move it in both scenes.";
    for (const auto& spawner : world.scenes.FindAll<GvlSpawner>()) {
        expectGroundUnder(*spawner);
        EXPECT_TRUE(isNetworked(spawner->templateToSpawn)) << spawner->Name();
        for (const GvlItem& drop : spawner->items) EXPECT_TRUE(isNetworked(drop.item)) << spawner->Name();
    }
    // Equality asks for exactly one creature per spawner to arrive at the player, so the test also
    // fails if the count settles above or below that.
    EXPECT_TRUE(RunUntil([&] {
        return player.scenes.FindAll<GrovlinController>().size() == world.scenes.FindAll<GvlSpawner>().size();
    }));
}

}  // namespace
}  // namespace tessary::game

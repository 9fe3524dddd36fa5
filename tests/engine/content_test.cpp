/*
 * Checks how JSON files become assets, objects and scenes, and what is reported when a file is
 * wrong. Small classes describe their fields, and the fixture registers those that content or a
 * lookup names. A test writes files, calls Restart, loads them by path or scene name, and then
 * inspects the objects or the console. Loading an asset logs a fault and returns nothing, whereas
 * LoadOrThrow and the loading of a scene throw.
 */
#include "engine/stored_event.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

struct Rule {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Rule>("Test.Rule").Field<&Rule::limit>("limit");
        return info;
    }
    // Keeper owns its rules through pointers to Rule, so an AgeRule is deleted correctly only with
    // a virtual destructor. It also makes the dynamic_cast in the test possible.
    virtual ~Rule() = default;
    float limit = 0;
};
struct AgeRule : Rule {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<AgeRule, Rule>("Test.AgeRule").Field<&AgeRule::who>("who");
        return info;
    }
    Ref<SceneObject> who;
};

struct Recipe : Asset {
    static const ClassInfo& Class() {
        static const ClassInfo info =
            Describe<Recipe, Asset>("Test.Recipe").Field<&Recipe::energy>("energy").Field<&Recipe::makes>("makes");
        return info;
    }
    // Records the energy at the moment of the call. If the fields were filled later, the copy
    // would be 0, and without any call it would stay -1; the test expects the stored 7.
    void OnEnabled() override { energyWhenEnabled = energy; }
    int32_t energy = 0, energyWhenEnabled = -1;
    Ref<SceneObject> makes;
};

/// Keeps what it is stored as only for the moment.
struct Prices {
    static const ClassInfo& Class() {
        static const ClassInfo info =
            Describe<Prices>("Test.Prices").Field<&Prices::names>("names").Field<&Prices::amounts>("amounts");
        return info;
    }
    // Splits the map into two lists of equal length, where the same index belongs to one entry.
    // The lists must be empty at this point, or old entries would be stored again.
    void OnBeforeSerialize() {
        for (const auto& [name, amount] : all) {
            names.push_back(name);
            amounts.push_back(amount);
        }
    }
    void OnAfterDeserialize() {
        // Joins the lists again, so "egg" at 0 and 3 at 0 become one entry. A list of amounts that
        // is too short makes at() throw, and a repeated name keeps its last amount.
        for (size_t i = 0; i < names.size(); ++i) all[names.at(i)] = amounts.at(i);
        names.clear();
        amounts.clear();
    }
    std::map<std::string, int32_t> all;
    std::vector<std::string> names;
    std::vector<int32_t> amounts;
};

/// Travels with an event, but can be neither made nor copied.
struct Caller {
    explicit Caller(std::string name) : name(std::move(name)) {}
    Caller(const Caller&) = delete;
    const std::string name;
};
struct Bell {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Bell>("Test.Bell").Field<&Bell::onRing>("onRing");
        return info;
    }
    // A listener may take fewer arguments than the event carries: Hear takes the text alone,
    // Answer also the caller.
    StoredEvent<std::string, const Caller&> onRing;
};

TESSARY_ENUM(Mood, int32_t, Calm = 0, Angry = 3)

struct Keeper : Component {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<Keeper, Component>("Test.Keeper")
                                          .Field<&Keeper::mood>("mood")
                                          .Field<&Keeper::home>("home")
                                          .FormerName("house")
                                          .Field<&Keeper::partner>("partner")
                                          .Field<&Keeper::flock>("flock")
                                          .Field<&Keeper::rules>("rules")
                                          .Field<&Keeper::recipe>("recipe")
                                          .Field<&Keeper::prices>("prices")
                                          .Field<&Keeper::bells>("bells")
                                          .Method<&Keeper::Hear>("Hear", "text")
                                          .Method<&Keeper::Answer>("Answer", "text", "caller");
        return info;
    }
    void Hear(const std::string& text) { heard.push_back(text); }
    void Answer(const std::string& text, const Caller& caller) { heard.push_back(text + " " + caller.name); }

    Mood mood = Mood::Calm;
    Vector3 home{0, 0, 0};
    Ref<Keeper> partner;
    std::vector<Ref<SceneObject>> flock;
    // Each rule is owned here, and its "class" in the file decides what is made; without one it is
    // a plain Rule.
    std::vector<std::unique_ptr<Rule>> rules;
    Ref<Recipe> recipe;
    Prices prices;
    std::vector<Bell> bells;
    std::vector<std::string> heard;
};

class Content : public EngineTest {
protected:
    Content() {
        // Prices and Bell are left out because no content names them; they are reached through the
        // types of Keeper's fields.
        RegisterClasses({&Rule::Class(), &AgeRule::Class(), &Recipe::Class(), &Keeper::Class(), &Probe::Class()});
    }
};

// Paths begin with the name of the root object, and ":Test.Keeper" picks one of its components,
// which a listener's method needs. The partner does without it, since the field's type already
// tells the class. "house" is the former name of home and still fills it.
constexpr std::string_view farm = R"({
    "name": "Farm", "tag": "Home", "position": "1,2,3", "angles": "0,90,0",
    "components": [{"class": "Test.Keeper", "enabled": false, "mood": "Angry", "house": "4,5,6",
        "partner": "Farm/Barn", "flock": ["Farm/Barn", null],
        "rules": [{"limit": 2}, {"class": "Test.AgeRule", "who": "Farm/Barn"}],
        "recipe": "recipes/Soup", "prices": {"names": ["egg"], "amounts": [3]},
        "bells": [{}, {"onRing": [{"target": "Farm/Barn:Test.Keeper", "method": "Hear"},
                                  {"target": "Farm/Barn:Test.Keeper", "method": "Answer"},
                                  {"target": "Farm:Test.Keeper", "method": "Hear", "argument": "hey"}]}]}],
    "children": [{"name": "Barn", "active": false, "components": [{"class": "Test.Keeper"}]}]})";

TEST_F(Content, CopiesOfATemplateReferToTheirOwnObjects) {
    WriteContent("Farm", std::string(farm));
    // The farm refers to the soup and the soup to the farm, so loading has to cope with a circle
    // of references. The form with "asset" means a file, not an object nearby.
    WriteContent("recipes/Soup", R"({"class": "Test.Recipe", "energy": 7, "makes": {"asset": "Farm"}})");
    Restart();
    const Ref<SceneObject> source = engine->assets.Load<SceneObject>("Farm");
    ASSERT_TRUE(source) << testing::PrintToString(console);
    // Only the rotation is given, so it replaces the stored 90 degrees, while the position stays
    // at 1, 2, 3.
    SceneObject& copy = Instantiate(source, {.rotation = noRotation});
    SceneObject& barn = copy.GetTransform().Child(0).GetObject();
    const Ref<Keeper> keeper = copy.Get<Keeper>();

    EXPECT_EQ(copy.tag, "Home");
    EXPECT_EQ(copy.GetTransform().Position(), Vector3(1, 2, 3));
    EXPECT_EQ(copy.GetTransform().Rotation(), noRotation);
    EXPECT_FALSE(keeper->IsEnabled());
    EXPECT_FALSE(barn.IsActiveSelf());
    EXPECT_EQ(keeper->mood, Mood::Angry);
    EXPECT_EQ(keeper->home, Vector3(4, 5, 6));
    EXPECT_EQ(keeper->partner, barn.Get<Keeper>());
    EXPECT_THAT(keeper->flock, ElementsAre(&barn, nullptr));
    EXPECT_EQ(keeper->rules.at(0)->limit, 2);
    EXPECT_EQ(dynamic_cast<AgeRule&>(*keeper->rules.at(1)).who, &barn);
    EXPECT_EQ(keeper->prices.all.at("egg"), 3);
    EXPECT_EQ(keeper->recipe->energyWhenEnabled, 7);
    EXPECT_EQ(keeper->recipe->makes, source);  // outside the copied tree

    // The first bell is empty, the second has three listeners. The barn gets "ho" through Hear and
    // "ho Tom" through Answer; the third listener has an argument of its own, so the farm hears
    // "hey" instead. They are called although the farm's keeper is disabled and the barn inactive.
    const auto& onRing = keeper->bells.at(1).onRing;
    onRing.Raise("ho", Caller("Tom"));
    EXPECT_THAT(barn.Get<Keeper>()->heard, ElementsAre("ho", "ho Tom"));
    EXPECT_THAT(keeper->heard, ElementsAre("hey"));
    // The barn's two listeners now have no target and are passed over without an error, while the
    // third still adds a second "hey".
    DestroyNow(barn);
    onRing.Raise("ho", Caller("Tom"));
    EXPECT_THAT(source->Get<Keeper>()->heard, IsEmpty());
    EXPECT_THAT(keeper->heard, ElementsAre("hey", "hey"));
}

TEST_F(Content, ErrorsNameTheirPlace) {
    // Each message is compared from its end, so a case may leave out the path before it. Octets
    // count from the start of the file: in the case with two lines, 12 in the first, the line
    // break and the 5 of "tag" make 18.
    const struct {
        std::string json, message;
    } cases[] = {
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "hom": "1,2,3"}]})",
         R"(A.json, object "A", component "Test.Keeper", field "hom": Test.Keeper has no such field)"},
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "home": 5}]})",
         R"(A.json, object "A", component "Test.Keeper", field "home": Invalid token type. Expected: String, Was: Integer)"},
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "rules": [{"limit": true}]}]})",
         R"(object "A", component "Test.Keeper", field "rules", field "limit": Invalid token type. Expected: Float, Was: Boolean)"},
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "rules": [{"class": "Test.Keeper"}]}]})",
         R"(field "rules": "Test.Keeper" is not a known subclass of Test.Rule)"},
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "partner": "B"}]})",
         R"(field "partner": there is no object "B")"},
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "partner": "A:Test.Probe"}]})",
         R"(field "partner": "A:Test.Probe" is not a Keeper)"},
        {R"({"name": "B", "components": [{"class": "Test.Keeper", "partner": "A"}]})",
         R"(field "partner": there is no object "A"; write {"asset": "A"})"},
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "bells": [{"onRing": [{"target": "A", "argumnt": 1}]}]}]})",
         R"(field "onRing": a listener has no "argumnt")"},
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "recipe": "../secret"}]})",
         R"(field "recipe": there is no asset "../secret")"},
        {R"({"name": "A", "components": [{"class": "Test.Keeper", "bells": [{"onRing": [{"target": "A", "method": "Hear"}]}]}]})",
         R"(OrvelEngine.GameObject has no matching method "Hear"; a component's method needs the target "path:class")"},
        {R"({"name": "A", "children": [{"name": "B", "components": [{"class": "Test.Wolf"}]}]})",
         R"(A.json, object "A/B", component "Test.Wolf": no class of this name is registered)"},
        {R"({"name": "A", "colour": "red"})",
         R"(object "A", field "colour": OrvelEngine.GameObject has no such field)"},
        {R"({"name": "A", "template": "B"})", R"(object "A": there is no template "B")"},
        {R"({"name": "A", "template": "A"})", R"(object "A": a template builds on itself: A -> A)"},
        {R"({"name": "A", "children": [{"name": "B"}, {"name": "B"}], "components": [{"class": "Test.Keeper", "partner": "A/B"}]})",
         R"(field "partner": there are two objects "A/B"; rename one)"},
        {"{\"name\": \"A\"\n\"tag\": \"B\"}", "A.json: Not valid JSON in line 2, at octet 18"},
        {R"([1])", R"(object "": it has no name)"},
    };
    for (const auto& [json, message] : cases) {
        WriteContent("A", json);
        Restart();
        console.clear();
        EXPECT_FALSE(engine->assets.Load<SceneObject>("A"));
        // The second attempt must fail as quietly as it can: the fault is logged once, not once
        // per attempt.
        EXPECT_FALSE(engine->assets.Load<SceneObject>("A"));
        EXPECT_THAT(console, ElementsAre(EndsWith(message)));
    }
}

TEST_F(Content, ErrorsNameOnlyTheFaultyFile) {
    WriteContent("Farm", R"({"name": "Farm", "children": [{"template": "Barn"}]})");
    WriteContent("scenes/Village", R"({"objects": [{"template": "Farm"}]})");
    WriteContent("Loft", R"({"template": "Barn"})");
    // The village uses the farm and the farm uses the barn, where the fault starts. The first text
    // has 16 octets and then ends, so the fault is at 17. In the second case Loft is named,
    // because its template closes the circle.
    for (const auto& [barn, file, fault] :
         {std::tuple{R"({"name": "Barn",)", "Barn", ": Not valid JSON in line 1, at octet 17"},
          {R"({"template": "Loft"})", "Loft", R"(, object "": a template builds on itself: Barn -> Loft -> Barn)"}}) {
        WriteContent("Barn", barn);
        Restart();
        console.clear();
        const std::string message = *engine->assets.FindFile(file) + fault;
        EXPECT_FALSE(engine->assets.Load<SceneObject>("Farm"));
        // The same text is thrown here and logged once below, and it must match as a whole, so
        // neither Farm nor Village may be added to it.
        EXPECT_THAT([&] { engine->scenes.LoadNow("Village"); }, testing::ThrowsMessage<ContentException>(message));
        EXPECT_THAT(console, ElementsAre(message));
    }
}

TEST_F(Content, ANeededAssetMustExistAndHaveTheRightClass) {
    WriteContent("Barn", R"({"name": "Barn"})");
    Restart();
    // The first name has no file, the second has one that holds an object instead of a recipe;
    // both give the same message.
    for (const std::string path : {"Barm", "Barn"})
        EXPECT_THAT([&] { engine->assets.LoadOrThrow<Recipe>(path); },
                    testing::ThrowsMessage<ContentException>("The content has no Recipe \"" + path + "\"."));
}

TEST_F(Content, AnObjectCanUseATemplateAndChangeIt) {
    WriteContent("Farm",
                 R"({"name": "Farm", "components": [{"class": "Test.Keeper", "mood": "Angry", "home": "1,1,1"}]})");
    // The first Keeper of the mill changes the one from the template, so it keeps "Angry" and
    // takes the new home. The second finds no other to change and is added with default values.
    // With the farm's own this makes three.
    WriteContent("scenes/Village", R"({"objects": [
        {"template": "Farm"},
        {"name": "Mill", "template": "Farm", "components": [{"class": "Test.Keeper", "home": "2,2,2"}, {"class": "Test.Keeper"}]}]})");
    Restart();
    const Scene village = engine->scenes.LoadNow("Village");
    const std::vector<Ref<Keeper>> keepers = engine->scenes.FindAll<Keeper>();
    ASSERT_EQ(keepers.size(), 3u);
    EXPECT_EQ(keepers[0]->Name(), "Farm");
    EXPECT_EQ(keepers[1]->Name(), "Mill");
    EXPECT_EQ(keepers[1]->mood, Mood::Angry);
    EXPECT_EQ(keepers[1]->home, Vector3(2, 2, 2));
    EXPECT_EQ(keepers[2]->home, Vector3(0, 0, 0));
}

TEST_F(Content, APartChangesAnObjectOfTheTemplate) {
    WriteContent("Farm", R"({"name": "Farm", "children": [{"name": "Barn", "children": [
        {"name": "Loft", "components": [{"class": "Test.Keeper", "mood": "Angry"}]}]}]})");
    // A part is named by its path below the object that uses the template, without that object's
    // name. It changes the loft's existing Keeper, so there is still one, with the old mood and
    // the new home.
    WriteContent("scenes/Village", R"({"objects": [{"name": "Mill", "template": "Farm", "children": [
        {"part": "Barn/Loft", "components": [{"class": "Test.Keeper", "home": "2,2,2"}]}]}]})");
    // The loft lies inside the barn, so "Loft" alone is no path to it and loading must fail.
    WriteContent("scenes/Ruin", R"({"objects": [{"template": "Farm", "children": [{"part": "Loft"}]}]})");
    Restart();
    engine->scenes.LoadNow("Village");
    const std::vector<Ref<Keeper>> keepers = engine->scenes.FindAll<Keeper>();
    ASSERT_EQ(keepers.size(), 1u);
    EXPECT_EQ(keepers[0]->GetTransform().Parent()->Name(), "Barn");
    EXPECT_EQ(keepers[0]->mood, Mood::Angry);
    EXPECT_EQ(keepers[0]->home, Vector3(2, 2, 2));
    EXPECT_THROW(engine->scenes.LoadNow("Ruin"), ContentException);
}

}  // namespace
}  // namespace tessary::engine

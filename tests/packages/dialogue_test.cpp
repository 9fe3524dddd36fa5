/*
 * Drives conversations, quests, Lua chunks and timed sequences through a small scene and checks
 * what the player would see and which events are raised. The fixture writes the database, the
 * conversations and the scene, loads them, and then records variable, quest and ending events as
 * text in calls. Tests start a talk through the selector or directly, advance it with input, calls
 * or frames, and compare the shown labels, the recorded events and the console. Since events pile
 * up, a test takes them out before the part that it wants to check.
 */
#include "packages/dialogue/dialogue.h"

#include "engine_extras/looks/camera.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/text_label.h"
#include "local/harness/hands.h"
#include "packages/classes.h"
#include "packages/dialogue/conversation.h"
#include "packages/dialogue/dialogue_screen.h"
#include "packages/dialogue/selector.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class Talk : public EngineTest {
protected:
    Talk() {
        RegisterPackageClasses();
        // The name main.progress contains a dot, so Lua code has to write
        // Variable['main.progress'], while Variable.apples works as it is.
        WriteContent("Story", R"({"class": "OrvelEngine.DialogueDatabase",
            "variables": {"main.progress": 0, "PlayerName": "", "apples": 0},
            "quests": [{"title": "First Steps", "description": "Apples: [var=apples]"}]})");
        // The first line whose condition holds opens the talk: progress 0 gives the greeting, 1
        // gives "Well?", and 2 fits neither, so there is nothing to say. Both openings lead to
        // "ask". There "Here" needs an apple and moves progress to 2, while "Later" has no next
        // line and ends the talk.
        WriteContent("Guide", R"lua({"class": "OrvelEngine.Conversation", "speaker": "Guide", "lines": [
            {"condition": "Variable['main.progress'] == 0", "text": "Hello, [var=PlayerName]!", "next": "ask",
             "script": "Variable['main.progress'] = 1; SetQuestState('First Steps', 'active')"},
            {"condition": "Variable['main.progress'] == 1", "text": "Well?", "next": "ask", "sequence": "Continue()@1"},
            {"name": "ask", "text": "An apple?", "responses": [
              {"text": "Here", "condition": "Variable.apples > 0", "next": "thanks",
               "script": "Variable['main.progress'] = 4 / 2"},
              {"text": "Later"}]},
            {"name": "thanks", "text": "Thanks.", "script": "SetQuestState('First Steps', 'Success')"}]})lua");
        // The only line leads back to itself and continues at once, so this talk goes on until
        // something stops it.
        WriteContent("Circle", R"lua({"class": "OrvelEngine.Conversation", "lines": [
            {"script": "Round()", "sequence": "Continue()", "next": "start"}]})lua");
        WriteContent("Astray", R"({"class": "OrvelEngine.Conversation", "lines": [{"next": "nowhere"}]})");
        // Builds the JSON of one screen element. The text in more goes behind the component list,
        // which is how a response gets its children.
        const auto element = [](const std::string& name, const std::string& kind, const std::string& more = "") {
            return Format(R"({"name": "{0}", "components": [{"class": "OrvelEngine.Rectangle"}, {1}]{2}})", name, kind,
                          more);
        };
        const auto label = [&](const char* name) { return element(name, R"({"class": "OrvelEngine.TextLabel"})"); };
        const auto response = [&](int number) {
            return element(Format("Response {0}", number),
                           Format(R"({"class": "OrvelEngine.Button", "key": "Digit{0}"})", number),
                           Format(R"(, "children": [{0}])", label("Text")));
        };
        // The Guide stands 2 units from the Player, who has no position of their own. The labels
        // fill the numbered places in order: the alert, the speech, two responses and the quest
        // text.
        WriteContent("scenes/Yard",
                     Format(R"lua({"objects": [
            {"name": "Canvas", "components": [{"class": "OrvelEngine.EventSystem"}, {"class": "OrvelEngine.SpeechPanel"},
               {"class": "OrvelEngine.QuestTracker"}, {"class": "OrvelEngine.SequenceScreen"},
               {"class": "OrvelEngine.DialogueSystem", "database": "Story"}],
             "children": [{0}, {"name": "Dialogue", "children": [{"name": "Speech", "children": [{1}]}, {2}, {3}]},
               {"name": "mobileCanvas", "children": [{"name": "Quest Tracker", "children": [{4}]}]},
               {"name": "Talk", "active": false}]},
            {"name": "Player", "components": [{"class": "OrvelEngine.Selector", "prompt": "Canvas/Talk"}]},
            {"name": "Guide", "position": "0,0,2", "children": [{"name": "Mark"}], "components": [
               {"class": "OrvelEngine.Usable", "conversation": "Guide"},
               {"class": "OrvelEngine.QuestIndicator", "sign": "Guide/Mark",
                "condition": "CurrentQuestState('First Steps') == 'Unassigned'"}]}]})lua",
                            label("Alert"), label("Text"), response(1), response(2), label("Text_Value")));
        Restart();
        engine->scenes.LoadNow("Yard");
        dialogue = &engine->Get<Dialogue>();
        // Listening starts after the scene has loaded, so events raised while loading are not in
        // calls.
        heard_.Listen(dialogue->onVariableChanged, [this](const std::string& name, const LuaValue& value) {
            calls.push_back(name + "=" + LuaText(value));
        });
        heard_.Listen(dialogue->onQuestChanged, [this](const std::string& title) {
            calls.push_back(title + ": " + dialogue->QuestState(title));
        });
        heard_.Listen(dialogue->onEnded,
                      [this](const Ref<Transform>& actor) { calls.push_back("left " + (actor ? actor->Name() : "")); });
        RunFrames();
    }

    // Includes inactive objects, because many checks are about hidden ones. The name must exist,
    // as the result is dereferenced unchecked.
    SceneObject& Named(std::string_view name) { return *engine->scenes.FindByName(name, Inactive::Include); }
    /// Empty while it cannot be seen.
    std::string Shown(std::string_view path) {
        // IsActive also depends on the parents, so a label under a hidden panel counts as empty
        // although it still has its text.
        const SceneObject& element = Named("Canvas").GetTransform().Find(path)->GetObject();
        return element.IsActive() ? element.Get<TextLabel>()->text : "";
    }
    void Approach() {
        // The frame gives the selector the chance to find the Guide at the current positions
        // before the selection is used.
        RunFrames();
        Named("Player").Get<Selector>()->UseSelection();
    }

    Dialogue* dialogue;

private:
    // The callbacks capture this, so the subscriptions are kept in the fixture and end with it.
    Subscriptions heard_;
};

TEST_F(Talk, AConversationRaisesTheEventsOfItsChanges) {
    const Hands hands(*engine);
    // The name holds a variable tag and a quote followed by Lua code. It must appear literally:
    // the tag is not replaced a second time and the code does not run.
    dialogue->Set("PlayerName", "[var=apples]\"); os.exit(");
    TakeCalls();
    EXPECT_TRUE(Named("Mark").IsActive() && Named("Talk").IsActive());
    Approach();
    EXPECT_EQ(Shown("Dialogue/Speech/Text"), "Hello, [var=apples]\"); os.exit(!");
    // After the first click "Later" is the only response. If the second click counted as well, it
    // would choose that and end the talk.
    for (int i = 0; i < 2; ++i) hands.Click(Named("Response 1"));  // a double-click skips no line
    EXPECT_FALSE(Named("Mark").IsActive() || Named("Talk").IsActive() || Named("mobileCanvas").IsActive());
    // Joining both texts proves that exactly one response is visible: "Here" is hidden while there
    // are no apples.
    EXPECT_EQ(Shown("Dialogue/Response 1/Text") + Shown("Dialogue/Response 2/Text"), "Later");
    hands.Press(Key::Digit1);
    dialogue->Set("apples", 1);
    // The line's script changes the variable and then the quest, and the talk ends after both. The
    // script wrote 'active', but the state is reported as "Active".
    EXPECT_THAT(TakeCalls(), ElementsAre("main.progress=1", "First Steps: Active", "left Guide", "apples=1"));
    EXPECT_EQ(Shown("mobileCanvas/Quest Tracker/Text_Value"), "Apples: 1");

    Approach();
    // Eleven frames of 0.1 s make 1.1 s, just past the Continue()@1 of "Well?".
    RunFrames(11, 0.1);
    EXPECT_EQ(Shown("Dialogue/Response 1/Text"), "Here");
    dialogue->Respond(0);
    dialogue->Continue();
    // Lua's 4 / 2 is the float 2.0, yet it is reported as 2.
    EXPECT_THAT(TakeCalls(), ElementsAre("main.progress=2", "First Steps: Success", "left Guide"));
    EXPECT_EQ(Shown("mobileCanvas/Quest Tracker/Text_Value") + Shown("Dialogue/Speech/Text"), "");
    Approach();
    EXPECT_FALSE(dialogue->IsTalking()) << "the guide has nothing left to say";

    // Reset brings back the starting values without raising events, which is why calls is still
    // empty below.
    dialogue->Reset();
    RunFrames();
    EXPECT_EQ(dialogue->Get("main.progress"), LuaValue(0));
    EXPECT_TRUE(Named("Mark").IsActive());
    EXPECT_THAT(calls, IsEmpty());
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(Talk, ResponsesUseTheLatestVariables) {
    // Progress 1 skips the greeting, and its script with it, so the quest stays unassigned. The
    // mark is then hidden only because the Guide speaks.
    dialogue->Run("Variable['main.progress'] = 1; Variable.apples = 1");
    Approach();
    RunFrames();
    EXPECT_FALSE(Named("Mark").IsActive()) << "while the guide speaks";
    Hands(*engine).Click(Vector2(1, 1));  // turns the camera
    Hands(*engine).Press(Key::Return);
    // "Here" was offered while there was an apple. Now index 0 must neither take it nor slip to
    // "Later", which would end the talk; the list just shrinks.
    dialogue->Set("apples", 0);
    dialogue->Respond(0);
    EXPECT_THAT(dialogue->GetSpeech().responses, ElementsAre("Later"));
    EXPECT_EQ(dialogue->Get("main.progress"), LuaValue(1));
    // The dialogue system sits on the canvas, so the talk ends with it, but the Dialogue object
    // itself remains in use below.
    DestroyNow(Named("Canvas"));
    EXPECT_FALSE(dialogue->IsTalking());

    int rounds = 0;
    dialogue->Register("Round", [&](LuaArguments) {
        // The fourth call resets the dialogue from inside the script of the line being spoken, so
        // the talk must survive being ended in the middle of its own step.
        if (++rounds == 4) dialogue->Reset();
        return LuaValue();
    });
    dialogue->StartConversation(engine->assets.Load<Conversation>("Circle"));
    RunFrames(2);
    // Starting runs the line once and each of the two frames once more: 1 + 2 = 3. Without a limit
    // per frame the circle would never return.
    EXPECT_EQ(rounds, 3) << "one line a frame";
    EXPECT_TRUE(Named("Mark").IsActive()) << "while the guide does not speak";
    RunFrames(5);
    EXPECT_EQ(rounds, 4);
    EXPECT_THAT(console, IsEmpty());
    EXPECT_FALSE(engine->assets.Load<Conversation>("Astray"));
    EXPECT_THAT(console, ElementsAre(HasSubstr("There is no line \"nowhere\"")));
}

TEST_F(Talk, ValuesKeepTheirTypeAndOnlyChangesRaiseEvents) {
    dialogue->Register("Half", [](LuaArguments given) { return LuaValue(NumberArgument(given, 0) / 2); });
    // The loop assigns everything twice, but only the first 1.5 and the first NaN count as
    // changes. NaN is not equal to itself, so a plain comparison would raise its event each time.
    // Setting apples to 0.0 changes nothing, as it was 0.
    dialogue->Run("for i = 1, 2 do Variable.a, Variable.n = Half(3), 0 / 0 end; Variable.apples = 0.0");
    EXPECT_EQ(TakeCalls().size(), 2u);
    // Whole results enter Lua as integers, so Half(4) joins as "2" and not "2.0", while 2 ^ 63 is
    // too large for an integer and stays a float. Text keeps an embedded zero byte, and only the
    // first returned value counts.
    for (const auto& [chunk, value] : {std::pair<const char*, LuaValue>("return Half(4) .. ''", "2"),
                                       {"return Variable.a", 1.5},
                                       {"return Variable.unknown", {}},
                                       {"return 2 ^ 63", 0x1p63},
                                       {"return 'a\\0b', 2", std::string("a\0b", 3)},
                                       {"return select(2, xpcall(error, string.upper, 'x'))", "X"}})
        EXPECT_EQ(dialogue->Run(chunk), value) << chunk;
}

TEST_F(Talk, EachLuaFaultCausesOneLogLine) {
    dialogue->Register("Buy", [](LuaArguments given) -> LuaValue { throw Exception("no " + TextArgument(given, 0)); });
    // Goes from Lua to C++ and back without end, so the nesting itself has to be limited.
    dialogue->Register("Again", [&](LuaArguments) { return dialogue->Run("Again()"); });
    // The endless cases also hide in pcall, in an error handler, in a closing variable and in a
    // single library call, so neither catching the error nor staying inside one call may avoid the
    // limit. The last ones name functions that scripts must not reach.
    const std::pair<const char*, const char*> cases[] = {
        {"while true do end", "does not end"},
        {"while true do pcall(function() while true do end end) end", "does not end"},
        {"xpcall(function() while true do end end, function() while true do end end)", "does not end"},
        {"local x <close> = setmetatable({}, {__close = function() while true do end end}) error()", "does not end"},
        {"local text = '' while true do text = text .. 'one more line' end", "does not end"},
        {"table.move({}, 1, 1 << 60, 1)", "does not end"},
        {"string.rep('', 1 << 60) error('came back')", "came back"},
        {"setmetatable({}, {__gc = function() while true do end end})", "not supported"},
        {"local text = 'x' while true do text = text .. text end", "not enough memory"},
        {"Again()", "overflow"},
        {"error({})", "an error without a message"},
        {"Buy('100%s')", "no 100%s"},
        {"Buy()", "Argument 1 must be a string"},
        {"Variable.list = {}", "a table cannot leave Lua"},
        {"SetQuestState('First Steps', 'Done')", "\"Done\" is not a quest state"},
        {"if then", "unexpected symbol"},
        {"\x1bLua", "binary chunk"},
        {"io.open('x')", "'io'"},
        {"os.remove('x')", "'os'"},
        {"require('x')", "'require'"},
        {"dofile('x')", "'dofile'"},
        {"loadfile('x')", "'loadfile'"},
        {"load('x')", "'load'"}};
    for (const auto& [chunk, told] : cases) {
        console.clear();
        dialogue->TryRun(chunk);
        // The same chunk fails twice, but the second failure must add no line.
        dialogue->TryRun(chunk);
        ASSERT_EQ(console.size(), 1u) << chunk;
        // Only the part before the last "(in: " counts, so that words quoted behind it cannot
        // satisfy the check. Without that mark the whole line is compared.
        EXPECT_THAT(console[0].substr(0, console[0].rfind("(in: ")), HasSubstr(told));
        EXPECT_LT(console[0].size(), 400u);
        // The Lua state must still work after each fault, including running out of memory.
        EXPECT_TRUE(dialogue->Holds("Variable.apples == 0")) << chunk;
    }
}

TEST_F(Talk, ASequenceRunsItsCommandsOnTimeAndSkipsFaultyOnes) {
    const auto darkness = [&] { return Named("Veil").IsActive() ? Named("Veil").Get<Image>()->color.a : 0; };
    // Commands are separated by semicolons and start at the second behind the @, or at once.
    // SetVariable takes all that follows its first comma as the value, brackets and commas
    // included. Four commands are faulty: an unknown name, a time that is no number, a missing
    // bracket and an unknown fade.
    dialogue->PlaySequence(
        "Fade(stay,1);\nSetVariable(Alert,Pond (north), 2);\nShowAlert(4.5)@0.5;\nFade(unstay,1)@2;"
        "Dance(); None()@soon; Fade(; Fade(up); SetVariable(n, 2.0)@1");
    // A frame of no length is enough to report all four faults, before any time has passed.
    RunFrames(1, 0);
    EXPECT_EQ(console.size(), 4u);
    RunFrames(6, 0.1);
    EXPECT_NEAR(darkness(), 0.6, 0.01);
    EXPECT_EQ(Shown("Alert"), "Pond (north), 2");
    // At 1.6 s the first fade is complete and the second, due at 2 s, has not begun.
    RunFrames(10, 0.1);
    EXPECT_EQ(darkness(), 1);
    // Now 5.2 s have passed: the veil was gone at 3 s, and the alert ended at 0.5 + 4.5 = 5 s.
    RunFrames(36, 0.1);
    EXPECT_EQ(darkness(), 0);
    EXPECT_EQ(Shown("Alert"), "");
    EXPECT_EQ(dialogue->Get("n"), LuaValue(2));

    dialogue->PlaySequence("Fade(stay,0); ShowAlert(9); Fade(stay,0)@1");
    RunFrames(1);
    // The second fade is still waiting for its time. The 2 s that follow would reveal it if the
    // reset had cleared only what was visible.
    dialogue->Reset();
    RunFrames(20, 0.1);
    EXPECT_EQ(darkness(), 0) << "a new sign-in takes all back";
    EXPECT_EQ(Shown("Alert"), "");
}

TEST_F(Talk, TheCameraCommandShowsBothSpeakersFromTheNearerSide) {
    struct Case {
        Vector3 eye;
        float gap;
        int side;  ///< on which side of the speaker the listener is seen
    };
    Camera& camera = engine->Create("Camera").Add<Camera>();
    // The first two eyes mirror each other, the third is behind the listener and the fourth beyond
    // the speaker. In the last case the heads are only 0.8 apart, less than the distance that the
    // camera has to keep from each.
    for (const auto& [eye, gap, side] : {Case{{9, 3, 9}, 2, 1},
                                         {{-9, 3, 9}, 2, -1},
                                         {{0, 2.5f, -6.6f}, 2, 1},
                                         {{-1, 2, 5}, 2, -1},
                                         {{9, 3, 9}, 0.8f, 1}}) {
        SCOPED_TRACE(ToText(eye));
        const Vector3 speaker(0, 1.2f, gap), listener(0, 1.2f, 0);
        // Ends the talk of the previous case, so that Approach starts a new one at the new
        // distance.
        dialogue->EndConversation();
        Named("Guide").GetTransform().SetPosition({0, 0, gap});
        camera.GetTransform().SetPosition(eye);
        Approach();
        // None()@600 keeps the sequence from finishing during the 1.2 s that are watched.
        dialogue->PlaySequence("Camera(OTS Left2,Vivi,1.0); None()@600;");
        for (int i = 0; i < 12; ++i) {
            RunFrames(1, 0.1);
            // Checked after each frame, because the camera must not pass through a head on its way
            // either.
            for (const Vector3& head : {speaker, listener})
                EXPECT_GT(glm::distance(camera.GetTransform().Position(), head), 0.9f);
        }
        const Vector3 guide = camera.WorldToScreen(speaker), player = camera.WorldToScreen(listener);
        EXPECT_NEAR(guide.x, 480, 120);
        // Multiplying by side lets one range serve both directions: with side -1, a player 200
        // pixels to the left gives 200.
        EXPECT_THAT((player.x - guide.x) * side, testing::AllOf(testing::Gt(100), testing::Lt(400)));
        EXPECT_THAT(guide.y, testing::AllOf(testing::Gt(200), testing::Lt(450))) << "above the speech";
    }
}

}  // namespace
}  // namespace tessary::engine

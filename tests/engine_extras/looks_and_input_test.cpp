/*
 * Checks animator parameters, the materials of a renderer and the state of input, with frames as
 * the clock. A trigger lasts until a frame has drawn it, and input reports gather between frames
 * until the next one applies them, so tests report first, run a frame and then look. Inputs turns
 * the state of a button into a short text, with which tables of frames are compared.
 */
#include "engine_extras/classes.h"
#include "engine_extras/input.h"
#include "engine_extras/looks/animator.h"
#include "engine_extras/looks/renderer.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;
using testing::IsEmpty;

using Animators = EngineTest;

TEST_F(Animators, AddressesStayValidAndUnknownParametersAreZero) {
    Animator& animator = engine->Create("Lamb").Add<Animator>();
    constexpr int32_t state = HashName("State"), unknown = HashName("state");
    animator.Add<int32_t>("State", 3);
    // The address is kept while 200 more parameters arrive; storage that moved its elements when
    // growing would leave it dangling.
    int32_t* const place = animator.Find<int32_t>(state);
    for (int i = 0; i < 200; ++i) animator.Add<float>(ToText(i), i);
    animator.Set(state, 4);
    EXPECT_EQ(animator.Find<int32_t>(state), place);

    // The parameter is an int32_t, so a float, a trigger and the differently spelt name must leave
    // the 4 alone; the hash tells capital from small letters.
    animator.Set(state, 5.0f);
    animator.SetTrigger(state);
    animator.Set(unknown, 6);
    EXPECT_EQ(*place, 4);
    EXPECT_EQ(animator.Get<float>(state), 0);
    EXPECT_EQ(animator.Get<int32_t>(unknown), 0);
    EXPECT_EQ(animator.Get<float>(HashName("199")), 199);
    EXPECT_THROW(animator.Add<bool>("State"), ArgumentException);
}

TEST_F(Animators, ATriggerIsSetUntilItHasBeenDrawn) {
    constexpr int32_t modeOn = HashName("ModeOn");
    Animator &animator = engine->Create("Lamb").Add<Animator>(), &doomed = engine->Create("Chick").Add<Animator>();
    std::vector<bool> drawn;
    FrameLoop loop = engine->GetFrameLoop();
    // The loop is a copy, so the replaced drawing step takes effect with SetFrameLoop(). It
    // records the trigger at the moment of drawing: true in the first frame, false in the second.
    FindStep(FindStep(loop, FrameSteps::FrameEnd)->steps, FrameSteps::Drawing)->run = [&] {
        drawn.push_back(animator.Get<bool>(modeOn));
    };
    engine->SetFrameLoop(loop);
    for (Animator* each : {&doomed, &animator}) {
        each->Add<bool>("ModeOn");
        each->SetTrigger(modeOn);
    }
    // This animator was triggered first and is gone before the frame, so the reset has to pass
    // over it and still reach the other.
    DestroyNow(doomed);
    RunFrames(2);
    EXPECT_THAT(drawn, ElementsAre(true, false));
}

TEST_F(Animators, AMisspeltParameterTypeIsAnError) {
    RegisterExtraClasses();
    WriteContent("Lamb", R"({"name": "Lamb",
        "components": [{"class": "OrvelEngine.Animator", "parameters": {"ints": {"State": 1}}}]})");
    Restart();
    EXPECT_FALSE(engine->assets.Load<SceneObject>("Lamb"));
    EXPECT_THAT(console, ElementsAre(HasSubstr("not \"ints\"")));
}

using Renderers = EngineTest;

TEST_F(Renderers, AnOwnMaterialBelongsToOneRenderer) {
    Material &moss = engine->assets.Create<Material>("Moss"), &stone = engine->assets.Create<Material>("Stone");
    moss.floats["_Wet"] = 1;
    Renderer& renderer = engine->Create("Rock").Add<Renderer>();
    renderer.SetMaterial(moss);
    const Ref<Material> own = renderer.OwnMaterial(0);
    // The second call must return the copy made by the first: 1 + 1 gives 2 in the copy while Moss
    // stays at 1.
    renderer.OwnMaterial(0).floats.at("_Wet") += 1;
    EXPECT_EQ(own->floats["_Wet"], 2);
    EXPECT_EQ(moss.floats["_Wet"], 1);
    EXPECT_EQ(renderer.ShownMaterial(0), own);
    // A clone starts from the shared material, not from the copy that belongs to the original
    // renderer.
    EXPECT_EQ(Instantiate(renderer.GetObject()).Get<Renderer>()->ShownMaterial(0), Ref(moss));

    renderer.SetMaterial(stone);
    EXPECT_EQ(renderer.ShownMaterial(0), Ref(stone));
    const Ref<Material> second = renderer.OwnMaterial(0);
    EXPECT_TRUE(second->floats.empty());
    Destroy(renderer);
    RunFrames(2);
    EXPECT_FALSE(own || second);
}

TEST_F(Renderers, AMissingMaterialCausesOneLogLine) {
    Renderer& renderer = engine->Create("Rock").Add<Renderer>();
    // A usable material is returned even though slot 2 is empty, and three calls log once.
    for (int i = 0; i < 3; ++i) renderer.OwnMaterial(2).keywords.push_back("_EMISSION");
    EXPECT_FALSE(renderer.ShownMaterial(2));
    EXPECT_THAT(console, ElementsAre("Rock (OrvelEngine.Renderer) has no material 2"));
}

class Inputs : public EngineTest {
protected:
    // Bound once, at the construction of the fixture; a test that restarts the engine has to fetch
    // the Input anew, as named does.
    Input& input = engine->Get<Input>();

    // The three flags are independent: a press and release within one frame reads "down up ", and
    // a release followed by a new press reads "down held up ".
    template <class Button>
    static std::string StateOf(const Buttons<Button>& buttons, const Button& button) {
        return std::string(buttons.WentDown(button) ? "down " : "") + (buttons.IsHeld(button) ? "held " : "") +
               (buttons.WentUp(button) ? "up " : "");
    }
    std::string Space() const { return StateOf(input.keys, Key::Space); }
};

TEST_F(Inputs, ReportsApplyToTheWholeNextFrame) {
    std::vector<std::string> seen;
    const auto look = [&](Probe&) { seen.push_back(Space()); };
    AddProbe("Reader", {{"fixed", look}, {"late", look}});
    const struct {
        std::vector<bool> reports;
        size_t fixedSteps;
        std::string state;
    } frames[] = {{{true, false}, 3, "down up "},
                  {{}, 1, ""},
                  {{true, false}, 0, "down up "},
                  {{}, 3, ""},
                  {{true}, 1, "down held "},
                  {{true}, 0, "held "},
                  {{}, 2, "held "},
                  {{false, true}, 1, "down held up "},
                  {{false}, 1, "up "},
                  {{false}, 1, ""}};
    for (const auto& frame : frames) {
        const std::string before = Space();
        for (const bool isHeld : frame.reports) input.keys.Report(Key::Space, isHeld);
        EXPECT_EQ(Space(), before);
        // A fixed step lasts 0.02 s; the small surplus keeps rounding from losing one, and ten
        // frames add up to 1e-4, far from another step.
        RunFrames(1, 0.02 * frame.fixedSteps + 1e-5);
        // One entry for each fixed step and one for late: 3 steps give "down up " four times, so
        // no step misses the press or sees a different state.
        EXPECT_EQ(std::exchange(seen, {}), std::vector(frame.fixedSteps + 1, frame.state));
        EXPECT_EQ(input.keys.IsAnyHeld(), input.keys.IsHeld(Key::Space));
        EXPECT_EQ(input.keys.DidAnyGoDown(), input.keys.WentDown(Key::Space));
    }
}

TEST_F(Inputs, ANameIsHeldWhileAnyOfItsButtonsIs) {
    RegisterExtraClasses();
    WriteContent("settings/input", R"({"class": "OrvelEngine.InputSettings",
        "keys": {"Jump": ["Space", "W"]}, "mouse": {"Jump": [2]}})");
    Restart();
    Input& named = engine->Get<Input>();
    // A capital letter presses the key, the mouse button or the game's own button, and a small one releases it. "X"
    // exchanges the settings.
    const std::pair<std::string_view, std::string> frames[] = {{"K", "down held "},
                                                               {"M", "held "},
                                                               {"k", "held "},
                                                               {"GgKk", "held "},
                                                               {"G", "held "},
                                                               {"m", "held "},
                                                               {"g", "up "},
                                                               {"", ""},
                                                               {"Kk", "down up "},
                                                               {"K", "down held "},
                                                               {"kK", "down held up "},
                                                               {"kMm", "down up "},
                                                               {"KM", "down held "},
                                                               {"X", "up "},
                                                               {"km", ""},
                                                               {"G", "down held "}};
    // The name goes down when the first of its buttons does and up when the last is released. With
    // M held, "GgKk" changes nothing; with K held, "kMm" gives "down up ", because k leaves
    // nothing pressed before M arrives.
    for (const auto& [actions, expected] : frames) {
        for (const char action : actions) {
            const bool isHeld = action < 'a';
            // The new settings assign nothing to Jump, so it goes up although Space and the mouse
            // button are still down.
            if (action == 'X') named.settings = engine->assets.Create<InputSettings>("Others");
            if (action == 'K' || action == 'k') named.keys.Report(Key::Space, isHeld);
            if (action == 'M' || action == 'm') named.mouse.Report(2, isHeld);
            if (action == 'G' || action == 'g') named.named.Report("Jump", isHeld);
        }
        RunFrames();
        EXPECT_EQ(StateOf(named.named, std::string("Jump")), expected) << actions;
    }
}

TEST_F(Inputs, MouseNamesPointerAndTextBelongToOneEngine) {
    Engine other;
    other.Get<Input>();
    input.mouse.Report(2, true);
    input.named.Report("Jump", true);
    input.ReportPointer({3, 4});
    input.ReportTyped("Anna");
    input.ReportKey(Key::Delete, true);
    // A frame of the other engine must not use up the reports made to this one.
    other.RunFrame(0.1);
    EXPECT_FALSE(input.mouse.IsHeld(2) || other.Get<Input>().mouse.IsHeld(2));
    RunFrames();
    EXPECT_TRUE(input.mouse.WentDown(2) && input.named.WentDown("Jump"));
    EXPECT_FALSE(input.mouse.IsHeld(0) || input.named.IsHeld("Fire"));
    EXPECT_THAT(input.strokes, ElementsAre(FieldsAre(Key::None, "Anna"), FieldsAre(Key::Delete, "")));
    RunFrames();
    // Strokes last for one frame, whereas the pointer stays where it was reported.
    EXPECT_THAT(input.strokes, IsEmpty());
    EXPECT_EQ(input.pointer, Vector2(3, 4));
}

}  // namespace
}  // namespace tessary::engine

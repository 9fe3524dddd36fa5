/*
 * Drives the screen controls, the address opener and the sound classes the way a player or a scene
 * would. Simulated hands or raw Input reports supply pointer and keys, running frames passes them
 * on to the controls, and listeners and probes append to one list, which TakeCalls hands over and
 * empties. The order of that list shows who reacted and when. Log lines gather in console, so a
 * test can also demand exactly which complaints appear. The sound tests step the clock by fixed
 * amounts or turn a clip into samples and measure those.
 */
#include <random>

#include "engine_extras/classes.h"
#include "engine_extras/open_url.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/sprite.h"
#include "engine_extras/screen/text_label.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"
#include "engine_extras/sound/synthesiser.h"
#include "foundation/platform.h"
#include "local/harness/hands.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Writes into the same list as the listeners of AddButton, so a test sees pointer events and
// clicks in their common order.
struct PointerProbe : Component, PointerTarget {
    static const ClassInfo& Class() {
        static const ClassInfo info = Describe<PointerProbe, Component>("Test.PointerProbe");
        return info;
    }
    void OnPointerDown() override { Probe::calls->push_back(Name() + " down"); }
    void OnPointerUp() override { Probe::calls->push_back(Name() + " up"); }
    void OnPointerLeft() override { Probe::calls->push_back(Name() + " left"); }
};

// Boxes are 100 by 100 unless a test resizes them, and they hang on one canvas that also carries
// the event system. Of two overlapping siblings the one added later lies on top, so the order of
// the Add calls matters.
class Screens : public EngineTest {
protected:
    // place is the offset from the anchor, by default the middle of the parent. Without a parent
    // the box goes straight onto the canvas.
    SceneObject& AddBox(const std::string& name, Vector2 place = {}, SceneObject* parent = nullptr) {
        SceneObject& object = engine->Create(name);
        object.GetTransform().SetParent((parent ? *parent : canvas).GetTransform());
        object.Add<Rectangle>().anchoredPosition = {place, 0};
        object.Add<Image>().color = {1, 1, 1, 1};
        return object;
    }
    Button& AddButton(const std::string& name, Vector2 place = {}, SceneObject* parent = nullptr) {
        Button& button = AddBox(name, place, parent).Add<Button>();
        button.Listen(button.onClicked, [this, name] { calls.push_back(name); });
        return button;
    }
    TextField& AddField(const std::string& name, Vector2 place = {}) {
        TextField& field = AddBox(name, place).Add<TextField>();
        field.label = field.GetObject().Add<TextLabel>();
        return field;
    }
    ScreenBox BoxOf(const SceneObject& object) { return screen.BoxOf(*object.Get<Rectangle>()); }

    // The centre of a 960 by 540 window, where a box without an offset lies.
    const Vector2 middle{480, 270};
    // Has to stay above events: members are initialised in the order of their declaration, and
    // events is added to this object.
    SceneObject& canvas = engine->Create("Canvas");
    EventSystem& events = canvas.Add<EventSystem>();
    Screen& screen = engine->Get<Screen>();
    Input& input = engine->Get<Input>();
    Hands hands{*engine};
};

TEST_F(Screens, AClickReachesTheTopmostButton) {
    AddButton("Lower");
    Button& upper = AddButton("Upper", {40, 0});
    // The icon covers its button completely but has no control of its own, so the click has to
    // travel up to the parent. Upper spans -10 to 90 from the middle and Lower -50 to 50, which
    // leaves -30 to Lower alone.
    AddBox("Icon", {}, &upper.GetObject());
    hands.Click(middle);
    hands.Click(middle - Vector2(30, 0));
    EXPECT_THAT(TakeCalls(), ElementsAre("Upper", "Lower"));

    // A button that is switched off still catches the click; it does not fall through to Lower.
    upper.isInteractable = false;
    hands.Click(middle);
    EXPECT_THAT(TakeCalls(), IsEmpty());

    // Unlike isInteractable, this takes the button and its icon out of the search for what lies
    // below the pointer.
    upper.GetObject().Add<CanvasGroup>().blocksInput = false;
    hands.Click(middle);
    EXPECT_THAT(TakeCalls(), ElementsAre("Lower"));

    SceneObject& panel = AddBox("Panel");
    hands.Click(middle);
    EXPECT_TRUE(events.HasPointer());
    panel.SetActive(false);
    events.SetEnabled(false);
    hands.Click(middle);
    EXPECT_THAT(TakeCalls(), IsEmpty());
}

TEST_F(Screens, AClickNeedsPressAndReleaseOverOneControl) {
    AddButton("A").GetObject().Add<PointerProbe>();
    AddButton("B", {200, 0});
    hands.PointAt(middle);
    hands.Hold(true);
    hands.PointAt(middle + Vector2(200, 0));
    // The release goes to A, which got the press, although the pointer is over B by now. Neither
    // button counts this as a click.
    hands.Hold(false);
    EXPECT_THAT(TakeCalls(), ElementsAre("A down", "A left", "A up"));

    input.ReportPointer(middle);
    // Press and release both arrive before the next frame, so code that only compared the button's
    // state from frame to frame would miss the tap.
    input.mouse.Report(0, true);
    hands.Hold(false);
    EXPECT_THAT(TakeCalls(), ElementsAre("A down", "A up", "A")) << "a tap between two frames";
}

TEST_F(Screens, ADoubleClickDoesOnlyOneThing) {
    Button &open = AddButton("Open"), &close = AddButton("Close"), &next = AddButton("Next", {200, 0});
    TextField& field = AddField("Field", {0, 200});
    // Close lies on top of Open and appears during the first click. The second and third clicks of
    // a quick series would hit it, but must not count.
    close.GetObject().SetActive(false);
    open.Listen(open.onClicked, [&] { close.GetObject().SetActive(true); });
    next.Listen(next.onClicked, [&] {
        // Makes the button count as newly shown, so the rest of the series is ignored just as for
        // a control that has really appeared.
        next.Renew();
        events.Reach(field);
    });
    for (const float x : {0, 200}) {
        hands.Click(middle + Vector2(x, 0));
        // Three pixels of drift do not turn the second click into a separate one.
        hands.Click(middle + Vector2(x + 3, 0));
        hands.Click(middle + Vector2(x, 0));
    }
    EXPECT_THAT(TakeCalls(), ElementsAre("Open", "Next"));
    EXPECT_TRUE(events.IsTyping()) << "the second click has taken the focus away";

    hands.Click(middle);
    // Half a second without a click ends the series, so the next click counts again.
    RunFrames(5, 0.1);
    hands.Click(middle);
    hands.Click(middle);
    EXPECT_THAT(TakeCalls(), ElementsAre("Close", "Close", "Close")) << "it was there before the click";
}

TEST_F(Screens, EnterClicksTheMarkedControl) {
    Button& first = AddButton("A", {-200, 0});
    AddButton("B");
    events.Reach(first);
    // The pointer now rests on B, but its first position does not take the mark from A. Only the
    // movement by one pixel further down does.
    hands.PointAt(middle);
    hands.Press(Key::Return);
    EXPECT_THAT(TakeCalls(), ElementsAre("A")) << "the window has opened below the pointer";
    hands.PointAt(middle + Vector2(1, 0));
    hands.Press(Key::Return);
    EXPECT_THAT(TakeCalls(), ElementsAre("B"));

    hands.Press(Key::Tab);
    hands.Press(Key::Return);
    // Escape removes the mark, so the Return after it clicks nothing and the list holds a single
    // A.
    hands.Press(Key::Escape);
    hands.Press(Key::Return);
    EXPECT_THAT(TakeCalls(), ElementsAre("A")) << "the resting pointer has lost its mark to the keys";
}

TEST_F(Screens, RectanglesFollowTheirAnchorAndScale) {
    // Twice the usual height gives a scale of 2. The panel's offset of -66 becomes -132 pixels
    // from the upper right corner: 2400 - 132 = 2268 and 1080 - 132 = 948.
    input.windowSize = {2400, 1080};
    SceneObject& panel = AddBox("Panel", {-66, -66});
    panel.Get<Rectangle>()->anchor = {1, 1};
    panel.GetTransform().SetLocalScale({0.5f, 0.5f, 1});
    // An object without a rectangle is passed over: the child is anchored to the panel, the next
    // rectangle above it.
    SceneObject& between = engine->Create("No rectangle");
    between.GetTransform().SetParent(panel.GetTransform());
    SceneObject& child = AddBox("Child", {10, 0}, &between);
    // The panel is 100 * 0.5 * 2 = 100 pixels wide, so its lower left corner is at (2218, 898).
    // The child's offset of 10 shrinks and grows by the same factors, which gives 2228. Its own
    // half size of 50 puts its low corner at (2178, 848).
    child.Get<Rectangle>()->anchor = {0, 0};

    EXPECT_EQ(BoxOf(panel).middle, Vector2(2268, 948));
    EXPECT_EQ(BoxOf(child).middle, Vector2(2228, 898));
    EXPECT_EQ(screen.LayOut().back().box.Low(), Vector2(2178, 848));
    screen.MoveTo(*child.Get<Rectangle>(), {7, 9});
    EXPECT_EQ(BoxOf(child).middle, Vector2(7, 9));
}

TEST_F(Screens, RowsArrangeTheirChildrenAndScroll) {
    SceneObject& list = AddBox("List");
    list.Get<Rectangle>()->size = {208, 208};
    // Two columns of 100 and a gap of 8 fill the 208, so the cells' centres lie 54 from the
    // middle. The inactive child 1 takes no cell: the rows are 0 2, 3 4 and 5 6.
    list.Add<Rows>().columns = 2;
    for (int i = 0; i < 7; ++i) AddButton(ToText(i), {}, &list).GetObject().SetActive(i != 1);
    const Vector2 upperRight = middle + Vector2(54, 54), lowerLeft = middle - Vector2(54, 54);
    hands.Click(upperRight);
    hands.Click(lowerLeft);
    // Button 5 would be here, but this point is 162 below the middle and the list ends at 104.
    // What sticks out cannot be clicked.
    hands.Click(lowerLeft - Vector2(0, 108));
    EXPECT_THAT(TakeCalls(), ElementsAre("2", "3"));

    // Far more than the list can scroll. It stops at the last row, one row of 108 further, so 4
    // and 5 lie where 2 and 3 were.
    input.ReportWheel(-9);
    hands.Click(upperRight);
    hands.Click(lowerLeft);
    EXPECT_THAT(TakeCalls(), ElementsAre("4", "5"));

    hands.PointAt(upperRight);
    hands.Hold(true);
    // The content follows the pointer and the scroll falls from 108 to 48. Button 4 is still below
    // the pointer at the release, but a drag is no click. The top row now spans 52 to 152 above
    // the middle, so the click at 54 hits 2.
    hands.PointAt(upperRight - Vector2(0, 60));
    hands.Hold(false);
    hands.Click(upperRight);
    EXPECT_THAT(TakeCalls(), ElementsAre("2"));

    // Collects what Return clicks after each Tab. The round starts at 0, although 2 was clicked
    // last, and includes the buttons scrolled out of view.
    const auto tab = [&](int count) {
        while (count-- > 0) {
            hands.Press(Key::Tab);
            hands.Press(Key::Return);
        }
        return TakeCalls();
    };
    EXPECT_THAT(tab(6), ElementsAre("0", "2", "3", "4", "5", "6")) << "although no other control is on the screen";
    AddButton("Behind", {300, 0});
    EXPECT_THAT(tab(1), ElementsAre("Behind"));
}

TEST_F(Screens, AKeyClicksOneVisibleButton) {
    Button &open = AddButton("Open"), &close = AddButton("Close");
    // Both buttons share the key and the place. One press must click Open only, even though its
    // listener reveals Close while the press is being handled.
    open.key = close.key = Key::B;
    close.GetObject().SetActive(false);
    open.Listen(open.onClicked, [&] { close.GetObject().SetActive(true); });
    hands.Press(Key::B);
    hands.Press(Key::B);
    EXPECT_THAT(TakeCalls(), ElementsAre("Open", "Close"));

    hands.Click(AddField("Name", {200, 0}).GetObject());
    hands.Press(Key::B);
    EXPECT_TRUE(events.IsTyping());
    hands.Press(Key::Escape);
    // A covered button does not answer to its key, just as it could not be clicked.
    SceneObject& cover = AddBox("Cover");
    hands.Press(Key::B);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    cover.SetActive(false);
    hands.Press(Key::B);
    EXPECT_THAT(TakeCalls(), ElementsAre("Close"));
}

TEST_F(Screens, AFormCanBeFilledInWithTheKeyboard) {
    TextField &name = AddField("Name", {0, 200}), &password = AddField("Password", {0, 100});
    password.isSecret = true;
    AddButton("Off", {0, -100}).isInteractable = false;
    Button& play = AddButton("Play");
    hands.Press(Key::Tab);
    // The tab character and the invalid octet are dropped, leaving "Miré!". The arrow steps before
    // the "!", Backspace removes the whole é with its two octets, and the "a" makes "Mira!" with
    // the caret at 4.
    hands.Type("Mi\tré\xff!");
    hands.Press(Key::LeftArrow);
    hands.Press(Key::Backspace);
    hands.Type("a");
    EXPECT_EQ(name.text, "Mira!");
    EXPECT_EQ(name.label->caret, 4u);

    hands.Press(Key::Return);
    hands.Type("ö1");
    EXPECT_EQ(password.text, "ö1");
    // One dot for each character, not for each octet: the ö has two.
    EXPECT_EQ(password.label->text, "••");
    EXPECT_FALSE(name.label->caret);
    // Return in the last field passes over the disabled button and clicks Play at once. Play keeps
    // the mark, so the second Return clicks it again.
    hands.Press(Key::Return);
    hands.Press(Key::Return);
    EXPECT_THAT(TakeCalls(), ElementsAre("Play", "Play"));
    EXPECT_TRUE(events.IsMarked(play));

    input.keys.Report(Key::LeftShift, true);
    hands.Press(Key::Tab);
    hands.Type(std::string(1000, 'x'));
    EXPECT_EQ(password.text.size(), TextField::MostOctets);
    // All 300 presses are reported before one frame, and none of them may be lost.
    for (int i = 0; i < 300; ++i) input.ReportKey(Key::Backspace, true);
    RunFrames();
    EXPECT_EQ(password.text, "");
}

TEST_F(Screens, OnlyOneToggleOfAGroupIsOn) {
    ToggleGroup& group = canvas.Add<ToggleGroup>();
    for (const float x : {0, 200}) {
        Toggle& toggle = AddBox(ToText(x), {x, 0}).Add<Toggle>();
        toggle.group = group;
        toggle.Listen(toggle.onChanged, [this, x](bool isOn) { calls.push_back(ToText(x) + (isOn ? " on" : " off")); });
    }
    hands.Click(middle);
    hands.Click(middle + Vector2(200, 0));
    group.SwitchAllOff();
    // Nothing is on any more, so the second call reports no change.
    group.SwitchAllOff();
    EXPECT_THAT(TakeCalls(), ElementsAre("0 on", "0 off", "200 on", "200 off"));
}

TEST_F(Screens, ASliderClampsItsValue) {
    Slider& slider = AddBox("Bar").Add<Slider>();
    // NaN has to become 0. It fails every comparison, so a clamp made of comparisons alone could
    // let it through.
    for (const auto& [set, kept] : {std::pair(0.3f, 0.3f), {-1 / 7.0f, 0}, {2, 1}, {NAN, 0}}) {
        slider.SetValue(set);
        EXPECT_EQ(slider.Value(), kept);
    }
}

TEST_F(Screens, EveryPressGetsItsRelease) {
    // The fixed seed repeats the same numbers in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    const auto below = [&](uint32_t limit) { return random() % limit; };
    const auto somewhere = [&] { return Vector2(below(200), below(200)) - 100.0f; };
    int clicks = 0;
    for (int step = 0; step < 3000; ++step) {
        // Refilled before each step, so that the index from 0 to 4 in the listener finds a child
        // to destroy. That child may be the very button whose listener is running.
        while (canvas.GetTransform().ChildCount() < 7) {
            Button& button = AddButton("Button", somewhere());
            button.key = Key::B;
            button.Listen(button.onClicked, [&] {
                ++clicks;
                if (below(3) == 0) throw InvalidOperationException("listener");
                if (below(2) == 0) DestroyNow(canvas.GetTransform().Child(below(5)).GetObject());
            });
        }
        // Half of the factors are 0 and put the pointer exactly on the middle, where Kept will be.
        input.ReportPointer(middle + somewhere() * float(below(2)));
        // Up to two reports in one frame, which may repeat a state or release what was never
        // pressed.
        for (int i = below(3); i > 0; --i) input.mouse.Report(0, below(2));
        input.keys.Report(std::array{Key::B, Key::Tab, Key::Return, Key::Escape}[below(4)], below(2));
        if (step == 1500) AddButton("Kept").GetObject().Add<PointerProbe>();
        RunFrames();
    }
    // Ends a press that is still held, so that the counts of down and up can match.
    events.SetEnabled(false);
    EXPECT_GT(clicks, 100);
    EXPECT_THAT(console, testing::Each(HasSubstr("listener")));
    EXPECT_GT(std::ranges::count(calls, "Kept down"), 0);
    EXPECT_EQ(std::ranges::count(calls, "Kept down"), std::ranges::count(calls, "Kept up"));
}

TEST_F(Screens, OnlyWebAddressesAreOpened) {
    EXPECT_FALSE(OpenURL("file:///bin/sh"));
    EXPECT_FALSE(OpenURL("--help"));
    EXPECT_THAT(console, ElementsAre(HasSubstr("not a web address"), HasSubstr("not a web address")));
}

class Sounds : public EngineTest {
protected:
    // A beat lasts one second by default, so the length of the note can be given in seconds.
    AudioClip& AddClip(float seconds, bool isLoop = false) {
        AudioClip& clip = engine->assets.Create<AudioClip>("Tone");
        clip.isLoop = isLoop;
        clip.voices.push_back({.decay = 100, .notes = {{{.pitch = 69, .beats = seconds}}}});
        return clip;
    }
};

TEST_F(Sounds, AClipPlaysInRealTime) {
    AudioSource& source = engine->Create("Radio").Add<AudioSource>();
    // Stops the game's time; the sound must go on regardless.
    engine->clock.SetTimeScale(0);
    source.clip = AddClip(1);
    source.Play();
    RunFrames(13, 0.1);
    EXPECT_TRUE(source.IsPlaying());
    EXPECT_NEAR(source.Position(), 1.3, 1e-6);
    // The note of 1 second is followed by 0.4 seconds of fading, so the clip ends at 1.4: it still
    // plays at 1.3 but not at 1.41.
    RunFrames(1, 0.11);
    EXPECT_FALSE(source.IsPlaying());

    source.clip = AddClip(2, true);
    source.isLooping = true;
    source.SetPosition(1.5);
    source.Play();
    source.PlayOnce(AddClip(0.5));
    RunFrames(10, 0.1);
    // A looping clip has no added tail and starts over at exactly 2 seconds: 1.5 + 1.0 - 2 = 0.5.
    EXPECT_NEAR(source.Position(), 0.5, 1e-6);
    EXPECT_EQ(source.Playbacks().size(), 1u) << "an effect does not loop";
    source.SetPosition(0.25);
    EXPECT_EQ(source.Position(), 0.25);
    source.GetObject().SetActive(false);
    EXPECT_FALSE(source.IsPlaying());

    source.PlayOnce({});
    // The same complaint is not logged twice.
    source.PlayOnce({});
    EXPECT_THAT(console, ElementsAre(HasSubstr("has no clip")));
}

TEST_F(Sounds, NotesHaveTheirPitchAndSide) {
    AudioClip& clip = AddClip(1);
    clip.voices[0].pan = -1;
    std::vector<int16_t> samples = MakeSamples(clip);
    // Left and right samples alternate, hence the factor 2. 61740 frames are 1.4 seconds at 44100
    // per second.
    ASSERT_EQ(samples.size(), 2u * 61740);
    int turns = 0, loudestRight = 0;
    for (size_t i = 2; i < 2 * soundFramesPerSecond; i += 2) {
        // Counts the rises through zero on the left, one for each period. Pitch 69 is the A of 440
        // Hz, so one second has about 440.
        turns += samples[i - 2] <= 0 && samples[i] > 0;
        loudestRight = std::max<int>(loudestRight, samples[i + 1]);
    }
    EXPECT_NEAR(turns, 440, 1);
    EXPECT_EQ(loudestRight, 0);

    clip.isLoop = true;
    clip.voices[0].notes.all = {{.pitch = 0}, {.pitch = 69}};
    samples = MakeSamples(clip);
    // Pitch 69 comes second, yet the first 200 frames must be loud: the end of the last note is
    // carried over into the start of the loop.
    EXPECT_GT(*std::max_element(samples.begin(), samples.begin() + 400), 10000);
}

TEST_F(Sounds, AFaultyClipOrSpriteCausesOneLogLine) {
    // The class names in the JSON can only be resolved once these classes are registered.
    RegisterExtraClasses();
    const std::string clip = R"({"class": "OrvelEngine.AudioClip", )", sprite = R"({"class": "OrvelEngine.Sprite", )";
    const std::pair<std::string, std::string> cases[] = {
        {clip + R"("voices": []})", "no notes"},
        {clip + R"("voices": [{"notes": "69,x"}]})", "\"69,x\" is not a note"},
        {clip + R"("isLoop": true, "voices": [{"notes": "69"}, {"notes": "69,0"}]})", "no length"},
        {clip + R"("beat": 1e9, "voices": [{"notes": "69"}]})", "too long"},
        {sprite + R"("shapes": [["star", 1, "ink"]]})", "no form \"star\""},
        {sprite + R"("shapes": [["disc", 1, 2, 3, 4, 5, 6, 7, "ink"]]})", "has 3 numbers"},
        {sprite + R"("shapes": [["disc", 1, 2, 3, "#12"]]})", "no colour \"#12\""},
        {R"({"name": "Icon", "components": [{"class": "OrvelEngine.Image", "sprite": "nothing"}]})", "\"nothing\""}};
    for (const auto& [json, complaint] : cases) {
        WriteContent("Faulty", json);
        // Starts afresh after the file is written, so that no asset of the previous case is still
        // loaded.
        Restart();
        EXPECT_FALSE(engine->assets.Load<Object>("Faulty"));
        EXPECT_THAT(std::exchange(console, {}), ElementsAre(HasSubstr(complaint)));
    }
}

TEST_F(Sounds, TheGamesSpritesAndClipsAreValid) {
    RegisterExtraClasses();
    // A second engine reads the game's real content instead of the fixture's.
    Engine game({.content = Platform::Current().contentPath});
    for (const char* folder : {"icons", "Gvl", "Types", "ItemImages", "Moves/Icons"})
        EXPECT_FALSE(game.assets.LoadAll<Sprite>(folder).empty());
    EXPECT_FALSE(game.assets.LoadAll<AudioClip>("Music").empty());
    for (const auto& [path, clip] : game.assets.LoadAll<AudioClip>("SFX")) {
        const int peak = std::ranges::max(MakeSamples(*clip));
        // Above 2000 the effect is not nearly silent. 32767 is the largest 16-bit sample, so a
        // peak that reaches it may have been cut off.
        EXPECT_TRUE(peak > 2000 && peak < 32767) << path << " " << peak;
    }
    EXPECT_THAT(console, IsEmpty());
}

}  // namespace
}  // namespace tessary::engine

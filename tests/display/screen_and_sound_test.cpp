/*
 * Checks what the engine shows and plays by measuring the output itself: pixels of an offscreen
 * window and samples of a recording loudspeaker. In the picture tests, Look runs frames and stores
 * a picture, and Count then counts the pixels near a colour in a box, so a change to the scene
 * shows only after another Look. In the sound tests, Listen runs a frame and returns the peak of
 * the recording, which is compared with the product of the volumes. The last test runs in a
 * process of its own, without a sound device.
 */
#include <ranges>

#include "display/loudspeaker.h"
#include "display/window.h"
#include "engine_extras/input.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/palette.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/screen.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"
#include "engine_extras/sound/synthesiser.h"
#include "foundation/platform.h"
#include "game/classes.h"
#include "game/start.h"
#include "local/exhibits/screens.h"
#include "local/harness/hands.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class PaintedScreens : public EngineTest {
protected:
    void SetUp() override {
        game::RegisterGameClasses();
        engine = std::make_unique<Engine>(EngineSettings{.content = Platform::Current().contentPath});
        ASSERT_TRUE(engine->Get<Window>().Open({.isOffscreen = true}));
    }
    void Look() {
        RunFrames();
        picture = engine->Get<Window>().TakePicture();
    }
    /// How many pixels of the box have the colour.
    int Count(const Color& color, const ScreenBox& box = {{480, 270}, {960, 540}}) const {
        // Cut to the picture, because a box may reach beyond the edge and the pixels are read
        // without another check.
        const glm::ivec2 low = glm::max(box.Low(), 0.0f),
                         high = glm::min(box.High(), Vector2(picture.width, picture.height));
        const Vector3 wanted = Vector3(color.r, color.g, color.b) * 255.0f;
        int count = 0;
        for (int y = low.y; y < high.y; ++y)
            for (int x = low.x; x < high.x; ++x) {
                const Color32& pixel = picture.pixels[y * picture.width + x];
                // The differences of the three channels are added. For pure red, a pixel of 240,
                // 10, 10 is off by 35 and counts, while 230, 10, 10 is off by 45 and does not,
                // which leaves out most blended edges.
                count +=
                    std::abs(pixel.r - wanted.r) + std::abs(pixel.g - wanted.g) + std::abs(pixel.b - wanted.b) < 40;
            }
        return count;
    }
    int Count(const Color& color, const SceneObject& object, float grown = 0) const {
        ScreenBox box = engine->Get<Screen>().BoxOf(*object.Get<Rectangle>());
        // The centre stays, so twice the amount on the size moves each edge outwards by grown.
        box.size += 2 * grown;
        return Count(color, box);
    }

    Picture picture;
};

TEST_F(PaintedScreens, EachScreenOfTheGalleryShowsItsTexts) {
    for (const gallery::ScreenShow& show : gallery::screenShows) {
        const gallery::Page page(*engine, show.path);
        show.fill(page);
        Look();
        const auto elements = engine->Get<Screen>().LayOut();
        // Searches from the end, as later elements are painted over earlier ones. The text found
        // there must not be hidden by anything.
        const auto topmost = std::ranges::find_if(elements | std::views::reverse, [](const ScreenElement& element) {
            return element.label && !element.label->text.empty();
        });
        EXPECT_GT(Count(topmost->label->color, topmost->box), 10) << show.name;
    }
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(PaintedScreens, TheConversationOfTheGalleryAnswersKeysAndClicks) {
    const gallery::Page page(*engine, "screens/Client");
    gallery::FillTalk(page);
    const Hands hands(*engine);
    hands.Press(Key::Digit1);
    EXPECT_THAT(page["Dialogue/Speech/Text"].Get<TextLabel>()->text, HasSubstr("That makes 1 in your bag"));
    hands.Press(Key::Return);
    hands.Click(page["Dialogue/Response 3"]);
    EXPECT_FALSE(page["Dialogue"].IsActive());
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(PaintedScreens, ControlsShowTheirState) {
    using namespace palette;
    const gallery::Page page(*engine, "screens/Style");
    page.Focus("Panel/Reached");
    page.Fill("Panel/Plate/Health", 0.5f);
    Look();
    EXPECT_GT(Count(honey, page["Panel/Rest"]), 5000);
    // The lip lies partly outside the box of the object, so the box is grown by 4 pixels; the ring
    // below needs the same.
    EXPECT_GT(Count(bark, page["Panel/Rest"], 4), 400) << "the lip";
    EXPECT_GT(Count(night, page["Panel/Reached"], 4), 800) << "the ring";
    EXPECT_GT(Count(stone, page["Panel/Off"]), 5000);
    EXPECT_GT(Count(cream, page["Panel/Waiting"]), 2000);
    EXPECT_GT(Count(honey, page["Panel/Faces/Sprig"]), 3000);
    EXPECT_LT(Count(honey, page["Panel/Faces/Guide"]), 50);
    // 177 * 14 is 2478 pixels for the bar filled to one half. The limit on both sides also catches
    // a bar that is too full.
    EXPECT_NEAR(Count(coral, page["Panel/Plate/Health"]), 177 * 14, 100);
    EXPECT_GT(Count(coral, page["Panel/Icons/heart"]), 300);
}

TEST_F(PaintedScreens, GlyphsAreCreatedAgainOnceTheSizeRests) {
    const gallery::Page page(*engine, "screens/Style");
    Look();
    const int before = Count(palette::ink, page["Panel/44"]);
    engine->Get<Input>().windowSize = {480, 400};
    // No frame runs between these pictures, so the new size has not rested yet. If there were 900
    // pixels of ink before, 125 to 275 are accepted, and a text at half the scale covers about a
    // quarter, 225.
    for (int i = 0; i < 2; ++i) {
        picture = engine->Get<Window>().TakePicture();
        EXPECT_NEAR(Count(palette::ink, page["Panel/44"]), before / 4.5, before / 12.0);
    }
    Look();
    EXPECT_NE(Count(palette::ink, page["Panel/44"]), before) << "the glyphs of the small window are scaled";
    // Only this second Look has to give the first count exactly, since the one before may still
    // draw the glyphs of the other size.
    Look();
    EXPECT_EQ(Count(palette::ink, page["Panel/44"]), before);
}

TEST_F(PaintedScreens, EveryTextFitsIntoItsBox) {
    constexpr Color red{1, 0, 0, 1};
    SceneObject& object = engine->Create("Label");
    object.Add<Rectangle>().size = {200, 60};
    TextLabel& label = object.Add<TextLabel>();
    label.color = red;
    // The second text has bytes that are not valid UTF-8, a zero byte in the middle and a
    // character cut off at the end. Its length of 12 is given because the constructor would
    // otherwise stop at the zero byte.
    for (const std::string& text : {std::string(100000, 'W'), std::string("a\xff\xf0\x9f\x98\x80\0\n\n\nb\xe2", 12)}) {
        for (const auto caret : {std::optional<size_t>(), std::optional(text.size())}) {
            label.text = text;
            label.caret = caret;
            Look();
            EXPECT_GT(Count(red, object), 20);
            // Equal counts mean that no red pixel lies more than 2 pixels outside the box, even
            // for 100000 letters.
            EXPECT_EQ(Count(red), Count(red, object, 2));
        }
    }
}

TEST_F(PaintedScreens, ALabelWithoutARectangleIsDrawnInTheWorld) {
    constexpr Color red{1, 0, 0, 1};
    const Camera& camera = engine->Create("Camera").Add<Camera>();
    TextLabel& label = engine->Create("Name").Add<TextLabel>();
    label.text = "Mira";
    label.color = red;
    label.GetTransform().SetPosition({2, 1, 8});
    Look();
    EXPECT_GT(Count(red, {Vector2(camera.WorldToScreen({2, 1, 8})), {60, 30}}), 50);
    // One place is behind the camera and the other far in front of it. Neither may leave a single
    // pixel.
    for (const float z : {-8, 100}) {
        label.GetTransform().SetPosition({2, 1, z});
        Look();
        EXPECT_EQ(Count(red), 0) << z;
    }
}

TEST_F(PaintedScreens, ANameHalfBehindAPlateIsLeftOut) {
    constexpr Color red{1, 0, 0, 1};
    engine->Create("Camera").Add<Camera>();
    TextLabel& label = engine->Create("Name").Add<TextLabel>();
    label.text = "Mira";
    label.color = red;
    label.GetTransform().SetPosition({0, 0, 8});
    SceneObject& plate = engine->Create("Plate");
    // Moved 55 to the side, so that the plate covers only a part of the name.
    plate.Add<Rectangle>().anchoredPosition = {55, 0, 0};
    Image& image = plate.Add<Image>();
    for (const float alpha : {0.0f, 1.0f}) {
        image.color = {0, 0, 1, alpha};
        Look();
        // A solid plate must remove the whole name, not just the covered half, while a fully
        // transparent one must not affect it.
        EXPECT_EQ(Count(red) > 0, alpha == 0);
    }
}

TEST_F(PaintedScreens, ALabelBehindANearerOneIsLeftOut) {
    constexpr Color red{1, 0, 0, 1}, blue{0, 0, 1, 1};
    engine->Create("Camera").Add<Camera>();
    const auto addLabel = [&](const Color& color, const Vector3& place) -> Transform& {
        TextLabel& label = engine->Create("Name").Add<TextLabel>();
        label.text = "Mira";
        label.color = color;
        label.GetTransform().SetPosition(place);
        return label.GetTransform();
    };
    Transform& farther = addLabel(blue, {0, 0, 9});
    Transform& levelBelow = addLabel(blue, {0, 0, 9});
    // As a child it moves along with farther, so each SetPosition below shifts both blue labels.
    levelBelow.SetParent(farther);
    // This label is drawn 40 lower than its parent. The count of 0 below demands that it
    // disappears together with the parent.
    levelBelow.GetObject().Get<TextLabel>()->offset = {0, -40};
    addLabel(red, {0, 0, 8});
    for (const float x : {0.0f, 0.4f, 0.6f}) {
        farther.SetPosition({x, 0, 9});
        Look();
        EXPECT_GT(Count(red), 50);
        EXPECT_EQ(Count(blue), 0) << x;
    }
    farther.SetPosition({1, 0, 9});
    Look();
    EXPECT_GT(Count(blue), 50);

    farther.SetPosition({0, 0, 9});
    // The farther label wins by its priority here, although the red one is still nearer.
    farther.GetObject().Get<TextLabel>()->priority = 2;
    Look();
    EXPECT_GT(Count(blue), 50);
    EXPECT_EQ(Count(red), 0);
}

TEST_F(PaintedScreens, ALongNameIsShortenedBeforeTheLevel) {
    constexpr Color red{1, 0, 0, 1}, blue{0, 0, 1, 1};
    game::Start(*engine);
    engine->Create("Camera").Add<Camera>();
    const auto source = engine->assets.Load<SceneObject>("templates/Creature");
    SceneObject& plate = Instantiate(source->GetTransform().Find("Internal Components/Name")->GetObject());
    const auto labels = plate.GetAll<TextLabel>(Where::Children);
    TextLabel &name = *labels.at(0), &level = *labels.at(1);
    // The outlines get the same colours, so that Count covers all of each text.
    name.color = name.outline = red;
    level.color = level.outline = blue;
    for (const float metres : {3, 15, 37}) {
        SCOPED_TRACE(metres);
        plate.GetTransform().SetPosition({0, 0, metres});
        name.text = "";
        Look();
        // Measured with an empty name, this is how much of the level shows when nothing can cover
        // it.
        const int uncovered = Count(blue);
        EXPECT_GT(uncovered, 200);
        // With the level out of the way, the full size of the shortened name can be measured.
        level.SetEnabled(false);
        name.text = std::string(60, 'm');
        Look();
        const int ofName = Count(red);
        // All red pixels must lie in a box from 385 to 575 across and 280 to 320 down, so the 60
        // letters cannot be drawn in full.
        EXPECT_EQ(Count(red, {{480, 300}, {190, 40}}), ofName);
        level.SetEnabled(true);
        Look();
        // Pixels where the two texts overlap are missing from the sum. With 1000 for the name and
        // 300 for the level, more than 1287 must remain, so less than one percent may be lost.
        EXPECT_GT(Count(red) + Count(blue), 0.99 * (ofName + uncovered));
    }
}

class Loudspeakers : public EngineTest {
protected:
    Loudspeakers() {
        tone.isLoop = true;
        // Half a second of tone and half a second of silence make a loop of one second, so the
        // position decides whether anything is heard.
        tone.voices.push_back({.volume = 0.25f, .decay = 1000, .release = 0.001f, .notes = {{{69, 0.5f}, {0, 0.5f}}}});
    }
    /// The loudest sample of a frame of a tenth of a second, once the mixer has followed.
    double Listen() {
        RunFrames(1, 0.1);
        // The first half of the recording is thrown away, because it may still contain the
        // previous volume. Both halves together last as long as the frame, which keeps the sound
        // in step with the engine.
        loudspeaker.Record(0.05);
        return std::ranges::max(loudspeaker.Record(0.05)) / 32767.0;
    }

    AudioClip& tone = engine->assets.Create<AudioClip>("Tone");
    AudioSource& source = engine->Create("Radio").Add<AudioSource>();
    Loudspeaker& loudspeaker = engine->Get<Loudspeaker>();
};

TEST_F(Loudspeakers, PlayTheSoundsOfTheSources) {
    ASSERT_TRUE(loudspeaker.Open({.isRecording = true}));
    source.clip = tone;
    source.isLooping = true;
    source.Play();
    EXPECT_NEAR(Listen(), 0.25, 0.02);
    source.volume = 0.5f;
    EXPECT_NEAR(Listen(), 0.125, 0.02);
    // Listen measures the second half of each tenth of a second: 0.90 to 0.95 is in the silence,
    // and the next call reaches 1.00 to 1.05, where the tone has started again.
    source.SetPosition(0.85);
    EXPECT_NEAR(Listen(), 0, 0.02);
    EXPECT_NEAR(Listen(), 0.125, 0.02) << "the loop begins again";
    source.Stop();
    EXPECT_NEAR(Listen(), 0, 0.02);

    source.PlayOnce(tone);
    source.PlayOnce(tone);
    // The source still has volume 0.5, so one effect gives 0.25 * 0.5 = 0.125, and two added
    // together would give 0.25.
    EXPECT_NEAR(Listen(), 0.125, 0.02) << "equal effects at once are one";
    source.Stop();

    engine->Create("Camera").Add<Camera>();
    source.range = 40;
    // At 50 the source is beyond its range of 40, so only the neighbour is heard, with its full
    // 0.25.
    source.GetTransform().SetPosition({0, 0, 50});
    source.PlayOnce(tone);
    source.PlayOnce(tone);
    engine->Create("Neighbour").Add<AudioSource>().PlayOnce(tone);
    EXPECT_NEAR(Listen(), 0.25, 0.02) << "a distant effect neither is heard nor silences a near one";
    source.GetTransform().SetPosition({0, 0, 30});
    // 0.0625 is added to the neighbour's 0.25, so the effects started out of range must have kept
    // running unheard.
    EXPECT_NEAR(Listen(), 0.3125, 0.02) << "the distant one has come nearer";
    DestroyNow(tone);
    // The clip is destroyed while its effects are still playing, and they must fall silent without
    // a log line.
    EXPECT_NEAR(Listen(), 0, 0.02);
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(Loudspeakers, AFaultyClipCausesOneLogLine) {
    ASSERT_TRUE(loudspeaker.Open({.isRecording = true}));
    tone.voices[0].attack = 0;
    source.PlayOnce(tone);
    // Listens to two frames, so that a message repeated in each frame would show up as a second
    // line.
    EXPECT_NEAR(Listen() + Listen(), 0, 0.02);
    EXPECT_THAT(console, ElementsAre(HasSubstr("cannot be played")));
}

// OpenAL reads its environment once, so this needs a process of its own.
TEST(LoudspeakersDeathTest, AMissingDeviceCausesOneLogLine) {
    // In this style the child process starts the test program anew instead of continuing a copy of
    // this one, so OpenAL has not read its environment yet.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto playWithoutDevice = [] {
        setenv("ALSOFT_DRIVERS", "none", true);
        // EXPECT_EXIT compares what the child writes to the standard error stream, so the console
        // is sent there.
        EngineConsole::SetSink([](const ConsoleEntry& entry) { std::cerr << entry.text << "\n"; });
        Engine engine;
        const bool hasOpened = engine.Get<Loudspeaker>().Open();
        AudioClip& clip = engine.assets.Create<AudioClip>("Silence");
        AudioSource& source = engine.Create("Radio").Add<AudioSource>();
        source.PlayOnce(clip);
        engine.RunFrame(0.1);
        // Ends the child at once, without running destructors. The code is 0 only if opening
        // failed and the source nevertheless counts as playing.
        _exit(!hasOpened && source.IsPlaying() ? 0 : 1);
    };
    // The pattern allows a single line break, at the very end, so a second log line fails the
    // test.
    EXPECT_EXIT(playWithoutDevice(), testing::ExitedWithCode(0), "^No loudspeaker can be opened[^\n]*\n$");
}

}  // namespace
}  // namespace tessary::engine

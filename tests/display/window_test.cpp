/*
 * Drives a window that stays off the screen and judges it by pixels, input state and logged lines.
 * The fixture builds an engine on the game's content; a test opens the window, fills the scene,
 * and often compares pictures taken before and after a single change. Input is pushed into SDL's
 * queue and handled by the frames that run afterwards. Logged lines gather in console, where
 * several tests look for silence or for exactly the complaints they expect. The gallery tests put
 * a whole stage on top of this.
 */
#include "display/window.h"

#include <SDL2/SDL.h>
#include <epoxy/gl.h>

#include "display/gl_objects.h"
#include "engine_extras/input.h"
#include "engine_extras/looks/figure.h"
#include "engine_extras/looks/light.h"
#include "engine_extras/looks/renderer.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/screen.h"
#include "foundation/platform.h"
#include "game/classes.h"
#include "game/world/draw_grass.h"
#include "game/world/grass.h"
#include "local/exhibits/stage.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Adds up the differences of red, green and blue, so a faint shift does not count: 4 in each
// channel gives 12 and passes as equal, while 5, 4 and 4 give 13 and differ.
bool Differ(const Color32& a, const Color32& b) {
    return std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b) > 12;
}

/// The share of the pixels that differ, within a rectangle given from 0 to 1.
float ShareChanged(const Picture& a, const Picture& b, const Vector2& from = {0, 0}, const Vector2& to = {1, 1}) {
    // Only the size of a is used, so b must be at least as large. Corners are cut to whole pixels
    // and the end is left out: 0 to 0.3 of 480 by 270 covers columns 0 to 143 and rows 0 to 80.
    const Vector2 size(a.width, a.height);
    const glm::ivec2 least(from * size), end(to * size);
    float changed = 0;
    for (int y = least.y; y < end.y; ++y)
        for (int x = least.x; x < end.x; ++x) changed += Differ(a.At(x, y), b.At(x, y));
    return changed / static_cast<float>((end.x - least.x) * (end.y - least.y));
}

/// The game's content and a window without a screen.
class WindowTest : public EngineTest {
protected:
    // Content names its components by class, and a file with an unregistered class fails to load,
    // so registration comes before any loading.
    WindowTest() {
        game::RegisterGameClasses();
        engine = std::make_unique<Engine>(EngineSettings{.content = Platform::Current().contentPath});
    }
    // Forces the window off the screen whatever the settings say. If opening fails, the console is
    // printed, but the test runs on and still gets the window.
    Window& Open(WindowSettings settings = {.width = 160, .height = 90}) {
        settings.isOffscreen = true;
        EXPECT_TRUE(engine->Get<Window>().Open(settings)) << Join(console, "\n");
        return engine->Get<Window>();
    }
    /// Coral, in front of a new camera.
    Renderer& AddBall() {
        // The ball shares the camera's x and y and stands 3 units ahead, so it covers the middle
        // of the picture. Tests that push it back change z alone and keep it there.
        engine->Create("Camera").Add<Camera>().GetTransform().SetPosition({0, 1, -3});
        Renderer& ball = engine->Create("Ball").Add<Renderer>();
        ball.GetTransform().SetPosition({0, 1, 0});
        ball.mesh = "sphere";
        ball.materials = {engine->assets.Load<Material>("looks/palette/coral")};
        return ball;
    }
    // Reads the middle pixel of a picture of 160 by 90, the default size of Open, so it fits no
    // other size.
    static bool ShowsBall(const Picture& picture) { return picture.At(80, 45).r > picture.At(80, 45).b + 40; }
    // SDL copies each event into its queue, and the whole list is queued before a frame runs, so
    // one call stands for events that arrive together.
    void Send(std::initializer_list<SDL_Event> events) {
        for (SDL_Event event : events) SDL_PushEvent(&event);
        RunFrames();
    }
    /// From version 2.32.50, SDL 2 is a layer on top of SDL 3, which crashes if a program sends text.
    static bool CanSendText() {
        SDL_version sdl;
        SDL_GetVersion(&sdl);
        return std::tie(sdl.major, sdl.minor, sdl.patch) < std::tuple(2, 32, 50);
    }
};

class GalleryTest : public WindowTest, public testing::WithParamInterface<std::string> {};

TEST_P(GalleryTest, APictureShowsSkyLandAndItsSubject) {
    const std::vector<gallery::View> views = gallery::Views();
    Window& window = Open({.width = 480, .height = 270});
    gallery::Stage stage(*engine);
    for (const gallery::View& view : views) {
        if (view.land != GetParam() || !view.hasFarGrass || !view.hasNearGrass) continue;
        SCOPED_TRACE(view.name);
        stage.Show(view);
        const Picture picture = window.TakePicture();
        ASSERT_EQ(picture.pixels.size(), 480u * 270);
        std::set<uint32_t> colors;
        for (const Color32& pixel : picture.pixels) colors.insert(std::bit_cast<uint32_t>(pixel));
        EXPECT_GT(colors.size(), 2000u);

        SceneObject& hero = *stage.actors.front();
        const Vector2 place =
            Vector2(stage.camera.WorldToScreen(hero.GetTransform().Position() + Vector3(0, 0.55f, 0))) /
            Vector2(480, 270);
        // Has to hold before the next step: within 0.2 of (0.5, 0.4), the small rectangle around
        // place cannot reach beyond the picture.
        ASSERT_LT(glm::distance(place, {0.5f, 0.4f}), 0.2f);
        hero.SetActive(false);
        // Compares about 14 by 8 pixels with and without the hero. A hero that was hidden or not
        // drawn would leave them unchanged.
        EXPECT_GT(ShareChanged(picture, window.TakePicture(), place - 0.015f, place + 0.015f), 0.6f);
        // OpenGL keeps an error until it is asked for, so one question here covers the drawing of
        // the whole view.
        EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
    }
    EXPECT_THAT(console, IsEmpty());
}
INSTANTIATE_TEST_SUITE_P(Lands, GalleryTest,
                         testing::Values("gallery/Meadow", "gallery/Clearing", "gallery/Parade", "templates/Land"));

TEST_F(WindowTest, ATreeDissolvesWithItsFruitCloseToTheCamera) {
    Window& window = Open();
    AddBall().GetTransform().SetPosition({0, 1, 9});
    SceneObject& pine = Instantiate(engine->assets.Load<SceneObject>("looks/bodies/pine"));
    Transform& fruit = Instantiate(engine->assets.Load<SceneObject>("looks/bodies/apple")).GetTransform();
    fruit.SetParent(pine.GetTransform());
    fruit.SetLocalPosition({0, 1.2f, 0.5f});
    fruit.SetLocalScale({5, 5, 5});
    // The camera is at z = -3, so the pine stands 0.5, 2, 4, 6.2 and 8 units away. The ball must
    // show through it up to 6.2 and be hidden at 8. The first pair sets the type of the list.
    for (const auto& [z, isBallSeen] : {std::pair(-2.5f, true), {-1, true}, {1, true}, {3.2f, true}, {5, false}}) {
        pine.GetTransform().SetPosition({0, -0.7f, z});
        RunFrames();
        EXPECT_EQ(ShowsBall(window.TakePicture()), isBallSeen) << z;
    }
}

TEST_F(WindowTest, AGlowDissolvesWithAGateThatIsNotItsParent) {
    Window& window = Open();
    Transform& eye = engine->Create("Camera").Add<Camera>().GetTransform();
    const SceneObject& gate = Instantiate(engine->assets.Load<SceneObject>("looks/bodies/gate"),
                                          {Vector3(0, 0, 9), FromEulerAngles({0, 90, 0})});
    SceneObject& lamps = engine->Create("Lamps");
    // The lamps move to an object of their own. They can then be switched off together while the
    // gate stays, and no parent links their glow to the gate.
    for (const Ref<Light>& lamp : gate.GetAll<Light>(Where::Children)) {
        lamp->GetTransform().SetParent(lamps.GetTransform());
        lamp->range = 0;  // so that it does not light up the gate
    }
    // The gate is at z = 9: from 9 units away the glow shows, from 7 it is gone. The return to 0
    // proves that it comes back.
    for (const auto& [z, glows] : {std::pair(0, true), {2, false}, {0, true}}) {
        eye.SetPosition({0, 2, z});
        lamps.SetActive(true);
        const Picture with = window.TakePicture();
        lamps.SetActive(false);
        EXPECT_EQ(ShareChanged(with, window.TakePicture()) > 0, glows) << z;
    }
}

TEST_F(WindowTest, ADissolvedFigureHasNoOutline) {
    Window& window = Open();
    AddBall().GetTransform().SetPosition({0, 1, 9});
    SceneObject& sprig = Instantiate(engine->assets.Load<SceneObject>("looks/bodies/sprig"));
    sprig.GetTransform().SetPosition({0, 0.5f, 0});
    // The sprig stands 3 units from the camera and hides the ball. Once it yields, an outline left
    // on the middle pixel would still cover the ball.
    for (const bool yields : {false, true}) {
        sprig.Get<Figure>()->yieldsToCamera = yields;
        RunFrames();
        EXPECT_EQ(ShowsBall(window.TakePicture()), yields);
    }
}

TEST_F(WindowTest, EachKindOfGrassShowsInTheMeadow) {
    Window& window = Open({.width = 480, .height = 270});
    gallery::Stage stage(*engine);
    // The baseline for the comparisons below. shareWith enables one kind of grass and disables it
    // again, so each later picture differs from this one by that kind alone.
    stage.Show(gallery::Meadow("without", 9, 70, false, false));
    const Picture without = window.TakePicture();
    const auto shareWith = [&](Component& grass) {
        grass.SetEnabled(true);
        RunFrames(1, 0);
        const Picture with = window.TakePicture();
        grass.SetEnabled(false);
        // Rows count up from the bottom, so 0.8 to 1 is the top fifth of the picture, where not
        // one pixel may differ.
        EXPECT_EQ(ShareChanged(without, with, {0, 0.8f}, {1, 1}), 0) << "nothing grows in the sky";
        return ShareChanged(without, with, {0, 0}, {0.3f, 0.3f});
    };

    const float far = shareWith(*engine->scenes.FindFirst<game::InstancedIndirectGrassRenderer>());
    EXPECT_GT(far, 0.02f);
    EXPECT_GT(shareWith(*engine->scenes.FindFirst<game::Near_InstancedIndirectGrassRenderer>()), 2 * far);
    auto& blades = engine->Create("Blades").Add<game::DrawGrass>();
    // Stays off until its fields are set; shareWith enables it.
    blades.SetEnabled(false);
    blades.count = 3000;
    blades.range = 8;
    blades.material = engine->assets.Load<Material>("looks/palette/blades");
    EXPECT_GT(shareWith(blades), 0.02f);
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(WindowTest, KeysPointerTextAndFingersReachTheInput) {
    Open();
    const Input& input = engine->Get<Input>();
    Send({{.key = {.type = SDL_KEYDOWN, .keysym = {SDL_SCANCODE_W, SDLK_w}}},
          {.key = {.type = SDL_KEYDOWN, .keysym = {SDL_SCANCODE_AUDIOPLAY}}},
          {.button = {.type = SDL_MOUSEBUTTONDOWN, .button = SDL_BUTTON_RIGHT, .x = 40, .y = 0}}});
    EXPECT_TRUE(input.keys.WentDown(Key::W) && input.mouse.IsHeld(1) && !input.hasTouch);
    // SDL counts y down from the top, the input counts it up from the bottom, so 0 in a window of
    // 90 becomes 90.
    EXPECT_EQ(input.pointer, Vector2(40, 90));
    if (CanSendText()) {
        Send({{.text = {.type = SDL_TEXTINPUT, .text = "é"}}});
        EXPECT_EQ(input.strokes.back().text, "é");
    }

    // SDL gives a finger's place as a share of the window: 0.5 of 160 is 80, and 1 is the bottom
    // edge, y = 0. The first finger acts as left button and pointer. The second comes and goes in
    // the upper left corner; if it counted, the button would be up or the pointer at (0, 90).
    Send({{.tfinger = {.type = SDL_FINGERDOWN, .fingerId = 7, .x = 0.5f, .y = 1}},
          {.tfinger = {.type = SDL_FINGERDOWN, .fingerId = 8}},
          {.tfinger = {.type = SDL_FINGERUP, .fingerId = 8}}});
    EXPECT_TRUE(input.hasTouch && input.mouse.IsHeld(0));
    EXPECT_EQ(input.pointer, Vector2(80, 0));
    Send({{.tfinger = {.type = SDL_FINGERUP, .fingerId = 7}}});
    EXPECT_TRUE(input.mouse.WentUp(0));

    Send({{.type = SDL_QUIT}});
    EXPECT_FALSE(engine->IsRunning());
}

TEST_F(WindowTest, ALostFocusEndsADragWithoutAClick) {
    Open();
    SceneObject& canvas = engine->Create("Canvas");
    canvas.Add<EventSystem>();
    canvas.Add<Rectangle>().size = Screen::LeastUnits;
    Button& button = canvas.Add<Button>();
    button.Listen(button.onClicked, [this] { calls.push_back("click"); });
    const SDL_Event press{.button = {.type = SDL_MOUSEBUTTONDOWN, .button = SDL_BUTTON_LEFT, .x = 80, .y = 45}};
    const SDL_Event move{.motion = {.type = SDL_MOUSEMOTION, .x = 81, .y = 45}};
    Send({press});
    // No release is ever sent. The button must count as up once the focus is gone, and the move
    // that follows must not turn the press into a click.
    Send({{.window = {.type = SDL_WINDOWEVENT, .event = SDL_WINDOWEVENT_FOCUS_LOST}}, move});
    RunFrames();
    EXPECT_FALSE(engine->Get<Input>().mouse.IsHeld(0));
    EXPECT_THAT(calls, IsEmpty());
}

TEST_F(WindowTest, LettersAreReadByLabelAndOtherKeysByPosition) {
    Open();
    const Buttons<Key>& keys = engine->Get<Input>().keys;
    const auto key = [](uint32_t type, SDL_Scancode place, SDL_Keycode label) {
        return SDL_Event{.key = {.type = type, .keysym = {place, label}}};
    };
    // A French keyboard, a Russian letter, the comma of a Dvorak keyboard, and the é of a Bépo keyboard.
    Send({key(SDL_KEYDOWN, SDL_SCANCODE_Z, SDLK_w), key(SDL_KEYDOWN, SDL_SCANCODE_1, SDLK_AMPERSAND),
          key(SDL_KEYDOWN, SDL_SCANCODE_D, 0x432), key(SDL_KEYDOWN, SDL_SCANCODE_X, SDLK_COMMA),
          key(SDL_KEYDOWN, SDL_SCANCODE_E, 0xE9)});
    // A Latin letter counts by its label, so the key in the place of Z is W. The key of the digit
    // 1 counts by place although it types an ampersand, and so does a key with a Cyrillic letter.
    EXPECT_TRUE(keys.IsHeld(Key::W) && keys.IsHeld(Key::Digit1) && keys.IsHeld(Key::D) && !keys.IsHeld(Key::Z));
    EXPECT_FALSE(keys.IsHeld(Key::X) || keys.IsHeld(Key::E) || keys.IsHeld(Key::None));
    // The release carries z, not w, so it has to be matched with its press by the key's place, or
    // W would stay held.
    Send({key(SDL_KEYUP, SDL_SCANCODE_Z, SDLK_z)});
    EXPECT_FALSE(keys.IsHeld(Key::W)) << "although the layout has changed while the key was held";
}

TEST_F(WindowTest, AnInputMethodWorksOnlyInTextFields) {
    Open();
    // Text input is brought in line with the focus while frames run, so the question comes after
    // them.
    const auto takesText = [&] {
        RunFrames();
        return static_cast<bool>(SDL_IsTextInputActive());
    };
    EXPECT_TRUE(takesText()) << "a game without controls may read text itself";
    SceneObject& canvas = engine->Create("Canvas");
    EventSystem& events = canvas.Add<EventSystem>();
    EXPECT_FALSE(takesText());
    events.Reach(canvas.Add<TextField>());
    EXPECT_TRUE(takesText());
    events.Reach({});
    EXPECT_FALSE(takesText());
}

TEST_F(WindowTest, FastTypingKeepsItsOrderInSlowFrames) {
    if (!CanSendText()) GTEST_SKIP() << "This version of SDL takes no text from a program.";
    Open();
    SceneObject& canvas = engine->Create("Canvas");
    EventSystem& events = canvas.Add<EventSystem>();
    const auto addField = [&](float place) -> TextField& {
        SceneObject& object = engine->Create("Field");
        object.GetTransform().SetParent(canvas.GetTransform());
        object.Add<Rectangle>().anchoredPosition = {0, place, 0};
        return object.Add<TextField>();
    };
    TextField &name = addField(100), &password = addField(-100);
    events.Reach(name);
    const auto text = [](const char* typed) {
        SDL_Event event{.text = {.type = SDL_TEXTINPUT}};
        SDL_strlcpy(event.text.text, typed, sizeof event.text.text);
        return event;
    };
    const auto press = [](SDL_Keycode key, uint8_t repeat = 0) {
        return SDL_Event{.key = {.type = SDL_KEYDOWN, .repeat = repeat, .keysym = {SDL_GetScancodeFromKey(key), key}}};
    };
    // "Mirror" loses three letters to the three deletions and becomes "Mir", then "Miré". Tab
    // moves the focus in the middle of the batch, so "secret" must not be typed before the second
    // field has it.
    Send({text("Mirror"), press(SDLK_BACKSPACE), press(SDLK_BACKSPACE, 1), press(SDLK_BACKSPACE, 1), text("é"),
          press(SDLK_TAB), text("secret")});
    RunFrames();
    EXPECT_EQ(name.text, "Miré");
    EXPECT_EQ(password.text, "secret");

    // Tab is still down from before, so its release comes first and the next press is a new one.
    // Escape takes the focus away, and Tab gives it to the first field, where "!" arrives.
    SDL_Event release = press(SDLK_TAB);
    release.type = SDL_KEYUP;
    Send({release, press(SDLK_ESCAPE), press(SDLK_TAB), text("!")});
    RunFrames(3);
    EXPECT_EQ(name.text, "Miré!") << "no field had the focus while the text was waiting";
}

TEST_F(WindowTest, EdgesAreSmoothWithAndWithoutMultisampling) {
    Window& window = Open();
    AddBall();
    // Accepts red minus blue from 21 to 69, the blend at the ball's edge. Such pixels must exist
    // in both settings, so smoothing may not depend on multisampling alone.
    const auto isBetweenBallAndSky = [](const Color32& pixel) { return std::abs(pixel.r - pixel.b - 45) < 25; };
    for (const bool hasMultisampling : {true, false}) {
        window.quality.hasMultisampling = hasMultisampling;
        EXPECT_GT(std::ranges::count_if(window.TakePicture().pixels, isBetweenBallAndSky), 20) << hasMultisampling;
    }
}

TEST_F(WindowTest, TheTimeOfAPictureIsKnownOnePictureLater) {
    Window& window = Open();
    AddBall();
    PictureTimer timer;
    const auto draw = [&](int times) {
        timer.Start();
        for (int i = 0; i < times; ++i) window.Draw();
        return timer.Stop();
    };
    // Stop returns the time of the batch before, so the first call has nothing to report. The next
    // one draws nothing and returns the time of the nine pictures; the last returns the time of
    // that empty batch.
    EXPECT_EQ(draw(9), 0);
    const double timeOfNine = draw(0), timeOfNone = draw(0);
    EXPECT_GT(timeOfNine, timeOfNone);
    EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
}

TEST_F(WindowTest, QualityDropsStepByStepAndNeverReturns) {
    Quality quality;
    QualityKeeper keeper;
    // Odd pictures take seconds, even ones otherSeconds. The keeper and the quality live on from
    // call to call, so the order of the checks below matters.
    const auto draw = [&](int pictures, double seconds, double otherSeconds) {
        for (int i = 0; i < pictures; ++i) keeper.NotePicture(i % 2 ? seconds : otherSeconds, quality);
        return std::pair(quality.hasMultisampling, quality.hasShadows);
    };
    EXPECT_EQ(draw(240, 2, 0.01), std::pair(true, true)) << "only half of them are slow";
    // 0.04 seconds is 25 pictures a second: 30 of them in a row cost multisampling, but the
    // shadows stay until pictures take 0.1 seconds.
    EXPECT_EQ(draw(30, 0.04, 0.04), std::pair(false, true));
    EXPECT_EQ(draw(240, 0.04, 0.04), std::pair(false, true)) << "fast enough for shadows";
    EXPECT_EQ(draw(240, 0.01, 0.01), std::pair(false, true));
    EXPECT_EQ(draw(30, 0.1, 0.1), std::pair(false, false));
    EXPECT_TRUE(quality.hasGrass);
    EXPECT_EQ(console.size(), 2u);
}

TEST_F(WindowTest, AMissingDriverCausesOneLogLine) {
    // The variable belongs to the whole process, so it is removed as soon as Open has failed;
    // otherwise later tests would get this driver too.
    setenv("SDL_VIDEODRIVER", "dummy", 1);  // a screen without OpenGL
    EXPECT_FALSE(engine->Get<Window>().Open());
    unsetenv("SDL_VIDEODRIVER");
    EXPECT_TRUE(engine->RunFrame(0.1));
    EXPECT_THROW(engine->Get<Window>().TakePicture().Save("never.png"), InvalidOperationException);
    EXPECT_THAT(console, ElementsAre(HasSubstr("OpenGL 4.3")));
}

TEST_F(WindowTest, ALostWindowCausesOneLogLine) {
    Window& window = Open();
    gallery::Stage stage(*engine);
    stage.Show(gallery::Views().front());
    // The window vanishes through SDL itself, without a word to the Window object. The next stage
    // and the next picture both come after the loss, yet only one line may be logged.
    SDL_DestroyWindow(SDL_GL_GetCurrentWindow());
    stage.Show(gallery::Poses());
    EXPECT_THAT(window.TakePicture().pixels, IsEmpty());
    EXPECT_TRUE(engine->IsRunning());
    EXPECT_THAT(console, ElementsAre(HasSubstr("The window is lost")));
}

TEST_F(WindowTest, AFaultyShaderCausesOneLogLine) {
    // The process number keeps runs at the same time from sharing a folder. The faults go into
    // this copy, and the content's own shaders stay intact.
    const std::filesystem::path shaders = testing::TempDir() + "shaders-" + std::to_string(getpid());
    std::filesystem::copy(Platform::Current().contentPath / "shaders", shaders);
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // the window opens.
    std::ofstream(shaders / "sky.glsl") << "#ifdef VERTEX\nnonsense\n#endif\n";
    std::filesystem::remove(shaders / "ground.glsl");
    Window& window = Open({.width = 160, .height = 90, .shaders = shaders});
    AddBall();
    engine->Create("Ground").Add<Terrain>();

    window.Draw();
    EXPECT_TRUE(ShowsBall(window.TakePicture()));
    EXPECT_THAT(console, ElementsAre(HasSubstr("ground.glsl"), HasSubstr("sky.glsl")));
    std::filesystem::remove_all(shaders);
}

TEST_F(WindowTest, InvalidRenderersAreNotDrawn) {
    Window& window = Open();
    EXPECT_EQ(window.TakePicture().width, 160) << "without a camera";
    Renderer& ball = AddBall();
    ball.mesh = "teapot";
    window.Draw();
    EXPECT_FALSE(ShowsBall(window.TakePicture()));
    EXPECT_THAT(console, ElementsAre(HasSubstr("teapot")));

    ball.mesh = "sphere";
    engine->Create("Ground").Add<Terrain>();
    // A position that is not a number takes first the ball, then the camera out of play. Each is
    // put back, so the second pass can fail to show the ball only because of the camera.
    for (Transform* const lost : {&ball.GetTransform(), &Camera::Main(*engine)->GetTransform()}) {
        const Vector3 place = lost->Position();
        lost->SetPosition(Vector3(NAN));
        EXPECT_FALSE(ShowsBall(window.TakePicture()));
        lost->SetPosition(place);
    }
    window.quality = {false, false, false};
    EXPECT_TRUE(ShowsBall(window.TakePicture()));
}

}  // namespace
}  // namespace tessary::engine

// The gallery shows the game's land at several times of day, its animated creatures, its screens and its sounds.
#include <iostream>
#include <thread>

#include "apps/gallery/life.h"
#include "apps/gallery/tour.h"
#include "display/window.h"
#include "engine_extras/input.h"
#include "foundation/platform.h"
#include "foundation/program.h"
#include "game/classes.h"

using namespace tessary;
using namespace tessary::engine;

namespace {

constexpr std::string_view keys =
    "Keys: W A S D move, Q and E move down and up, Shift moves faster, the arrow keys look around, T advances the "
    "time of day, Page Down and Page Up change the view, N shows the next screen, M plays the next tune or sound, "
    "Escape quits.";

/// Returns -1, 0 or 1.
float Axis(const Input& input, Key less, Key more) {
    // Two held keys cancel each other out, as 1 - 1 is 0.
    return static_cast<float>(input.keys.IsHeld(more) - input.keys.IsHeld(less));
}

void WalkCamera(gallery::Stage& stage, const Input& input, float seconds) {
    Transform& eye = stage.camera.GetTransform();
    Vector3 angles = eye.EulerAngles();
    // The remainder maps the angle to -180 to 180 before it is clamped: 350 becomes -10. Without
    // it, looking up slightly would be clamped to 80, which is steeply down.
    angles.x = std::clamp(std::remainder(angles.x, 360.0f) + Axis(input, Key::UpArrow, Key::DownArrow) * 50 * seconds,
                          -80.0f, 80.0f);
    angles.y += Axis(input, Key::RightArrow, Key::LeftArrow) * 90 * seconds;
    eye.SetEulerAngles(angles);

    const Vector3 wish(Axis(input, Key::D, Key::A), Axis(input, Key::Q, Key::E), Axis(input, Key::S, Key::W));
    const float speed = input.keys.IsHeld(Key::LeftShift) ? 20 : 4;
    // Only the turn to the side rotates the wish, not the tilt, so looking down neither slows the
    // walk nor pushes the eye into the ground.
    const Vector3 from = eye.Position(), to = from + FromEulerAngles({0, angles.y, 0}) * wish * speed * seconds;
    // The height over the ground is measured at the old place and applied at the new one, so the
    // eye follows the land. At 12 over ground at 10, a step to ground at 13 leads to 15. The eye
    // stays at least 0.5 above the ground.
    const float aboveGround = std::max(to.y - stage.Ground(from.x, from.z).y, 0.5f);
    eye.SetPosition(stage.Ground(to.x, to.z) + Vector3(0, aboveGround, 0));
}

void Visit(Engine& engine, gallery::Stage& stage) {
    std::cout << keys << std::endl;
    const std::vector<gallery::View> views = gallery::Views();
    const Input& input = engine.Get<Input>();
    size_t shown = 0;
    stage.Show(views[shown]);
    gallery::Tour tour(engine, stage);
    auto& rehearsal = engine.assets.Create<gallery::Rehearsal>("Rehearsal");
    auto last = std::chrono::steady_clock::now();
    while (engine.Get<Window>().IsOpen() && !input.keys.WentDown(Key::Escape)) {
        // Waits until 16 ms after the start of the last frame, for about 60 frames a second. A
        // frame that took longer is followed by the next at once.
        std::this_thread::sleep_until(last + std::chrono::milliseconds(16));
        const auto now = std::chrono::steady_clock::now();
        // The exchange stores the new time and returns the old one, so the engine gets the real
        // time since the last frame. If it returns false, the visit ends.
        if (!engine.RunFrame(std::chrono::duration<double>(now - std::exchange(last, now)).count())) return;
        const float seconds = engine.clock.DeltaTime();
        // While the user types, letters such as W or T belong to the text field and must not move
        // the camera or the sun.
        if (tour.TakeKeys(input)) continue;
        WalkCamera(stage, input, seconds);
        // Repeated in every frame so that actors who join the stage later come to life too.
        gallery::Enliven(stage, rehearsal);
        // Three hours pass per second, so a whole day takes 8 seconds, and 24 wraps to 0.
        if (input.keys.IsHeld(Key::T)) stage.SetHour(std::fmod(stage.sun.Hour() + 3 * seconds, 24.0f));
        // The size is added because the index is unsigned: with 5 views, a step back from 0 gives
        // (0 + 5 - 1) % 5 = 4. Both keys at once give 0, and nothing changes.
        if (const int step = input.keys.WentDown(Key::PageDown) - input.keys.WentDown(Key::PageUp))
            stage.Show(views[shown = (shown + views.size() + step) % views.size()]);
    }
}

void SavePictures(Engine& engine, gallery::Stage& stage, const std::filesystem::path& folder) {
    for (const gallery::View& view : gallery::Views()) {
        stage.Show(view);
        const std::filesystem::path file = folder / (view.name + ".png");
        engine.Get<Window>().TakePicture().Save(file);
        std::cout << file.string() << std::endl;
    }
    gallery::SaveScreensAndTune(engine, stage, folder);
}

}  // namespace

int main() {
    std::string folder;
    Program program("Shows how the game looks. " + std::string(keys));
    program.Option("--pictures FOLDER", "saves a picture of each view and screen there; needs no display", folder);
    return program.Run([&] {
        game::RegisterGameClasses();
        Engine engine({.content = Platform::Current().contentPath});
        // With a folder for pictures the window is offscreen, so no display is needed. If it
        // cannot be opened, the program ends with exit code 1.
        if (!engine.Get<Window>().Open({.title = "Gallery", .isOffscreen = !folder.empty()})) return 1;
        gallery::Stage stage(engine);
        if (folder.empty())
            Visit(engine, stage);
        else
            SavePictures(engine, stage, folder);
        return 0;
    });
}

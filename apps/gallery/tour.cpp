/*
 * Shows the game's screens and plays its clips, for a visitor or into files. In the window, a tour
 * reads the keys once per frame and moves through a sorted map of clips and a cycle of screens.
 * For files, the same screens are gone through once, and then the loudspeaker is recorded. Both
 * ways put the matching view behind a page and fill the page, which stays on the screen as long as
 * its object is kept.
 */
#include "apps/gallery/tour.h"

#include <fstream>
#include <iostream>

#include "display/loudspeaker.h"
#include "display/window.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/sound/synthesiser.h"

namespace tessary::gallery {
namespace {

constexpr std::string_view firstTune = "Music/DefaultBGM";

std::unique_ptr<Page> ShowScreen(engine::Engine& engine, Stage& stage, const ScreenShow& show) {
    // If no view has the wanted name, the stage stays as it is and the page is still made.
    for (View& view : Views()) {
        if (view.name != show.view) continue;
        if (view.name == "creatures") {  // a close-up: keep the faces above the panels
            view.aim.y -= 0.42f;
            view.fieldOfView += 4;
        }
        stage.Show(view);
    }
    auto page = std::make_unique<Page>(engine, show.path);
    show.fill(*page);
    return page;
}

void SaveWave(const std::filesystem::path& file, const std::vector<int16_t>& samples) {
    // Two of these numbers each hold two 16-bit fields of the header, the lower half first in the
    // file: 1 for plain samples and 2 channels, then 4 octets per frame and 16 bits per sample.
    // The numbers are written as they lie in memory, which fits the format on a little-endian
    // machine.
    constexpr uint32_t rate = engine::soundFramesPerSecond, plainStereo = 0x2'0001, fourOctetsOf16Bits = 0x10'0004;
    const auto octets = static_cast<uint32_t>(samples.size() * sizeof(int16_t));
    std::ofstream out(file, std::ios::binary);
    const auto write = [&](std::string_view name, std::initializer_list<uint32_t> numbers) {
        (out << name).write(reinterpret_cast<const char*>(numbers.begin()), 4 * std::ssize(numbers));
    };
    // The size counts all that follows it: 4 octets for "WAVE", 24 for the format chunk, 8 for the
    // head of the data chunk, and the samples. 1000 samples are 2000 octets, which gives 2036.
    write("RIFF", {36 + octets});
    write("WAVEfmt ", {16, plainStereo, rate, 4 * rate, fourOctetsOf16Bits});
    write("data", {octets});
    if (!out.write(reinterpret_cast<const char*>(samples.data()), octets).flush())
        throw IOException(Format("{0} cannot be written", file.string()));
}

}  // namespace

Tour::Tour(engine::Engine& engine, Stage& stage)
    : engine_(engine), stage_(stage), radio_(engine.Create("Radio").Add<engine::AudioSource>()) {
    engine.Get<engine::Loudspeaker>().Open();
    for (const char* folder : {"Music", "SFX"}) clips_.merge(engine.assets.LoadAll<engine::AudioClip>(folder));
    // If this tune is missing, find returns the end, and Play takes the first clip instead.
    Play(clips_.find(std::string(firstTune)));
}

bool Tour::TakeKeys(const engine::Input& input) {
    const auto events = engine::EventSystem::Current(engine_);
    if (events && events->IsTyping()) return true;
    // upper_bound finds the next name in sorted order. After the last it returns the end, from
    // which Play starts over.
    if (input.keys.WentDown(engine::Key::M)) Play(clips_.upper_bound(playing_));
    if (input.keys.WentDown(engine::Key::N)) ShowNextScreen();
    return false;
}

void Tour::Play(Clips::iterator clip) {
    if (clips_.empty()) return;
    std::tie(playing_, radio_.clip) = clip != clips_.end() ? *clip : *clips_.begin();
    radio_.isLooping = radio_.clip->isLoop;
    radio_.Play();
    std::cout << "playing " << playing_ << std::endl;
}

void Tour::ShowNextScreen() {
    // The old page has to go before the next one is built, so that the search for buttons below
    // finds none of its buttons.
    page_ = nullptr;
    // The extra step stands for no screen: with 3 screens the index runs 0, 1, 2, 3, 0, and 3
    // leaves the stage bare.
    const size_t index = shown_++ % (screenShows.size() + 1);
    if (index == screenShows.size()) return;
    page_ = ShowScreen(engine_, stage_, screenShows[index]);
    for (const auto& button : engine_.scenes.FindAll<engine::Button>())
        button->Listen(button->onClicked, [this] { radio_.PlayOnce(clips_["SFX/press"]); });
}

void SaveScreensAndTune(engine::Engine& engine, Stage& stage, const std::filesystem::path& folder) {
    for (const ScreenShow& show : screenShows) {
        const auto page = ShowScreen(engine, stage, show);
        // A frame of zero length lets the engine process the new page without any time passing.
        engine.RunFrame(0);
        const std::filesystem::path file = folder / Format("screen_{0}.png", show.name);
        engine.Get<engine::Window>().TakePicture().Save(file);
        std::cout << file.string() << std::endl;
    }

    engine::Loudspeaker& loudspeaker = engine.Get<engine::Loudspeaker>();
    // Without a recording loudspeaker there is no wave file, but the pictures are already saved.
    if (!loudspeaker.Open({.isRecording = true})) return;
    engine.Create("Radio").Add<engine::AudioSource>().PlayOnce(engine.assets.Load<engine::AudioClip>(firstTune));
    engine.RunFrame(0);
    SaveWave(folder / "tune.wav", loudspeaker.Record(10));
    std::cout << (folder / "tune.wav").string() << std::endl;
}

}  // namespace tessary::gallery

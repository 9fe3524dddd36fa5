#pragma once

#include <filesystem>
#include <map>
#include <memory>

#include "engine_extras/input.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"
#include "local/exhibits/screens.h"
#include "local/exhibits/stage.h"

/// Presents the game's screens and sounds, either in the gallery's window or as files.
namespace tessary::gallery {

/// Steps through the screens with the key N, and through the audio clips with the key M. The constructor opens the
/// loudspeaker and starts the music.
class Tour {
public:
    Tour(engine::Engine& engine, Stage& stage);

    /// Call this once per frame. Returns true while the user types in a text field; ignore the keys in that case.
    bool TakeKeys(const engine::Input& input);

private:
    using Clips = std::map<std::string, engine::Ref<engine::AudioClip>>;

    void Play(Clips::iterator clip);
    /// After the last screen, it shows none before it starts over.
    void ShowNextScreen();

    engine::Engine& engine_;
    Stage& stage_;
    engine::AudioSource& radio_;
    Clips clips_;
    std::string playing_;
    size_t shown_ = 0;
    std::unique_ptr<Page> page_;
};

/// Saves a picture of each screen in `folder`, and ten seconds of the loudspeaker's output as tune.wav.
void SaveScreensAndTune(engine::Engine& engine, Stage& stage, const std::filesystem::path& folder);

}  // namespace tessary::gallery

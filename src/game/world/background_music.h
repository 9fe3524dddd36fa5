#pragma once

#include <map>
#include <string>
#include <vector>

#include "engine/component.h"

namespace tessary::engine {
struct AudioClip;
class AudioSource;
}  // namespace tessary::engine

namespace tessary::game {

class MPlayerController;

/// Plays the background music of one device. The first instance to wake survives scene loads; later ones destroy their
/// objects.
///
/// There is a single volume, so two fades cannot conflict. It moves towards 0 while another track is queued or a sound
/// plays, and otherwise towards defaultVolume. A queued track or sound starts when the volume reaches 0.
class GvlBackgroundMusic : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    static engine::Ref<GvlBackgroundMusic> instance(engine::Engine& engine);
    static constexpr std::string_view MUSIC_PATH = "Music/";
    void OnWake() override;
    void OnStart() override;
    void OnUpdate() override;

    /// Queues a track. It starts at a random position, unless it is the first one or its name contains "#". During a
    /// battle, a track whose name does not contain "battle" waits for the battle's end.
    void PlayMusic(const std::string& name);
    /// Returns to the previous track, or after a battle to the current one.
    void PlayPreviousMusic();
    /// Queues a sound by its full path, such as "SFX/victory". Meanwhile the music continues silently.
    void PlayAndThenContinueBackgroundMusic(const std::string& soundName);
    void PreloadSong(const std::string& name);
    void ClearCache();

    bool IsBattle() const;

    std::string initialMusicFile = "DefaultBGM";
    float defaultVolume = 1;
    float fadeSpeed = 2;  ///< volume per second; 0 means at once. The track of a battle fades more slowly.
    engine::Ref<MPlayerController> player;

    engine::Ref<engine::AudioSource> audioSource, secondaryAudioSource;  ///< for the music, and for the sounds
    std::string currentMusicFile, previousMusicFile;  ///< the names as requested; never those of a battle's track

private:
    std::string TrackOnAir() const;
    void BeginWhatWaits();

    std::map<std::string, engine::Ref<engine::AudioClip>> musicCache_;
    engine::Ref<engine::AudioClip> nextTrack_;
    bool isNextFromStart_ = false;
    bool isFirstPlay_ = true;
    std::vector<engine::Ref<engine::AudioClip>> nextSounds_;
};

}  // namespace tessary::game

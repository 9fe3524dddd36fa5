/*
 * Plays one music track at a time and fades it out for a change of track or for a single sound.
 * PlayMusic and PlayAndThenContinueBackgroundMusic only queue; OnUpdate lowers the volume, and
 * BeginWhatWaits starts the queue at silence, after which the volume climbs again. Tracks come
 * from musicCache_, which OnWake fills, while sounds are loaded by path. PlayPreviousMusic relies
 * on the names that PlayMusic records.
 */
#include "game/world/background_music.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"
#include "game/screen/motion.h"
#include "game/trainer/trainer.h"
#include "packages/dice.h"

namespace tessary::game {
namespace {

struct LiveMusic {
    explicit LiveMusic(engine::Engine&) {}
    engine::Ref<GvlBackgroundMusic> music;
};

bool IsOfBattle(std::string_view track) { return ToLower(track).find("battle") != std::string::npos; }

}  // namespace

const engine::ClassInfo& GvlBackgroundMusic::Class() {
    using Self = GvlBackgroundMusic;
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("GvlBackgroundMusic")
            .Field<&Self::initialMusicFile>("initialMusicFile")
            .Field<&Self::defaultVolume>("defaultVolume")
            .Field<&Self::fadeSpeed>("fadeSpeed")
            .Field<&Self::player>("player")
            .Method<&Self::PlayMusic>("PlayMusic", "name")
            .Method<&Self::PlayPreviousMusic>("PlayPreviousMusic")
            .Method<&Self::PlayAndThenContinueBackgroundMusic>("PlayAndThenContinueBackgroundMusic", "soundName")
            .Method<&Self::PreloadSong>("PreloadSong", "name")
            .Method<&Self::ClearCache>("ClearCache");
    return info;
}

engine::Ref<GvlBackgroundMusic> GvlBackgroundMusic::instance(engine::Engine& engine) {
    return engine.Get<LiveMusic>().music;
}

void GvlBackgroundMusic::OnWake() {
    engine::Engine& engine = GetEngine();
    if (instance(engine)) return engine::Destroy(GetObject());
    engine.Get<LiveMusic>().music = *this;
    // Leaving the parent keeps this object from being destroyed along with it when a scene is
    // unloaded.
    GetTransform().SetParent(nullptr);
    engine.scenes.KeepAcrossLoads(GetObject());
    for (const auto& [path, clip] : engine.assets.LoadAll<engine::AudioClip>("Music")) musicCache_[clip->Name()] = clip;

    audioSource = GetObject().Get<engine::AudioSource>();
    if (!audioSource) return EngineConsole::Error("GvlBackgroundMusic requires an AudioSource component!");
    audioSource->isLooping = true;
    audioSource->volume = defaultVolume;
    secondaryAudioSource = GetObject().Add<engine::AudioSource>();
}

void GvlBackgroundMusic::OnStart() {
    if (!initialMusicFile.empty() && currentMusicFile.empty()) PlayMusic(initialMusicFile);
}

void GvlBackgroundMusic::OnUpdate() {
    if (!audioSource || !secondaryAudioSource) return;
    const bool isHushed = nextTrack_ || !nextSounds_.empty() || secondaryAudioSource->IsPlaying();
    const float seconds = GetEngine().clock.DeltaTime();
    // With the default values a full fade takes 0.5 seconds. The cap below stretches that of a
    // battle's track to 1 / 0.8 = 1.25 seconds, longer than the wait for the fanfare.
    float step = fadeSpeed > 0 ? seconds * fadeSpeed : INFINITY;
    // The fanfare comes a second after a victory, and must not find the next track playing.
    if (defaultVolume > 0 && nextTrack_ && audioSource->clip && IsOfBattle(audioSource->clip->Name()))
        step = std::min(step, 0.8f * defaultVolume * seconds);
    float& volume = audioSource->volume;
    // If no track is playing there is nothing to fade, so the volume drops to 0 and the queue
    // starts in this same frame.
    volume = isHushed && !audioSource->IsPlaying() ? 0 : MoveTowards(volume, isHushed ? 0 : defaultVolume, step);
    // The volume stays at 0 while a sound plays, so a track queued meanwhile starts silently and
    // fades in after the sound.
    if (volume == 0) BeginWhatWaits();
}

void GvlBackgroundMusic::BeginWhatWaits() {
    for (const auto& sound : nextSounds_) secondaryAudioSource->PlayOnce(sound);
    nextSounds_.clear();
    if (!nextTrack_) return;
    audioSource->Stop();
    audioSource->clip = std::exchange(nextTrack_, {});
    // The exchange stands on the left so that the first play is used up even when the track is
    // requested from its start. For later tracks, a NextDouble of 0.25 and a length of 120 seconds
    // give a start at 30 seconds.
    if (!std::exchange(isFirstPlay_, false) && !isNextFromStart_)
        audioSource->SetPosition(GetEngine().Get<engine::Dice>().NextDouble() * audioSource->clip->Length());
    audioSource->Play();
}

bool GvlBackgroundMusic::IsBattle() const { return player && player->isInBattle(); }

/// Returns the track that is playing or queued, or an empty text. One that is fading out for another does not count, so
/// that it can be requested again.
std::string GvlBackgroundMusic::TrackOnAir() const {
    if (nextTrack_) return nextTrack_->Name();
    // audioSource must exist here; PlayMusic and PlayPreviousMusic test it before they call.
    return audioSource->IsPlaying() && audioSource->clip ? audioSource->clip->Name() : "";
}

void GvlBackgroundMusic::PlayMusic(const std::string& name) {
    if (!audioSource) return;
    std::string key = name;
    // "Town#" looks up "Town" and starts it at its beginning. The name is recorded with its "#",
    // so a later return to it does the same.
    const bool isFromStart = std::erase(key, '#') > 0;
    if (TrackOnAir() == key) return EngineConsole::Log("Music " + name + " is already playing - skipping transition");
    const auto cached = musicCache_.find(key);
    if (cached == musicCache_.end())
        return EngineConsole::Error("Could not find audio clip: " + key + " in music cache!");
    // The request is recorded before the battle test below. If "Route" is requested in a battle
    // while "Town" is current, Route becomes current and Town previous, though neither plays yet.
    // PlayPreviousMusic then starts Route if the battle is over and its track is still on air.
    if (!IsOfBattle(name) && name != currentMusicFile) {
        std::string former = std::exchange(currentMusicFile, name);
        if (!former.empty()) previousMusicFile = std::move(former);
    }
    if (IsBattle() && !IsOfBattle(name))
        return EngineConsole::Log("Battle music is already playing - skipping transition");
    EngineConsole::Log("Transitioning to music: " + name);
    nextTrack_ = cached->second;
    isNextFromStart_ = isFromStart;
}

void GvlBackgroundMusic::PlayPreviousMusic() {
    const bool isAfterBattle = audioSource && IsOfBattle(TrackOnAir()) && !IsBattle();
    // This is a copy because PlayMusic rewrites both members. When no battle is involved the two
    // names change places, so repeated calls alternate between two tracks.
    const std::string name = isAfterBattle ? currentMusicFile : previousMusicFile;
    EngineConsole::Log("Playing previous music: " + name);
    if (name.empty()) return EngineConsole::Warning("No previous music to return to!");
    PlayMusic(name);
}

void GvlBackgroundMusic::PlayAndThenContinueBackgroundMusic(const std::string& soundName) {
    const auto sound = GetEngine().assets.Load<engine::AudioClip>(soundName);
    if (!sound) return EngineConsole::Error("Could not load sound clip: " + soundName);
    if (secondaryAudioSource) nextSounds_.push_back(sound);
}

void GvlBackgroundMusic::PreloadSong(const std::string& name) {
    if (musicCache_.contains(name)) return;
    const auto clip = GetEngine().assets.Load<engine::AudioClip>(std::string(MUSIC_PATH) + name);
    if (!clip) return;
    musicCache_[name] = clip;
    EngineConsole::Log("Manually preloaded music: " + name);
}

void GvlBackgroundMusic::ClearCache() {
    // The cache lets go of its clips before memory is released. Afterwards PlayMusic finds only
    // what PreloadSong puts back.
    musicCache_.clear();
    GetEngine().assets.ReleaseMemory();
}

}  // namespace tessary::game

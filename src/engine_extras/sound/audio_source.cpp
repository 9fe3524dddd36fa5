/*
 * Keeps a list of running playbacks and derives their positions from the unscaled frame clock,
 * without asking any audio device. Play, PlayOnce and a jump in a playing clip all go through
 * Begin, which appends a Playback. OnUpdate drops those that have ended, and queries between
 * updates test HasEnded themselves. At most one playback is not a one-shot: the main clip, which
 * Position and SetPosition refer to.
 */
#include "engine_extras/sound/audio_source.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/sound/audio_clip.h"

namespace tessary::engine {

const ClassInfo& AudioSource::Class() {
    static const ClassInfo info = Describe<AudioSource, Component>("OrvelEngine.AudioSource")
                                      .ExecutionOrder(-1000)
                                      .Field<&AudioSource::clip>("clip")
                                      .Field<&AudioSource::volume>("volume")
                                      .Field<&AudioSource::range>("range")
                                      .Field<&AudioSource::isLooping>("isLooping")
                                      .Field<&AudioSource::playsWhenEnabled>("playsWhenEnabled")
                                      .Method<&AudioSource::Play>("Play")
                                      .Method<&AudioSource::Stop>("Stop")
                                      .Method<&AudioSource::PlayOnce>("PlayOnce", "effect");
    return info;
}

void AudioSource::OnEnabled() {
    GetEngine().Get<ActiveList<AudioSource>>().Add(*this, listPlace_);
    if (playsWhenEnabled) Play();
}

void AudioSource::OnDisabled() {
    GetEngine().Get<ActiveList<AudioSource>>().Remove(listPlace_);
    Stop();
}

void AudioSource::OnUpdate() {
    // Checked in each frame, so that a change of isLooping neither restarts a clip nor cuts off its last round.
    std::erase_if(playbacks_, [&](const Playback& each) { return HasEnded(each); });
    // Moves the start forward by whole rounds. At position 7.5 in a clip of 3 s it adds 6, so the
    // position becomes 1.5. HasEnded has already removed zero lengths, so the division is valid.
    for (Playback& each : playbacks_) each.startedAt += std::floor(PositionOf(each) / each.length) * each.length;
}

// The stored position is used up here, even if Begin then starts nothing.
void AudioSource::Play() { Begin(clip, std::exchange(nextFrom_, 0), false); }

void AudioSource::PlayOnce(const Ref<AudioClip>& effect) { Begin(effect, 0, true); }

void AudioSource::Stop() {
    playbacks_.clear();
    nextFrom_ = 0;
}

void AudioSource::Begin(const Ref<AudioClip>& played, double from, bool isOnce) {
    // A new main clip replaces the old one, even if nothing starts below. An effect removes
    // nothing.
    std::erase_if(playbacks_, [&](const Playback& each) { return !isOnce && !each.isOnce; });
    // The flag limits the warning to one for each source.
    if (!played && !std::exchange(hasMissedClip_, true))
        EngineConsole::Write({ConsoleEntryType::Warning, Format("{0} has no clip to play", *this), AsLogContext()});
    if (!played || !IsActive()) return;
    playbacks_.push_back({++lastId_, played, played->Length(), from, GetEngine().clock.FrameUnscaledTime(), isOnce});
}

bool AudioSource::IsPlaying() const {
    return std::ranges::any_of(playbacks_, [&](const Playback& each) { return !HasEnded(each); });
}

double AudioSource::Position() const {
    const Playback* const main = Main();
    // A looping clip can be past its end until the next OnUpdate, hence the remainder.
    return main ? std::fmod(PositionOf(*main), main->length) : nextFrom_;
}

void AudioSource::SetPosition(double seconds) {
    // NaN fails the comparison and becomes 0.
    const double from = seconds > 0 ? std::min(seconds, Score::Longest) : 0;
    // If another clip has been assigned meanwhile, the old one plays on and the position waits for
    // the next Play.
    if (const Playback* const main = Main(); main && main->clip == clip) return Begin(clip, from, false);
    nextFrom_ = from;
}

double AudioSource::PositionOf(const Playback& playback) const {
    return playback.from + (GetEngine().clock.FrameUnscaledTime() - playback.startedAt);
}

bool AudioSource::HasEnded(const Playback& playback) const {
    if (!playback.clip || !(playback.length > 0)) return true;
    // Effects end after one round even if the source loops.
    return (playback.isOnce || !isLooping) && PositionOf(playback) >= playback.length;
}

// The pointer leads into playbacks_, so it must not be used after a call that changes the list.
const AudioSource::Playback* AudioSource::Main() const {
    const auto found = std::ranges::find(playbacks_, false, &Playback::isOnce);
    return found != playbacks_.end() && !HasEnded(*found) ? &*found : nullptr;
}

}  // namespace tessary::engine

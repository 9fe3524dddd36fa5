#pragma once

#include <span>
#include <vector>

#include "engine/component.h"

namespace tessary::engine {

struct AudioClip;

/// Plays a clip, and any number of one-shot effects on top of it. The playback state follows from the unscaled clock
/// and the clip lengths, so it is the same with or without a loudspeaker. Disabling the source stops all of its sounds.
class AudioSource : public Component {
public:
    /// One playing clip. Each start and each jump creates a new Playback.
    struct Playback {
        int64_t id = 0;  ///< unique within the source
        Ref<AudioClip> clip;
        double length = 0;
        double from = 0, startedAt = 0;  ///< the position in the clip, and the time on the clock
        bool isOnce = false;
    };

    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;
    void OnUpdate() override;

    /// Starts the clip from the beginning, or from the position that was set since it last played.
    void Play();
    /// Stops the clip and the effects.
    void Stop();
    void PlayOnce(const Ref<AudioClip>& effect);
    bool IsPlaying() const;

    /// Returns the position in seconds, or 0 after the clip has ended.
    double Position() const;
    /// Jumps to a position. If the clip is not playing, the next Play starts there.
    void SetPosition(double seconds);

    /// Returns the sounds that are playing in this frame, for a loudspeaker.
    std::span<const Playback> Playbacks() const { return playbacks_; }

    Ref<AudioClip> clip;  ///< a change takes effect with the next Play
    float volume = 1;
    /// How far from the camera it can be heard, in metres; 0 means everywhere. The volume is full up to half of it, and
    /// then falls evenly to silence.
    float range = 0;
    bool isLooping = false;
    bool playsWhenEnabled = false;

private:
    void Begin(const Ref<AudioClip>& played, double from, bool isOnce);
    double PositionOf(const Playback& playback) const;
    bool HasEnded(const Playback& playback) const;
    const Playback* Main() const;

    std::vector<Playback> playbacks_;
    int64_t lastId_ = 0;
    double nextFrom_ = 0;
    bool hasMissedClip_ = false;
    ListPlace listPlace_;
};

}  // namespace tessary::engine

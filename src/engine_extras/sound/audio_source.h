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
    /// One clip on its way. Each start and each jump makes a new one.
    struct Playback {
        int64_t id = 0;  ///< unique within the source
        Ref<AudioClip> clip;
        double length = 0;
        double from = 0, startedAt = 0;  ///< in the clip, and on the clock
        bool isOnce = false;
    };

    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;
    void OnUpdate() override;

    /// Begins the clip anew, or where SetPosition has asked for since it last played.
    void Play();
    /// Ends the clip and the effects.
    void Stop();
    void PlayOnce(const Ref<AudioClip>& effect);
    bool IsPlaying() const;

    /// Seconds into the clip; 0 once it has ended.
    double Position() const;
    /// Jumps; for a clip that does not play yet, it counts at the next Play.
    void SetPosition(double seconds);

    /// What sounds in this frame, for a loudspeaker.
    std::span<const Playback> Playbacks() const { return playbacks_; }

    Ref<AudioClip> clip;  ///< another one counts from the next Play on
    float volume = 1;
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
    ListPlace placeOnStage_;
};

}  // namespace tessary::engine

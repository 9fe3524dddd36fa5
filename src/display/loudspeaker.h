#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/object.h"

namespace tessary::engine {

struct AudioClip;

struct LoudspeakerSettings {
    /// Plays into a recording instead of a sound card. Time advances only in Record, and frames wait for the samples of
    /// a clip.
    bool isRecording = false;
};

/// Plays the engine's audio sources on the sound device. At the end of each frame it starts and stops sounds to match
/// their playbacks. The samples of a clip are synthesised on another thread when it first plays, and are cached until
/// the clip is destroyed.
///
///     engine.Get<Loudspeaker>().Open();
class Loudspeaker {
public:
    explicit Loudspeaker(Engine& engine);
    ~Loudspeaker();

    /// Opens the device. Call it once. If there is none, logs a warning and returns false, and the game is silent.
    bool Open(const LoudspeakerSettings& settings = {});
    /// Whether there is a device. False after it has been lost.
    bool IsOpen() const { return device_ != nullptr; }

    /// Starts to synthesise the samples, so that the clip is not late when it first plays.
    void Prepare(const AudioClip& clip);
    /// Returns the samples of the next seconds, alternating left and right. Empty unless it is recording.
    std::vector<int16_t> Record(double seconds);

private:
    class Device;
    void EndFrame();

    Engine& engine_;
    std::unique_ptr<Device> device_;
    bool hasOpened_ = false;
};

}  // namespace tessary::engine

#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/object.h"

namespace tessary::engine {

struct AudioClip;

struct LoudspeakerSettings {
    /// Needs no sound card: nothing is heard, and time passes only in Record. Frames wait for the samples of a clip.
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

    /// Once. False when there is no device; the console is told, and the game goes on in silence.
    bool Open(const LoudspeakerSettings& settings = {});
    /// False again once the device is lost.
    bool IsOpen() const { return device_ != nullptr; }

    /// Begins to make the samples, so that the clip is not late when it first plays.
    void Prepare(const AudioClip& clip);
    /// What would have been heard in the next seconds: left and right by turns. Empty unless it is recording.
    std::vector<int16_t> Record(double seconds);

private:
    class Device;
    void EndFrame();

    Engine& engine_;
    std::unique_ptr<Device> device_;
    bool hasOpened_ = false;
};

}  // namespace tessary::engine

/*
 * Plays the game's audio sources through OpenAL, or renders them into memory when recording. Open
 * creates the Device and registers EndFrame, which lets the Device compare its channels with the
 * current playbacks. For a new playback, SoundOf starts a thread that makes the clip's samples,
 * Upload moves them into a buffer, and MakeVoice creates the OpenAL source that plays it. Until
 * the samples are ready, a live playback has no channel and is tried again the next time. Sounds
 * are shared by the playbacks of a clip, whereas a channel belongs to a single playback.
 */
#include "display/loudspeaker.h"

#define AL_ALEXT_PROTOTYPES
#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <fcntl.h>
#include <unistd.h>

#include <future>
#include <thread>

#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/looks/camera.h"
#include "engine_extras/run_after_step.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/audio_source.h"
#include "engine_extras/sound/synthesiser.h"
#include "foundation/platform.h"

namespace tessary::engine {
namespace {

/// Without a sound card, the system's libraries flood the terminal while they search for one. To see that output, set
/// OpenAL's ALSOFT_LOGLEVEL.
ALCdevice* OpenDeviceQuietly() {
    // OpenAL reads this file once, after those of the system and the player.
    setenv("ALSOFT_CONF", (Platform::Current().contentPath / "settings/openal.conf").c_str(), 0);
    // Keeps a copy of the error stream to restore later. If the output is wanted, or no copy can
    // be made, the device is opened without redirection.
    const int errors = std::getenv("ALSOFT_LOGLEVEL") ? -1 : fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 0);
    if (errors < 0) return alcOpenDevice(nullptr);
    if (const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC); nowhere >= 0) {
        // This redirects the whole process, so messages from other threads are lost too until the
        // stream is restored.
        dup2(nowhere, STDERR_FILENO);
        close(nowhere);
    }
    ALCdevice* const device = alcOpenDevice(nullptr);
    dup2(errors, STDERR_FILENO);
    close(errors);
    return device;
}

/// Returns the share of the source's volume that reaches the camera: 1 in full, 0 beyond its range.
float ShareHeard(const AudioSource& source) {
    const Ref<Camera> camera = source.range > 0 ? Camera::Main(source.GetEngine()) : nullptr;
    if (!camera) return 1;
    const float distance = glm::distance(camera->GetTransform().Position(), source.GetTransform().Position());
    // Full volume up to half the range, then a linear fall. With a range of 10, a distance of 5
    // gives 1, 7.5 gives 0.5 and 10 gives 0.
    return std::clamp(2 - 2 * distance / source.range, 0.0f, 1.0f);
}

}  // namespace

/// An OpenAL device with its uploaded clips and playing sounds.
class Loudspeaker::Device {
public:
    explicit Device(bool isRecording);
    ~Device();

    bool IsConnected() const;
    void Follow(Engine& engine);
    std::vector<int16_t> Record(double seconds);

    struct Sound {
        Ref<const AudioClip> clip;
        std::future<std::vector<int16_t>> samples;  ///< until they are uploaded
        ALuint buffer = 0;
        double lastBegun = -1;
        float lastShare = 0;  ///< how much of the last effect was heard
        // Declared last so that it is destroyed first: its destructor requests a stop and waits
        // for the thread to end.
        std::jthread maker;
    };
    Sound& SoundOf(const AudioClip& clip);

private:
    /// The shortest time in seconds between two equal effects, which would otherwise sound like a single loud one.
    static constexpr double ShortestPause = 0.05;
    // Limits only playbacks that are played once, but channels of every kind count towards it,
    // even those without a voice.
    static constexpr size_t MostChannels = 64;

    struct Channel {
        // Together they identify a playback from frame to frame.
        int64_t source, playback;
        ALuint voice = 0;  ///< 0 for a playback that is not played
        bool isWanted = true;
    };

    void Follow(AudioSource& source, const AudioSource::Playback& playback, double now);
    bool Upload(Sound& sound) const;
    ALuint MakeVoice(Sound& sound, const AudioSource::Playback& playback, float share, double now) const;

    bool isRecording_;
    std::unique_ptr<ALCdevice, decltype(&alcCloseDevice)> device_;
    ALCcontext* context_ = nullptr;
    // A map, because references to a Sound must stay valid while others are added.
    std::map<int64_t, Sound> sounds_;
    std::vector<Channel> channels_;
};

Loudspeaker::Device::Device(bool isRecording)
    : isRecording_(isRecording),
      device_(isRecording ? alcLoopbackOpenDeviceSOFT(nullptr) : OpenDeviceQuietly(), &alcCloseDevice) {
    // A loopback device has no hardware format to follow, so the format of the rendered samples is
    // requested here.
    const ALCint recorded[] = {ALC_FORMAT_CHANNELS_SOFT,
                               ALC_STEREO_SOFT,
                               ALC_FORMAT_TYPE_SOFT,
                               ALC_SHORT_SOFT,
                               ALC_FREQUENCY,
                               soundFramesPerSecond,
                               0};
    if (device_) context_ = alcCreateContext(device_.get(), isRecording ? recorded : nullptr);
    // The destructor does not run after this, but device_ still closes a device that was opened.
    // Open turns the exception into a warning.
    if (!context_) throw InvalidOperationException("No loudspeaker can be opened; the game goes on without sound");
}

Loudspeaker::Device::~Device() {
    // The deletions below act on the current context. Voices go before buffers, since OpenAL
    // refuses to delete a buffer that a source still uses.
    alcMakeContextCurrent(context_);
    for (const Channel& channel : channels_)
        if (channel.voice) alDeleteSources(1, &channel.voice);
    for (const auto& [id, sound] : sounds_) alDeleteBuffers(1, &sound.buffer);
    // A context must not be current when it is destroyed, and it must be gone before device_
    // closes the device.
    alcMakeContextCurrent(nullptr);
    alcDestroyContext(context_);
}

bool Loudspeaker::Device::IsConnected() const {
    // This value stands if the driver does not know the query.
    ALCint isConnected = ALC_TRUE;
    alcGetIntegerv(device_.get(), ALC_CONNECTED, 1, &isConnected);
    return isConnected;
}

Loudspeaker::Device::Sound& Loudspeaker::Device::SoundOf(const AudioClip& clip) {
    const auto [found, isNew] = sounds_.try_emplace(clip.InstanceId());
    Sound& sound = found->second;
    // Later calls end here, so the samples are made once and a fault is logged once while the
    // entry exists.
    if (!isNew) return sound;
    sound.clip = clip;
    if (const std::string_view fault = clip.Fault(); !fault.empty()) {
        EngineConsole::Error(Format("{0} cannot be played: {1}", clip, fault));
        // Without samples or a buffer, Upload returns false for this clip from now on.
        return sound;
    }
    // The Score is built on the calling thread; only MakeSamples runs on the new one. It receives
    // the stop token of the jthread.
    std::packaged_task<std::vector<int16_t>(std::stop_token)> make(std::bind_front(MakeSamples, Score(clip)));
    sound.samples = make.get_future();
    sound.maker = std::jthread(std::move(make));
    return sound;
}

bool Loudspeaker::Device::Upload(Sound& sound) const {
    // The future is no longer valid once its samples were taken, and never was for a faulty clip.
    // The buffer tells the two apart.
    if (!sound.samples.valid()) return sound.buffer != 0;
    // Live sound does not hold up the frame. A recording waits in get() instead, so that its
    // result does not depend on the speed of the thread.
    if (!isRecording_ && sound.samples.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return false;
    const std::vector<int16_t> samples = sound.samples.get();
    alGenBuffers(1, &sound.buffer);
    alBufferData(sound.buffer, AL_FORMAT_STEREO16, samples.data(),
                 static_cast<ALsizei>(std::span(samples).size_bytes()), soundFramesPerSecond);
    return true;
}

void Loudspeaker::Device::Follow(Engine& engine) {
    if (alcGetCurrentContext() != context_) alcMakeContextCurrent(context_);
    // Each playback that still exists marks its channel again below; channels left unmarked are
    // removed.
    for (Channel& channel : channels_) channel.isWanted = false;
    engine.Get<ActiveList<AudioSource>>().Walk([&](AudioSource& source) {
        for (const auto& playback : source.Playbacks())
            if (playback.clip) Follow(source, playback, engine.clock.FrameUnscaledTime());
    });
    std::erase_if(channels_, [](const Channel& channel) {
        if (!channel.isWanted && channel.voice) alDeleteSources(1, &channel.voice);
        return !channel.isWanted;
    });
    // After the channels, because a voice that still uses the buffer would prevent its deletion.
    // Erasing an entry also waits for its thread.
    std::erase_if(sounds_, [](const auto& entry) {
        if (!entry.second.clip) alDeleteBuffers(1, &entry.second.buffer);
        return !entry.second.clip;
    });
}

void Loudspeaker::Device::Follow(AudioSource& source, const AudioSource::Playback& playback, double now) {
    auto channel = std::ranges::find_if(channels_, [&](const Channel& each) {
        return each.source == source.InstanceId() && each.playback == playback.id;
    });
    const bool isNew = channel == channels_.end();
    const float share = ShareHeard(source);
    if (isNew) {
        Sound& sound = SoundOf(*playback.clip);
        // No channel is added yet, so the next frame tries again.
        if (!Upload(sound)) return;
        // Added even if the voice is 0, so that an effect that was left out is not started late in
        // a following frame.
        channel = channels_.insert(channel, {source.InstanceId(), playback.id, MakeVoice(sound, playback, share, now)});
    }
    channel->isWanted = true;
    if (!channel->voice) return;
    // A volume that is negative or not a number gives silence, and one above 1 counts as 1: 1.5 at
    // a share of 0.5 gives 0.5.
    alSourcef(channel->voice, AL_GAIN, source.volume > 0 ? std::min(source.volume, 1.0f) * share : 0);
    alSourcei(channel->voice, AL_LOOPING, source.isLooping && !playback.isOnce);
    // Only once, after gain and looping are set. A voice that has finished is not started again
    // while its playback remains.
    if (isNew) alSourcePlay(channel->voice);
}

// Returns 0 for an effect that is left out. The start wraps around the clip's length: from 9.5 in
// a clip of 4 seconds, it begins at 1.5.
ALuint Loudspeaker::Device::MakeVoice(Sound& sound, const AudioSource::Playback& playback, float share,
                                      double now) const {
    if (playback.isOnce) {
        // A distant effect must not silence a near one.
        const bool isRepeated = now - sound.lastBegun < ShortestPause && share <= sound.lastShare;
        if (isRepeated || channels_.size() >= MostChannels) return 0;
        sound.lastBegun = now;
        sound.lastShare = share;
    }
    ALuint voice = 0;
    alGenSources(1, &voice);
    alSourcei(voice, AL_BUFFER, static_cast<ALint>(sound.buffer));
    alSourcei(voice, AL_DIRECT_CHANNELS_SOFT, AL_TRUE);  // the clip already is in stereo
    // Also if its samples were late, so that music does not lose its first bar.
    alSourcef(voice, AL_SEC_OFFSET, static_cast<float>(std::fmod(playback.from, playback.length)));
    return voice;
}

std::vector<int16_t> Loudspeaker::Device::Record(double seconds) {
    // The negated comparison also rejects a duration that is not a number.
    if (!isRecording_ || !(seconds > 0)) return {};
    const auto frames = static_cast<ALCsizei>(std::lround(seconds * soundFramesPerSecond));
    // Two samples per frame, left and right. Rendering is what moves a loopback device forward, so
    // successive calls continue the same sound.
    std::vector<int16_t> samples(2 * static_cast<size_t>(frames));
    alcRenderSamplesSOFT(device_.get(), samples.data(), frames);
    return samples;
}

Loudspeaker::Loudspeaker(Engine& engine) : engine_(engine) {}

// Defined below Device, because deleting one needs the complete class.
Loudspeaker::~Loudspeaker() = default;

bool Loudspeaker::Open(const LoudspeakerSettings& settings) {
    // A failed attempt counts as well, so the caller cannot try again.
    if (std::exchange(hasOpened_, true)) throw InvalidOperationException("The loudspeaker has already been opened.");
    try {
        device_ = std::make_unique<Device>(settings.isRecording);
    } catch (const InvalidOperationException& failure) {
        EngineConsole::Warning(failure.Message());
        return false;
    }
    // Registered only if a device was opened. The step captures this, so the Loudspeaker must
    // exist for as long as it runs.
    RunAfterStep(engine_, FrameSteps::FrameEnd, FrameSteps::Drawing, {"Sound", [this] { EndFrame(); }});
    return true;
}

void Loudspeaker::EndFrame() {
    if (!device_) return;
    if (device_->IsConnected()) return device_->Follow(engine_);
    // From here on EndFrame returns at once, so the warning appears a single time.
    device_.reset();
    EngineConsole::Warning("The loudspeaker is lost; the game goes on without sound");
}

void Loudspeaker::Prepare(const AudioClip& clip) {
    // Starts making the samples ahead of the first playback, which then need not wait for them.
    if (device_) device_->SoundOf(clip);
}

std::vector<int16_t> Loudspeaker::Record(double seconds) {
    return device_ ? device_->Record(seconds) : std::vector<int16_t>();
}

}  // namespace tessary::engine

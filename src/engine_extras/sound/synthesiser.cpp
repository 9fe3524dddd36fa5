/*
 * Renders a score by adding every note to one floating-point stereo buffer, then an optional echo,
 * and finally converting the sum to 16 bits. MakeSamples fixes this order: the echo needs the
 * complete mix, and the conversion applies the clip's volume and closing fade. The loops rely on
 * Score::Fault having passed, for instance on notes with a positive length. In a looping score,
 * sound beyond the end wraps round to the beginning.
 */
#include "engine_extras/sound/synthesiser.h"

#include <algorithm>
#include <numbers>
#include <random>

#include "engine_extras/sound/audio_clip.h"

namespace tessary::engine {
namespace {

// Holds the score by reference, so the score must outlive it. The random generator keeps its
// default seed, which makes noise repeatable. The size of sound_ is computed from frames_, which
// must therefore be declared first.
class Synthesiser {
public:
    explicit Synthesiser(const Score& score)
        : score_(score), frames_(static_cast<size_t>(std::lround(score.Length() * Rate))), sound_(2 * frames_) {}

    void AddVoice(const Voice& voice);
    void AddRoom();
    std::vector<int16_t> Samples() const;

private:
    static constexpr float Rate = soundFramesPerSecond, Turn = 2 * std::numbers::pi_v<float>;
    static constexpr float Silence = 0.001f, VibratoPerSecond = 5.5f;

    void AddNote(const Voice& voice, const Note& note, double start);
    /// Returns by how many periods the wave advances in one sample. The limit is one, regardless of the pitch.
    static float StepAt(const Voice& voice, const Note& note, float time, float length);

    const Score& score_;
    size_t frames_;
    std::vector<float> sound_;
    std::minstd_rand random_;
};

void Synthesiser::AddVoice(const Voice& voice) {
    // The millisecond of slack keeps rounding errors in the summed times from starting an extra
    // round.
    const double end = score_.NotesEnd() - 0.001;
    double start = 0;
    do {
        for (const Note& note : voice.notes.all) {
            // A rest only advances the time. In a loop of 8 beats, a voice of 6 plays once more
            // but starts only the notes of its first 2 beats.
            if (note.pitch > 0 && start < end) AddNote(voice, note, start);
            start += note.beats * score_.beat;
        }
    } while (score_.isLoop && start < end);
}

float Synthesiser::StepAt(const Voice& voice, const Note& note, float time, float length) {
    const float vibrato = voice.vibrato * std::min(1.0f, 3 * time) * std::sin(Turn * VibratoPerSecond * time);
    const float pitch = note.pitch + note.glide * std::min(1.0f, time / length) + vibrato;
    // Pitch 81 is 12 semitones above 69, so it gives 880 Hz, or about 0.02 periods a sample. The
    // limit keeps the phase in AddNote below 3 before it wraps.
    return std::min(1.0f, 440 * std::exp2((pitch - 69) / 12) / Rate);
}

void Synthesiser::AddNote(const Voice& voice, const Note& note, double start) {
    // The loudness falls to 1/e in each decay time, so it reaches Silence after about 6.9 of them.
    const float length = note.beats * score_.beat, fade = std::exp(-1 / (voice.decay * Rate));
    // Panning only lowers the far side: 0.5 gives left 0.5 and right 1.
    const float left = std::min(1.0f, 1 - voice.pan), right = std::min(1.0f, 1 + voice.pan);
    const bool isSteady = note.glide == 0 && voice.vibrato == 0;
    const auto first = static_cast<size_t>(std::lround(start * Rate));

    float phase = 0, step = 0, fall = 1, chance = 1;
    for (size_t i = 0; (score_.isLoop || first + i < frames_) && fall > Silence; ++i, fall *= fade) {
        // This is 1 at the end of the note and 0 when the release is over; above 1 it is capped
        // below, so the release is a straight fade.
        const float time = i / Rate, toEnd = (length + voice.release - time) / voice.release;
        if (toEnd <= 0) break;
        if (i == 0 || !isSteady) step = StepAt(voice, note, time, length);

        // The modulation weakens along with the loudness, so a bright note grows purer as it
        // fades.
        float wave = std::sin(Turn * phase + voice.brightness * fall * std::sin(Turn * voice.ratio * phase));
        if (voice.wave == Wave::Noise) wave *= chance;
        wave *= voice.volume * note.volume * fall * std::min(1.0f, time / voice.attack) * std::min(1.0f, toEnd);
        float* const frame = &sound_[2 * ((first + i) % frames_)];
        frame[0] += wave * left;
        frame[1] += wave * right;

        const float next = phase + step;
        // Noise is a sine whose periods each get a random factor from -1 to 1. The test uses the
        // phase before it wraps, so the step from 1.9 to 2.1 counts as a new period.
        if (static_cast<int>(next) != static_cast<int>(phase)) chance = static_cast<float>(random_()) / (1 << 30) - 1;
        phase = next < 2 ? next : next - 2;  // wraps after two periods, so that a ratio of 1.5 has no discontinuity
    }
}

// Eight delay lines feed each other. Subtracting a quarter of their sum mixes them without
// changing the total energy, the factor 0.8 makes the echo die away, and the averaging in soft
// dulls it with each round.
void Synthesiser::AddRoom() {
    struct Echo {
        explicit Echo(size_t frames) : line(frames) {}
        std::vector<float> line;
        size_t oldest = 0;
        float soft = 0;
    };
    // Prime lengths, so that the echoes never coincide. They alternate between left and right.
    std::array echoes{Echo(1117), Echo(1259), Echo(1433), Echo(1613), Echo(1811), Echo(2039), Echo(2293), Echo(2579)};

    // A loop is rendered twice, so that its end echoes in its beginning.
    for (int pass = score_.isLoop ? 0 : 1; pass < 2; ++pass) {
        for (size_t i = 0; i < frames_; ++i) {
            float* const frame = &sound_[2 * i];
            const float dry[] = {frame[0], frame[1]};
            float sum = 0;
            // The sum needs all eight outputs before any line is overwritten.
            for (Echo& echo : echoes) sum += echo.soft += 0.5f * (echo.line[echo.oldest] - echo.soft);
            for (size_t side = 0; Echo & echo : echoes) {
                echo.line[echo.oldest] = dry[side] + 0.8f * (echo.soft - sum / 4);
                if (++echo.oldest == echo.line.size()) echo.oldest = 0;
                // The first pass of a loop only fills the lines and leaves the sound dry for the
                // second.
                if (pass == 1) frame[side] += score_.room * echo.soft;
                side = 1 - side;
            }
        }
    }
}

std::vector<int16_t> Synthesiser::Samples() const {
    const double length = score_.Length();
    std::vector<int16_t> samples(sound_.size());
    for (size_t i = 0; i < sound_.size(); ++i) {
        const double toEnd = length - static_cast<double>(i / 2) / Rate;
        // Without a loop, the last 0.4 s fade out: 0.2 s before the end the factor is 0.5.
        const double value = sound_[i] * score_.volume * (score_.isLoop ? 1 : std::min(1.0, toEnd / Score::Tail));
        if (!std::isnan(value)) samples[i] = static_cast<int16_t>(std::lround(32767 * std::clamp(value, -1.0, 1.0)));
    }
    return samples;
}

}  // namespace

std::vector<int16_t> MakeSamples(const Score& score, const std::stop_token& stop) {
    if (!score.Fault().empty()) return {};
    Synthesiser synthesiser(score);
    for (const Voice& voice : score.voices) {
        synthesiser.AddVoice(voice);
        // Checked between voices, so the voice in progress is always finished first.
        if (stop.stop_requested()) return {};
    }
    if (score.room > 0) synthesiser.AddRoom();
    return synthesiser.Samples();
}

}  // namespace tessary::engine

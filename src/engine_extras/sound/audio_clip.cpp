/*
 * Reads the notes of a clip from their compact text, works out how long the score lasts and
 * rejects scores that cannot be rendered. Lengths build up from Notes::Beats through NotesEnd to
 * Length, and Fault tests them together with the envelope times. AudioClip runs Fault after
 * loading, so a bad clip fails as content instead of reaching the synthesiser.
 */
#include "engine_extras/sound/audio_clip.h"

#include "engine/describe.h"

namespace tessary::engine {

void Notes::Load(const Json& json, const ContentReader&) {
    // The order of the numbers in a written note. Those left out keep their defaults: "71,1,.8"
    // sets pitch, beats and volume, and glide stays 0.
    constexpr float Note::*members[] = {&Note::pitch, &Note::beats, &Note::volume, &Note::glide};
    std::string text;
    ReadJson(json, text);
    all.clear();
    for (const std::string_view written : Split(text, ' ')) {
        if (written.empty()) continue;
        Note& note = all.emplace_back();
        size_t count = 0;
        for (const std::string_view number : Split(written, ',')) {
            const std::optional<float> value = ParseFloat(number);
            // The count is tested before it is used as an index, so a fifth number throws.
            if (!value || !std::isfinite(*value) || count == std::size(members))
                throw ContentException(Format("\"{0}\" is not a note", written));
            note.*members[count++] = *value;
        }
    }
}

double Notes::Beats() const {
    double sum = 0;
    for (const Note& note : all) sum += note.beats;
    return sum;
}

const ClassInfo& Voice::Class() {
    static const ClassInfo info = Describe<Voice>("OrvelEngine.Voice")
                                      .Field<&Voice::wave>("wave")
                                      .Field<&Voice::volume>("volume")
                                      .Field<&Voice::pan>("pan")
                                      .Field<&Voice::attack>("attack")
                                      .Field<&Voice::decay>("decay")
                                      .Field<&Voice::release>("release")
                                      .Field<&Voice::ratio>("ratio")
                                      .Field<&Voice::brightness>("brightness")
                                      .Field<&Voice::vibrato>("vibrato")
                                      .Field<&Voice::notes>("notes");
    return info;
}

// The longest voice decides. With a beat of 0.5 s, voices of 8 and 6 beats end at 4 s.
double Score::NotesEnd() const {
    double beats = 0;
    for (const Voice& voice : voices) beats = std::max(beats, voice.notes.Beats());
    return beats * beat;
}

// The comparisons are negated so that NaN, which compares false with everything, counts as a fault
// too.
std::string_view Score::Fault() const {
    constexpr float shortestNote = 0.001f;
    if (!(NotesEnd() > 0)) return "it has no notes";
    if (!(Length() <= Longest)) return "it is too long";
    for (const Voice& voice : voices) {
        // A looping score repeats each voice until the time is filled, which would never finish if
        // its notes did not advance the time.
        if (voice.notes.all.empty()) return "a voice has no notes";
        if (!(voice.attack > 0 && voice.decay > 0 && voice.release > 0 && voice.release <= Longest))
            return "attack, decay and release must take some time";
        for (const Note& note : voice.notes.all)
            if (!(note.beats * beat >= shortestNote)) return "a note has no length";
    }
    return {};
}

const ClassInfo& AudioClip::Class() {
    static const ClassInfo info = Describe<AudioClip, Asset>("OrvelEngine.AudioClip")
                                      .Field<&AudioClip::beat>("beat")
                                      .Field<&AudioClip::volume>("volume")
                                      .Field<&AudioClip::room>("room")
                                      .Field<&AudioClip::isLoop>("isLoop")
                                      .Field<&AudioClip::voices>("voices");
    return info;
}

void AudioClip::OnAfterDeserialize() {
    if (const std::string_view fault = Fault(); !fault.empty()) throw ContentException(std::string(fault));
}

}  // namespace tessary::engine

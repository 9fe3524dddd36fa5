#pragma once

#include <vector>

#include "engine/value_type.h"

/// An audio clip is a score for a small synthesiser (see synthesiser.h), not a recording. Times are in seconds.
namespace tessary::engine {

TESSARY_ENUM(Wave, int32_t, Sine, Noise)

struct Note {
    float pitch = 0;  ///< in semitones; 69 is 440 Hz, and 0 is a rest
    float beats = 1, volume = 1;
    float glide = 0;  ///< semitones by which the pitch rises until the end of the note
};

/// A list of notes. In a content file it is one text, in which each note has up to four numbers: "69,2 71,1,.8 0,3".
struct Notes {
    void Load(const Json& json, const ContentReader& reader);
    void CopyFrom(const Notes& other, const ObjectMap&) { all = other.all; }
    double Beats() const;

    std::vector<Note> all;
};

struct Voice {
    static const ClassInfo& Class();

    Wave wave = Wave::Sine;
    float volume = 0.5f, pan = 0;
    float attack = 0.005f, decay = 0.3f, release = 0.1f;
    float ratio = 1, brightness = 0;  ///< frequency, in multiples of 0.5, and depth of the frequency modulation
    float vibrato = 0;                ///< in semitones
    Notes notes;
};

/// A clip as a plain value, which another thread can copy.
struct Score {
    static constexpr double Tail = 0.4;     ///< how long a clip without a loop sounds after its last note
    static constexpr double Longest = 600;  ///< a longer clip is invalid

    double NotesEnd() const;
    double Length() const { return NotesEnd() + (isLoop ? 0 : Tail); }
    /// Returns why the score cannot be played, or an empty text if it can.
    std::string_view Fault() const;

    float beat = 1, volume = 1;
    float room = 0;       ///< the volume of the echo
    bool isLoop = false;  ///< shorter voices repeat, and sound beyond the end continues at the beginning
    std::vector<Voice> voices;
};

struct AudioClip : Asset, Score {
    static const ClassInfo& Class();
    void OnAfterDeserialize();
};

}  // namespace tessary::engine

#pragma once

#include <vector>

#include "engine/value_type.h"

/// An audio clip is a score for a small synthesiser (see synthesiser.h), not a recording. Times are in seconds.
namespace tessary::engine {

TESSARY_ENUM(Wave, int32_t, Sine, Noise)

struct Note {
    float pitch = 0;  ///< in semitones; 69 is 440 Hz, 0 a rest
    float beats = 1, volume = 1;
    float glide = 0;  ///< semitones by which it rises until its end
};

/// In a content file one text, in which each note has up to four numbers: "69,2 71,1,.8 0,3".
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
    float ratio = 1, brightness = 0;  ///< of the overtone that bends the wave: its frequency, in halves, and its depth
    float vibrato = 0;                ///< in semitones
    Notes notes;
};

/// A clip as a plain value, which another thread can take along.
struct Score {
    static constexpr double Tail = 0.4;     ///< what is no loop rings for so long behind its last note
    static constexpr double Longest = 600;  ///< a clip that is longer counts as faulty

    double NotesEnd() const;
    double Length() const { return NotesEnd() + (isLoop ? 0 : Tail); }
    /// Why it cannot be played; empty when it can.
    std::string_view Fault() const;

    float beat = 1, volume = 1;
    float room = 0;       ///< how much of the echo is heard
    bool isLoop = false;  ///< shorter voices begin again, and what rings beyond the end sounds at the beginning
    std::vector<Voice> voices;
};

struct AudioClip : Asset, Score {
    static const ClassInfo& Class();
    void OnAfterDeserialize();
};

}  // namespace tessary::engine

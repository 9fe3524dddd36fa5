#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/object.h"
#include "foundation/event.h"
#include "foundation/vectors.h"

namespace tessary::engine {

class Dialogue;

/// Plays sequences for its Dialogue. A sequence is a list of commands separated by ";", each with an optional
/// "@seconds" delay from the start of the sequence:
///
///     Fade(stay,1)  Fade(unstay,1)   the screen goes dark, or clear again, in so many seconds
///     SetVariable(Alert,Hello)       a number, true, false or else a text
///     ShowAlert(4.5)                 the variable "Alert", for so many seconds
///     Camera(OTS Left,Vivi,1)        glides to look at that object, else at the speaker, over the listener's shoulder:
///                                    this one, unless the camera is already on the other side
///     Continue()  None()
///
/// Commands run after the routines of a frame, never inside Play. An invalid command is reported to the console and
/// skipped.
class Sequencer {
public:
    Sequencer(Engine& engine, Dialogue& dialogue);

    enum class Owner { Game, Line };
    void Play(std::string_view script, Owner owner);
    /// Drops the waiting commands of an owner.
    void Cancel(Owner owner);
    /// Drops all commands, and ends the fade and the alert.
    void Reset();
    void ReleaseCamera() { glide_.reset(); }
    /// Whether an alert is visible or waiting for its time.
    bool HasAlert() const;

    Event<float, float> onFade;                ///< the target darkness from 0 to 1, and the duration in seconds
    Event<const std::string&, float> onAlert;  ///< the text and the duration in seconds

private:
    struct Command {
        void (Sequencer::*run)(std::string_view arguments);
        std::string text, arguments;
        double due;
        Owner owner;
    };
    struct Shot {
        Vector3 eye, aim;
    };
    struct Glide {
        Shot from, to;
        float seconds, progress = 0;
    };
    Command Parse(std::string_view text, Owner owner) const;
    void Advance();
    void MoveCamera();

    void Fade(std::string_view arguments);
    void SetVariable(std::string_view arguments);
    void ShowAlert(std::string_view arguments);
    void Aim(std::string_view arguments);
    void Continue(std::string_view arguments);
    void None(std::string_view) {}

    Engine& engine_;
    Dialogue& dialogue_;
    std::vector<Command> waiting_, due_;  ///< sorted by time, the next one first
    std::optional<Glide> glide_;
    double alertEnd_ = 0;
};

}  // namespace tessary::engine

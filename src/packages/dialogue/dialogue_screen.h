#pragma once

#include <string>

#include "engine/component.h"
#include "foundation/vectors.h"

/// What the player sees of the engine's Dialogue. These components stand on a canvas, which stays active, and find
/// their elements below it by paths; the defaults are those of screens/Client. What is not there is left out.
namespace tessary::engine {

struct Image;

/// The conversation: "Speech" with "Speaker", "Text" and "Portrait/Face", and the buttons "Response 1" and so on, each
/// with its "Text". A line without responses has one button, to go on.
class SpeechPanel : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;

    std::string panel = "Dialogue";
    std::string covered = "mobileCanvas";  ///< hidden during a conversation
    std::string continueText = "Continue";

private:
    std::string ResponsePath(size_t index) const;
    void Show();
    void Cover(bool isCovered);

    Ref<SceneObject> hidden_;
};

/// The quest that is under way: "Text_Title" and "Text_Value" on a plate, which is hidden without one.
class QuestTracker : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;
    void OnEnabled() override { Show(); }
    void OnDisabled() override { Show(); }  ///< hides it, as for a battle

    std::string plate = "mobileCanvas/Quest Tracker";

private:
    void Show();
};

/// The alerts and fades of sequences. The veil is an element of its own, on top of all others.
class SequenceScreen : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;

    std::string alert = "Alert";
    Color veilColor{0.184f, 0.227f, 0.4f, 1};

private:
    Routine ShowAlert(std::string text, float seconds);
    Routine Fade(float darkness, float seconds);
    Image& Veil();

    Ref<Image> veil_;
    RoutineHandle alerting_, fading_;
};

}  // namespace tessary::engine

#pragma once

#include <string>

#include "engine/component.h"
#include "foundation/vectors.h"

/// The UI components that display the engine's Dialogue. Put them on a canvas that stays active. They find their
/// elements below it by path, and skip any that are missing. The default paths are those of screens/Client.
namespace tessary::engine {

struct Image;

/// Shows the conversation. It uses the element "Speech" with "Speaker", "Text" and "Portrait/Face", and the buttons
/// "Response 1" and so on, each with its "Text". A line without responses has a single button to continue.
class SpeechPanel : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;

    std::string panel = "Dialogue";
    std::string covered = "mobileCanvas";  ///< the element that is hidden during a conversation
    std::string continueText = "Continue";

private:
    std::string ResponsePath(size_t index) const;
    void Show();
    void Cover(bool isCovered);

    Ref<SceneObject> hidden_;
};

/// Shows the active quest in "Text_Title" and "Text_Value" on a plate. The plate is hidden if there is no such quest.
class QuestTracker : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;
    void OnEnabled() override { Show(); }
    void OnDisabled() override { Show(); }  ///< hides the plate, for example during a battle

    std::string plate = "mobileCanvas/Quest Tracker";

private:
    void Show();
};

/// Shows the alerts and fades of sequences. The veil is a separate element on top of all others.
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

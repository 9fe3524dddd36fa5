#include "packages/dialogue/dialogue_screen.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/elements.h"
#include "engine_extras/screen/event_system.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/sprite.h"
#include "engine_extras/screen/text_label.h"
#include "packages/dialogue/conversation.h"
#include "packages/dialogue/dialogue.h"
#include "packages/dialogue/dialogue_database.h"
#include "packages/dialogue/sequencer.h"

namespace tessary::engine {
namespace {

Ref<SceneObject> ElementAt(const Component& canvas, const std::string& path) {
    const Ref<Transform> found = canvas.GetTransform().Find(path);
    return found ? &found->GetObject() : nullptr;
}

template <class T>
Ref<T> PartAt(const Component& canvas, const std::string& path) {
    const Ref<SceneObject> element = ElementAt(canvas, path);
    return element ? element->Get<T>() : nullptr;
}

void ShowElement(const Component& canvas, const std::string& path, bool isShown) {
    if (const Ref<SceneObject> element = ElementAt(canvas, path)) element->SetActive(isShown);
}

void WriteElement(const Component& canvas, const std::string& path, const std::string& text) {
    if (const Ref<TextLabel> label = PartAt<TextLabel>(canvas, path)) label->text = text;
}

}  // namespace

const ClassInfo& SpeechPanel::Class() {
    static const ClassInfo info = Describe<SpeechPanel, Component>("OrvelEngine.SpeechPanel")
                                      .Field<&SpeechPanel::panel>("panel")
                                      .Field<&SpeechPanel::covered>("covered")
                                      .Field<&SpeechPanel::continueText>("continueText");
    return info;
}

void SpeechPanel::OnWake() {
    Dialogue& dialogue = GetEngine().Get<Dialogue>();
    Listen(dialogue.onSpeechChanged, [this] { Show(); });
    for (size_t i = 0; const Ref<Button> button = PartAt<Button>(*this, ResponsePath(i)); ++i) {
        Listen(button->onClicked, [&dialogue, i] {
            if (dialogue.GetSpeech().responses.empty()) {
                dialogue.Continue();
            } else {
                dialogue.Respond(i);
            }
        });
    }
    Show();
}

std::string SpeechPanel::ResponsePath(size_t index) const { return Format("{0}/Response {1}", panel, index + 1); }

void SpeechPanel::Show() {
    const Dialogue::Speech& speech = GetEngine().Get<Dialogue>().GetSpeech();
    const bool isTalking = static_cast<bool>(speech.conversation);
    Cover(isTalking);
    ShowElement(*this, panel, isTalking);
    if (!isTalking) return;

    WriteElement(*this, panel + "/Speech/Speaker", speech.conversation->speaker);
    WriteElement(*this, panel + "/Speech/Text", speech.text);
    if (const Ref<Image> face = PartAt<Image>(*this, panel + "/Speech/Portrait/Face"))
        face->sprite = speech.conversation->portrait;
    const std::vector<std::string> texts = speech.responses.empty() ? std::vector{continueText} : speech.responses;
    size_t i = 0;
    for (; ElementAt(*this, ResponsePath(i)); ++i) {
        ShowElement(*this, ResponsePath(i), i < texts.size());
        if (i < texts.size()) WriteElement(*this, ResponsePath(i) + "/Text", texts[i]);
        if (const Ref<Button> button = PartAt<Button>(*this, ResponsePath(i))) button->Renew();
    }
    if (i < texts.size()) EngineConsole::Warning(Format("There is no button for the response \"{0}\"", texts[i]));
    if (const Ref<EventSystem> events = EventSystem::Current(GetEngine()))
        events->Reach(PartAt<Button>(*this, ResponsePath(0)));  // so that Enter gives the first answer
}

void SpeechPanel::Cover(bool isCovered) {
    if (!isCovered) {
        if (const Ref<SceneObject> hidden = std::exchange(hidden_, {})) hidden->SetActive(true);
    } else if (const Ref<SceneObject> element = ElementAt(*this, covered); element && element->IsActiveSelf()) {
        hidden_ = element;
        element->SetActive(false);
    }
}

const ClassInfo& QuestTracker::Class() {
    static const ClassInfo info =
        Describe<QuestTracker, Component>("OrvelEngine.QuestTracker").Field<&QuestTracker::plate>("plate");
    return info;
}

void QuestTracker::OnWake() {
    Dialogue& dialogue = GetEngine().Get<Dialogue>();
    Listen(dialogue.onRefresh, [this] { Show(); });
    Listen(dialogue.onVariableChanged, [this](const std::string&, const LuaValue&) { Show(); });
}

void QuestTracker::Show() {
    const Dialogue& dialogue = GetEngine().Get<Dialogue>();
    const Quest* const quest = IsActive() ? dialogue.TrackedQuest() : nullptr;
    ShowElement(*this, plate, quest != nullptr);
    if (!quest) return;
    WriteElement(*this, plate + "/Text_Title", quest->title);
    WriteElement(*this, plate + "/Text_Value", dialogue.Fill(quest->description));
}

const ClassInfo& SequenceScreen::Class() {
    static const ClassInfo info = Describe<SequenceScreen, Component>("OrvelEngine.SequenceScreen")
                                      .Field<&SequenceScreen::alert>("alert")
                                      .Field<&SequenceScreen::veilColor>("veilColor");
    return info;
}

void SequenceScreen::OnWake() {
    Sequencer& sequencer = GetEngine().Get<Dialogue>().GetSequencer();
    Listen(sequencer.onAlert, [this](const std::string& text, float seconds) {
        alerting_.Stop();
        if (IsActive()) alerting_ = StartRoutine(ShowAlert(text, seconds));
    });
    Listen(sequencer.onFade, [this](float darkness, float seconds) {
        fading_.Stop();
        if (IsActive()) fading_ = StartRoutine(Fade(darkness, seconds));
    });
}

Routine SequenceScreen::ShowAlert(std::string text, float seconds) {
    WriteElement(*this, alert, text);
    ShowElement(*this, alert, true);
    if (seconds > 0) co_await Seconds(seconds);
    ShowElement(*this, alert, false);
}

Routine SequenceScreen::Fade(float darkness, float seconds) {
    const float from = Veil().color.a;
    Veil().GetObject().SetActive(true);
    for (float passed = 0; passed < seconds; passed += GetEngine().clock.DeltaTime()) {
        Veil().color.a = glm::mix(from, darkness, passed / seconds);
        co_await NextFrame();
    }
    Veil().color.a = darkness;
    Veil().GetObject().SetActive(darkness > 0);
}

Image& SequenceScreen::Veil() {
    if (veil_) return *veil_;
    SceneObject& object = GetEngine().Create("Veil");
    object.GetTransform().SetParent(GetTransform(), Transform::Keep::LocalValues);
    object.Add<Rectangle>().size = {4000, 4000};
    veil_ = object.Add<Image>();
    veil_->color = {veilColor.r, veilColor.g, veilColor.b, 0};
    return *veil_;
}

}  // namespace tessary::engine

#include "packages/dialogue/dialogue_system.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "packages/dialogue/dialogue.h"
#include "packages/dialogue/dialogue_database.h"

namespace tessary::engine {

const ClassInfo& DialogueSystem::Class() {
    static const ClassInfo info = Describe<DialogueSystem, Component>("OrvelEngine.DialogueSystem")
                                      .ExecutionOrder(-50)  // before components that use variables when they wake
                                      .Field<&DialogueSystem::database>("database")
                                      .Field<&DialogueSystem::onStarted>("onStarted")
                                      .Field<&DialogueSystem::onEnded>("onEnded");
    return info;
}

void DialogueSystem::OnWake() {
    Dialogue& dialogue = GetEngine().Get<Dialogue>();
    Listen(dialogue.onStarted, [this](const Ref<Transform>& actor) { onStarted.Raise(actor); });
    Listen(dialogue.onEnded, [this](const Ref<Transform>& actor) { onEnded.Raise(actor); });
    dialogue.Use(database);
}

void DialogueSystem::OnDisabled() { GetEngine().Get<Dialogue>().EndConversation(); }

const ClassInfo& QuestIndicator::Class() {
    static const ClassInfo info = Describe<QuestIndicator, Component>("OrvelEngine.QuestIndicator")
                                      .Field<&QuestIndicator::condition>("condition")
                                      .Field<&QuestIndicator::sign>("sign");
    return info;
}

void QuestIndicator::OnStart() {
    Dialogue& dialogue = GetEngine().Get<Dialogue>();
    Listen(dialogue.onRefresh, [this] { isStale_ = true; });
    Listen(dialogue.onStarted, [this](const Ref<Transform>&) { isStale_ = true; });
}

// Delayed, so that the script that changed a quest has ended and the game has registered its functions.
void QuestIndicator::OnLateUpdate() {
    if (!std::exchange(isStale_, false)) return;
    Dialogue& dialogue = GetEngine().Get<Dialogue>();
    const bool isShown = dialogue.GetSpeech().actor != GetTransform() && dialogue.Holds(condition);
    if (sign) sign->SetActive(isShown);
}

}  // namespace tessary::engine

#pragma once

#include "engine/component.h"
#include "engine/stored_event.h"

namespace tessary::engine {

struct DialogueDatabase;

/// Connects a scene to the engine's Dialogue: it selects the database, and lets content listen to conversations.
class DialogueSystem : public Component {
public:
    static const ClassInfo& Class();
    void OnWake() override;
    void OnDisabled() override;  ///< ends the conversation

    Ref<DialogueDatabase> database;
    StoredEvent<Ref<Transform>> onStarted, onEnded;  ///< the argument is the actor of the conversation
};

/// Shows a sign, such as the mark above a head, while a condition holds and its own object does not speak. It checks on
/// each tracker refresh and when a conversation starts.
class QuestIndicator : public Component {
public:
    static const ClassInfo& Class();
    void OnStart() override;
    void OnLateUpdate() override;

    std::string condition;
    Ref<SceneObject> sign;

private:
    bool isStale_ = true;
};

}  // namespace tessary::engine

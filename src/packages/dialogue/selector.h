#pragma once

#include "engine/component.h"
#include "engine/stored_event.h"

namespace tessary::engine {

struct Conversation;

/// Marks an object that the player can talk to.
class Usable : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnDisabled() override;

    Ref<Conversation> conversation;

private:
    ListPlace listPlace_;
};

/// Selects the nearest usable object in range, or none during a conversation. Put it on the player's object.
class Selector : public Component {
public:
    static const ClassInfo& Class();
    void OnUpdate() override;
    void OnDisabled() override;

    const Ref<Usable>& Selection() const { return selection_; }
    /// Starts the conversation of the selected object.
    void UseSelection();

    float range = 3;
    Ref<SceneObject> prompt;  ///< the button that calls UseSelection; shown while an object is selected

private:
    void Select(const Ref<Usable>& usable);

    Ref<Usable> selection_;
};

}  // namespace tessary::engine

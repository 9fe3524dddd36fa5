/*
 * Usable components keep themselves in a list shared through the engine while they are enabled,
 * and the selector walks that list on each update. Both the search and the disabling of the
 * selector end in Select, which stores the choice and switches the prompt. UseSelection hands the
 * stored choice to Dialogue.
 */
#include "packages/dialogue/selector.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "packages/dialogue/conversation.h"
#include "packages/dialogue/dialogue.h"

namespace tessary::engine {

const ClassInfo& Usable::Class() {
    static const ClassInfo info =
        Describe<Usable, Component>("OrvelEngine.Usable").Field<&Usable::conversation>("conversation");
    return info;
}

void Usable::OnEnabled() { GetEngine().Get<ActiveList<Usable>>().Add(*this, listPlace_); }

void Usable::OnDisabled() { GetEngine().Get<ActiveList<Usable>>().Remove(listPlace_); }

const ClassInfo& Selector::Class() {
    static const ClassInfo info = Describe<Selector, Component>("OrvelEngine.Selector")
                                      .Field<&Selector::range>("range")
                                      .Field<&Selector::prompt>("prompt")
                                      .Method<&Selector::UseSelection>("UseSelection");
    return info;
}

void Selector::OnUpdate() {
    const Dialogue* const dialogue = GetEngine().Find<Dialogue>();
    if (dialogue && dialogue->IsTalking()) return Select({});
    const Vector3 here = GetTransform().Position();
    Ref<Usable> nearest;
    float least = range;
    GetEngine().Get<ActiveList<Usable>>().Walk([&](Usable& usable) {
        const float distance = glm::distance(here, usable.GetTransform().Position());
        // Since least starts at range, one comparison covers both the limit and the search. With a
        // range of 3 and objects at 2.5 and 1.8, the second one wins. At equal distances the later
        // one in the walk wins.
        if (distance <= least) {
            nearest = usable;
            least = distance;
        }
    });
    Select(nearest);
}

void Selector::OnDisabled() { Select({}); }

void Selector::UseSelection() {
    // The object was chosen in an earlier update and may have become inactive since.
    if (!selection_ || !selection_->IsActive()) return;
    GetEngine().Get<Dialogue>().StartConversation(selection_->conversation, selection_->GetTransform(), GetTransform());
}

void Selector::Select(const Ref<Usable>& usable) {
    // Update the prompt only after a change, so that the game can hide it in between.
    const bool isNew = usable.InstanceId() != selection_.InstanceId();
    selection_ = usable;
    if (isNew && prompt) prompt->SetActive(static_cast<bool>(usable));
}

}  // namespace tessary::engine

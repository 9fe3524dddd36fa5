/*
 * Puts short messages on the screen in two ways. Floating lines are cloned from a template: Notify
 * removes the line shown before, creates a new one and hands it to a routine that fades it in and
 * out and finally destroys it. Title panels are not cloned but reused: they are hidden, refilled
 * and shown again. A separate component switches the tagged hand buttons.
 */
#include "game/screen/notifications.h"

#include "engine/describe.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/text_label.h"
#include "game/find.h"
#include "game/screen/effects.h"

namespace tessary::game {

using engine::Ref;
using engine::SceneObject;

const engine::ClassInfo& Notifications::Class() {
    static const engine::ClassInfo info = engine::Describe<Notifications, Component>("Notifications")
                                              .Field<&Notifications::lineTemplate>("lineTemplate")
                                              .Method<&Notifications::Notify>("Notify", "text");
    return info;
}

void Notifications::Notify(const std::string& text) {
    if (!lineTemplate || !IsActive()) return;
    // Must be read before the old line is destroyed and replaced, since it decides whether the new
    // one skips its fade-in.
    const bool isReplacement = static_cast<bool>(line_);
    // Comes before the check for an empty text, so that such a text still clears the screen.
    Destroy(line_);
    if (text.empty()) return;
    line_ = Instantiate(lineTemplate, {.parent = GetTransform()});
    SetText(line_, ToValidUtf8(text));
    line_->SetActive(true);
    StartRoutine(Float(line_, isReplacement));
    PlaySound(GetObject(), "SFX/notice");
}

// Keeps its own reference to the line, because line_ may already refer to a newer one when a wait
// ends. The loops test the components in each pass, since Notify can destroy the line in between.
engine::Routine Notifications::Float(Ref<SceneObject> line, bool isReplacement) {
    constexpr Vector3 start(0, -240, 0), end(0, -250, 0);
    constexpr float travelSeconds = 0.3f;
    const Ref<engine::Rectangle> rectangle = line->Get<engine::Rectangle>();
    const Ref<engine::TextLabel> label = line->Get<engine::TextLabel>();
    const engine::Clock& clock = GetEngine().clock;
    // A replacement appears at once. Otherwise, a key that is pressed again and again would keep its answer invisible.
    for (Motion in(isReplacement ? 0 : travelSeconds); rectangle && label && in.Advance(clock.DeltaTime());) {
        // Halfway, at a share of 0.5, the line is at y -245 with half its opacity.
        rectangle->anchoredPosition = glm::mix(start, end, in.Share());
        label->color.a = label->outline.a = in.Share();
        co_await engine::NextFrame();
    }
    co_await engine::Seconds(label && label->text.size() >= 30 ? 3 : 1);
    for (Motion out(travelSeconds); label && out.Advance(clock.DeltaTime());) {
        label->color.a = label->outline.a = 1 - out.Share();
        co_await engine::NextFrame();
    }
    Destroy(line);
}

const engine::ClassInfo& NotificationManager::Class() {
    using Self = NotificationManager;
    static const engine::ClassInfo info =
        engine::Describe<Self, Component>("NotificationManager")
            .Method<&Self::ShowNotification>("ShowNotification", "type", "title", "info", "seconds")
            .Method<&Self::ShowRandomNotif>("ShowRandomNotif");
    return info;
}

void NotificationManager::ShowNotification(const std::string& type, const std::string& title, const std::string& info,
                                           float seconds) {
    const Ref<SceneObject> panel = ChildAt(GetObject(), type == "quest" ? "QuestNotif" : "ItemNotif");
    // Hidden first, so that the last call switches the panel on anew even if an older notification
    // is still up.
    Show(panel, false);
    // The duration is not timed here but becomes the panel's delay before its second movement.
    if (const auto slide = PartOf<RectTransformLerp>(panel)) slide->delayBeforeSecondLerp = seconds;
    if (const auto rectangle = PartOf<engine::Rectangle>(panel)) rectangle->anchoredPosition = {0, -450, 0};
    SetText(ChildAt(panel, "Text_Value"), ToValidUtf8(info));
    SetText(ChildAt(panel, "Text_Title"), title);
    Show(panel, true);
}

void NotificationManager::ShowRandomNotif() {
    ShowNotification("item", "Title number 1", "data for the notification", 3);
}

const engine::ClassInfo& GvlUsableManager::Class() {
    static const engine::ClassInfo info =
        engine::Describe<GvlUsableManager, Component>("GvlUsableManager")
            .Method<&GvlUsableManager::SetHandButtonActive>("SetHandButtonActive", "isActive");
    return info;
}

void GvlUsableManager::SetHandButtonActive(bool isActive) {
    // Inactive buttons are included, as otherwise a hidden one would not be found and could not be
    // shown again.
    for (const auto& button : GetEngine().scenes.FindByTag("HandButton", engine::Inactive::Include))
        Show(button, isActive);
}

}  // namespace tessary::game

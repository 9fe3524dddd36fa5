#pragma once

#include <string>

#include "engine/scene_object.h"

/// Components that show short messages to the local player. A scene has one of each.
namespace tessary::game {

/// Shows a line of text that floats in, stays for a second, or for three if it is long, and fades out. The next line
/// replaces it.
class Notifications : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    /// An empty text only removes the last line.
    void Notify(const std::string& text);

    engine::Ref<engine::SceneObject> lineTemplate;  ///< a rectangle with a label

private:
    engine::Routine Float(engine::Ref<engine::SceneObject> line, bool isReplacement);

    engine::Ref<engine::SceneObject> line_;
};

/// Shows the panels "ItemNotif" and "QuestNotif" below its object, which slide in with a title and a text.
class NotificationManager : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    /// Uses the quest panel for the type "quest", and the item panel for any other type. Replaces the panel's last
    /// notification.
    void ShowNotification(const std::string& type, const std::string& title, const std::string& info, float seconds);
    void ShowRandomNotif();
};

class GvlUsableManager : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    /// Shows or hides all objects with the tag "HandButton".
    void SetHandButtonActive(bool isActive);
};

}  // namespace tessary::game

#pragma once

#include <string>

#include "engine/scene_object.h"

/// Components that show short messages to the local player. A scene has one of each.
namespace tessary::game {

/// Lines of text that float in, stay a second and fade.
class Notifications : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    void Notify(const std::string& text);

    engine::Ref<engine::SceneObject> lineTemplate;  ///< a rectangle with a label

private:
    engine::Routine Float(engine::Ref<engine::SceneObject> line);
};

/// The panels "ItemNotif" and "QuestNotif" below it, which slide in with a title and a text.
class NotificationManager : public engine::Component {
public:
    static const engine::ClassInfo& Class();

    /// The type "quest" takes the quest panel, any other the item panel. It replaces what that panel shows.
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

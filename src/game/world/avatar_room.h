#pragma once

#include <vector>

#include "engine/scene_object.h"
#include "engine_extras/screen/controls.h"

namespace tessary::engine {
class Animator;
class Camera;
struct CanvasGroup;
class ParticleSystem;
}  // namespace tessary::engine

/// The components of the scene Avatars, in which a player views the characters and picks one. The choice is neither
/// stored nor sent. Any content reference may be empty. The colours are in avatar_colors.h.
namespace tessary::game {

/// Moves the camera between the view of all characters and that of the selected one, and shows the objects of each
/// view.
class CameraMover : public engine::Component {
public:
    struct Data {
        static const engine::ClassInfo& Class();
        /// Returns the parent of the animator's object.
        engine::Ref<engine::SceneObject> Character() const;

        engine::Ref<engine::Toggle> toggle;
        engine::Ref<engine::Transform> location;  ///< the place of the camera
        engine::Ref<engine::Animator> animator;
        engine::Ref<engine::ParticleSystem> particle;      ///< played when the character appears or disappears
        engine::Ref<engine::SceneObject> ui, objectGroup;  ///< shown while it is selected
    };

    static const engine::ClassInfo& Class();
    static constexpr std::string_view selection = "select";  ///< the name of a flag of the animators
    void OnWake() override;
    void OnStart() override;
    void OnUpdate() override;

    void ShowAllCharacters();
    void SelectCharacter(const Data& entry);
    /// Shows or hides all characters except the selected one.
    void SetCharacters(bool value, const engine::Ref<engine::SceneObject>& selected);
    void SetUI(const Data& entry);
    void ClearUI();
    void ClearAnimations();
    static void SetLayerChilds(const engine::Ref<engine::SceneObject>& character, std::string_view value);

    engine::Ref<engine::Button> closeBtn;
    engine::Ref<engine::SceneObject> controlGroup, selectedParticle, gridCanvas;  ///< shown while one is selected
    engine::Ref<engine::Camera> mainRoomCamera;
    engine::Ref<engine::Transform> startLocaton;
    engine::Ref<engine::ToggleGroup> toggleGroup;
    engine::Ref<engine::CanvasGroup> canvasBlock;  ///< covers the room at the start, and fades out
    std::vector<Data> data;
    float cameraSpeed = 4;
    engine::Ref<engine::Transform> currentLoation;  ///< the destination of the camera

private:
    engine::Routine FadeIn();
    void Cover(float alpha) const;
    void OnToggled(const Data& entry, bool isOn);
    void ShowControls(bool isShown) const;
    void MoveCamera(float share) const;
};

/// Shows some objects while the toggle of its object is on, and others while it is off.
class SelectedToggle : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;

    void SetSelect(bool isOn);

    std::vector<engine::Ref<engine::SceneObject>> unselects, selects;
};

/// Enlarges the control of its object while it is pressed.
class HighlightButton : public engine::Component, public engine::PointerTarget {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;
    void OnLateUpdate() override;
    void OnPointerDown() override { isPointer = true; }
    void OnPointerUp() override { isPointer = false; }
    void OnPointerLeft() override { isPointer = false; }

    bool isPointer = false;
    float _scale = 1.2f;
    Vector3 _localScale{1, 1, 1};  ///< the normal scale, which the object has in OnWake
    engine::Ref<engine::Control> selectable;
};

}  // namespace tessary::game

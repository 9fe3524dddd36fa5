#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/component.h"
#include "engine/stored_event.h"
#include "engine_extras/physics/ray_hit.h"

namespace tessary::engine {

class Animator;

/// One way to play a mode.
struct AnimalAbility {
    static const ClassInfo& Class();

    int32_t id = 0;
    std::string name;
};

/// A mode is a short action that an animal can play in any state, such as an attack, a flinch or a gesture.
struct AnimalMode {
    static const ClassInfo& Class();
    static constexpr int32_t None = 0, Attack = 1, SecondAttack = 2, Hurt = 3, Action = 4;

    int32_t id = 0;
    float seconds = 0.5f;
    bool allowsWalking = false;
    std::vector<AnimalAbility> abilities;
    StoredEvent<> onEntered;
};

/// A character controller that moves a creature or trainer over the ground, with its feet at the object's position.
/// Scenery blocks and supports it; rigid bodies do neither. State, mode and ability are stored in the replicated
/// animator parameters "State", "Mode" and "ModeStatus". On remote copies the controller is disabled, but still reports
/// them.
class AnimalController : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnUpdate() override;

    /// The values of "State", for which poses are made.
    enum State : int32_t { Idle = 0, Locomotion = 1, Fall = 3, Death = 10 };

    /// Not the animator's parameter of the same name: the two travel apart.
    bool Grounded() const { return isGrounded_; }
    void SetGrounded(bool isGrounded) { isGrounded_ = isGrounded; }

    std::string_view ActiveState() const;  ///< the name of the state; empty for none
    bool IsDead() const;
    const AnimalMode* PlayingMode() const;
    std::string_view ActiveAbility() const;
    bool IsAttacking() const;
    AnimalMode* FindMode(int32_t id);

    /// Takes the place of the mode that plays; -1 is the mode's first ability. Nothing for a mode that is not listed,
    /// for the dead, or while the controller is switched off.
    void ActivateMode(int32_t mode, int32_t ability = -1);
    void PlayMode(int32_t mode) { ActivateMode(mode); }  ///< for content, whose calls have one argument
    /// Falls over and ends the state of its brain. Nothing for the dead.
    void Die();
    /// Back to life, and to rest. The stats stay as they are.
    void Reset();
    /// Setting the transform does the same, but keeps the speed.
    void Teleport(const Vector3& position);
    /// Turns at its own pace, until it walks. Only x and z count; without them nothing happens.
    void TurnToward(const Vector3& direction);
    /// As much of a straight way from that place as it could walk before a wall stops it.
    Vector3 FreePartOf(const Vector3& way, const Vector3& from) const;

    std::vector<AnimalMode> modes;
    Vector2 inputAxis{0, 0};  ///< where it wants to go, in the world's x and z; full speed from length 1 on
    float timeMultiplier = 1;
    int32_t speedIndex = 2, topSpeedIndex = 3;  ///< the lower one chooses the speed, counted from 1
    std::vector<float> speeds{1.6f, 4, 6};
    float secondsToSpeed = 0.15f, degreesPerSecond = 600;
    float radius = 0.4f;  ///< how far it stays from walls
    StoredEvent<> onDied;

private:
    Animator& OwnAnimator();
    int32_t Read(int32_t parameter) const;
    void Enter(State state);
    void EndMode();

    float Speed() const;
    bool IsResting() const;
    void Walk(float seconds);
    void Turn(float seconds);
    Vector3 AlongWalls(const Vector3& from, Vector3 step) const;
    Vector3 OutOfTheGround(const Vector3& feet) const;
    Vector3 OnTheGround(Vector3 feet, float seconds);
    RayHit FindScenery(Vector3 from, const Vector3& to) const;

    mutable Ref<Animator> animator_;
    bool isGrounded_ = false;
    float modeSecondsLeft_ = 0;
    Vector2 velocity_{0, 0};
    float fallSpeed_ = 0;
    std::optional<float> wantedHeading_;
    std::optional<Vector3> leftAt_;  ///< the local position after its last move; any other was set by other code
    Ref<Component> ground_;
};

}  // namespace tessary::engine

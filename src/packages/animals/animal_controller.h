#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/component.h"
#include "engine/stored_event.h"
#include "engine_extras/physics/ray_hit.h"

namespace tessary::engine {

class Animator;

/// A variant of a mode.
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

    /// The values of the animator parameter "State".
    enum State : int32_t { Idle = 0, Locomotion = 1, Fall = 3, Death = 10 };

    /// Whether it stands on the ground. This is not the animator's parameter of the same name, which is synced
    /// separately.
    bool Grounded() const { return isGrounded_; }
    void SetGrounded(bool isGrounded) { isGrounded_ = isGrounded; }

    std::string_view ActiveState() const;  ///< the name of the state, or an empty text
    bool IsDead() const;
    const AnimalMode* PlayingMode() const;
    std::string_view ActiveAbility() const;
    bool IsAttacking() const;
    AnimalMode* FindMode(int32_t id);

    /// Plays a mode instead of the current one. An ability of -1 means the first of the mode. Does nothing if the mode
    /// is not listed, the animal is dead or the controller is disabled.
    void ActivateMode(int32_t mode, int32_t ability = -1);
    void PlayMode(int32_t mode) { ActivateMode(mode); }  ///< for content files, whose calls have one argument
    /// Kills the animal and ends the state of its brain. Does nothing if it is already dead.
    void Die();
    /// Revives the animal and makes it stand still. Does not change its stats.
    void Reset();
    /// Moves the animal and stops it. Setting the transform keeps its speed.
    void Teleport(const Vector3& position);
    /// Teleports the animal over trees, rocks and fences, but not over a high wall: it lands in front of that.
    void Leap(const Vector3& way);
    /// Turns the animal at its turning speed until it walks. Uses only x and z, and does nothing if both are 0.
    void TurnToward(const Vector3& direction);
    /// Returns the part of a straight way from a position that the animal could walk before it reaches a wall.
    Vector3 FreePartOf(const Vector3& way, const Vector3& from) const;

    std::vector<AnimalMode> modes;
    Vector2 inputAxis{0, 0};  ///< the desired direction in world x and z; a length of 1 or more means full speed
    float timeMultiplier = 1;
    int32_t speedIndex = 2, topSpeedIndex = 3;  ///< the smaller one selects the speed; 1 is the first
    std::vector<float> speeds{1.6f, 4, 6};
    float secondsToSpeed = 0.15f, degreesPerSecond = 600;
    float radius = 0.4f;  ///< the distance that it keeps from walls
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
    std::optional<Vector3>
        leftAt_;  ///< the local position after its last move; if it differs now, other code has moved the animal
    Ref<Component> ground_;
};

}  // namespace tessary::engine

#pragma once

#include <span>
#include <vector>

#include "engine/component.h"
#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// The shape of the particles. All face the camera except the ring, which is horizontal. All shine except dots, which
/// are lit by their surroundings.
TESSARY_ENUM(ParticleShape, int32_t, Star, Glow, Dot, Ring)

/// An interface for components that are notified when particles hit a collider on their object or its children.
class ParticleTarget {
public:
    virtual ~ParticleTarget() = default;
    /// Called at most once a frame for each source.
    virtual void OnParticleHit(SceneObject& source) = 0;
};

struct Particle {
    Vector3 position, velocity;  ///< in the world
    float age = 0;               ///< from 0 to 1
    float size = 1;              ///< relative to the size of the system
    float turn = 0;              ///< radians
};

/// Emits particles that move, grow and fade. Every setting can be stored in a template. If the system is playing in the
/// template, it also plays in the copies.
class ParticleSystem : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;
    void OnUpdate() override;
    void OnDisabled() override;

    /// Starts from the beginning. The first particles appear in the next update.
    void Play();
    /// Stops emitting. Existing particles stay until they end.
    void Stop() { isPlaying = false; }
    std::span<const Particle> Particles() const { return particles_; }

    bool isPlaying = true;  ///< becomes false after the duration, unless the system loops
    bool isLooping = false;
    float duration = 1;
    int32_t burst = 0;    ///< particles emitted at the start of each round
    float perSecond = 0;  ///< particles emitted continuously
    float lifetime = 1;

    Vector3 area{0, 0, 0};  ///< the size of the box around the object in which particles appear
    float speed = 0;
    float spread = 180;  ///< the largest angle to the forward axis, in degrees
    float gravity = 0;   ///< downwards, in metres per second squared
    /// Whether a particle ends at the first collider outside of the system's own hierarchy, and notifies its target.
    bool isColliding = false;

    ParticleShape shape = ParticleShape::Star;
    Color color{1, 1, 1, 1};
    float size = 0.1f;               ///< the radius
    Vector3 startRotation{0, 0, 0};  ///< radians; particles use only y and z

private:
    void Move(float seconds);
    bool Collide(const Vector3& from, const Vector3& to);
    void Send(float seconds);
    void Add();
    float Chance();

    std::vector<Particle> particles_;
    std::vector<Ref<ParticleTarget>> hit_;  ///< used only within an update
    float played_ = 0, due_ = 0;
    bool hasBurst_ = false;
    uint32_t chance_ = 1;
    ListPlace listPlace_;
};

}  // namespace tessary::engine

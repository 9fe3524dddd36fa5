#pragma once

#include <span>
#include <vector>

#include "engine/component.h"
#include "foundation/enums.h"
#include "foundation/vectors.h"

namespace tessary::engine {

/// All face the camera, save for the ring, which lies flat.
TESSARY_ENUM(ParticleShape, int32_t, Star, Glow, Dot, Ring)

/// Implemented by a component that wants to know when particles hit a collider on its object or below it.
class ParticleTarget {
public:
    virtual ~ParticleTarget() = default;
    /// At most once a frame for each source.
    virtual void OnParticleHit(SceneObject& source) = 0;
};

struct Particle {
    Vector3 position, velocity;  ///< in the world
    float age = 0;               ///< from 0 to 1
    float size = 1;              ///< a factor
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

    /// Begins anew. The first particles appear with the next update.
    void Play();
    /// Sends no more; those on their way live on.
    void Stop() { isPlaying = false; }
    std::span<const Particle> Particles() const { return particles_; }

    bool isPlaying = true;  ///< ends by itself after the duration, unless it loops
    bool isLooping = false;
    float duration = 1;
    int32_t burst = 0;    ///< at the start of each round
    float perSecond = 0;  ///< all through it
    float lifetime = 1;

    Vector3 area{0, 0, 0};  ///< the size of the box around the object in which they appear
    float speed = 0;
    float spread = 180;  ///< degrees by which they may stray from the forward axis
    float gravity = 0;   ///< downwards, in metres per second squared
    /// A particle ends at the first collider outside of the hierarchy in which its system stands, and tells it.
    bool isColliding = false;

    ParticleShape shape = ParticleShape::Star;
    Color color{1, 1, 1, 1};
    float size = 0.1f;               ///< the radius
    Vector3 startRotation{0, 0, 0};  ///< radians; the picture of a particle turns by y and z

private:
    void Move(float seconds);
    bool Collide(const Vector3& from, const Vector3& to);
    void Send(float seconds);
    void Add();
    float Chance();

    std::vector<Particle> particles_;
    std::vector<Ref<ParticleTarget>> hit_;  ///< only within an update
    float played_ = 0, due_ = 0;
    bool hasBurst_ = false;
    uint32_t chance_ = 1;
    ListPlace placeOnStage_;
};

}  // namespace tessary::engine

/*
 * Simulates particles in world space on the processor. Each update first moves the existing
 * particles and drops those that have ended, then emits new ones while the system is playing, and
 * finally notifies the targets that were hit. Moving before emitting leaves new particles at their
 * starting point for their first frame. Fractions of a particle are carried over between updates,
 * and a round ends after the duration, when the system either stops or begins again with its
 * burst.
 */
#include "engine_extras/looks/particle_system.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"
#include "engine_extras/physics/collider.h"
#include "engine_extras/physics/physics.h"

namespace tessary::engine {
namespace {

// The limit for each system, not for all systems together.
constexpr size_t mostParticles = 1000;

const Transform& TopOf(const Transform& transform) {
    return transform.Parent() ? TopOf(*transform.Parent()) : transform;
}

}  // namespace

const ClassInfo& ParticleSystem::Class() {
    static const ClassInfo info = Describe<ParticleSystem, Component>("OrvelEngine.ParticleSystem")
                                      .Field<&ParticleSystem::isPlaying>("isPlaying")
                                      .Field<&ParticleSystem::isLooping>("isLooping")
                                      .Field<&ParticleSystem::duration>("duration")
                                      .Field<&ParticleSystem::burst>("burst")
                                      .Field<&ParticleSystem::perSecond>("perSecond")
                                      .Field<&ParticleSystem::lifetime>("lifetime")
                                      .Field<&ParticleSystem::area>("area")
                                      .Field<&ParticleSystem::speed>("speed")
                                      .Field<&ParticleSystem::spread>("spread")
                                      .Field<&ParticleSystem::gravity>("gravity")
                                      .Field<&ParticleSystem::isColliding>("isColliding")
                                      .Field<&ParticleSystem::shape>("shape")
                                      .Field<&ParticleSystem::color>("color")
                                      .Field<&ParticleSystem::size>("size")
                                      .Field<&ParticleSystem::startRotation>("startRotation")
                                      .Method<&ParticleSystem::Play>("Play")
                                      .Method<&ParticleSystem::Stop>("Stop");
    return info;
}

void ParticleSystem::OnEnabled() { GetEngine().Get<ActiveList<ParticleSystem>>().Add(*this, listPlace_); }

void ParticleSystem::OnDisabled() {
    GetEngine().Get<ActiveList<ParticleSystem>>().Remove(listPlace_);
    // A system that is enabled again starts without its old particles, though the state of its
    // round is kept.
    particles_.clear();
}

void ParticleSystem::Play() {
    isPlaying = true;
    hasBurst_ = false;
    // The fraction that is left from the previous round is dropped too, so every start emits in
    // the same rhythm.
    played_ = due_ = 0;
}

void ParticleSystem::OnUpdate() {
    const float seconds = GetEngine().clock.DeltaTime();
    hit_.clear();
    Move(seconds);
    if (isPlaying) Send(seconds);
    for (const Ref<ParticleTarget>& target : hit_)  // last, because the targets may change or destroy this system
        if (target && IsAlive()) target->OnParticleHit(GetObject());
}

void ParticleSystem::Move(float seconds) {
    for (Particle& particle : particles_) {
        const Vector3 from = particle.position;
        particle.velocity.y -= gravity * seconds;
        particle.position += particle.velocity * seconds;
        // Age is a share of the lifetime: with 2 s, a frame of 0.1 s adds 0.05. A lifetime of 0
        // ends the particle at its first move and avoids the division.
        particle.age += lifetime > 0 ? seconds / lifetime : 1;
        // The test covers the whole way of this frame, so that a fast particle does not jump
        // through a thin collider.
        if (isColliding && Collide(from, particle.position)) particle.age = 1;
    }
    std::erase_if(particles_, [](const Particle& particle) { return particle.age >= 1; });
}

bool ParticleSystem::Collide(const Vector3& from, const Vector3& to) {
    const Ref<Collider> collider = GetEngine().Get<Physics>().Raycast(from, to, GetObject().GetScene());
    // Two transforms belong to one hierarchy if their topmost parents are the same object, hence
    // the comparison of addresses.
    if (!collider || &TopOf(collider->GetTransform()) == &TopOf(GetTransform())) return false;
    const Ref<ParticleTarget> target = collider->GetObject().Get<ParticleTarget>(Where::Parents);
    // Many particles may hit one target in a frame, but it is listed once. A collider without a
    // target still ends the particle.
    if (target && std::ranges::find(hit_, target) == hit_.end()) hit_.push_back(target);
    return true;
}

void ParticleSystem::Send(float seconds) {
    // The burst is due once a round, and the flag is set even if the burst is 0.
    if (!std::exchange(hasBurst_, true)) due_ += static_cast<float>(burst);
    due_ += perSecond * seconds;
    // At 30 per second and 60 frames per second, 0.5 is added each frame, so every second frame
    // emits one particle.
    for (; due_ >= 1 && particles_.size() < mostParticles; due_ -= 1) Add();
    // Whole particles are still due only when the limit was reached. They are dropped, or they
    // would all appear as soon as there is room.
    if (due_ >= 1) due_ = 0;

    played_ += seconds;
    // This comes after emission, so even a duration of 0 emits its burst once.
    if (played_ < duration) return;
    played_ = 0;
    hasBurst_ = false;
    isPlaying = isLooping;
}

void ParticleSystem::Add() {
    // The box is centred on the object and turns with it: an area of 2 gives offsets from -1 to
    // below 1.
    const Vector3 offset = area * (Vector3{Chance(), Chance(), Chance()} - 0.5f);
    // Choosing the cosine evenly, not the angle, spreads the directions evenly over the cone. A
    // spread of 180 covers the whole sphere, and 0 gives exactly the forward axis.
    const float ahead = glm::mix(1.0f, std::cos(glm::radians(spread)), Chance());
    // Rounding could lift the square just above 1, and the root of a negative number would spoil
    // the direction.
    const float aside = std::sqrt(1 - std::min(ahead * ahead, 1.0f)), around = Chance() * glm::two_pi<float>();
    const Vector3 direction(aside * std::cos(around), aside * std::sin(around), ahead);
    const Quaternion rotation = GetTransform().Rotation();
    particles_.push_back({.position = GetTransform().Position() + rotation * offset,
                          .velocity = rotation * direction * speed,
                          .size = 0.7f + 0.6f * Chance(),
                          .turn = startRotation.y + startRotation.z + (Chance() - 0.5f)});
}

/// Returns a pseudo-random number from 0 to below 1. An effect looks the same each time and does not affect the random
/// numbers of the game.
float ParticleSystem::Chance() {
    // The unsigned product wraps around at 32 bits, which is well defined and keeps the sequence
    // going.
    chance_ = chance_ * 1664525 + 1013904223;
    // The upper 24 bits fit into a float exactly, so the result cannot be rounded up to 1.
    return static_cast<float>(chance_ >> 8) * 0x1p-24f;
}

}  // namespace tessary::engine

/*
 * Blends the poses of a body and sums their swings into offsets for its parts. Advance takes the
 * pose set from the animator, or else from the figure, chooses one pose and moves all weights
 * towards it. OffsetOf only reads these weights and times, so its result is as recent as the last
 * Advance.
 */
#include "engine_extras/looks/figure.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/looks/animator.h"

namespace tessary::engine {
namespace {

constexpr float poseBlendSeconds = 0.06f;  ///< the time for two thirds of the transition

}  // namespace

const ClassInfo& Figure::Class() {
    static const ClassInfo info = Describe<Figure, Component>("OrvelEngine.Figure")
                                      .Field<&Figure::poses>("poses")
                                      .Field<&Figure::hasOutline>("hasOutline")
                                      .Field<&Figure::yieldsToCamera>("yieldsToCamera")
                                      .Field<&Figure::groundRadius>("groundRadius");
    return info;
}

void Figure::Advance() {
    const Animator* const animator = GetObject().Get<Animator>(Where::Parents).OrNull();
    // The time is stored even if there are no poses, so that a set that appears later does not
    // start with one long step.
    const double now = GetEngine().clock.Time(), seconds = now - std::exchange(time_, now);
    shown_ = animator && animator->poses ? animator->poses : poses;
    if (!shown_) return;

    // A set of another size shows its chosen pose at once, while one of the same size is blended
    // in.
    const bool isNew = playing_.size() != shown_->all.size();
    playing_.resize(shown_->all.size());
    // After 0.06 s the step is 1 - 1/e, about 0.63. Two steps of 0.03 s give the same weight, so
    // the frame rate does not matter.
    const float step = isNew ? 1 : 1 - std::exp(-static_cast<float>(seconds) / poseBlendSeconds);
    const size_t chosen = Choose(animator);
    for (size_t i = 0; i < playing_.size(); ++i) {
        Playing& pose = playing_[i];
        pose.weight = glm::mix(pose.weight, i == chosen ? 1.0f : 0.0f, step);
        pose.seconds += isNew ? 0 : seconds * (animator ? animator->speed : 1);
        // A faded pose starts from time 0 when it is chosen again, and OffsetOf skips it until
        // then.
        if (i != chosen && pose.weight < 0.001f) pose = {};
    }
}

/// Chooses the pose by flag, then by mode, then by state. Returns the first pose if none matches.
size_t Figure::Choose(const Animator* animator) const {
    const int32_t state = animator ? animator->Get<int32_t>(HashName("State")) : 0;
    const int32_t mode = animator ? animator->Get<int32_t>(HashName("Mode")) : 0;
    // An active flag ranks 4, mode with state 3, mode alone 2, state alone 1 and an unconditional
    // mismatch of state 0. A flag or mode that does not apply gives -1. Among equals the earlier
    // pose wins.
    const auto fit = [&](const Pose& pose) {
        if (!pose.flag.empty()) return animator && animator->Get<bool>(HashName(pose.flag)) ? 4 : -1;
        if (pose.mode != 0) return pose.mode == mode ? 2 + (pose.state == state) : -1;
        return pose.state == state ? 1 : 0;
    };
    return std::ranges::max_element(shown_->all, {}, fit) - shown_->all.begin();
}

Figure::Offset Figure::OffsetOf(std::string_view part) const {
    Offset offset;
    if (!shown_ || playing_.size() != shown_->all.size()) return offset;
    for (size_t i = 0; i < playing_.size(); ++i) {
        if (playing_[i].weight == 0) continue;
        for (const Swing& swing : shown_->all[i].swings) {
            if (swing.part != part) continue;
            // At 0.5 swings per second and 0.5 s this is a quarter turn, where the swing has its
            // full size.
            const double phase = glm::two_pi<double>() * swing.perSecond * playing_[i].seconds;
            const float amount = playing_[i].weight * (swing.perSecond == 0 ? 1 : static_cast<float>(std::sin(phase)));
            offset.shift += swing.shift * amount;
            offset.turn += swing.turn * amount;
        }
    }
    // Keeps the body from sinking below its normal position.
    if (part == WholeBody) offset.shift.y = std::max(offset.shift.y, 0.0f);
    return offset;
}

}  // namespace tessary::engine

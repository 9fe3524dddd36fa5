/*
 * Stores animation parameters by hash and resets triggers once a frame has been drawn. Loading and
 * Add fill two parallel lists, in which reads and writes look up a hash. SetTrigger also notes the
 * animator in a list shared by the whole engine, which a step after drawing walks and empties.
 * Enabling an animator already fetches that list, so that its step is in place in time.
 */
#include "engine_extras/looks/animator.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/run_after_step.h"

namespace tessary::engine {
namespace {

/// Lists the triggers that are set in one engine, so that no frame has to visit all animators.
class SetTriggers {
public:
    explicit SetTriggers(Engine& engine) {
        RunAfterStep(engine, FrameSteps::FrameEnd, FrameSteps::Drawing, {"ClearTriggers", [this] { Clear(); }});
    }
    void Add(Animator& animator, int32_t hash) { all_.emplace_back(animator, hash); }

private:
    void Clear() {
        // An animator may be gone by now, which its reference shows. A trigger set twice in a
        // frame is listed twice, and the second reset changes nothing.
        for (const auto& [animator, hash] : all_)
            if (animator) animator->Set(hash, false);
        all_.clear();
    }

    std::vector<std::pair<Ref<Animator>, int32_t>> all_;
};

}  // namespace

const ClassInfo& Animator::Class() {
    static const ClassInfo info = Describe<Animator, Component>("OrvelEngine.Animator")
                                      .Field<&Animator::speed>("speed")
                                      .Field<&Animator::poses>("poses")
                                      .Field<&Animator::parameters_>("parameters")
                                      .NotPublic();
    return info;
}

// A new step of the frame loop begins one frame later, which would be too late for the first trigger.
void Animator::OnEnabled() { GetEngine().Get<SetTriggers>(); }

void Animator::SetTrigger(int32_t hash) {
    bool* const value = Find<bool>(hash);
    if (!value) return;
    *value = true;
    GetEngine().Get<SetTriggers>().Add(*this, hash);
}

void Animator::Parameters::Add(std::string_view name, Value value) {
    // Names are compared by hash alone. The first declaration fixes the type: an integer "State"
    // accepts 3, but 3.0f throws and leaves the old value.
    if (Value* const known = Find(HashName(name))) {
        if (known->index() != value.index())
            throw ArgumentException(Format("The parameter \"{0}\" has another type already", name));
        *known = value;
    } else {
        // Both lists must grow together, because Find uses the position of a hash as the position
        // of its value.
        hashes_.push_back(HashName(name));
        values_.push_back(value);
    }
}

Animator::Parameters::Value* Animator::Parameters::Find(int32_t hash) {
    const auto found = std::find(hashes_.begin(), hashes_.end(), hash);
    return found == hashes_.end() ? nullptr : &values_[found - hashes_.begin()];
}

void Animator::Parameters::Load(const Json& json, const ContentReader&) {
    // The type of the second argument selects the alternative of the variant. Its content is only
    // a buffer that each member overwrites.
    const auto addAll = [this](const Json& group, auto value) {
        ForEachMember(group, [&](const std::string& name, const Json& first) {
            ReadJson(first, value);
            Add(name, value);
        });
    };
    ForEachMember(json, [&](const std::string& type, const Json& group) {
        if (type == "integers") return addAll(group, int32_t{});
        if (type == "floats") return addAll(group, float{});
        if (type == "bools") return addAll(group, bool{});
        throw ContentException(Format("Parameters are \"integers\", \"floats\" or \"bools\", not \"{0}\"", type));
    });
}

void Animator::Parameters::CopyFrom(const Parameters& other, const ObjectMap&) { *this = other; }

}  // namespace tessary::engine

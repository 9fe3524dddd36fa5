#include "core/incoming/reference_resolver.h"

#include <algorithm>

namespace tessary {
namespace {

constexpr size_t rememberedEnds = 2048;  // at least; far more than are destroyed while a lost command is sent again

}  // namespace

void ReferenceResolver::Start() {
    created_.Clear();
    unresolvable_.Clear();
    references_.clear();
    missing_.clear();
    toSpread_.clear();
}

void ReferenceResolver::Add(const IncomingEntityUpdate& update) {
    update.Components.VisitReferences([&](Entity to) { references_.push_back({to, update.Entity()}); });
    if (update.Meta.Operation != EntityOperation::Create) return;
    created_.Add(update.Entity());
    ended_.Remove(update.Entity());  // because it had only left a live query
    endedEarlier_.Remove(update.Entity());
}

void ReferenceResolver::AddEnded(Entity entity, DestroyReason reason) {
    if (ended_.Count() == rememberedEnds) {
        std::swap(ended_, endedEarlier_);
        ended_.Clear();
    }
    ended_.Set(entity, reason);
}

void ReferenceResolver::Clear() {
    ended_.Clear();
    endedEarlier_.Clear();
}

void ReferenceResolver::Resolve() {
    for (const Reference& reference : references_) {
        if (IsKnown(reference.to) || created_.Contains(reference.to)) continue;
        missing_.push_back(reference.to);
        MarkUnresolvable(reference.from);
    }
    if (toSpread_.empty()) return;

    // Received data determines how long the chains are, so this uses a list instead of recursion.
    const auto byTarget = [](const Reference& reference) { return reference.to.Packed(); };
    std::ranges::sort(references_, {}, byTarget);
    while (!toSpread_.empty()) {
        const Entity entity = toSpread_.back();
        toSpread_.pop_back();
        for (const Reference& reference : std::ranges::equal_range(references_, entity.Packed(), {}, byTarget))
            MarkUnresolvable(reference.from);
    }
}

void ReferenceResolver::MarkUnresolvable(Entity entity) {
    if (unresolvable_.Add(entity) && !IsKnown(entity)) toSpread_.push_back(entity);
}

}  // namespace tessary

/*
 * Creates shared components on demand, one for each class, and removes them again. FindOrCreate
 * puts them on a single object that is kept across loads, and Dispose takes them off.
 * RoutineRunner is such a component itself and runs routines for other code.
 */
#include "toolkit/shared_instances.h"

#include "engine/describe.h"
#include "engine/engine.h"

namespace tessary {

engine::Component* SharedInstances::Find(const engine::ClassInfo& type) const {
    for (const auto& instance : instances_)
        if (instance && &instance->GetClass() == &type) return instance.OrNull();
    return nullptr;
}

engine::Component* SharedInstances::FindOrCreate(const engine::ClassInfo& type) {
    // Checked before the search, so even an existing instance is no longer handed out once the
    // game is ending.
    if (applicationIsQuitting) return nullptr;
    if (engine::Component* const found = Find(type)) return found;
    if (!object_) {
        object_ = engine_.Create("tessary");
        object_->hideFlags = SharedGameObjectHideFlags;
        engine_.scenes.KeepAcrossLoads(*object_);
    }
    return instances_.emplace_back(object_->Add(type)).OrNull();
}

void SharedInstances::Dispose(const engine::ClassInfo& type, bool immediate) {
    const engine::Ref<engine::Component> instance = Find(type);
    if (!instance) return;
    // Dropping dead references as well makes an empty list mean that no instance is left, so the
    // whole object can go with the last one.
    std::erase_if(instances_, [&](const auto& other) { return !other || other == instance; });
    engine::Ref<engine::Object> target = instance;
    if (instances_.empty()) target = std::exchange(object_, {});
    if (immediate)
        engine::DestroyNow(target);
    else
        engine::Destroy(target);
}

const engine::ClassInfo& RoutineRunner::Class() {
    static const engine::ClassInfo info = engine::Describe<RoutineRunner, Component>("Tessary.Toolkit.RoutineRunner");
    return info;
}

engine::RoutineHandle RoutineRunner::StartRoutine(engine::Engine& engine, engine::Routine routine) {
    const engine::Ref<Component> runner = engine.Get<SharedInstances>().SharedInstance<RoutineRunner>();
    return runner ? runner->StartRoutine(std::move(routine)) : engine::RoutineHandle();
}

}  // namespace tessary

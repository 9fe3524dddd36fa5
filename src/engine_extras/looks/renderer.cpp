/*
 * Keeps enabled renderers in the engine's active list and decides which material stands for an
 * index: the shared one from `materials` or a private copy that OwnMaterial makes on demand. Each
 * copy is stored with the shared material it came from. OwnMaterial and ShownMaterial compare that
 * source with the current one, so replacing a shared material retires its copy without any
 * notification.
 */
#include "engine_extras/looks/renderer.h"

#include "engine/describe.h"
#include "engine/engine.h"
#include "engine_extras/active_list.h"

namespace tessary::engine {

const ClassInfo& Renderer::Class() {
    static const ClassInfo info = Describe<Renderer, Component>("OrvelEngine.Renderer")
                                      .Field<&Renderer::mesh>("mesh")
                                      .Field<&Renderer::materials>("materials")
                                      .Method<&Renderer::SetMaterial>("SetMaterial", "material");
    return info;
}

void Renderer::OnEnabled() { GetEngine().Get<ActiveList<Renderer>>().Add(*this, listPlace_); }

void Renderer::OnDisabled() { GetEngine().Get<ActiveList<Renderer>>().Remove(listPlace_); }

void Renderer::OnDestroyed() {
    for (const auto& [index, own] : own_) Destroy(own.copy);
}

void Renderer::SetMaterial(const Ref<Material>& material) {
    if (materials.empty()) materials.emplace_back();
    materials.front() = material;
}

Material& Renderer::OwnMaterial(size_t index) {
    const Ref<Material> shared = SharedMaterial(index);
    Own& own = own_[index];
    if (own.copy && own.source == shared) return *own.copy;

    Destroy(own.copy);
    // The source is stored even if it is null. A second call for a missing material then finds an
    // equal source and returns the same copy without another warning.
    own = {shared, GetEngine().assets.Create<Material>("")};
    if (shared) {
        CopyMembers(own.copy.OrNull(), shared.OrNull(), Material::Class(), ObjectMap({}));
    } else {
        EngineConsole::Write(
            {ConsoleEntryType::Warning, Format("{0} has no material {1}", *this, index), AsLogContext()});
    }
    return *own.copy;
}

Ref<Material> Renderer::ShownMaterial(size_t index) const {
    const Ref<Material> shared = SharedMaterial(index);
    const auto own = own_.find(index);
    // Requiring a shared material keeps the placeholder copy of an empty index from being drawn.
    return shared && own != own_.end() && own->second.source == shared ? own->second.copy : shared;
}

Ref<Material> Renderer::SharedMaterial(size_t index) const {
    return index < materials.size() ? materials[index] : nullptr;
}

}  // namespace tessary::engine

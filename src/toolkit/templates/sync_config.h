#pragma once

#include <memory>
#include <string>

#include "engine/asset.h"
#include "toolkit/templates/object_instantiators.h"

namespace tessary {

/// An asset that identifies an object template on all peers, and defines how it is loaded and instantiated. The
/// template's TessarySync refers back to it. In a content file:
///
///     {"class": "Tessary.Toolkit.TessarySyncConfig", "id": "lamb",
///      "objectProvider": {"class": "Tessary.Toolkit.DirectReferenceProvider", "prefab": {"asset": "examples/Lamb"}}}
class TessarySyncConfig final : public engine::Asset {
public:
    static const engine::ClassInfo& Class();
    TessarySyncConfig();

    void OnEnabled() override;
    void OnDestroyed() override;

    /// Before it is registered.
    void Init(std::string identifier) { id_ = std::move(identifier); }
    const std::string& ID() const { return id_; }  ///< the asset id
    const std::string& SelfID() const { return selfId_; }
    bool IncludeInSchema = true;  ///< objects of a template that is not included are not synchronised

    INetworkObjectProvider* Provider() const { return objectProvider_.get(); }
    INetworkObjectInstantiator* Instantiator() const { return objectInstantiator_.get(); }
    void SetProvider(std::unique_ptr<INetworkObjectProvider> provider);
    void SetInstantiator(std::unique_ptr<INetworkObjectInstantiator> instantiator);
    /// Warns when one of the two is missing.
    bool AssertProviderInstantiatorPresent() const;

    /// A new object of this peer. None, with a warning, when no bridge serves the place; also without a template.
    engine::Ref<TessarySync> GetInstance(const SpawnPlace& place = {});
    /// The same through a provider that takes its time. The callback may be empty.
    void GetInstanceAsync(const SpawnPlace& place, SyncCallback onDone);
    /// The same for a caller that already has the template; the provider is not used.
    engine::Ref<TessarySync> GetInstanceOf(TessarySync& prefab, const SpawnPlace& place);
    /// Gives an object back to the instantiator.
    void ReleaseInstance(TessarySync& instance);

private:
    /// The place with both its bridge and its scene; none, with a warning, when nothing can be made there.
    std::optional<SpawnPlace> Resolve(SpawnPlace place, const std::string& prefabName) const;
    engine::Ref<TessarySync> Instantiate(const engine::Ref<TessarySync>& prefab, const SpawnPlace& resolved);
    engine::Ref<TessarySync> InstantiateLoaded(const engine::Ref<TessarySync>& prefab, const SpawnPlace& resolved);

    std::string id_, selfId_;
    std::unique_ptr<INetworkObjectProvider> objectProvider_;
    std::unique_ptr<INetworkObjectInstantiator> objectInstantiator_;
};

}  // namespace tessary

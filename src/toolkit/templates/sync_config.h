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

    /// Sets the id. Call it before the config is registered.
    void Init(std::string identifier) { id_ = std::move(identifier); }
    const std::string& ID() const { return id_; }  ///< the asset id
    const std::string& SelfID() const { return selfId_; }
    bool IncludeInSchema = true;  ///< objects of a template that is not included are not synchronised

    INetworkObjectProvider* Provider() const { return objectProvider_.get(); }
    INetworkObjectInstantiator* Instantiator() const { return objectInstantiator_.get(); }
    void SetProvider(std::unique_ptr<INetworkObjectProvider> provider);
    void SetInstantiator(std::unique_ptr<INetworkObjectInstantiator> instantiator);
    /// Logs a warning and returns false if one of the two is missing.
    bool AssertProviderInstantiatorPresent() const;

    /// Creates an object of this peer. Returns null if there is no template, or, with a warning, if no bridge serves
    /// the place.
    engine::Ref<TessarySync> GetInstance(const SpawnPlace& place = {});
    /// Does the same with a provider that loads asynchronously. The callback may be empty.
    void GetInstanceAsync(const SpawnPlace& place, SyncCallback onDone);
    /// Does the same with a template that the caller already has, without using the provider.
    engine::Ref<TessarySync> GetInstanceOf(TessarySync& prefab, const SpawnPlace& place);
    /// Returns an object to the instantiator.
    void ReleaseInstance(TessarySync& instance);

private:
    /// Adds the missing bridge or scene to a place. Logs a warning and returns none if no object can be created there.
    std::optional<SpawnPlace> Resolve(SpawnPlace place, const std::string& prefabName) const;
    engine::Ref<TessarySync> Instantiate(const engine::Ref<TessarySync>& prefab, const SpawnPlace& resolved);
    engine::Ref<TessarySync> InstantiateLoaded(const engine::Ref<TessarySync>& prefab, const SpawnPlace& resolved);

    std::string id_, selfId_;
    std::unique_ptr<INetworkObjectProvider> objectProvider_;
    std::unique_ptr<INetworkObjectInstantiator> objectInstantiator_;
};

}  // namespace tessary

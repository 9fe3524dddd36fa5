#pragma once

#include <string>

#include "toolkit/templates/spawn_info.h"

/// Providers load the template of a config. A game may provide its own. The config owns its provider.
namespace tessary {

class TessarySyncConfig;

class INetworkObjectProvider {
public:
    static const engine::ClassInfo& Class();
    virtual ~INetworkObjectProvider() = default;

    /// The template at once; none when it cannot be had.
    virtual engine::Ref<TessarySync> LoadAsset(const std::string& networkAssetId) = 0;
    /// The same for providers that take their time: they call back later, on the main thread, or never.
    virtual void LoadAsset(const std::string& networkAssetId, SyncCallback onLoaded) {
        onLoaded(LoadAsset(networkAssetId));
    }
    /// An object that was made from the template is gone.
    virtual void Release(TessarySync& /*object*/) {}
    virtual void OnApplicationQuit() {}
    /// It has become the provider of this config.
    virtual void Initialize(TessarySyncConfig& /*entry*/) {}
    virtual bool Validate(const TessarySyncConfig& /*entry*/) { return true; }
};

/// The template is loaded with the config.
class DirectReferenceProvider final : public INetworkObjectProvider {
public:
    static const engine::ClassInfo& Class();
    explicit DirectReferenceProvider(engine::Ref<engine::SceneObject> prefab = {}) : prefab(prefab) {}

    using INetworkObjectProvider::LoadAsset;
    engine::Ref<TessarySync> LoadAsset(const std::string& networkAssetId) override;

    engine::Ref<engine::SceneObject> prefab;
};

/// The template is loaded from the content folder when it is first needed, and kept while objects of it are around.
class ResourcesProvider final : public INetworkObjectProvider {
public:
    static const engine::ClassInfo& Class();

    using INetworkObjectProvider::LoadAsset;
    engine::Ref<TessarySync> LoadAsset(const std::string& networkAssetId) override;
    void Release(TessarySync& object) override;
    void OnApplicationQuit() override;
    void Initialize(TessarySyncConfig& entry) override;

    int32_t References() const { return references_; }

    std::string resourcesPath;

private:
    engine::Engine* engine_ = nullptr;
    engine::Ref<TessarySync> syncObject_;
    int32_t references_ = 0;
};

/// Stands for an editor's catalogue, which a running game does not have: it never delivers.
class AssetDatabaseProvider final : public INetworkObjectProvider {
public:
    static const engine::ClassInfo& Class();

    engine::Ref<TessarySync> LoadAsset(const std::string&) override { return {}; }
    void LoadAsset(const std::string&, SyncCallback) override {}
};

}  // namespace tessary

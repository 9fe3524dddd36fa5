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

    /// Returns the template at once, or null if it is not available.
    virtual engine::Ref<TessarySync> LoadAsset(const std::string& networkAssetId) = 0;
    /// Loads the template asynchronously. A provider may call back at once, later on the main thread, or never.
    virtual void LoadAsset(const std::string& networkAssetId, SyncCallback onLoaded) {
        onLoaded(LoadAsset(networkAssetId));
    }
    /// Called when an object that was created from the template is destroyed.
    virtual void Release(TessarySync& /*object*/) {}
    virtual void OnApplicationQuit() {}
    /// Called when this becomes the provider of a config.
    virtual void Initialize(TessarySyncConfig& /*entry*/) {}
    virtual bool Validate(const TessarySyncConfig& /*entry*/) { return true; }
};

/// Provides a template that is loaded together with the config.
class DirectReferenceProvider final : public INetworkObjectProvider {
public:
    static const engine::ClassInfo& Class();
    explicit DirectReferenceProvider(engine::Ref<engine::SceneObject> prefab = {}) : prefab(prefab) {}

    using INetworkObjectProvider::LoadAsset;
    engine::Ref<TessarySync> LoadAsset(const std::string& networkAssetId) override;

    engine::Ref<engine::SceneObject> prefab;
};

/// Loads the template from the content folder on first use, and keeps it while there are objects of it.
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

/// Represents the asset catalogue of an editor. A running game does not have one, so it never provides a template.
class AssetDatabaseProvider final : public INetworkObjectProvider {
public:
    static const engine::ClassInfo& Class();

    engine::Ref<TessarySync> LoadAsset(const std::string&) override { return {}; }
    void LoadAsset(const std::string&, SyncCallback) override {}
};

}  // namespace tessary

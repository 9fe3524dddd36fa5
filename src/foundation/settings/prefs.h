#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

namespace tessary {

class JsonRecord;

/// A persistent key-value store for small settings. A key holds one value of one type, and counts as missing if it is
/// read as another type. Booleans are stored as the integers 0 and 1. Main thread only.
class IPrefsImplementation {
public:
    virtual ~IPrefsImplementation() = default;

    /// Writes the changes to the disk. Changes that are not saved are lost. Returns false if there was nothing to
    /// write.
    virtual bool Save() = 0;
    /// Saves all changes. If that fails, drops the change of this key before it throws, because a later Save could
    /// replace what another process has stored meanwhile. The next Reload restores the stored value.
    virtual void SaveOrForget(const std::string& /*key*/) { Save(); }
    /// Reads the values that other processes have saved. Keeps unsaved changes.
    virtual void Reload() {}
    virtual void DeleteAll() = 0;
    virtual void DeleteKey(const std::string& key) = 0;
    bool HasKey(const std::string& key) const { return Find(key) != nullptr; }

    void SetBool(const std::string& key, bool value) { SetInt(key, value); }
    void SetFloat(const std::string& key, float value) { Store(key, {.Float = value}); }
    void SetInt(const std::string& key, int32_t value) { Store(key, {.Int = value}); }
    void SetString(const std::string& key, std::optional<std::string> value) {
        Store(key, {.String = std::move(value)});
    }

    bool GetBool(const std::string& key, bool defaultValue) const { return GetInt(key, defaultValue) != 0; }
    float GetFloat(const std::string& key, float defaultValue = 0) const {
        return Get(key, &PrefsObject::Float).value_or(defaultValue);
    }
    int32_t GetInt(const std::string& key, int32_t defaultValue = 0) const {
        return Get(key, &PrefsObject::Int).value_or(defaultValue);
    }
    std::optional<std::string> GetString(const std::string& key) const { return Get(key, &PrefsObject::String); }
    std::string GetString(const std::string& key, std::string defaultValue) const {
        return GetString(key).value_or(std::move(defaultValue));
    }

protected:
    struct PrefsObject {
        std::optional<int32_t> Int;
        std::optional<float> Float;
        std::optional<std::string> String;
        void DescribeJson(JsonRecord& json);
    };
    virtual const PrefsObject* Find(const std::string& key) const = 0;
    virtual void Store(const std::string& key, PrefsObject value) = 0;

private:
    template <class T>
    std::optional<T> Get(const std::string& key, std::optional<T> PrefsObject::*slot) const {
        const PrefsObject* found = Find(key);
        return found ? found->*slot : std::nullopt;
    }
};

/// Stores preferences in a file that only its owner can read. The content is obfuscated, not encrypted, so encrypt
/// secrets before you store them.
class FilePrefs final : public IPrefsImplementation {
public:
    /// Creates the file's folder and reads the file. A file that is invalid or cannot be read counts as empty, but JSON
    /// of another shape throws a JsonException.
    explicit FilePrefs(std::filesystem::path prefsFilePath);
    FilePrefs();  ///< uses the folder "Prefs" beside the program

    /// Writes the file, and keeps its previous content with the extension ".bak". An empty store deletes the file. A
    /// failure does not change it. Several processes may share the file, because each writes only the keys that it has
    /// changed. Throws an IOException if the file cannot be read or written.
    bool Save() override;
    void SaveOrForget(const std::string& key) override;
    /// Throws an IOException if the file exists but cannot be read.
    void Reload() override;
    void DeleteAll() override;
    void DeleteKey(const std::string& key) override;

private:
    const PrefsObject* Find(const std::string& key) const override;
    void Store(const std::string& key, PrefsObject value) override;

    std::filesystem::path prefsFilePath_;
    std::map<std::string, PrefsObject> prefsByKey_;
    std::set<std::string> unsavedKeys_;  ///< keys that have been set or deleted since the last Save
};

/// A store that keeps nothing, for platforms without persistent storage.
class DummyPrefs final : public IPrefsImplementation {
public:
    bool Save() override { return true; }
    void DeleteAll() override {}
    void DeleteKey(const std::string&) override {}

private:
    const PrefsObject* Find(const std::string&) const override { return nullptr; }
    void Store(const std::string&, PrefsObject) override {}
};

struct PrefsFactory {
    /// Creates the store for the current platform.
    static std::unique_ptr<IPrefsImplementation> Create();
};

/// Gives static access to the preferences of the process. The store is chosen on first use.
struct Prefs {
    static IPrefsImplementation& Implementation();
    static void SetImplementation(std::unique_ptr<IPrefsImplementation> implementation);
    /// Resets the store, so that the next use creates it again. This is the first step of the start-up.
    static void ResetPoolInOrvel() { SetImplementation(nullptr); }

    static bool Save() { return Implementation().Save(); }
    static void SaveOrForget(const std::string& key) { Implementation().SaveOrForget(key); }
    static void Reload() { Implementation().Reload(); }
    static void DeleteAll() { Implementation().DeleteAll(); }
    static void DeleteKey(const std::string& key) { Implementation().DeleteKey(key); }
    static bool HasKey(const std::string& key) { return Implementation().HasKey(key); }
    static void SetFloat(const std::string& key, float value) { Implementation().SetFloat(key, value); }
    static float GetFloat(const std::string& key, float defaultValue = 0) {
        return Implementation().GetFloat(key, defaultValue);
    }
    static void SetInt(const std::string& key, int32_t value) { Implementation().SetInt(key, value); }
    static int32_t GetInt(const std::string& key, int32_t defaultValue = 0) {
        return Implementation().GetInt(key, defaultValue);
    }
    static void SetString(const std::string& key, std::optional<std::string> value) {
        Implementation().SetString(key, std::move(value));
    }
    static std::optional<std::string> GetString(const std::string& key) { return Implementation().GetString(key); }
    static std::string GetString(const std::string& key, std::string defaultValue) {
        return Implementation().GetString(key, std::move(defaultValue));
    }
};

}  // namespace tessary

#include "foundation/settings/prefs.h"

#include <array>

#include "foundation/errors.h"
#include "foundation/file_lock.h"
#include "foundation/files.h"
#include "foundation/json.h"
#include "foundation/platform.h"

namespace tessary {
namespace {

/// The table that obfuscates the file. Never change this formula, because existing files could not be read any more.
constexpr std::array<char, 256> xorTable = [] {
    std::array<char, 256> table{};
    uint32_t state = 20240607;
    for (char& octet : table) {
        state = state * 1664525 + 1013904223;
        octet = static_cast<char>(state >> 24);
    }
    return table;
}();

std::unique_ptr<IPrefsImplementation>& TheImplementation() {
    // Never destroyed, because it is used at exit too.
    static auto& implementation = *new std::unique_ptr<IPrefsImplementation>;
    return implementation;
}

/// Obfuscates a text. A second call restores it.
std::string Mask(std::string octets) {
    for (size_t i = 0; i < octets.size(); ++i) octets[i] ^= xorTable[i % xorTable.size()];
    return octets;
}

}  // namespace

void IPrefsImplementation::PrefsObject::DescribeJson(JsonRecord& json) {
    json("Int", Int, {.omitEmpty = true})("Float", Float, {.omitEmpty = true})("String", String, {.omitEmpty = true});
}

FilePrefs::FilePrefs(std::filesystem::path prefsFilePath) : prefsFilePath_(std::move(prefsFilePath)) {
    std::error_code ignored;  // Save reports a folder that cannot be used
    if (prefsFilePath_.has_parent_path()) std::filesystem::create_directories(prefsFilePath_.parent_path(), ignored);
    try {
        Reload();
    } catch (const IOException&) {
        // Everything works without the stored values. Save reads them again, so it cannot replace them unread.
    }
}

FilePrefs::FilePrefs() : FilePrefs(Platform::Current().applicationPath / "Prefs/prefs.bin") {}

bool FilePrefs::Save() {
    // No other process may save between our read and write.
    const FileLock lock(prefsFilePath_.string() + ".lock");
    Reload();
    if (prefsByKey_.empty()) {
        std::filesystem::remove(prefsFilePath_);
    } else {
        ReplaceFile(prefsFilePath_, Mask(TessaryJson::SerializeObject(prefsByKey_)), /*keepBackup*/ true);
    }
    unsavedKeys_.clear();
    return !prefsByKey_.empty();
}

void FilePrefs::SaveOrForget(const std::string& key) {
    try {
        Save();
    } catch (...) {
        if (unsavedKeys_.erase(key) > 0) prefsByKey_.erase(key);
        throw;
    }
}

void FilePrefs::Reload() {
    std::map<std::string, PrefsObject> stored;
    try {
        if (auto content = ReadFileIfExists(prefsFilePath_))
            TessaryJson::DeserializeObject(Mask(*std::move(content)), stored);
    } catch (const JsonSyntaxException&) {
        return;  // keep the values in memory
    }
    for (const std::string& key : unsavedKeys_) {
        stored.erase(key);
        stored.insert(prefsByKey_.extract(key));
    }
    prefsByKey_ = std::move(stored);
}

void FilePrefs::DeleteAll() {
    for (const auto& [key, value] : prefsByKey_) unsavedKeys_.insert(key);
    prefsByKey_.clear();
}

void FilePrefs::DeleteKey(const std::string& key) {
    unsavedKeys_.insert(key);
    prefsByKey_.erase(key);
}

void FilePrefs::Store(const std::string& key, PrefsObject value) {
    unsavedKeys_.insert(key);
    prefsByKey_[key] = std::move(value);
}

const IPrefsImplementation::PrefsObject* FilePrefs::Find(const std::string& key) const {
    const auto found = prefsByKey_.find(key);
    return found == prefsByKey_.end() ? nullptr : &found->second;
}

std::unique_ptr<IPrefsImplementation> PrefsFactory::Create() {
    const Platform& platform = Platform::Current();
    switch (platform.running) {
        case RunningPlatform::Editor:  // runs in the project's folder
            return std::make_unique<FilePrefs>("Library/tessary/prefs.bin");
        case RunningPlatform::NintendoSwitch:
            return std::make_unique<DummyPrefs>();
        default:
            return std::make_unique<FilePrefs>(platform.persistentDataPath / "prefs.bin");
    }
}

IPrefsImplementation& Prefs::Implementation() {
    auto& implementation = TheImplementation();
    if (!implementation) implementation = PrefsFactory::Create();
    return *implementation;
}

void Prefs::SetImplementation(std::unique_ptr<IPrefsImplementation> implementation) {
    TheImplementation() = std::move(implementation);
}

}  // namespace tessary

#include "foundation/settings/prefs.h"

#include <array>

#include "foundation/files.h"
#include "foundation/json.h"
#include "foundation/platform.h"

namespace tessary {
namespace {

/// Files written with another table cannot be read, so this formula never changes.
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
    static auto& implementation = *new std::unique_ptr<IPrefsImplementation>;  // saved to during shutdown too
    return implementation;
}

/// Masks a text, and unmasks it again.
std::string Mask(std::string octets) {
    for (size_t i = 0; i < octets.size(); ++i) octets[i] ^= xorTable[i % xorTable.size()];
    return octets;
}

}  // namespace

void IPrefsImplementation::PrefsObject::DescribeJson(JsonRecord& json) {
    json("Int", Int, {.omitEmpty = true})("Float", Float, {.omitEmpty = true})("String", String, {.omitEmpty = true});
}

FilePrefs::FilePrefs(std::filesystem::path prefsFilePath) : prefsFilePath_(std::move(prefsFilePath)) {
    if (prefsFilePath_.has_parent_path()) std::filesystem::create_directories(prefsFilePath_.parent_path());
    if (!std::filesystem::exists(prefsFilePath_)) return;
    try {
        TessaryJson::DeserializeObject(Mask(ReadFile(prefsFilePath_)), prefsByKey_);
    } catch (const JsonSyntaxException&) {
    }
}

FilePrefs::FilePrefs() : FilePrefs(Platform::Current().applicationPath / "Prefs/prefs.bin") {}

bool FilePrefs::Save() {
    if (prefsByKey_.empty()) {
        std::filesystem::remove(prefsFilePath_);
        return false;
    }
    ReplaceFile(prefsFilePath_, Mask(TessaryJson::SerializeObject(prefsByKey_)), /*keepBackup*/ true);
    return true;
}

const IPrefsImplementation::PrefsObject* FilePrefs::Find(const std::string& key) const {
    const auto found = prefsByKey_.find(key);
    return found == prefsByKey_.end() ? nullptr : &found->second;
}

std::unique_ptr<IPrefsImplementation> PrefsFactory::Create() {
    const Platform& platform = Platform::Current();
    switch (platform.running) {
        case RunningPlatform::Editor:  // which runs in the folder of the project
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

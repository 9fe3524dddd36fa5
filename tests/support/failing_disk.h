#pragma once

#include <filesystem>
#include <string>
#include <utility>

#include "foundation/platform.h"

namespace tessary {

/// Makes the disk fail under a data folder. It fails for root too, who may run the tests.
class FailingDisk {
public:
    explicit FailingDisk(std::filesystem::path folder = Platform::Current().persistentDataPath)
        : folder_(std::move(folder)) {}

    /// Makes every save fail, because it cannot write its temporary file.
    void Fill() const {
        Free();
        for (const char* file : temporaryFiles) std::filesystem::create_directories(folder_ / file / "full");
    }
    void Free() const {
        for (const char* file : temporaryFiles) std::filesystem::remove_all(folder_ / file);
    }

    /// Makes a file unreadable, by a link to itself in its place.
    void Hide(const std::string& file) const {
        std::filesystem::create_directories(folder_);
        if (std::filesystem::exists(folder_ / file))
            std::filesystem::rename(folder_ / file, folder_ / (file + ".hidden"));
        std::filesystem::create_symlink(file, folder_ / file);
    }
    /// Restores the file, unless it has been replaced meanwhile.
    void Show(const std::string& file) const {
        const std::filesystem::path hidden = folder_ / (file + ".hidden");
        if (!std::filesystem::is_symlink(folder_ / file)) return;
        std::filesystem::remove(folder_ / file);
        if (std::filesystem::exists(hidden)) std::filesystem::rename(hidden, folder_ / file);
    }

private:
    static constexpr const char* temporaryFiles[] = {"prefs.bin.tmp", "credentials.key.tmp"};
    const std::filesystem::path folder_;
};

}  // namespace tessary

/*
 * Loads and stores the log settings as JSON and lets command-line options override those for the
 * log file. The text in SourceFilters is what gets stored; the list sourceFilter_ is derived from
 * it on Load and Save, and other threads read that list under the lock. Failures to read or write
 * the file end as console warnings, whereas invalid options throw.
 */
#include "foundation/log/log_settings.h"

#include <filesystem>

#include "foundation/command_line.h"
#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/json.h"
#include "foundation/log/console.h"

namespace tessary {

std::unique_ptr<LogSettings> LogSettings::Load(const std::string& path) {
    if (path.empty()) throw ArgumentException("Path cannot be null or empty", "path");
    auto settings = std::make_unique<LogSettings>(path);
    try {
        if (std::filesystem::exists(path)) {
            TessaryJson::DeserializeObject(ReadFile(path), *settings);
            settings->ProcessSourceFilters();
        } else {
            // Save handles its own write errors, so a folder that can't be written still yields
            // the defaults.
            settings->Save();
        }
        return settings;
    } catch (const std::exception& error) {
        EngineConsole::Warning(Format("Failed to read log settings from {0}: {1}", path, error.what()));
        // A fresh object is returned, because the failed read may already have changed some
        // members of the first one.
        return std::make_unique<LogSettings>(path);
    }
}

void LogSettings::DescribeJson(JsonRecord& json) {
    // These keys are the file's format and differ from some member names in case, as in "loglevel"
    // for LogLevel.
    json("editorLoglevel", EditorLogLevel)("loglevel", LogLevel)("filtermode", FilterMode);
    json("logStackTrace", LogStackTrace)("sourcefilters", SourceFilters);
    json("logToFile", LogToFile)("logFilePath", LogFilePath)("fileLogLevel", FileLogLevel);
}

void LogSettings::Save() {
    try {
        const std::lock_guard guard(lock_);
        ProcessSourceFilters();
        Write();
    } catch (const std::exception& error) {
        EngineConsole::Warning(Format("Failed to write log settings to {0}: {1}", savePath_, error.what()));
    }
    // Raised after the guard is gone, so that a handler can call GetSourceFilter, which takes the
    // same non-recursive mutex.
    OnSaved.Raise();
}

void LogSettings::Write() {
    if (savePath_.empty()) throw ArgumentException("Path cannot be null or empty", "savePath");
    const std::filesystem::path path(savePath_);
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
    ReplaceFile(path, TessaryJson::SerializeObject(*this));
}

std::optional<std::vector<std::string>> LogSettings::GetSourceFilter() const {
    const std::lock_guard guard(lock_);
    return SourceFilters.empty() ? std::nullopt : std::optional(sourceFilter_);
}

void LogSettings::ProcessSourceFilters() {
    sourceFilter_.clear();
    // "Net, Chat" gives "Net" and "Chat". The names are copied, so later edits of SourceFilters
    // don't touch them.
    for (const std::string_view source : Split(SourceFilters, ',')) sourceFilter_.emplace_back(Trim(source));
}

void LogSettings::ReadCommandLine() {
    CommandLine::ForEach([&](const std::string& option, const std::string* value) {
        if (option != "--tessary-log-file-path" && option != "--tessary-file-log-level") return;
        if (!value) throw ArgumentException(Format("Missing value of {0} argument.", option), option);
        if (option == "--tessary-log-file-path") {
            // Giving a path also turns file logging on; giving only a level doesn't.
            LogToFile = true;
            LogFilePath = *value;
            return;
        }
        const auto level = ParseEnum<tessary::LogLevel>(*value, true);
        if (!level) throw ArgumentException(Format("Value {0} is not a valid enum value.", *value), option);
        FileLogLevel = *level;
    });
}

}  // namespace tessary

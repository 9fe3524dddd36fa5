#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/event.h"
#include "foundation/log/log.h"

namespace tessary {

class JsonRecord;

/// Whether the named sources are the only ones that log, or the ones that do not.
TESSARY_ENUM(LogFilterMode, int32_t, Include = 0, Exclude = 1)

/// The settings that decide which records go to which target. Log owns the settings of the process. Changes take effect
/// on Save, or when the next logger is created. Tools can also store the settings as a JSON file.
struct LogSettings {
    static constexpr std::string_view DefaultFilePath = "Logs/player_logs.txt";

    tessary::LogLevel EditorLogLevel = tessary::LogLevel::Info;  ///< for editing tools
    tessary::LogLevel LogLevel = tessary::LogLevel::Info;        ///< of the console
    LogFilterMode FilterMode = LogFilterMode::Include;
    bool LogStackTrace = false;
    std::string SourceFilters;  ///< names of sources, separated by commas
    bool LogToFile = false;
    std::string LogFilePath{DefaultFilePath};
    tessary::LogLevel FileLogLevel = tessary::LogLevel::Debug;

    /// Raised after every Save, also after one that failed.
    Event<> OnSaved;

    explicit LogSettings(std::string savePath = {}) : savePath_(std::move(savePath)) {}
    /// Reads the file, or makes it with the defaults when it is missing. A file that cannot be read is left as it is:
    /// the console gets a warning and the caller the defaults.
    static std::unique_ptr<LogSettings> Load(const std::string& path);
    /// Any thread may save, and ask for the filter, at any time; the members above are changed by one alone.
    void Save();

    /// Takes the log options of the process: the last one of a kind wins. Fails for an option without its value.
    void ReadCommandLine();

    void DescribeJson(JsonRecord& json);

    /// The names of SourceFilters as of the last Save or Load; none while SourceFilters is empty.
    std::optional<std::vector<std::string>> GetSourceFilter() const;

private:
    void ProcessSourceFilters();
    void Write();

    std::string savePath_;
    mutable std::mutex lock_;  ///< for the filter and the file
    std::vector<std::string> sourceFilter_;
};

/// Sets the log up now, with this level for the console, and not with its first use. Fails for a wrong log option on
/// the command line and for a log file that cannot be opened.
void StartLog(LogLevel consoleLevel);

}  // namespace tessary

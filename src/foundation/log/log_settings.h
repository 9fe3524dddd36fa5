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

/// Whether only the listed sources log, or all others.
TESSARY_ENUM(LogFilterMode, int32_t, Include = 0, Exclude = 1)

/// The settings that decide which records go to which target. Log owns the settings of the process. Changes take effect
/// on Save, or when the next logger is created. Tools can also store the settings as a JSON file.
struct LogSettings {
    static constexpr std::string_view DefaultFilePath = "Logs/player_logs.txt";

    tessary::LogLevel EditorLogLevel = tessary::LogLevel::Info;  ///< for editing tools
    tessary::LogLevel LogLevel = tessary::LogLevel::Info;        ///< for the console
    LogFilterMode FilterMode = LogFilterMode::Include;
    bool LogStackTrace = false;
    std::string SourceFilters;  ///< names of sources, separated by commas
    bool LogToFile = false;
    std::string LogFilePath{DefaultFilePath};
    tessary::LogLevel FileLogLevel = tessary::LogLevel::Debug;

    /// Raised after every Save, even if it has failed.
    Event<> OnSaved;

    explicit LogSettings(std::string savePath = {}) : savePath_(std::move(savePath)) {}
    /// Reads the file, or creates it with the defaults if it is missing. If the file cannot be read, prints a warning,
    /// returns the defaults and does not change the file.
    static std::unique_ptr<LogSettings> Load(const std::string& path);
    /// Writes the file. Save and GetSourceFilter are thread-safe, but only one thread may change the members above.
    void Save();

    /// Applies the log options of the process. If an option is repeated, the last one counts. Throws if an option has
    /// no value.
    void ReadCommandLine();

    void DescribeJson(JsonRecord& json);

    /// Returns the names in SourceFilters at the last Save or Load, or none if SourceFilters is empty.
    std::optional<std::vector<std::string>> GetSourceFilter() const;

private:
    void ProcessSourceFilters();
    void Write();

    std::string savePath_;
    mutable std::mutex lock_;  ///< protects the filter and the file
    std::vector<std::string> sourceFilter_;
};

/// Initialises the log with this level for the console, instead of on its first use. Throws if a log option on the
/// command line is invalid or the log file cannot be opened.
void StartLog(LogLevel consoleLevel);

}  // namespace tessary

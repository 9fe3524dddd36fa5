/*
 * Keeps the log settings in a JSON file and applies the command-line options for the log file.
 * ForEachMember is the single list of keys, used by Read to fill the members and by Write to store
 * them, so both directions stay in step. The source filter is split from its text again after each
 * Read and at the start of each Save. Errors in the file lead to a console warning and, on
 * loading, to the defaults.
 */
#include "foundation/log_settings.h"

#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>
#include <sstream>

#include "foundation/command_line.h"
#include "foundation/console.h"
#include "foundation/errors.h"

namespace tessary {
namespace {

template <class Enum>
void ReadMember(const nlohmann::ordered_json& value, Enum& member) requires std::is_enum_v<Enum> {
    // A string is taken without its quotes, which dump would keep; a number is passed on as its
    // digits. Write stores enums as numbers unless a conversion is defined for them, so both forms
    // can occur.
    const auto parsed = ParseEnum<Enum>(value.is_string() ? value.get<std::string>() : value.dump());
    if (!parsed) throw FormatException(Format("{0} is not a valid enum value.", value.dump()));
    member = *parsed;
}
void ReadMember(const nlohmann::ordered_json& value, bool& member) {
    // The library throws if the value has another type, which makes Load discard the whole file.
    member = value.get<bool>();
}
void ReadMember(const nlohmann::ordered_json& value, std::string& member) {
    member = value.get<std::string>();
}

/// Calls visit(key, member) for every stored member, in the order of the file.
template <class Settings, class Visit>
void ForEachMember(Settings& settings, Visit visit) {
    // A setting added here is both read and written. Changing a key makes Read ignore the value
    // stored under the old one.
    visit("editorLoglevel", settings.EditorLogLevel);
    visit("loglevel", settings.LogLevel);
    visit("filtermode", settings.FilterMode);
    visit("logStackTrace", settings.LogStackTrace);
    visit("sourcefilters", settings.SourceFilters);
    visit("logToFile", settings.LogToFile);
    visit("logFilePath", settings.LogFilePath);
    visit("fileLogLevel", settings.FileLogLevel);
}

}  // namespace

std::unique_ptr<LogSettings> LogSettings::Load(const std::string& path) {
    if (path.empty()) throw ArgumentException("Path cannot be null or empty", "path");
    auto settings = std::make_unique<LogSettings>(path);
    try {
        if (std::filesystem::exists(path)) {
            settings->Read(path);
        } else {
            // Creates the file with the defaults. A failure is reported inside Save and doesn't
            // reach the handler below.
            settings->Save();
        }
        return settings;
    } catch (const std::exception& error) {
        EngineConsole::Warning(Format("Failed to read log settings from {0}: {1}", path, error.what()));
        // The first object may be half filled when a later member fails, so it is dropped for a
        // new one.
        return std::make_unique<LogSettings>(path);
    }
}

void LogSettings::Read(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) throw IOException("The file cannot be opened.");
    const auto json = nlohmann::ordered_json::parse(file);
    // Needed because contains returns false for anything but an object: a file holding [1] would
    // otherwise pass as read, with every setting at its default.
    if (!json.is_object()) throw FormatException("The file holds no JSON object.");
    ForEachMember(*this, [&](const char* key, auto& member) {
        // A missing key keeps the member's default and an unknown key is ignored, so files with
        // fewer or more settings still load.
        if (json.contains(key)) ReadMember(json[key], member);
    });
    ProcessSourceFilters();
}

void LogSettings::Save() {
    // Done before writing and outside the try block, so the new filter applies even if the file
    // can't be written.
    ProcessSourceFilters();
    try {
        Write();
    } catch (const std::exception& error) {
        EngineConsole::Warning(Format("Failed to write log settings to {0}: {1}", savePath_, error.what()));
    }
    OnSaved.Raise();
}

void LogSettings::Write() const {
    if (savePath_.empty()) throw ArgumentException("Path cannot be null or empty", "savePath");
    // The ordered type keeps the keys in the order of insertion; the plain json type would sort
    // them.
    nlohmann::ordered_json json;
    ForEachMember(*this, [&](const char* key, const auto& member) { json[key] = member; });

    const std::filesystem::path path(savePath_);
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
    // Written beside the file and put in its place in one step, so that a full disk leaves the previous settings.
    const std::filesystem::path written = savePath_ + ".tmp";
    std::ofstream file(written, std::ios::binary);
    file << json.dump();
    // Closing flushes the buffer, and a full disk may show only then. The check must therefore
    // follow the close and precede the rename, or a truncated file could replace the good one.
    file.close();
    if (!file) throw IOException("The file cannot be written.");
    std::filesystem::rename(written, path);
}

void LogSettings::ProcessSourceFilters() {
    sourceFilter_.clear();
    std::string_view rest = SourceFilters;
    // For "Net, Chat" the first comma is at 3, so "Net" is added and four characters are dropped.
    // The rest, " Chat", has no comma and is trimmed and added last. An empty text gives one empty
    // name, so the list is never empty after this call.
    for (size_t comma = 0; comma != std::string_view::npos; rest.remove_prefix(comma + 1)) {
        comma = rest.find(',');
        sourceFilter_.emplace_back(Trim(rest.substr(0, comma)));
        if (comma == std::string_view::npos) break;
    }
}

void LogSettings::ReadCommandLine() {
    CommandLine::ForEach([&](const std::string& option, const std::string* value) {
        if (option != "--tessary-log-file-path" && option != "--tessary-file-log-level") return;
        if (!value) throw ArgumentException(Format("Missing value of {0} argument.", option));
        if (option == "--tessary-log-file-path") {
            // A path alone is enough to turn file logging on.
            LogToFile = true;
            LogFilePath = *value;
            return;
        }
        // The namespace is spelled out because inside the class LogLevel names the member, not the
        // type.
        const auto level = ParseEnum<tessary::LogLevel>(*value, true);
        if (!level) throw ArgumentException(Format("Value {0} is not a valid enum value.", *value));
        FileLogLevel = *level;
    });
}

}  // namespace tessary

/*
 * Takes a record from a Logger to the targets that accept it and to the handlers of OnLog. One
 * LogState for the whole process holds the settings, the source filter and the shared targets.
 * Initialize creates them on first use, and ApplySettings runs again when the settings are saved.
 * GetLogger gives each new logger a copy of the target list, so a changed level reaches existing
 * loggers through the shared targets, but a target created later does not. For each record, Write
 * joins the call's arguments with the event id, the prefix arguments and the context.
 */
#include "foundation/log/log.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "foundation/clock.h"
#include "foundation/json.h"
#include "foundation/log/log_format.h"
#include "foundation/log/log_settings.h"
#include "foundation/log/log_targets.h"

namespace tessary {
namespace {

/// Decides which sources may log. It is checked for every record, so without a filter it costs only one load.
class SourceFilter {
public:
    void Set(std::vector<std::string> sources, LogFilterMode mode) {
        const std::lock_guard guard(lock_);
        sources_ = std::move(sources);
        mode_ = mode;
        // An empty list turns the filter off in either mode, so Include without sources takes
        // everything instead of nothing.
        isActive_ = !sources_.empty();
    }
    // Records without a source pass. With the one source "A", Include takes A and rejects B, and
    // the other mode does the reverse. The relaxed load may miss a Set that is just running on
    // another thread, so a few records can still go by the old rule.
    bool Takes(std::string_view source) {
        if (!isActive_.load(std::memory_order_relaxed) || source.empty()) return true;
        const std::lock_guard guard(lock_);
        const bool isNamed = std::find(sources_.begin(), sources_.end(), source) != sources_.end();
        return isNamed == (mode_ == LogFilterMode::Include);
    }

private:
    std::atomic<bool> isActive_{false};
    std::mutex lock_;
    std::vector<std::string> sources_;
    LogFilterMode mode_ = LogFilterMode::Include;
};

struct LogState {
    SourceFilter filter;
    std::atomic<const IDateTimeProvider*> clock{nullptr};

    std::mutex lock;  // protects the members below; no other code runs while it is held
    std::unique_ptr<LogSettings> settings;
    Subscription settingsSaved;
    bool isCommandLineRead = false;
    bool areSwitchesChecked = false;
    std::shared_ptr<OrvelConsoleTarget> consoleTarget;
    std::shared_ptr<FileTarget> fileTarget;
    std::vector<std::shared_ptr<ILogTarget>> targets;
    Log::Source loggerSource;
};
LogState& TheState() {
    static LogState& state = *new LogState;  // never destroyed, because destructors log at exit too
    return state;
}

/// Updates the shared targets to match the settings.
void ApplySettings(LogState& state) {
    const LogSettings& settings = *state.settings;
    state.filter.Set(settings.GetSourceFilter().value_or(std::vector<std::string>()), settings.FilterMode);

    if (!state.consoleTarget) {
        state.consoleTarget = std::make_shared<OrvelConsoleTarget>();
        state.targets.push_back(state.consoleTarget);
    }
    state.consoleTarget->SetLevel(settings.LogLevel);
    state.consoleTarget->SetLogStackTrace(settings.LogStackTrace);

    if (settings.LogToFile) {
        if (!state.fileTarget) {
            // The path is read only here. While a file target exists, a new path has no effect
            // until file logging has been turned off and on again.
            state.fileTarget = std::make_shared<FileTarget>(settings.LogFilePath);
            state.targets.push_back(state.fileTarget);
        }
        state.fileTarget->SetLevel(settings.FileLogLevel);
    } else if (state.fileTarget) {
        std::erase(state.targets, state.fileTarget);  // existing loggers continue to write to it
        state.fileTarget = nullptr;
    }
}

/// Logs one warning if the level includes records that are not compiled into this build.
void WarnOfMissingSwitches(LogLevel level) {
    if (!keepsTraceRecords && level <= LogLevel::Trace) Log::GetLogger<Log>().Warning(Warning::MissingTraceDefine);
    if (!keepsDebugRecords && level <= LogLevel::Debug) Log::GetLogger<Log>().Warning(Warning::MissingDebugDefine);
}

// Runs for every new logger, so everything but ApplySettings happens once until Reset. If reading
// the command line throws, its flag stays false and the next call reads it again.
void Initialize(LogState& state, std::optional<LogLevel> consoleLevel = {}) {
    LogLevel level;
    {
        const std::lock_guard guard(state.lock);
        if (!state.settings) {
            state.settings = std::make_unique<LogSettings>();
            state.settings->LogLevel = LogLevel::Trace;
            // The handler takes the lock itself and the mutex is not recursive, so the settings
            // must not be saved by a thread that holds it.
            state.settingsSaved = state.settings->OnSaved.Subscribe([&state] {
                const std::lock_guard savedGuard(state.lock);
                ApplySettings(state);
            });
        }
        // Set before the command line is read, so that what is read there comes last. In later
        // calls the command line is not read again and this level wins.
        if (consoleLevel) state.settings->LogLevel = *consoleLevel;
        if (!state.isCommandLineRead) state.settings->ReadCommandLine();
        state.isCommandLineRead = true;
        ApplySettings(state);
        // The flag is set before the warnings are logged, because they create a logger and so come
        // back to this function. The nested call returns here, which ends the recursion.
        if (std::exchange(state.areSwitchesChecked, true)) return;
        level = state.settings->LogLevel;
    }
    // Called after the lock is released, because GetLogger takes it again.
    WarnOfMissingSwitches(level);
}

}  // namespace

void LogValue::AppendTo(std::string& out) const {
    switch (kind_) {
        case Kind::None:
            break;
        case Kind::Bool:
            AppendText(out, unsigned_ != 0);
            break;
        case Kind::Char:
            out += static_cast<char>(unsigned_);
            break;
        case Kind::Signed:
            AppendText(out, signed_);
            break;
        case Kind::Unsigned:
            AppendText(out, unsigned_);
            break;
        case Kind::Float:
            AppendText(out, float_);
            break;
        case Kind::Double:
            AppendText(out, double_);
            break;
        case Kind::Text:
            out += text_;
            break;
        case Kind::Context:
        case Kind::Other:
            try {
                // An engine object brings its own function for its text. A plain LogContext has
                // none, so its object is locked here and adds nothing if it is already gone.
                if (append_) {
                    append_(out, object_);
                } else if (const auto object = Context().lock()) {
                    out += object->ToString();
                }
            } catch (...) {
                out += "<no text>";  // log the record even if one argument fails
            }
            break;
    }
}

void LogValue::AppendJson(std::string& out) const {
    switch (kind_) {
        case Kind::None:
            out += "null";
            return;
        case Kind::Bool:
            return WriteJson(out, unsigned_ != 0);
        case Kind::Signed:
            return WriteJson(out, signed_);
        case Kind::Unsigned:
            return WriteJson(out, unsigned_);
        case Kind::Float:
            return WriteJson(out, float_);
        case Kind::Double:
            return WriteJson(out, double_);
        case Kind::Context:
            // An expired LogContext becomes null instead of an empty string. A value with its own
            // text function is still written as text.
            if (!append_ && Context().expired()) return LogValue().AppendJson(out);
            break;
        default:
            break;
    }
    // Characters, texts, contexts and other objects become a JSON string with the same text that
    // AppendTo gives.
    std::string text;
    AppendTo(text);
    WriteJson(out, std::string_view(text));
}

LogContext LogValue::Context() const { return context_ ? context_(object_) : LogContext(); }

// The part that all copies of a Logger share, so a change through one copy shows in the others.
struct Logger::State {
    struct PrefixArg {
        std::string key;
        LogValue value;
        // It has its own allocation because the vector moves its elements when it grows. A short
        // std::string keeps its characters inside itself, so moving it would leave the view in the
        // value dangling.
        std::unique_ptr<const std::string> text;  ///< the text to which the value refers, unless it is a number
    };
    std::string source;
    LogContext context;
    std::vector<std::shared_ptr<ILogTarget>> targets;
    std::shared_ptr<const State> parent;
    std::vector<PrefixArg> prefixArgs;
    bool useWatermark = true;

    /// Appends the arguments, those of the parents first.
    void GatherPrefixArgs(std::vector<LogArg>& args) const {
        if (parent) parent->GatherPrefixArgs(args);
        for (const PrefixArg& arg : prefixArgs) args.push_back({arg.key, arg.value});
    }
};

Logger::Logger() : state_(std::make_shared<State>()) {}
Logger::Logger(std::string source, LogContext context, std::vector<std::shared_ptr<ILogTarget>> targets)
    : state_(std::make_shared<State>(State{std::move(source), std::move(context), std::move(targets)})) {}

void Logger::Info(std::string_view text, Args args) const { LogImpl(LogLevel::Info, text, args); }
void Logger::Warning(tessary::Warning id, Args args) const { Warning(id, LogTextMap::GetText(id), args); }
void Logger::Warning(tessary::Warning id, std::string_view text, Args args) const {
    Write(LogLevel::Warning, text, args, id);
}
void Logger::Error(tessary::Error id, Args args) const { Error(id, LogTextMap::GetText(id), args); }
void Logger::Error(tessary::Error id, std::string_view text, Args args) const {
    Write(LogLevel::Error, text, args, id);
}
void Logger::LogImpl(LogLevel level, std::string_view text, LogArgs args) const { Write(level, text, args, {}); }

// Rejects a record as early as it can: first by source, then by level, and only then are the
// arguments copied. With handlers on OnLog, a record that no target takes goes on and reaches them
// marked as filtered.
void Logger::Write(LogLevel level, std::string_view text, LogArgs args, const LogValue& eventId) const {
    const State& state = *state_;
    if (!TheState().filter.Takes(state.source)) return;
    const auto takes = [level](const std::shared_ptr<ILogTarget>& target) { return target->Level() <= level; };
    const bool isTaken = std::any_of(state.targets.begin(), state.targets.end(), takes);
    if (!isTaken && !OnLog().HasHandlers()) return;

    std::vector<LogArg> allArgs(args.begin(), args.end());
    // An argument of the call wins over the automatic one with the same key. Prefix arguments are
    // added without this check, so a key that is in both the call and the prefix appears twice.
    const auto addMissing = [&](std::string_view key, const LogValue& value) {
        if (std::ranges::find(allArgs, key, &LogArg::key) == allArgs.end()) allArgs.push_back({key, value});
    };
    if (eventId.GetKind() != LogValue::Kind::None) addMissing(IDArg, eventId);
    state.GatherPrefixArgs(allArgs);
    // This must stay a local variable until the targets and handlers have run, because the
    // argument made from it holds only a pointer to it.
    const LogContext context = Context();
    if (!context.expired()) addMissing("context", context);

    for (const auto& target : state.targets)
        if (takes(target)) target->Log(level, text, allArgs, *this);
    if (OnLog().HasHandlers()) OnLog().Raise({level, !isTaken, text, state.source, allArgs, *this});
}

// The child gets its own copy of the target list, so AddLogTarget or Dispose on the parent no
// longer affects it. The prefix arguments are not copied but read through the parent pointer for
// each record.
Logger Logger::With(std::string source) const {
    Logger child(std::move(source), Context(), state_->targets);
    child.state_->useWatermark = state_->useWatermark;
    child.state_->parent = state_;
    return child;
}

Logger& Logger::WithArg(std::string key, const LogValue& value) {
    using Kind = LogValue::Kind;
    auto& args = state_->prefixArgs;
    const Kind kind = value.GetKind();
    if (kind == Kind::Context && args.empty()) return SetContext(value.Context());

    State::PrefixArg arg{std::move(key), value};
    // These kinds only refer to the caller's data, which may be gone by the next record, so their
    // text is made now and kept with the argument. Numbers, booleans and characters are held in
    // the value itself.
    if (kind == Kind::Text || kind == Kind::Context || kind == Kind::Other) {
        std::string text;
        value.AppendTo(text);
        arg.text = std::make_unique<const std::string>(std::move(text));
        arg.value = *arg.text;
    }
    // Replacing keeps the position: a=1 b=2 with a new a=3 gives a=3 b=2. Only this logger's own
    // arguments are searched, so a parent's argument with the same key stays and both are written.
    const auto found = std::find_if(args.begin(), args.end(), [&](const auto& other) { return other.key == arg.key; });
    (found == args.end() ? args.emplace_back() : *found) = std::move(arg);
    return *this;
}

Logger& Logger::NoWatermark() {
    state_->useWatermark = false;
    return *this;
}

Logger& Logger::SetContext(LogContext context) {
    state_->context = std::move(context);
    return *this;
}

const std::string& Logger::Source() const { return state_->source; }
bool Logger::UseWatermark() const { return state_->useWatermark; }
std::span<const std::shared_ptr<ILogTarget>> Logger::LogTargets() const { return state_->targets; }
void Logger::AddLogTarget(std::shared_ptr<ILogTarget> target) { state_->targets.push_back(std::move(target)); }
void Logger::Dispose() { state_->targets.clear(); }

// Goes from this logger up through its parents and skips contexts whose object is gone or no
// longer alive. A child therefore falls back to its parent's context when its own object dies.
LogContext Logger::Context() const {
    for (const State* state = state_.get(); state; state = state->parent.get())
        if (const auto object = state->context.lock(); object && object->IsAlive()) return state->context;
    return {};
}

void Logger::AppendPrefixArgs(std::string& out) const {
    std::vector<LogArg> args;
    state_->GatherPrefixArgs(args);
    LogFormatter::AppendArgs(out, args, ' ');
}

Event<const Logger::Record&>& Logger::OnLog() {
    // Never destroyed, like the LogState, so that it still exists for records that are logged at
    // exit.
    static auto& event = *new Event<const Record&>;
    return event;
}

void StartLog(LogLevel consoleLevel) { Initialize(TheState(), consoleLevel); }

Logger Log::GetLogger(std::string source, LogContext context) {
    LogState& state = TheState();
    Initialize(state);
    std::unique_lock guard(state.lock);
    std::vector<std::shared_ptr<ILogTarget>> targets = state.targets;
    const Source makeLogger = state.loggerSource;
    // The host's function runs without the lock, so it may use the log itself. It works on copies,
    // which a concurrent Reset or SetLoggerSource cannot change.
    guard.unlock();

    if (!makeLogger) return Logger(std::move(source), std::move(context), std::move(targets));
    Logger logger = makeLogger(std::move(source), std::move(targets));
    // The function is not given the context, so it is set afterwards and replaces one that the
    // function may have set.
    logger.SetContext(std::move(context));
    return logger;
}

// The reference is valid until Reset, which destroys the settings. Changed values reach the
// targets when the settings are saved or the next logger is created.
LogSettings& Log::GetSettings() {
    LogState& state = TheState();
    std::unique_lock guard(state.lock);
    const bool isNew = !state.settings;
    guard.unlock();
    if (isNew) Initialize(state);
    return *state.settings;
}

void Log::SetLoggerSource(Source source) {
    const std::lock_guard guard(TheState().lock);
    // The swap leaves the old function in the parameter, which is destroyed after the guard, so
    // its destructor runs without the lock.
    TheState().loggerSource.swap(source);
}

void Log::CopyToFile(const ConsoleEntry& entry) {
    std::unique_lock guard(TheState().lock);
    // The copy keeps the target alive after the lock is released, even if the settings drop the
    // file meanwhile.
    const std::shared_ptr<FileTarget> file = TheState().fileTarget;
    guard.unlock();
    const LogLevel level = entry.type == ConsoleEntryType::Error     ? LogLevel::Error
                           : entry.type == ConsoleEntryType::Warning ? LogLevel::Warning
                                                                     : LogLevel::Info;
    if (file && file->Level() <= level) file->Log(level, entry.text, {}, Logger());
}

DateTime Log::UtcNow() {
    if (const IDateTimeProvider* clock = TheState().clock) return clock->UtcNow();
    return std::chrono::time_point_cast<TimeSpan>(std::chrono::system_clock::now());
}

void Log::SetClock(const IDateTimeProvider* clock) { TheState().clock = clock; }

// Existing loggers keep their old targets, and the clock and the handlers of OnLog stay as they
// are. The next GetLogger, GetSettings or StartLog sets everything up again.
void Log::Reset() {
    LogState& state = TheState();
    const std::lock_guard guard(state.lock);
    // The subscription ends before the settings are destroyed, because they contain the event to
    // which it belongs.
    state.settingsSaved.Reset();
    state.settings.reset();
    state.isCommandLineRead = state.areSwitchesChecked = false;
    state.targets.clear();
    state.consoleTarget.reset();
    state.fileTarget.reset();
    state.loggerSource = nullptr;
    state.filter.Set({}, LogFilterMode::Include);
}

}  // namespace tessary

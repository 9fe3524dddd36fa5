#include "foundation/log/console.h"

#include <execinfo.h>

#include <cstdlib>
#include <mutex>
#include <utility>

#include "foundation/log/log.h"
#include "foundation/log/write_line.h"

namespace tessary {
namespace {

struct ConsoleState {
    std::mutex lock;
    std::shared_ptr<const EngineConsole::Sink> sink;
};
ConsoleState& TheConsole() {
    static ConsoleState& state = *new ConsoleState;  // never destroyed, because destructors write at exit too
    return state;
}

void AppendStackTrace(std::string& out) {
    void* frames[64];
    const int count = backtrace(frames, 64);
    char** names = backtrace_symbols(frames, count);
    for (int i = 0; names && i < count; ++i) out += std::string("\n  at ") + names[i];
    std::free(names);
}

void WriteToProcessOutput(const ConsoleEntry& entry) {
    std::string line(entry.text);
    if (entry.withStackTrace) AppendStackTrace(line);
    WriteLine(entry.type == ConsoleEntryType::Log ? stdout : stderr, line);
}

}  // namespace

void EngineConsole::Write(const ConsoleEntry& entry) {
    if (!entry.isLogRecord) Log::CopyToFile(entry);
    std::shared_ptr<const Sink> sink;
    {
        const std::lock_guard guard(TheConsole().lock);
        sink = TheConsole().sink;
    }
    if (sink) {
        (*sink)(entry);
    } else {
        WriteToProcessOutput(entry);
    }
}

void EngineConsole::SetSink(Sink sink) {
    auto next = sink ? std::make_shared<const Sink>(std::move(sink)) : nullptr;
    const std::lock_guard guard(TheConsole().lock);
    TheConsole().sink.swap(next);
}

}  // namespace tessary

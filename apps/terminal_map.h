#pragma once

#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "apps/output.h"

namespace tessary {

/// A window on a world in the terminal, as large as that is: names, a map from above, and the last lines that were
/// said. It knows nothing of where its marks come from. While it lives it also shows the engine's console. Where the
/// output is no terminal, the lines are written plainly and nothing is drawn.
class TerminalMap {
public:
    /// Somebody on the map, shown by a sign or, without one, by the first letter of the name.
    struct Mark {
        std::string name;
        float x = 0, z = 0;
        char sign = 0;
    };

    /// The map shows what lies within so many metres of the origin.
    TerminalMap(std::string title, float reach) : title_(std::move(title)), reach_(reach) {
        if (!isTerminal_) WriteLine(stdout, title_);
        EngineConsole::SetSink([this](const ConsoleEntry& entry) { Say(entry.text); });
    }
    TerminalMap(const TerminalMap&) = delete;
    ~TerminalMap() { EngineConsole::SetSink({}); }

    /// Any thread.
    void Say(std::string_view line) {
        if (!isTerminal_) return WriteLine(stdout, line);
        const std::lock_guard guard(lock_);
        said_.emplace_back(line);
        if (said_.size() > KeptLines) said_.pop_front();
    }

    void Draw(const std::vector<Mark>& marks) const {
        if (!isTerminal_) return;
        winsize size{};
        if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0 || size.ws_row < 2 || size.ws_col < 4)
            size = {.ws_row = 24, .ws_col = 80};
        // The last row is the cursor's, and a full last column would make the terminal wrap.
        const size_t height = size.ws_row - 1u, width = size.ws_col - 1u;

        Rows rows = {Wrap(title_, width).front(), Wrap(Legend(marks), width).front()};
        for (std::string& row : Map(marks, std::min({height / 4, width / 6, MaxMapRadius}))) rows.push_back(row);
        rows.resize(std::min(rows.size() + 1, height));
        for (std::string& row : LastLines(height - rows.size(), width)) rows.push_back(row);
        WriteLine(stdout, "\033[H\033[J" + Join(rows, "\n"));
    }

private:
    using Rows = std::vector<std::string>;
    static constexpr size_t KeptLines = 100;
    static constexpr size_t MaxMapRadius = 10;  ///< in rows

    static char Sign(const Mark& mark) {
        const char sign = mark.sign ? mark.sign : mark.name[0];
        return sign > ' ' && sign <= '~' ? sign : '?';
    }

    static std::string Legend(const std::vector<Mark>& marks) {
        std::set<std::string> entries;
        for (const Mark& mark : marks) entries.insert(Format("{0} = {1}", Sign(mark), mark.name));
        return Join(entries, "  ");
    }

    /// So many rows above and below the middle one. A row is about as high as three columns are wide.
    Rows Map(const std::vector<Mark>& marks, size_t radius) const {
        Rows map(2 * radius + 1, std::string(6 * radius + 1, '.'));
        for (const Mark& mark : marks) {
            if (!(std::abs(mark.x) <= reach_ && std::abs(mark.z) <= reach_)) continue;
            const auto cell = [&](float place, size_t middle) { return std::lround((place / reach_ + 1) * middle); };
            map[cell(mark.z, radius)][cell(mark.x, 3 * radius)] = Sign(mark);
        }
        return map;
    }

    /// As many whole lines as fit; of a newest one that is too long, its beginning.
    Rows LastLines(size_t height, size_t width) const {
        const std::lock_guard guard(lock_);
        Rows rows;
        for (auto line = said_.rbegin(); line != said_.rend(); ++line) {
            const Rows wrapped = Wrap(*line, width);
            if (!rows.empty() && rows.size() + wrapped.size() > height) break;
            rows.insert(rows.begin(), wrapped.begin(), wrapped.end());
        }
        rows.resize(std::min(rows.size(), height));
        return rows;
    }

    /// Breaks at blanks where it can. Control characters become blanks: names and greetings come from strangers.
    static Rows Wrap(std::string text, size_t width) {
        std::ranges::replace_if(
            text, [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
        Rows rows;
        while (text.size() > width) {
            size_t end = text.rfind(' ', width);
            if (end == std::string::npos || end < width / 2) end = width;
            while (end > 1 && (text[end] & 0xC0) == 0x80) --end;  // not within a character
            rows.push_back(text.substr(0, end));
            text.erase(0, text.find_first_not_of(' ', end));
        }
        if (!text.empty() || rows.empty()) rows.push_back(text);
        return rows;
    }

    const std::string title_;
    const float reach_;
    const bool isTerminal_ = isatty(STDOUT_FILENO) != 0;
    mutable std::mutex lock_;
    std::deque<std::string> said_;
};

}  // namespace tessary

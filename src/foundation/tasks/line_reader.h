#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

namespace tessary {

/// Owns a pipe and splits its output into lines. A line ends with a line feed, a carriage return or both. The reader
/// has no thread: its owner calls Read.
class LineReader {
public:
    explicit LineReader(std::function<void(std::string_view line)> onLine);
    ~LineReader();
    LineReader(const LineReader&) = delete;
    LineReader& operator=(const LineReader&) = delete;

    int ReadEnd() const { return readEnd_; }
    int WriteEnd() const { return writeEnd_; }
    void CloseWriteEnd();

    /// Returns how many octets can be read without blocking.
    size_t Available() const;
    /// Blocks until there is data, and reads at most the given number of octets. Returns false at the end of the pipe.
    bool Read(size_t most = 4096);
    /// Reports the last line, which may have no line break.
    void Flush();

private:
    void Split(std::string_view text);
    void Report();

    std::function<void(std::string_view)> onLine_;
    int readEnd_ = -1, writeEnd_ = -1;
    std::string line_;  ///< the incomplete last line
    bool endedWithReturn_ = false;
};

}  // namespace tessary

#include "foundation/log/write_line.h"

#include <mutex>
#include <string>

namespace tessary {

void WriteLine(std::FILE* file, std::string_view text) {
    static std::mutex& lock = *new std::mutex;  // never destroyed, because destructors write at exit too
    const std::string line = std::string(text) + '\n';
    const std::lock_guard guard(lock);
    std::fwrite(line.data(), 1, line.size(), file);
    std::fflush(file);
}

}  // namespace tessary

#include "foundation/type_name.h"

#include <cxxabi.h>

#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <typeindex>

namespace tessary {

std::string_view TypeName(const std::type_info& type) {
    static std::mutex lock;
    static auto& names = *new std::map<std::type_index, std::string>;  // asked for during shutdown too
    const std::lock_guard guard(lock);
    auto [entry, isNew] = names.try_emplace(type);
    if (isNew) {
        const std::unique_ptr<char, decltype(&std::free)> demangled(
            abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr), &std::free);
        std::string_view name = demangled ? demangled.get() : type.name();
        const size_t colons = name.substr(0, name.find('<')).rfind("::");
        entry->second = colons == std::string_view::npos ? name : name.substr(colons + 2);
    }
    return entry->second;
}

}  // namespace tessary

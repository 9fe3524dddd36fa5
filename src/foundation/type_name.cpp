/*
 * Derives short class names by cutting qualifiers from demangled or spelt-out type names. The
 * runtime lookup does this once for each type and then answers from a locked map, while
 * WithoutNamespaces edits any given text and keeps no state.
 */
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
    // Never destroyed, because it is used at exit too.
    static auto& names = *new std::map<std::type_index, std::string>;
    const std::lock_guard guard(lock);
    // Map entries do not move when others are added, so views returned earlier stay valid.
    auto [entry, isNew] = names.try_emplace(type);
    if (isNew) {
        const std::unique_ptr<char, decltype(&std::free)> demangled(
            abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr), &std::free);
        std::string_view name = demangled ? demangled.get() : type.name();
        // Searching only before the first "<" keeps qualifiers of arguments from matching:
        // "a::B<c::D>" gives "B<c::D>".
        const size_t colons = name.substr(0, name.find('<')).rfind("::");
        entry->second = colons == std::string_view::npos ? name : name.substr(colons + 2);
    }
    return entry->second;
}

std::string WithoutNamespaces(std::string_view typeName) {
    std::string out;
    for (size_t i = 0; i < typeName.size(); ++i) {
        if (typeName.substr(i).starts_with("::")) {
            // Drops the qualifier just copied, back to the last delimiter. Without one,
            // find_last_of gives npos, and adding 1 makes it 0, which clears everything.
            out.erase(out.find_last_of("<, ") + 1);
            ++i;
        } else {
            if (typeName[i] == '>' && out.ends_with(' ')) out.pop_back();
            out += typeName[i];
        }
    }
    constexpr std::string_view text = "basic_string<char>";
    for (size_t at; (at = out.find(text)) != std::string::npos;) out.replace(at, text.size(), "string");
    return out;
}

}  // namespace tessary

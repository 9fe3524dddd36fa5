#pragma once

#include <string>
#include <string_view>
#include <typeinfo>

namespace tessary {

/// Returns the name of a class as it is spelt in the source, without namespaces: "ClientCore".
template <class T>
constexpr std::string_view TypeName() {
    std::string_view name = __PRETTY_FUNCTION__;  // "... TypeName() [with T = tessary::ClientCore; std::... ]"
    name.remove_prefix(name.find("T = ") + 4);
    name = name.substr(0, name.find_first_of(";]"));
    const size_t arguments = name.find('<');
    const size_t colons = name.substr(0, arguments).rfind("::");
    return colons == std::string_view::npos ? name : name.substr(colons + 2);
}

/// Returns the name of an object's dynamic class. The text is valid until the process exits.
std::string_view TypeName(const std::type_info& type);

/// Returns a type's name with its template arguments, without namespaces: "vector<ClientID>".
std::string WithoutNamespaces(std::string_view typeName);
template <class T>
std::string ToStringWithGenericArguments() {
    return WithoutNamespaces(TypeName<T>());
}

}  // namespace tessary

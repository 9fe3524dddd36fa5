#pragma once

#include <initializer_list>

namespace tessary {

/// The last member of options for tasks. GCC 12 destroys the texts of a braced record twice if the statement has a
/// co_await, as in "co_await lobbies.CreateLobbyAsync({.Tag = "a"})". This member makes it refuse such a statement with
/// "array used as initializer", because it cannot compile a braced list there. Put the record into a variable before.
struct Gcc12Guard {
    struct List {
        constexpr List(std::initializer_list<int>) {}
    };
    List list = {0};
};

}  // namespace tessary

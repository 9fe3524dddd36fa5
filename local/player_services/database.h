#pragma once

#include <filesystem>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct sqlite3;

namespace tessary::local {

/// A database in one file, which no other program can use meanwhile. Each function returns when the disk has the
/// change. If that fails, nothing has changed, and an IOException names the file and the reason.
class Database {
public:
    using Row = std::vector<std::string>;

    /// Opens the file. Creates it if needed, for its owner alone.
    explicit Database(const std::filesystem::path& file);

    /// Runs a statement with these values in place of ?1, ?2 and so on. Returns the rows that it finds.
    std::vector<Row> Run(std::string_view statement, std::initializer_list<std::string_view> values = {});
    /// Runs all statements of a function, or none if one of them fails.
    void RunTogether(const std::function<void()>& statements);

private:
    void Check(int result) const;

    const std::string file_;
    std::unique_ptr<sqlite3, int (*)(sqlite3*)> connection_;
};

}  // namespace tessary::local

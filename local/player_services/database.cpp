#include "local/player_services/database.h"

#include <sqlite3.h>

#include <cerrno>
#include <cstring>

#include "foundation/errors.h"
#include "foundation/files.h"

namespace tessary::local {

Database::Database(const std::filesystem::path& file) : file_(file), connection_(nullptr, sqlite3_close) {
    if (!std::filesystem::exists(file)) ReplaceFile(file, "");  // readable only for its owner, as the log will be
    sqlite3* connection = nullptr;
    const int result = sqlite3_open(file_.c_str(), &connection);
    connection_.reset(connection);
    Check(result);
    // The library opens such a file too, but would then report a bad file descriptor.
    if (sqlite3_db_readonly(connection, "main") != 0) throw IOException(Format("{0} is read-only.", file_));
    // This log waits for the disk only once for each change. With the exclusive lock it needs no file that is mapped
    // into memory, which would end the process with a signal when the disk is full.
    for (const char* setting : {"locking_mode = EXCLUSIVE", "journal_mode = WAL", "synchronous = FULL"})
        Run(Format("PRAGMA {0}", setting));
    // Fails now if the log can only be read, and not at each change.
    Run("BEGIN IMMEDIATE");
    Run("COMMIT");
}

std::vector<Database::Row> Database::Run(std::string_view statement, std::initializer_list<std::string_view> values) {
    sqlite3_stmt* prepared = nullptr;
    Check(sqlite3_prepare_v2(connection_.get(), statement.data(), static_cast<int>(statement.size()), &prepared,
                             nullptr));
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> owner(prepared, sqlite3_finalize);
    int place = 0;
    for (const std::string_view value : values)
        Check(sqlite3_bind_text(prepared, ++place, value.data(), static_cast<int>(value.size()), SQLITE_STATIC));
    std::vector<Row> rows;
    int result;
    while ((result = sqlite3_step(prepared)) == SQLITE_ROW) {
        Row& row = rows.emplace_back();
        for (int column = 0; column < sqlite3_column_count(prepared); ++column) {
            const auto* const text = reinterpret_cast<const char*>(sqlite3_column_text(prepared, column));
            row.emplace_back(text, static_cast<size_t>(sqlite3_column_bytes(prepared, column)));
        }
    }
    Check(result);
    return rows;
}

void Database::RunTogether(const std::function<void()>& statements) {
    Run("BEGIN");
    try {
        statements();
        Run("COMMIT");
    } catch (...) {
        // A full disk has ended the transaction already.
        if (!sqlite3_get_autocommit(connection_.get())) Run("ROLLBACK");
        throw;
    }
}

void Database::Check(int result) const {
    if (result == SQLITE_OK || result == SQLITE_DONE) return;
    if (result == SQLITE_BUSY)
        throw IOException(
            Format("Another game or program uses {0}. Stop it, or set XDG_DATA_HOME to another folder.", file_));
    const int error = errno;  // the library keeps it only for some failures
    std::string reason = sqlite3_errmsg(connection_.get());
    if (result == SQLITE_IOERR || result == SQLITE_CANTOPEN) reason += Format(" ({0})", std::strerror(error));
    throw IOException(Format("{0}: {1}", file_, reason));
}

}  // namespace tessary::local

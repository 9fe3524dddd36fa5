/*
 * Moves data from a JSON file of accounts and a LevelDB table into the tables "accounts" and
 * "gvl", which must exist already. A source that is absent is skipped, and a failure in either one
 * is thrown again as an IOException with its path. Each row is a statement of its own, so a caller
 * that wants all or nothing has to wrap the call in RunTogether.
 */
#include "local/player_services/former_data.h"

#include <leveldb/db.h>

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "foundation/files.h"
#include "foundation/json.h"
#include "local/player_services/database.h"

namespace tessary::local {
namespace {

namespace fs = std::filesystem;

struct FormerAccounts {
    struct Attribute {
        std::string Name, Value;
        void DescribeJson(JsonRecord& json) { json("Name", Name)("Value", Value); }
    };
    struct User {
        std::string UserStatus, Password;
        std::vector<Attribute> Attributes;
        void DescribeJson(JsonRecord& json) {
            json("UserStatus", UserStatus)("Password", Password)("Attributes", Attributes);
        }
    };
    std::map<std::string, User> Users;
    void DescribeJson(JsonRecord& json) { json("Users", Users); }
};

void TakeOverAccounts(const fs::path& file, const std::string& userPoolId, Database& database) {
    for (const auto& [id, user] : TessaryJson::DeserializeObject<FormerAccounts>(ReadFile(file)).Users) {
        if (user.UserStatus == "FORCE_CHANGE_PASSWORD")
            continue;  // nobody could use it, so the player can create it again
        const auto email = std::ranges::find(user.Attributes, "email", &FormerAccounts::Attribute::Name);
        if (email == user.Attributes.end()) throw JsonException("An account has no address.");
        // HasPassword will hash with this salt, such as "pool ben@home" for the pool "pool", and
        // compare the result with the copied hash. Another form of the salt would lock these
        // players out.
        database.Run("INSERT INTO accounts VALUES (?1, ?2, ?3)",
                     {email->Value, Format("{0} {1}", userPoolId, email->Value), user.Password});
    }
}

void Check(const leveldb::Status& status) {
    if (!status.ok()) throw IOException(status.ToString());
}

void TakeOverNewestRows(const fs::path& table, Database& database) {
    leveldb::Options options;
    options.paranoid_checks = true;  // otherwise damaged rows would be left out without a word
    leveldb::DB* opened = nullptr;
    Check(leveldb::DB::Open(options, table, &opened));
    // Declared before the iterator, so that it is destroyed after it, as LevelDB requires.
    const std::unique_ptr<leveldb::DB> files(opened);
    leveldb::ReadOptions reading;
    reading.verify_checksums = true;
    const std::unique_ptr<leveldb::Iterator> row(files->NewIterator(reading));
    // From the end. A key is "item-gvl~HASH OF THE WORLD/WORLD/TIME/", so the last one of a world has its newest row.
    for (std::string next = "item-gvl~~";;) {
        row->Seek(next);
        // Seek finds the first key at or after the text, so the wanted row is the one before it.
        // If there is no such key, the iterator is invalid and must not be moved back, and the
        // wanted row is the last of the table.
        if (row->Valid()) {
            row->Prev();
        } else {
            row->SeekToLast();
        }
        // An iterator also becomes invalid on a read error, which would otherwise look like the
        // regular end below.
        Check(row->status());
        if (!row->Valid() || !row->key().starts_with("item-gvl~")) return;
        const Json item = TessaryJson::DeserializeObject(row->value().ToString());
        // Each value is wrapped in its type, such as {"ts": {"N": "5"}}, where even a number is
        // text. The INTEGER column turns it into a number.
        const auto value = [&](const char* name, const char* type) {
            return item.at(name).at(type).get<std::string>();
        };
        database.Run("INSERT INTO gvl VALUES (?1, ?2, ?3, ?4)",
                     {value("tableName", "S"), value("ts", "N"), value("date", "S"), value("data", "S")});
        next = row->key().ToString();
        // Cuts off the time: "item-gvl~H/W/5/" becomes "item-gvl~H/W". That sorts before all rows
        // of this world, so the next step back skips its older ones.
        next.resize(next.rfind('/', next.size() - 2));
    }
}

}  // namespace

void TakeOverFormerData(const fs::path& folder, const std::string& userPoolId, Database& database) {
    const fs::path accounts = folder / ".cognito/db" / (userPoolId + ".json"), table = folder / "table";
    // Points to the source that is being read, for the message below.
    const fs::path* file = &accounts;
    try {
        if (fs::exists(accounts)) TakeOverAccounts(accounts, userPoolId, database);
        file = &table;
        // Without this file, an earlier version was ended before it had stored anything.
        if (fs::exists(table / "CURRENT")) TakeOverNewestRows(table, database);
    } catch (...) {
        throw IOException(Format("{0}: {1}", file->string(), CurrentException()->Message()));
    }
}

}  // namespace tessary::local

#pragma once

#include <functional>
#include <future>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "cloud/core/session_records.h"
#include "cloud/services/storage/storage_payloads.h"
#include "foundation/clock.h"
#include "foundation/log/log.h"
#include "local/cloud/settings.h"

namespace tessary::local {

/// A player's account, with all of their data that survives a server restart. Each account is stored in one file.
struct Account {
    struct Session {
        std::string tokenHash;
        int64_t endsAt = 0;  ///< Unix time in milliseconds
        void DescribeJson(JsonRecord& json);
    };

    std::string id;
    LoginType type = LoginType::Guest;
    std::string loginName;  ///< for a guest, this is half of the credentials
    std::string passwordSalt, passwordHash;
    int32_t passwordHashRounds = 0;
    std::vector<Session> sessions;  ///< the newest last; the others end soon
    std::vector<KvPair> kv;
    std::vector<PayloadStorageObject> objects;

    /// Returns the name that other players see.
    std::string PublicName() const;
    void DescribeJson(JsonRecord& json);
};

/// Stores the accounts of a cloud server, which owns the store. Accounts are never deleted, so references to them stay
/// valid. A refused request throws an ApiError.
class AccountStore {
public:
    /// Reads the folder. Logs damaged files and does not change them. Throws if a file cannot be read.
    AccountStore(const CloudServerSettings& settings, std::shared_ptr<const IDateTimeProvider> clock, Logger logger);

    const Account* Find(const std::string& id) const;
    const Account* FindBySession(std::string_view token) const;  ///< returns null if the session has ended
    size_t Count() const { return accounts_.size(); }

    /// Changes an account. The change is on the disk when this returns. If `change` or the disk fails, the account
    /// stays unchanged.
    void Change(const Account& account, const std::function<void(Account&)>& change);

    /// A login while its password is being hashed.
    struct Login {
        Account account;  ///< the stored one, or else the one to be created
        std::future<std::string> passwordHash;
    };
    struct SignedIn {
        const Account& account;
        std::string sessionToken;
    };
    /// Hashes the password on another thread if that is slow. Finish each login before you begin the next: two logins
    /// with the same new name, begun together, would create two accounts.
    Login BeginLogin(const LoginRequest& request) const;
    /// Checks the password or creates the account, and replaces its sessions by a new one. Waits for the hash.
    SignedIn FinishLogin(Login login);
    /// Creates a new session. The older ones stay valid for a minute, because the response may be lost.
    SignedIn RenewSession(const Account& account);
    void EndSessions(const Account& account);

private:
    void Load(const std::filesystem::path& path);
    const Account& Save(Account account);
    const Account& Index(Account account);
    Account MakeAccount(const LoginRequest& request) const;
    std::string AddSession(Account& account) const;  ///< returns the token
    int64_t UnixMillisecondsIn(TimeSpan span) const;

    const CloudServerSettings settings_;
    const std::shared_ptr<const IDateTimeProvider> clock_;
    const Logger logger_;
    std::map<std::string, Account> accounts_;  ///< the keys are ids
    std::map<std::pair<LoginType, std::string>, const Account*> byName_;
    std::map<std::string, const Account*> byTokenHash_;
};

}  // namespace tessary::local

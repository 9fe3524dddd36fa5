/*
 * Keeps the players' accounts in memory, with a JSON file for each, and signs players in. The
 * constructor loads the folder into accounts_, and Index keeps byName_ and byTokenHash_ pointing
 * into that map. A change is made to a copy, which Save writes to the disk before Index takes it
 * over; only a guest's login can do without the file. A login has two halves: BeginLogin finds or
 * drafts the account and starts the hash, and FinishLogin compares or stores that hash and adds a
 * session.
 */
#include "local/cloud/accounts.h"

#include <openssl/evp.h>

#include <algorithm>

#include "foundation/files.h"
#include "foundation/hash.h"
#include "foundation/net/local_token.h"
#include "foundation/random.h"
#include "local/cloud/routes.h"

namespace tessary::local {
namespace {

constexpr TimeSpan renewalGrace = std::chrono::minutes(1);
constexpr size_t maxSessions = 8, maxLoginNameLength = 128;

// The same token gives the same hash, so the hash can be the key of byTokenHash_. Sessions hold
// this hash, not the token itself.
std::string HashOfToken(std::string_view token) { return ToBase64(HmacSha256("session", token)); }

std::string HashOfPassword(const std::string& password, const std::string& salt, int32_t rounds) {
    std::array<uint8_t, 32> hash;
    if (!::PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                             reinterpret_cast<const uint8_t*>(salt.data()), static_cast<int>(salt.size()), rounds,
                             ::EVP_sha256(), hash.size(), hash.data()))
        throw InvalidOperationException("A password cannot be hashed.");
    return ToBase64(hash);
}

// Thrown both for an unknown name and for a wrong password, so the answer does not tell which of
// the two it was.
ApiError WrongPassword() {
    return {StatusCodes::Unauthorized, ErrorCode::InvalidCredentials, "Wrong user name or password."};
}

bool IsValidUserName(std::string_view name) {
    const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const auto isLetterOrDigit = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9'); };
    // The empty name is ruled out first, because front() and back() need a character. "a-b_c"
    // passes; "1ab", "ab-" and "a--b" do not.
    return !name.empty() && isLetter(name.front()) && isLetterOrDigit(name.back()) &&
           std::ranges::all_of(name, [&](char c) { return isLetterOrDigit(c) || c == '-' || c == '_'; }) &&
           name.find("--") == name.npos && name.find("__") == name.npos;
}

}  // namespace

void Account::Session::DescribeJson(JsonRecord& json) { json("token_hash", tokenHash)("ends_at", endsAt); }

void Account::DescribeJson(JsonRecord& json) {
    json("id", id)("type", type, {.enumName = true})("login_name", loginName)("password_salt", passwordSalt);
    json("password_hash", passwordHash)("password_hash_rounds", passwordHashRounds)("sessions", sessions)("kv", kv);
    json("objects", objects);
}

std::string Account::PublicName() const { return type == LoginType::Guest ? "Guest-" + id.substr(0, 6) : loginName; }

AccountStore::AccountStore(const CloudServerSettings& settings, std::shared_ptr<const IDateTimeProvider> clock,
                           Logger logger)
    : settings_(settings), clock_(std::move(clock)), logger_(std::move(logger)) {
    std::filesystem::create_directories(settings_.dataPath);
    for (const auto& file : std::filesystem::directory_iterator(settings_.dataPath))
        if (file.path().extension() == ".json") Load(file.path());
}

void AccountStore::Load(const std::filesystem::path& path) {
    // An unreadable file ends the start. If it were skipped, its player would get a new account for good.
    const std::optional<std::string> content = ReadFileIfExists(path);
    if (!content) return;  // it was removed meanwhile
    try {
        auto account = TessaryJson::DeserializeObject<Account>(*content);
        // Save names each file after the id. A copy under another name would otherwise compete
        // with the real account for one entry of accounts_.
        if (account.id != path.stem()) throw FormatException("Its id does not match its file name.");
        Index(std::move(account));
    } catch (const Exception& error) {
        logger_.LogImpl(LogLevel::Warning, Format("{0} is not a valid account: {1}", path.string(), error.Message()),
                        {});
    }
}

const Account& AccountStore::Save(Account account) {
    // The file comes first: if this throws, the maps still hold the earlier state.
    ReplaceFile(settings_.dataPath / (account.id + ".json"), TessaryJson::SerializeObject(account) + "\n");
    return Index(std::move(account));
}

const Account& AccountStore::Index(Account account) {
    // A new id gets an empty entry here. Entries of a std::map do not move, so the pointers in the
    // other maps stay valid when accounts are added or overwritten.
    Account& kept = accounts_[account.id];
    // This must precede the assignment, while the entry still lists its old sessions. Otherwise
    // their hashes would stay in byTokenHash_ without a matching session.
    for (const Account::Session& session : kept.sessions) byTokenHash_.erase(session.tokenHash);
    kept = std::move(account);
    for (const Account::Session& session : kept.sessions) byTokenHash_[session.tokenHash] = &kept;
    // The entry of an earlier name is not removed, so a change must leave the type and the login
    // name as they are.
    byName_[{kept.type, kept.loginName}] = &kept;
    return kept;
}

void AccountStore::Change(const Account& account, const std::function<void(Account&)>& change) {
    Account changed = account;
    change(changed);
    Save(std::move(changed));
}

const Account* AccountStore::Find(const std::string& id) const {
    const auto found = accounts_.find(id);
    return found == accounts_.end() ? nullptr : &found->second;
}

const Account* AccountStore::FindBySession(std::string_view token) const {
    const std::string hash = HashOfToken(token);
    const auto found = byTokenHash_.find(hash);
    if (found == byTokenHash_.end()) return nullptr;
    // Index keeps byTokenHash_ in step with the sessions, so this search succeeds whenever the
    // lookup above did.
    const auto session = std::ranges::find(found->second->sessions, hash, &Account::Session::tokenHash);
    // A session that ends at 5000 is valid at 4999, but not at 5000.
    return UnixMillisecondsIn({}) < session->endsAt ? found->second : nullptr;
}

AccountStore::Login AccountStore::BeginLogin(const LoginRequest& request) const {
    if (request.Type != LoginType::Guest && request.Type != LoginType::Password)
        throw ApiError(400, "There is no such type of login.");
    const auto found = byName_.find({request.Type, request.Username});
    if (found == byName_.end() && !request.Autosignup) throw WrongPassword();
    Account account = found == byName_.end() ? MakeAccount(request) : *found->second;
    // A single round is quick, so its hash is deferred until FinishLogin calls get(), and runs on
    // that thread. More rounds start on another thread at once.
    const auto policy = account.passwordHashRounds == 1 ? std::launch::deferred : std::launch::async;
    auto hash = std::async(policy, HashOfPassword, request.Password, account.passwordSalt, account.passwordHashRounds);
    return {std::move(account), std::move(hash)};
}

AccountStore::SignedIn AccountStore::FinishLogin(Login login) {
    std::string hash = login.passwordHash.get();
    Account& account = login.account;
    if (const Account* stored = Find(account.id)) {
        if (!EqualsInConstantTime(hash, stored->passwordHash)) throw WrongPassword();
        account = *stored;  // it may have changed in the meantime
        // When the account is saved, Index drops the old hashes, so a login ends the earlier
        // sessions at once. RenewSession gives them a grace period instead.
        account.sessions.clear();
    } else {
        account.passwordHash = std::move(hash);
    }
    const std::string token = AddSession(account);
    try {
        // Saves a copy, since the handler below may still need the account.
        return {Save(account), token};
    } catch (const IOException& error) {
        // A full disk keeps no guest out. After a restart of this server, their client logs in again by itself.
        if (account.type != LoginType::Guest) throw;
        logger_.LogImpl(LogLevel::Warning, error.Message(), {});
        return {Index(std::move(account)), token};
    }
}

// Only drafts the account: it is not stored yet, and its password hash stays empty until
// FinishLogin fills it in.
Account AccountStore::MakeAccount(const LoginRequest& request) const {
    // A guest's name is a random number, which may begin with a digit.
    const bool isValid =
        request.Type == LoginType::Guest ? !request.Username.empty() : IsValidUserName(request.Username);
    if (!isValid || request.Username.size() > maxLoginNameLength)
        throw ApiError(400, ErrorCode::LoginInvalidUserName, "The user name is not allowed.");
    if (request.Password.empty()) throw ApiError(400, ErrorCode::LoginWeakPassword, "The password is empty.");
    // A guest's password is a random number of 128 bits, which nobody can guess from a fast hash.
    return {.id = NewGuid(),
            .type = request.Type,
            .loginName = request.Username,
            .passwordSalt = NewGuid(),
            .passwordHashRounds = request.Type == LoginType::Guest ? 1 : settings_.passwordHashRounds};
}

AccountStore::SignedIn AccountStore::RenewSession(const Account& account) {
    Account renewed = account;
    std::vector<Account::Session>& sessions = renewed.sessions;
    std::erase_if(sessions, [now = UnixMillisecondsIn({})](const auto& session) { return session.endsAt <= now; });
    // New sessions are appended, so the first is the oldest. With 8 live ones it goes, and the new
    // one makes 8 again.
    if (sessions.size() >= maxSessions) sessions.erase(sessions.begin());
    // This only ever shortens a session: one with an hour left gets a minute, and one with 20
    // seconds left keeps them. The new session is added afterwards, so it has its full life.
    for (Account::Session& session : sessions)
        session.endsAt = std::min(session.endsAt, UnixMillisecondsIn(renewalGrace));
    const std::string token = AddSession(renewed);
    return {Save(std::move(renewed)), token};
}

std::string AccountStore::AddSession(Account& account) const {
    // Signed, so that the replication server of a world accepts it without asking the cloud.
    std::string token = AuthToken::ForLocalDevelopment(ConnectionType::Client, settings_.secret);
    // Changes only the given account. The caller has to save or index it before FindBySession can
    // find the token.
    account.sessions.push_back({HashOfToken(token), UnixMillisecondsIn(settings_.sessionLife)});
    return token;
}

void AccountStore::EndSessions(const Account& account) {
    Change(account, [](Account& changed) { changed.sessions.clear(); });
}

int64_t AccountStore::UnixMillisecondsIn(TimeSpan span) const {
    // Dividing one duration by another gives a plain number, here the count of milliseconds.
    return (clock_->UtcNow() + span).time_since_epoch() / std::chrono::milliseconds(1);
}

}  // namespace tessary::local

/*
 * Answers three kinds of JSON request: creating an account, signing in, and looking up the user of
 * a token. What is wrong with a request ends it with an exception, usually a Refusal. The accounts
 * table keeps a salt and a scrypt hash for each address. Signing in exchanges a matching password
 * for a token that carries the address and is made with APP_CLIENT_SECRET. Looking up the user
 * verifies the token with the same secret, and so needs no database.
 */
#include "local/player_services/accounts.h"

#include <openssl/evp.h>

#include <algorithm>
#include <nlohmann/json.hpp>

#include "foundation/hash.h"
#include "foundation/net/local_token.h"
#include "foundation/random.h"
#include "local/player_services/database.h"
#include "local/player_services/deployment.h"
#include "local/player_services/refusal.h"

namespace tessary::local {
namespace {

struct AccountRequest {
    struct Player {
        std::string email, pwd;
        bool operator==(const Player&) const = default;
        void DescribeJson(JsonRecord& json) { json("email", email)("pwd", pwd); }
    };
    Player message;
    void DescribeJson(JsonRecord& json) { json("message", message); }
};

struct LoginRequest {
    struct Parameters {
        std::string USERNAME, PASSWORD, SECRET_HASH;
        bool operator==(const Parameters&) const = default;
        void DescribeJson(JsonRecord& json) {
            json("USERNAME", USERNAME)("PASSWORD", PASSWORD)("SECRET_HASH", SECRET_HASH);
        }
    };
    std::string ClientId, AuthFlow;
    Parameters parameters;
    void DescribeJson(JsonRecord& json) {
        json("ClientId", ClientId)("AuthFlow", AuthFlow)("AuthParameters", parameters);
    }
};

Refusal InvalidParameter(std::string message) { return {400, "InvalidParameterException", std::move(message)}; }

// The limit counts only the chars for which BeginsCharacter holds, so a text of more than 256
// bytes can pass.
void CheckTexts(const std::string& email, const std::string& password) {
    for (const std::string& text : {email, password})
        if (text.empty() || std::ranges::count_if(text, BeginsCharacter) > 256)
            throw InvalidParameter("An e-mail address and a password are needed.");
}

/// The game server's secret hash has a "?" for what is not ASCII, so such an account could never sign in.
bool IsAddress(const std::string& email) {
    // Without an "@" this is npos, the largest size_t, which fails the second comparison. For
    // "a@b" it is 1, which is above 0 and below 2, but "@b" gives 0, and "a@" gives 1, which is
    // not below 1.
    const size_t at = email.find('@');
    return at > 0 && at < email.size() - 1 && email.rfind('@') == at &&
           std::ranges::all_of(email, [](char c) { return c > ' ' && c <= '~'; });
}

// The cost of N = 16384 and r = 8 takes about 16 MB of memory for each call. Stored hashes depend
// on these numbers and on the length of 32 bytes, so after a change no existing password would
// match.
std::string HashOfPassword(const std::string& password, const std::string& salt) {
    std::string hash(32, '\0');
    if (!::EVP_PBE_scrypt(password.data(), password.size(), reinterpret_cast<const uint8_t*>(salt.data()), salt.size(),
                          1 << 14, 8, 1, 0, reinterpret_cast<uint8_t*>(hash.data()), hash.size()))
        throw InvalidOperationException("A password cannot be hashed.");
    return ToHex(hash);
}

bool HasPassword(Database& database, const std::string& email, const std::string& password) {
    const auto found = database.Run("SELECT salt, hash FROM accounts WHERE email = ?1", {email});
    // An unknown address takes as long, so that nobody can find out who has an account.
    const Database::Row account = found.empty() ? Database::Row(2) : found.front();
    return EqualsInConstantTime(HashOfPassword(password, account[0]), account[1]);
}

}  // namespace

Json CreateAccount(Database& database, const Json& json) {
    AccountRequest request;
    ReadJson(json, request);
    const auto& [email, password] = request.message;
    if (email.empty()) throw InvalidParameter("Type an e-mail address first.");
    CheckTexts(email, password);
    if (!IsAddress(email)) throw InvalidParameter("Type an address like ben@home, without blanks or accents.");
    // No other request comes between this query and the insertion, since PlayerServices handles
    // them on the network thread.
    if (database.Run("SELECT 1 FROM accounts WHERE email = ?1", {email}).empty()) {
        const std::string salt = NewGuid();
        database.Run("INSERT INTO accounts VALUES (?1, ?2, ?3)", {email, salt, HashOfPassword(password, salt)});
    } else if (!HasPassword(database, email, password)) {
        // With the right password, an existing account gets the same welcome as a new one, and its
        // salt and hash stay unchanged.
        throw Refusal(409, "UsernameExistsException", "This address has an account already.");
    }
    return {{"message", Format("Welcome, {0}.", email)}};
}

Json InitiateAuth(Database& database, const Deployment& deployment, const Json& json) {
    LoginRequest request;
    ReadJson(json, request);
    const auto& [email, password, secretHash] = request.parameters;
    CheckTexts(email, password);
    if (request.AuthFlow != "USER_PASSWORD_AUTH") throw InvalidParameter("Only USER_PASSWORD_AUTH is served.");
    // The expected hash covers the address followed directly by the client id, such as
    // "ben@homeabc" for "ben@home" and "abc". Requests that fail here do not reach the slow
    // password hash.
    if (request.ClientId != deployment.appClientId ||
        !EqualsInConstantTime(secretHash, ToBase64(HmacSha256(deployment.APP_CLIENT_SECRET, email + request.ClientId))))
        throw Refusal(400, "NotAuthorizedException", "Unable to verify secret hash for client.");
    // An unknown address and a wrong password get the same answer.
    if (!HasPassword(database, email, password))
        throw Refusal(400, "NotAuthorizedException", "Incorrect username or password.");
    const std::string token = AuthToken::Custom(email, ConnectionType::Client, deployment.APP_CLIENT_SECRET);
    return {{"AuthenticationResult", {{"AccessToken", token}}}};
}

Json GetUser(const Deployment& deployment, const Json& request) {
    const auto token = AuthToken::Verify(request.value("AccessToken", ""), deployment.APP_CLIENT_SECRET);
    if (!token) throw Refusal(400, "NotAuthorizedException", "Invalid Access Token");
    const std::string& email = token->playUserId;
    // "ben@home" gives the name "ben".
    const Json name{{"Name", "custom:username"}, {"Value", email.substr(0, email.find('@'))}};
    return {{"Username", email}, {"UserAttributes", Json::array({name})}};
}

}  // namespace tessary::local

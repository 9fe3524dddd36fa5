/*
 * Signs players in with a password and reads their account attributes, through two JSON calls to
 * the identity service. Both calls take the same path: a method builds the request and passes the
 * pending call to a coroutine, which awaits it and turns the answer into a token or a map. DoLogin
 * comes first, because GetUserAttributes needs an access token. Errors of the call itself pass
 * through unchanged, while an answer of the wrong form becomes an AwsException.
 */
#include "game/service/identity_service.h"

#include <nlohmann/json.hpp>

#include "foundation/hash.h"
#include "game/service/deployment_settings.h"
#include "game/service_commands.h"

namespace tessary::game {
namespace {

struct LoginAnswer {
    struct Tokens {
        std::string AccessToken;
        void DescribeJson(JsonRecord& json) { json("AccessToken", AccessToken); }
    };
    // Optional, so that AccessTokenOf can tell an answer without tokens from a malformed one.
    std::optional<Tokens> tokens;
    void DescribeJson(JsonRecord& json) { json("AuthenticationResult", tokens); }
};

struct UserAnswer {
    struct Attribute {
        std::string Name, Value;
        void DescribeJson(JsonRecord& json) { json("Name", Name)("Value", Value); }
    };
    std::vector<Attribute> attributes;
    void DescribeJson(JsonRecord& json) { json("UserAttributes", attributes); }
};

template <class Answer>
Answer ReadIdentityAnswer(const Json& json) {
    try {
        Answer answer;
        ReadJson(json, answer);
        return answer;
    } catch (const JsonException&) {
        throw AwsException(cloudFailure, "The identity service gave no usable answer.");
    }
}

// Takes the task by value, so that the coroutine's frame keeps it alive during the wait.
Task<std::string> AccessTokenOf(Task<Json> call) {
    const auto answer = ReadIdentityAnswer<LoginAnswer>(co_await call);
    // Without tokens the service asks for more than a password, and the game has no screen for that.
    if (!answer.tokens || answer.tokens->AccessToken.empty()) throw Exception("The account needs a new password.");
    co_return answer.tokens->AccessToken;
}

Task<IdentityService::Attributes> AttributesOf(Task<Json> call) {
    const auto answer = ReadIdentityAnswer<UserAnswer>(co_await call);
    IdentityService::Attributes attributes;
    // If a name occurs twice, the later value wins.
    for (const auto& [name, value] : answer.attributes) attributes[name] = value;
    co_return attributes;
}

/// Replaces each non-ASCII character with a "?".
std::string ToAscii(std::string_view text) {
    std::string ascii;
    // Continuation bytes are skipped, so a character of several bytes gives a single "?": "Zoë",
    // which has four bytes, becomes "Zo?".
    for (const char octet : ToValidUtf8(text))
        if (BeginsCharacter(octet)) ascii += octet & 0x80 ? '?' : octet;
    return ascii;
}

}  // namespace

IdentityService::IdentityService(AwsClient& client, const DeploymentSettings& settings)
    : client_(client),
      service_(AwsService::Identity(settings)),
      appClientId_(settings.appClientId),
      appClientSecret_(settings.APP_CLIENT_SECRET) {}

Task<std::string> IdentityService::DoLogin(const std::string& email, const std::string& password,
                                           std::stop_token cancellation) {
    // The hash must be made from the same email that is sent as USERNAME, because the service
    // checks one against the other.
    const Json parameters{{"SECRET_HASH", CreateSecretHash(email, appClientId_, appClientSecret_)},
                          {"USERNAME", email},
                          {"PASSWORD", password}};
    const Json request{{"ClientId", appClientId_}, {"AuthFlow", "USER_PASSWORD_AUTH"}, {"AuthParameters", parameters}};
    return AccessTokenOf(client_.Call(service_, "InitiateAuth", request, std::move(cancellation)));
}

Task<IdentityService::Attributes> IdentityService::GetUserAttributes(const std::string& accessToken,
                                                                     std::stop_token cancellation) {
    return AttributesOf(client_.Call(service_, "GetUser", Json{{"AccessToken", accessToken}}, std::move(cancellation)));
}

std::string IdentityService::CreateSecretHash(std::string_view userName, std::string_view appClientId,
                                              std::string_view appClientSecret) {
    // The secret is the key, and the message is the name followed directly by the client id: "ann"
    // and "42" give "ann42". The service computes the same hash, so the order matters.
    return ToBase64(HmacSha256(ToAscii(appClientSecret), ToAscii(userName) + ToAscii(appClientId)));
}

}  // namespace tessary::game

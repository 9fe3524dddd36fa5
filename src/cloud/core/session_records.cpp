#include "cloud/core/session_records.h"

#include "foundation/json.h"
#include "foundation/settings/documentation_links.h"

namespace tessary {
namespace {

constexpr std::pair<ErrorType, std::string_view> loginErrorTexts[] = {
    {ErrorType::ServerError, "Logging in failed because of server error."},
    {ErrorType::InvalidCredentials,
     "Logging in failed because an invalid username, password of session token was provided."},
    {ErrorType::FeatureDisabled,
     "Logging in failed because 'Talvenmark' is not enabled in the tessary Cloud > Dashboard > Project "
     "Settings.\n\nLink to Dashboard: {0}"},
    {ErrorType::InvalidResponse, "Logging in failed because was unable to deserialize the response from the server."},
    {ErrorType::TooManyRequests,
     "Logging in failed because too many requests have been sent within a short amount of time.\n\nPlease slow down "
     "the rate of sending requests, and try again later."},
    {ErrorType::AlreadyLoggedIn, "Already logged in. You have to call Logout before attempting to log in again."},
    {ErrorType::ConcurrentConnection,
     "We have received a concurrent connection for your User. Your current credentials will be invalidated.\n\nUsually "
     "this happens when a concurrent connection is detected, e.g. running multiple game clients for the same "
     "player.\n\nWhen this happens the game should present a prompt to the player to inform them that there is another "
     "instance of the game running. The game should wait for player input and never try to reconnect on its own or "
     "else the two game clients would disconnect each other indefinitely."},
};

std::string NameAndMessage(std::string name, const std::string& message) {
    return message.empty() ? name : name + ": " + message;
}

}  // namespace

const User User::None;

std::string User::ToString() const {
    if (Guid.IsNone()) return "User: None";
    return Format(UserId.empty() ? "Guest: {2}" : "User: {0} ({1} / {2})", Username, UserId, Guid.Serialize());
}

LoginError LoginError::Create(ErrorType type, std::string responseBody, const std::string& userMessage) {
    std::string message;
    for (const auto& [candidate, text] : loginErrorTexts)
        if (candidate == type) message = Format(text, DocumentationLinks::Dashboard);
    if (!userMessage.empty()) message.append("\n\n").append(userMessage);
    return {type, std::move(message), std::move(responseBody)};
}

std::string LoginError::ToString() const { return NameAndMessage(ToText(Type), Message()); }

void LoginRequest::DescribeJson(JsonRecord& json) {
    json("type", Type)("username", Username)("password", Password)("autosignup", Autosignup);
}

void KvPair::DescribeJson(JsonRecord& json) { json("key", Key)("value", Value); }

void LoginResponse::DescribeJson(JsonRecord& json) {
    json("session_token", SessionToken)("user_id", UserId)("kv", KvStoreState)("lobbies", LobbyIds);
}

LoginResult LoginResult::Failure(Result type, const LoginError& error) {
    return {.Type = type, .ErrorType = error.Type, .ErrorMessage = error.Message()};
}

bool LoginResult::TryGetResponse(LoginResponse& found) const {
    found = response.value_or(LoginResponse());
    return response.has_value();
}

std::string LoginResult::ToString() const { return NameAndMessage(ToText(Type), ErrorMessage); }

}  // namespace tessary

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cloud/core/request_exception.h"

/// The data types of a cloud session and of the login that starts it.
namespace tessary {

class CloudService;

TESSARY_ENUM(LoginType, int32_t, Guest = 1, Password, SessionToken)
TESSARY_ENUM(ErrorType, int32_t, ServerError = 1, InvalidCredentials, FeatureDisabled, InvalidResponse, TooManyRequests,
             AlreadyLoggedIn, ConcurrentConnection)

/// A string with a distinct type. It has no text form, so that it cannot be logged by accident.
template <class Tag>
class OpaqueText {
public:
    static const OpaqueText None;

    OpaqueText() = default;
    explicit OpaqueText(std::string value) : value_(std::move(value)) {}

    const std::string& Serialize() const { return value_; }
    static OpaqueText Deserialize(std::string text) { return OpaqueText(std::move(text)); }
    bool IsNone() const { return value_.empty(); }
    bool operator==(const OpaqueText&) const = default;

private:
    std::string value_;
};
template <class Tag>
const OpaqueText<Tag> OpaqueText<Tag>::None;

using SessionToken = OpaqueText<struct SessionTokenTag>;
/// The id of one of the identities that play on this device.
using UserGuid = OpaqueText<struct UserGuidTag>;

struct User {
    static const User None;

    std::string UserId;  ///< assigned by the cloud
    UserGuid Guid;
    std::string Username;
    tessary::SessionToken SessionToken;

    /// Returns the current user of the service, or None without one. Main uses the service of the main bridge.
    static User Get(const CloudService* cloudService);
    static User Main();

    std::string ToString() const;
    bool operator==(const User&) const = default;
};

class LoginError : public Exception {
public:
    LoginError(ErrorType type, std::string message, std::string responseBody = {})
        : Exception(std::move(message)), Type(type), ResponseBody(std::move(responseBody)) {}
    /// Creates an error with the standard message of its type, followed by the cloud's message.
    static LoginError Create(ErrorType type, std::string responseBody = {}, const std::string& userMessage = {});

    std::string ToString() const;

    ErrorType Type;
    std::string ResponseBody;
};

struct LoginRequest {
    LoginType Type = LoginType::Guest;
    std::string Username, Password;
    bool Autosignup = false;  ///< create the account if it does not exist
    void DescribeJson(JsonRecord& json);
};

struct KvPair {
    std::string Key;
    std::optional<std::string> Value;
    void DescribeJson(JsonRecord& json);
    bool operator==(const KvPair&) const = default;
};

struct LoginResponse {
    std::string SessionToken, UserId;
    std::vector<KvPair> KvStoreState;
    std::vector<std::string> LobbyIds;
    void DescribeJson(JsonRecord& json);
    bool operator==(const LoginResponse&) const = default;
};

struct LoginResult {
    tessary::User User;
    Result Type = Result::ServerError;
    std::string UserId;
    std::string GuestPassword;       ///< only for a guest login
    tessary::ErrorType ErrorType{};  ///< 0 on success, which is no enumerator
    std::string ErrorMessage;
    std::vector<KvPair> KeyValuePairStoreState;
    std::vector<std::string> LobbyIds;
    std::optional<LoginResponse> response;  ///< only on success

    static LoginResult Failure(Result type, const LoginError& error);

    const std::string& Username() const { return User.Username; }
    const tessary::SessionToken& SessionToken() const { return User.SessionToken; }
    bool LoggedIn() const { return Type == Result::Success || Type == Result::AlreadyLoggedIn; }
    bool TryGetResponse(LoginResponse& found) const;

    std::string ToString() const;
    bool operator==(const LoginResult&) const = default;
    bool operator==(Result result) const { return Type == result; }
};

}  // namespace tessary

template <class Tag>
struct std::hash<tessary::OpaqueText<Tag>> {
    size_t operator()(const tessary::OpaqueText<Tag>& text) const { return std::hash<std::string>()(text.Serialize()); }
};

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/enums.h"
#include "foundation/errors.h"

/// The error codes and exceptions of failed cloud requests.
namespace tessary {

class JsonRecord;
class Logger;

TESSARY_ENUM(ErrorCode, int32_t, Unknown = 0, TooManyRequests, ProjectNotFound, SchemaNotFound, RSVersionNotFound,
             SimNotFound, InvalidCredentials, RoomsSimulatorsNotEnabled, RoomsSimulatorsNotUploaded,
             RoomsVersionNotFound, RoomsSchemaNotFound, RoomsRegionNotFound, RoomsInvalidTagOrKeyValueEntry,
             RoomsCCULimit, RoomsNotFound, RoomsInvalidSecret, RoomsInvalidMaxPlayers, InvalidMatchMakingConfig,
             ClientPermission, CreditLimit, InDeployment, InvalidRoomLimit, FeatureDisabled, LobbyRegionNotFound,
             LobbyNotFound, LobbyInvalidAttribute, LobbyAttributeSizeLimit, LobbyNameAlreadyExists, LobbyNameTooLong,
             LobbyTagTooLong, LobbyInvalidSecret, LobbyFull, LobbyActionNotAllowed, LobbyInvalidFilter,
             LobbyNotCompatible, LobbySimulatorNotEnabled, LobbySimulatorNotUploaded, LobbyLimit, LoginInvalidUserName,
             LoginWeakPassword, MultiSimNotListening = 41)

/// A code is sent as its wire name, such as "ERR_ROOMS_NOT_FOUND". Any other string is read as Unknown.
std::string_view WireNameOf(ErrorCode code);
ErrorCode ErrorCodeOf(std::string_view wireName);

/// The outcome of a login or another call.
TESSARY_ENUM(Result, int32_t, Success = 1, ServerError, InvalidCredentials, FeatureDisabled, InvalidResponse,
             TooManyRequests, AlreadyLoggedIn)

struct ResultUtils {
    static std::optional<Result> ErrorToResult(ErrorCode errorCode);
};

struct StatusCodes {
    static constexpr int32_t Unauthorized = 401, NotFound = 404, RequestTimeout = 408, TooManyRequests = 429,
                             ServiceUnavailable = 503;
    static constexpr bool IsSuccess(int32_t statusCode) { return statusCode >= 200 && statusCode <= 299; }
};

/// The body of an error response.
struct ErrorResponse {
    tessary::ErrorCode ErrorCode = tessary::ErrorCode::Unknown;
    std::string UserMessage;
    bool Retry = false;
    void DescribeJson(JsonRecord& json);
};

class RequestException : public Exception {
public:
    /// A failure without an error body. The message must not be empty.
    RequestException(int32_t statusCode, std::string_view message);
    /// A failure with an error code from the cloud. The message is the text of the code.
    RequestException(tessary::ErrorCode errorCode, int32_t statusCode, std::string userMessage, bool retry);

    /// Returns none if the text is not an error body. Logs a text that cannot be parsed.
    static std::optional<RequestException> TryParse(std::string_view response, int32_t statusCode,
                                                    const Logger& logger);

    int32_t StatusCode() const { return HttpStatusCode; }

    int32_t HttpStatusCode;  ///< 0 if there was no response
    tessary::ErrorCode ErrorCode = tessary::ErrorCode::Unknown;
    std::string UserMessage;
    bool Retry = false;
};

/// The base of failures that carry a Result.
class ResultException : public Exception {
public:
    explicit ResultException(Result errorCode, std::string message = {})
        : Exception(std::move(message)), ErrorCode(errorCode) {}
    Result ErrorCode;
};
/// A response that cannot be parsed.
TESSARY_EXCEPTION(ResponseDeserializationException, ResultException);

}  // namespace tessary

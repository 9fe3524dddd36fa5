#include "cloud/core/request_exception.h"

#include <algorithm>

#include "foundation/json.h"
#include "foundation/log/log.h"
#include "foundation/settings/runtime_settings.h"
#include "web/http_message.h"

namespace tessary {
namespace {

constexpr std::string_view schemaNotFound =
    "Schema {0} not found for tessary Project {1}. Please check if the latest schema version was uploaded. There are "
    "options to upload schemas automatically when building a Orvel Player, entering Play Mode or after baking in the "
    "tessary Hub > Baking > Auto Upload Schema section.";
constexpr std::string_view simulatorNotEnabled =
    "Simulator not enabled. Please make sure that simulators are enabled in the tessary Dashboard.";
constexpr std::string_view simulatorNotUploaded =
    "Simulator not uploaded. You can use the tessary Hub to build and upload Simulators.";

struct ErrorCodeRow {
    ErrorCode code;
    std::string_view wireName;
    std::string_view message;  ///< {0} is the start of the schema's id, {1} the name of the project
};
constexpr ErrorCodeRow errorCodeRows[] = {
    {ErrorCode::TooManyRequests, "ERR_TOO_MANY_REQUESTS", "Too many requests. Please try again in a moment."},
    {ErrorCode::ProjectNotFound, "ERR_PROJECT_NOT_FOUND",
     "Project not found. Please check that the runtime key is properly setup."},
    {ErrorCode::SchemaNotFound, "ERR_SCHEMA_NOT_FOUND", schemaNotFound},
    {ErrorCode::RSVersionNotFound, "ERR_RS_VERSION_NOT_FOUND",
     "Replication server version not found. Please check that the version of the replication server is valid."},
    {ErrorCode::SimNotFound, "ERR_SIM_NOT_FOUND",
     "Simulator not found. Please check that the slug and the schema are valid and that the simulator has been "
     "uploaded."},
    {ErrorCode::InvalidCredentials, "ERR_INVALID_CREDENTIALS",
     "Invalid authentication credentials, please relog using the Authentication Service."},
    {ErrorCode::RoomsSimulatorsNotEnabled, "ERR_ROOMS_SIMULATORS_NOT_ENABLED", simulatorNotEnabled},
    {ErrorCode::RoomsSimulatorsNotUploaded, "ERR_ROOMS_SIMULATOR_NOT_UPLOADED", simulatorNotUploaded},
    {ErrorCode::RoomsVersionNotFound, "ERR_ROOMS_VERSION_NOT_FOUND",
     "Version not found. Please make sure that client uses the correct 'sim-slug'."},
    {ErrorCode::RoomsSchemaNotFound, "ERR_ROOMS_SCHEMA_NOT_FOUND", schemaNotFound},
    {ErrorCode::RoomsRegionNotFound, "ERR_ROOMS_REGION_NOT_FOUND",
     "Region not found. Please make sure that the selected region is enabled in the Wenmarch."},
    {ErrorCode::RoomsInvalidTagOrKeyValueEntry, "ERR_ROOMS_INVALID_TAG_OR_KV",
     "Validation of tag and key/value entries failed. Please check if number and size of entries is within limits."},
    {ErrorCode::RoomsCCULimit, "ERR_ROOMS_CCU_LIMIT_EXCEEDED", "Room ccu limit for project exceeded."},
    {ErrorCode::RoomsNotFound, "ERR_ROOMS_NOT_FOUND", "Room not found. Please refresh room list."},
    {ErrorCode::RoomsInvalidSecret, "ERR_ROOMS_INVALID_SECRET",
     "Invalid room secret. Please make sure that the secret matches the one received on room creation."},
    {ErrorCode::RoomsInvalidMaxPlayers, "ERR_ROOMS_INVALID_MAX_PLAYERS",
     "Room Max Players must be a value between 1 and the upper limit configured on the project dashboard."},
    {ErrorCode::InvalidMatchMakingConfig, "ERR_INVALID_MM_CONFIG",
     "Invalid matchmaking configuration. Please make sure that the matchmaking feature was properly configured in the "
     "Wenmarch."},
    {ErrorCode::ClientPermission, "ERR_CLIENT_PERMISSION",
     "The client has been restricted from accessing this feature. Please check the game services settings on the "
     "Wenmarch."},
    {ErrorCode::CreditLimit, "ERR_CREDIT_LIMIT_EXCEEDED",
     "Monthly credit limit exceeded. Please check your organization credit usage in the Wenmarch."},
    {ErrorCode::InDeployment, "ERR_IN_DEPLOYMENT",
     "One or more online resources are currently being provisioned. Please retry the request."},
    {ErrorCode::InvalidRoomLimit, "ERR_INVALID_ROOM_LIMIT", "Room max players limit must be between 1 and 100."},
    {ErrorCode::FeatureDisabled, "ERR_NOT_ENABLED",
     "Requested feature is disabled, make sure you enable it in the Game Services section of your tessary Dashboard."},
    {ErrorCode::LobbyRegionNotFound, "ERR_LOBBY_REGION_NOT_FOUND", "Specified region for this Lobby wasn't found."},
    {ErrorCode::LobbyNotFound, "ERR_LOBBY_NOT_FOUND", "Requested Lobby wasn't found."},
    {ErrorCode::LobbyInvalidAttribute, "ERR_LOBBY_ATTR_INVALID", "A specified Attribute is invalid."},
    {ErrorCode::LobbyAttributeSizeLimit, "ERR_LOBBY_ATTR_SIZE_LIMIT",
     "A specified Attribute has surpassed the allowed limits. Lobby limit: 2048. Player limit: 256. Attribute size is "
     "calculated off key length + value length of all attributes combined."},
    {ErrorCode::LobbyNameAlreadyExists, "ERR_LOBBY_NAME_ALREADY_EXISTS", "A lobby with this name already exists."},
    {ErrorCode::LobbyNameTooLong, "ERR_LOBBY_NAME_TOO_LONG", "Lobby name must be shorter than 64 characters."},
    {ErrorCode::LobbyTagTooLong, "ERR_LOBBY_TAG_TOO_LONG", "Lobby tag must be shorter than 16 characters."},
    {ErrorCode::LobbyInvalidSecret, "ERR_LOBBY_INVALID_SECRET", "Invalid secret specified for lobby."},
    {ErrorCode::LobbyFull, "ERR_LOBBY_FULL", "This lobby is currently full."},
    {ErrorCode::LobbyActionNotAllowed, "ERR_LOBBY_ACTION_NOT_ALLOWED",
     "You're not allowed to perform this action on the lobby."},
    {ErrorCode::LobbyInvalidFilter, "ERR_LOBBY_INVALID_SEARCH_FILTER",
     "The provided filter is invalid. You can use Filter.ToString to debug the built filter you're sending."},
    {ErrorCode::LobbyNotCompatible, "ERR_LOBBY_NOT_COMPATIBLE", schemaNotFound},
    {ErrorCode::LobbySimulatorNotEnabled, "ERR_LOBBY_SIMULATORS_NOT_ENABLED", simulatorNotEnabled},
    {ErrorCode::LobbySimulatorNotUploaded, "ERR_LOBBY_SIMULATOR_NOT_UPLOADED", simulatorNotUploaded},
    {ErrorCode::LobbyLimit, "ERR_LOBBY_PLAYER_JOIN_LIMIT", "You cannot join more than three lobbies simultaneously."},
    {ErrorCode::LoginInvalidUserName, "ERR_INVALID_USER_NAME",
     "Username given is invalid. Only alphanumeric, dashes and underscore characters are allowed. It must start with a "
     "letter and end with a letter/number. No double dash/underscore characters are allowed (-- or __)."},
    {ErrorCode::LoginWeakPassword, "ERR_WEAK_PASSWORD", "Password given is invalid. Password cannot be empty."},
    {ErrorCode::MultiSimNotListening, "ERR_MULTI_SIM_NOT_LISTENING",
     "The multi-room simulator used for this room is not listening on the required ports. Please check your multi-room "
     "sim setup."},
};

const ErrorCodeRow* FindRow(ErrorCode code) {
    const auto* row = std::ranges::find(errorCodeRows, code, &ErrorCodeRow::code);
    return row == std::end(errorCodeRows) ? nullptr : row;
}

std::string MessageOf(ErrorCode code, const std::string& userMessage) {
    const ErrorCodeRow* row = FindRow(code);
    if (!row) return userMessage.empty() ? "Unknown error" : userMessage;
    const RuntimeSettings* settings = RuntimeSettings::InstanceUnsafe();
    return settings ? Format(row->message, settings->schemaID.substr(0, 5), settings->projectName)
                    : Format(row->message, "", "");
}

std::string GenericMessage(int32_t statusCode, std::string_view message) {
    if (message.empty()) throw ArgumentException("Invalid argument", "message");
    std::string name(HttpReason(statusCode));
    std::erase_if(name, [](char c) { return c == ' ' || c == '-'; });
    return Format(name.empty() ? "{0}, StatusCode: {1}" : "{0}, StatusCode: {2} ({1})", message, statusCode, name);
}

}  // namespace

std::string_view WireNameOf(ErrorCode code) {
    const ErrorCodeRow* row = FindRow(code);
    return row ? row->wireName : std::string_view();
}

ErrorCode ErrorCodeOf(std::string_view wireName) {
    const auto* row = std::ranges::find(errorCodeRows, wireName, &ErrorCodeRow::wireName);
    return row == std::end(errorCodeRows) ? ErrorCode::Unknown : row->code;
}

std::optional<Result> ResultUtils::ErrorToResult(ErrorCode errorCode) {
    switch (errorCode) {
        case ErrorCode::InvalidCredentials:
            return Result::InvalidCredentials;
        case ErrorCode::FeatureDisabled:
            return Result::FeatureDisabled;
        case ErrorCode::TooManyRequests:
            return Result::TooManyRequests;
        default:
            return {};
    }
}

void ErrorResponse::DescribeJson(JsonRecord& json) {
    std::string wireName(WireNameOf(ErrorCode));
    json("error_code", wireName, {.omitEmpty = true})("user_message", UserMessage)("retry", Retry);
    if (wireName != WireNameOf(ErrorCode)) ErrorCode = ErrorCodeOf(wireName);
}

RequestException::RequestException(int32_t statusCode, std::string_view message)
    : Exception(GenericMessage(statusCode, message)), HttpStatusCode(statusCode) {}

RequestException::RequestException(tessary::ErrorCode errorCode, int32_t statusCode, std::string userMessage,
                                   bool retry)
    : Exception(MessageOf(errorCode, userMessage)),
      HttpStatusCode(statusCode),
      ErrorCode(errorCode),
      UserMessage(std::move(userMessage)),
      Retry(retry) {}

std::optional<RequestException> RequestException::TryParse(std::string_view response, int32_t statusCode,
                                                           const Logger& logger) {
    if (response.empty()) return {};
    try {
        const auto body = TessaryJson::DeserializeObject<ErrorResponse>(response);
        if (body.ErrorCode == tessary::ErrorCode::Unknown && body.UserMessage.empty()) return {};
        return RequestException(body.ErrorCode, statusCode, body.UserMessage, body.Retry);
    } catch (const JsonException&) {
        logger.Error(Error::RuntimeRequestResponse, {{"response", response}});
        return {};
    }
}

}  // namespace tessary

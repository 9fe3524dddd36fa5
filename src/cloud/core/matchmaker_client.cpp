#include "cloud/core/matchmaker_client.h"

#include "foundation/json.h"

namespace tessary {

void MatchRequest::DescribeJson(JsonRecord& json) {
    json("region", Region)("team", Team)("score", Score)("payload", Payload)("friends", Friends)("tags", Tags);
}

void PlayerPayload::DescribeJson(JsonRecord& json) {
    json("user_id", UserId)("team", Team)("score", Score)("payload", Payload);
}

void MatchResponse::DescribeJson(JsonRecord& json) { json("match_id", MatchId)("players", Players)("error", Error); }

Task<MatchResponse> MatchmakerClient::Match(std::optional<std::string> region, std::optional<std::string> team,
                                            std::optional<std::string> payload, Texts tags, Texts friends) const {
    if (!credentials_.authClient->LoggedIn()) throw MatchMakerException(Result::InvalidCredentials);
    const MatchRequest wish{region, team, 0, payload, friends, tags};
    const CloudRequest request{.method = "POST",
                               .path = "/match",
                               .body = TessaryJson::SerializeObject(wish),
                               .requestName = "MatchmakerClient.Match"};
    try {
        const std::string answer = co_await credentials_.SendRequestAsync(request);
        co_return TessaryJson::DeserializeObject<MatchResponse>(answer);
    } catch (const RequestException& failure) {
        throw MatchMakerException(ResultUtils::ErrorToResult(failure.ErrorCode).value_or(Result::ServerError));
    }
}

}  // namespace tessary

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cloud/core/credentials_pair.h"

namespace tessary {

TESSARY_EXCEPTION(MatchMakerException, ResultException);

struct MatchRequest {
    std::optional<std::string> Region, Team;
    int32_t Score = 0;
    std::optional<std::string> Payload;
    std::optional<std::vector<std::string>> Friends, Tags;
    void DescribeJson(JsonRecord& json);
};

struct PlayerPayload {
    std::string UserId, Team;
    int32_t Score = 0;
    std::string Payload;
    void DescribeJson(JsonRecord& json);
};

struct MatchResponse {
    std::string MatchId;
    std::vector<PlayerPayload> Players;
    std::string Error;
    void DescribeJson(JsonRecord& json);
};

/// Asks the cloud to match the player with other players. GameServices owns it.
class MatchmakerClient {
public:
    using Texts = std::optional<std::vector<std::string>>;

    explicit MatchmakerClient(CloudCredentialsPair credentials) : credentials_(std::move(credentials)) {}

    /// Fails with a MatchMakerException, or with a JsonException if the response cannot be parsed.
    Task<MatchResponse> Match(std::optional<std::string> region, std::optional<std::string> team = {},
                              std::optional<std::string> payload = {}, Texts tags = {}, Texts friends = {}) const;

private:
    CloudCredentialsPair credentials_;
};

}  // namespace tessary

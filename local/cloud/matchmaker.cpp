#include "local/cloud/matchmaker.h"

#include "foundation/random.h"
#include "local/cloud/cloud_server.h"

namespace tessary::local {

Matchmaker::Matchmaker(CloudServer& server) : server_(server) {
    server.Routes().Add("POST", "/match", [this](ApiCall& call) {
        Join(call);
        return std::string();
    });
}

void Matchmaker::Join(ApiCall& call) {
    const auto request = call.Body<MatchRequest>();
    const std::vector<std::string> tags = request.Tags.value_or(std::vector<std::string>());
    Gathering& gathering = gatherings_[{request.Region.value_or(""), {tags.begin(), tags.end()}}];
    if (gathering.waiting.empty()) gathering.endsAt = server_.Now() + GatheringTime;
    std::erase_if(gathering.players, [&](const PlayerPayload& player) { return player.UserId == call.Caller().id; });
    gathering.players.push_back(
        {call.Caller().id, request.Team.value_or(""), request.Score, request.Payload.value_or("")});
    gathering.waiting.push_back(call.Defer());
}

void Matchmaker::Update() {
    std::erase_if(gatherings_, [this](const auto& entry) {
        const Gathering& gathering = entry.second;
        if (server_.Now() < gathering.endsAt) return false;
        const std::string answer = TessaryJson::SerializeObject(
            gathering.players.size() > 1 ? MatchResponse{NewGuid(), gathering.players}
                                         : MatchResponse{.Error = "No other player was found."});
        for (const ApiCall::Responder& respond : gathering.waiting) respond({.body = answer});
        return true;
    });
}

}  // namespace tessary::local

#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "cloud/core/matchmaker_client.h"
#include "local/cloud/features.h"
#include "local/cloud/routes.h"

namespace tessary::local {

/// Groups players into one match if they ask for the same region and tags within five seconds of the first request.
class Matchmaker final : public CloudFeature {
public:
    static constexpr TimeSpan GatheringTime = std::chrono::seconds(5);

    explicit Matchmaker(CloudServer& server);
    void Update() override;

private:
    struct Gathering {
        DateTime endsAt;
        std::vector<PlayerPayload> players;
        std::vector<ApiCall::Responder> waiting;
    };

    void Join(ApiCall& call);

    CloudServer& server_;
    std::map<std::pair<std::string, std::set<std::string>>, Gathering> gatherings_;  ///< the keys are region and tags
};

}  // namespace tessary::local

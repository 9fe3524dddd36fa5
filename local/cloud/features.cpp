/*
 * Builds the features of a cloud server and hands them over in one vector, which then owns them.
 */
#include "local/cloud/features.h"

#include "local/cloud/game_servers.h"
#include "local/cloud/lobbies.h"
#include "local/cloud/matchmaker.h"
#include "local/cloud/player_data.h"
#include "local/cloud/rooms.h"
#include "local/cloud/worlds.h"

namespace tessary::local {

std::vector<std::unique_ptr<CloudFeature>> MakeCloudFeatures(CloudServer& server) {
    std::vector<std::unique_ptr<CloudFeature>> features;
    features.push_back(std::make_unique<Matchmaker>(server));
    features.push_back(std::make_unique<WorldList>(server));
    features.push_back(std::make_unique<PlayerData>(server));
    features.push_back(std::make_unique<GameServers>(server));
    // LobbyList keeps a reference to the RoomList, so the rooms must exist first; moving the
    // pointer afterwards leaves the object itself where it is.
    auto rooms = std::make_unique<RoomList>(server);
    features.push_back(std::make_unique<LobbyList>(server, *rooms));
    features.push_back(std::move(rooms));
    return features;
}

}  // namespace tessary::local

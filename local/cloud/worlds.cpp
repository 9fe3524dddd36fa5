#include "local/cloud/worlds.h"

#include "cloud/services/endpoint_records.h"
#include "local/cloud/cloud_server.h"

namespace tessary::local {

WorldList::WorldList(CloudServer& server) {
    WorldData world = WorldData::GetLocalWorld(server.Settings().worldAddress);
    world.WorldId = 1;  // so that a client can distinguish it from the world that it finds itself
    world.Name = "World";
    world.Host.UDPPort = server.Settings().worldPort;
    world.Region = world.Host.Region = server.Settings().Region();
    server.Routes().Add("GET", "/worlds", [world](ApiCall& call) {
        const std::string region = call.Query("region");
        return TessaryJson::SerializeObject(std::vector(region.empty() || region == world.Region ? 1 : 0, world));
    });
}

}  // namespace tessary::local

#include "local/cloud/worlds.h"

#include "cloud/services/endpoint_records.h"
#include "foundation/settings/runtime_settings.h"
#include "local/cloud/cloud_server.h"
#include "local/cloud/rooms.h"

namespace tessary::local {

WorldList::WorldList(CloudServer& server) {
    WorldData world = WorldData::GetLocalWorld(std::string(Constants::localHost));
    world.WorldId = 1;  // so that a client can distinguish it from the world that it finds itself
    world.Name = "World";
    world.Host.UDPPort = server.Settings().worldPort;
    server.Routes().Add("GET", "/worlds", [world](ApiCall& call) {
        return TessaryJson::SerializeObject(std::vector(IsLocalRegion(call.Query("region")) ? 1 : 0, world));
    });
}

}  // namespace tessary::local

/*
 * Lends the credentials and settings of one CloudCaller to the region, room and lobby services, so
 * that they share a login. Disposing the caller also ends the waits it handed out.
 */
#include "cloud/services/cloud_rooms.h"

#include "cloud/services/cloud_rooms_service.h"
#include "cloud/services/lobbies/lobbies_service.h"

namespace tessary {

CloudRooms::CloudRooms(std::optional<CloudCredentialsPair> credentials, const RuntimeSettings* settings)
    : caller_(Log::GetLogger<CloudRooms>(), std::move(credentials), settings),
      regions_(caller_.Credentials()),
      lobbies_(std::make_unique<LobbiesService>(caller_.Credentials(), &caller_.Settings())) {}

CloudRooms::~CloudRooms() { Dispose(); }

CloudRoomsService& CloudRooms::GetRoomServiceForRegion(const std::string& region) {
    // The first lookup of a region inserts a null pointer, which is filled below. Later regions do
    // not move the service, since the map holds only its pointer.
    std::unique_ptr<CloudRoomsService>& service = byRegion_[region];
    if (!service) service = std::make_unique<CloudRoomsService>(region, caller_.Credentials(), &caller_.Settings());
    return *service;
}

WaitForPredicate CloudRooms::WaitForCloudConnection() const {
    return caller_.WaitUntil([](const CloudCredentialsPair& pair) { return pair.requestFactory->IsReady(); });
}

void CloudRooms::Dispose() {
    caller_.Dispose();
    lobbies_->Dispose();  // last, because listeners of its sessions may destroy this object
}

}  // namespace tessary

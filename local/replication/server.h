#pragma once

#include <map>
#include <memory>
#include <vector>

#include "local/replication/room.h"
#include "local/replication/settings.h"
#include "local/replication/simulation_clock.h"
#include "web/web_server.h"
#include "wire/transports/socket.h"

namespace tessary::local {

/// A replication server for development and tests. It serves one world or many rooms over UDP and TCP on one port, and
/// has a small HTTP API. Call Update many times a second; in a test, call it between the updates of the clients.
class Server {
public:
    /// Opens the ports. Fails if one is in use.
    Server(const ServerSettings& settings, const Logger& logger,
           std::shared_ptr<IDateTimeProvider> clock = SystemDateTimeProvider::Instance());
    ~Server();

    uint16_t UdpPort() const { return udpPort_; }
    uint16_t ApiPort() const { return api_->Port(); }

    void Update();
    /// Whether there was no client for as long as the settings allow.
    bool HasEnded() const;

    Room* FindRoom(uint16_t id);
    Room& AddRoom(const RoomSettings& settings);
    /// Adds a room with an unused id. Returns null if all ids are in use.
    Room* OpenRoom(RoomSettings settings);
    bool RemoveRoom(uint16_t id);

private:
    /// A client that has sent a valid connect request. It joins the room once it has received the response.
    struct Client {
        ClientID id;
        tessary::ConnectionType type;
        bool isHost = false;  ///< whether it has sent the room's secret
        uint32_t scene;
        uint16_t roomId;
        SessionID session;  ///< only for UDP
        bool knowsSession = false;
        std::unique_ptr<ClientConnection> entering;
    };
    struct Stream {
        std::shared_ptr<TcpConnection> connection;
        IPEndpoint from;
        DateTime since;
        std::optional<Client> client;
        bool IsEntering() const { return !client || client->entering; }
    };

    void OpenPorts();
    void ReceiveDatagrams();
    void EnterByDatagram(const ReceivedPacket& packet, uint16_t roomId);
    void AcceptStreams();
    bool ReceiveStream(Stream& stream);
    std::optional<Client> Enter(InOctetStream& packet, const Room* room, SessionID session,
                                std::unique_ptr<IClientLink> link);
    std::optional<ConnectionCloseReason> Examine(const ConnectInfo& info, const Room* room) const;
    void HandlePacket(Client& client, PooledInStream packet);
    ClientConnection* ConnectionOf(const Client& client);
    bool IsGone(const Client& client);
    Room* FindRoomByUniqueId(uint64_t uniqueId);

    HttpResponse HandleApi(const HttpRequest& request);
    std::string ListRooms() const;
    HttpResponse AddRoom(const std::string& request);

    const ServerSettings settings_;
    std::shared_ptr<IDateTimeProvider> clock_;
    Logger logger_;
    SimulationClock frames_;
    std::shared_ptr<UdpListenTransport> datagrams_;
    Socket streamListener_;
    bool mayHaveNewStreams_ = true;  ///< avoids useless accepts, the main cost of an idle update
    uint16_t udpPort_ = 0;
    std::unique_ptr<WebServer> api_;

    std::map<uint16_t, std::unique_ptr<Room>> rooms_;
    std::map<IPEndpoint, Client> datagramClients_;
    std::vector<std::unique_ptr<Stream>> streams_;
    std::vector<ReceivedPacket> received_;
    uint32_t lastClientId_ = 0;
    uint16_t lastSession_ = 0, lastRoomId_ = 0;
    RateLimiter refusalsToLog_;
    DateTime lastOccupied_;
};

}  // namespace tessary::local

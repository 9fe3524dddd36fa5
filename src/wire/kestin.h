#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "foundation/clock.h"
#include "foundation/net/ids.h"
#include "wire/control_messages.h"
#include "wire/packet.h"
#include "wire/transports/transport.h"

namespace tessary {

TESSARY_ENUM(ConnectionState, uint8_t, Disconnected = 0, Opening = 1, Connecting = 2, Connected = 3)

/// The interface through which payload packets are sent.
class IOutConnection {
public:
    virtual ~IOutConnection() = default;
    /// Whether a send slot is due and a reliable packet may be sent.
    virtual bool CanSend() const = 0;
    virtual bool UseDebugStreams() const = 0;
    /// Creates a packet and writes its headers. The payload follows them, up to the capacity of the stream.
    virtual OutPacket CreatePacket(bool reliable) = 0;
    /// Sends a packet from CreatePacket. Its id is used up once the transport gets the packet, even if that throws.
    virtual void Send(OutPacket packet) = 0;
};

/// The dependencies of a connection. To replace one, copy the defaults and change it in the copy.
struct KestinServices {
    std::function<bool()> KeepAliveProvider;  ///< called once for each established connection
    std::function<std::unique_ptr<IStopwatch>()> SendTimerProvider;
    std::function<std::unique_ptr<IStopwatch>()> ConnectionTimerProvider;
    std::function<std::shared_ptr<ITransport>(const Logger&)> TransportFactory;  ///< a new transport for each Connect
    /// Used for the time-outs of the owner's transports and channels.
    std::shared_ptr<IDateTimeProvider> Clock = SystemDateTimeProvider::Instance();

    /// Returns the process-wide services: system stopwatches, keep-alive on, no transport factory. Main thread only.
    static KestinServices& Default();
};

/// The client's connection to the replication server. It handles the handshake, send slots, acknowledgements,
/// keep-alive and delivery reports over one transport. The client core owns it. Main thread only.
/// An error does not change the state, so the owner must call Disconnect after every OnError. Any event handler may
/// disconnect, reconnect or destroy the connection; nothing from the old connection is delivered afterwards.
class Kestin final : public IOutConnection {
public:
    static constexpr uint16_t DefaultMTU = 1280, MinMTU = 256, MaxMTU = 32767;

    explicit Kestin(const Logger& logger, KestinServices services = KestinServices::Default());
    /// Closes the transport. Raises no event and does not notify the server.
    ~Kestin() override;
    Kestin(const Kestin&) = delete;
    Kestin& operator=(const Kestin&) = delete;

    Event<const ConnectResponse&> OnConnect;
    Event<ConnectionCloseReason> OnDisconnect;  ///< raised only for an established connection
    Event<const ConnectionException&> OnError;
    Event<const DeliveryInfo&> OnDeliveryInfo;  ///< only for packets from CreatePacket, in the order of their ids

    uint32_t InitialScene = 0;  ///< sent with the connect request

    /// Connects to a server. If this throws, disconnect before the next attempt.
    void Connect(const EndpointData& endpoint, ConnectionType connectionType, const ConnectionSettings& settings = {});
    /// Notifies the server, unless it has ended the connection itself.
    void Disconnect(ConnectionCloseReason reason, bool serverInitiated = false);
    /// Appends the payload packets that have arrived. Each stream is positioned at its payload.
    void Receive(std::vector<InPacket>& buffer);
    /// Uses a send slot that is still free. Call it once per frame, after sending the payload packets.
    void Update();

    bool CanSend() const override;
    bool UseDebugStreams() const override;
    OutPacket CreatePacket(bool reliable) override;
    void Send(OutPacket packet) override;
    /// Sends a control message. The transport must be open. A lost reliable message is sent again, except an Ack.
    void SendOOBMessage(const OobMessage& message);

    ConnectionState State() const;
    tessary::ClientID ClientID() const;  ///< 0 until the server has answered
    tessary::Ping Ping() const;
    uint8_t SendFrequency() const;  ///< packets per second
    uint16_t ConnectionMTU() const;
    std::string TransportDescription() const;  ///< empty without a transport
    /// Whether messages of this type are only traced, because every connection exchanges them.
    static bool IsTraceLog(OobMessageType type);

private:
    class Session;

    const Logger logger_;
    const KestinServices services_;
    const std::unique_ptr<IStopwatch> sendTimer_, connectionTimer_;
    const std::shared_ptr<Pool<OutOctetStream>> oobStreamPool_;
    std::shared_ptr<Session> session_;  ///< the current attempt, or the last one
};

}  // namespace tessary

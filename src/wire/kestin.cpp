/*
 * Runs the client's side of a connection as a series of sessions, one for each attempt, to which
 * the outer class forwards its calls. A session opens a transport, repeats its connect request
 * until a response arrives, then exchanges payload packets and control messages until it ends.
 * Received datagrams pass through the delivery header and its reports before they are handled as
 * control messages or handed to the caller. Sends share one cadence and one send timer, so a
 * payload packet, a control message or a keep-alive each uses up a slot. Events may re-enter this
 * code, which is why sessions are held by shared pointers and checked again after events.
 */
#include "wire/kestin.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

#include "foundation/tasks/network_thread.h"
#include "wire/latency.h"
#include "wire/outgoing_packets.h"
#include "wire/send_cadence.h"

namespace tessary {
namespace {

// Applies until a server sets another frequency. Connect hands the last session's frequency on to
// the next one.
constexpr uint8_t defaultSendFrequency = 20;
constexpr TimeSpan keepAlivePeriod = std::chrono::seconds(1);
constexpr TimeSpan roundTripTimeThreshold = std::chrono::seconds(10);  // longer ones are no latency samples

using OutStreamPool = Pool<OutOctetStream>;
// The pool is concurrent because the keep-alive takes streams from the control message pool on the
// network thread, while the main thread uses it too.
std::shared_ptr<OutStreamPool> MakeStreamPool(uint16_t capacity) {
    return OutStreamPool::Builder([capacity] { return std::make_unique<OutOctetStream>(capacity); })
        .Prefill(2)
        .Concurrent()
        .Build();
}

}  // namespace

/// One attempt to connect, up to the end of the connection. A session that is over stays over, and the next attempt
/// gets its own. Any event handler may end the session and destroy the Kestin, so check IsOver first after each event.
/// Callers keep the session alive during the call.
///
/// The keep-alive sends on the network thread while holding the lock. The main thread takes the lock to change shared
/// data, but never calls the transport while holding it.
class Kestin::Session : public std::enable_shared_from_this<Session> {
public:
    // The defaults serve the session that a Kestin holds before its first Connect. It starts as
    // Disconnected and therefore counts as over.
    Session(Kestin& owner, uint8_t sendFrequency, EndpointData endpoint = {}, ConnectionType connectionType = {},
            const ConnectionSettings& settings = {})
        : owner_(owner),
          endpoint_(std::move(endpoint)),
          connectionType_(connectionType),
          settings_(settings),
          cadence_(sendFrequency) {}

    void Open();
    void Disconnect(ConnectionCloseReason reason, bool serverInitiated);
    void End();
    void Receive(std::vector<InPacket>& buffer);
    void Update();

    bool CanSend();
    OutPacket CreatePacket(bool reliable);
    void Send(OutPacket packet);
    void SendOOBMessage(const OobMessage& message);

    ConnectionState State() const { return state_; }
    bool IsOver() const { return state_ == ConnectionState::Disconnected; }
    const ConnectionSettings& Settings() const { return settings_; }
    const ConnectResponse& Response() const { return response_; }
    const std::shared_ptr<ITransport>& Transport() const { return transport_; }
    uint8_t SendFrequency() const { return cadence_.Frequency(); }
    tessary::Ping Ping() const { return latencies_.Ping(); }

private:
    void StartHandshake();
    void SendConnectRequest();
    void SendKeepAlive();
    bool IsSlotFree();
    void TakeSlot();

    bool Read(ReceivedPacket& received, InPacket& packet);
    void AddLatency(SequenceId acknowledged);
    void ReportDelivery(const DeliveryInfo& info);
    void Handle(const OobMessage& message);
    void LogMessage(std::string_view text, const OobMessage& message) const;
    void Accept(const ConnectResponse& response);
    void RaiseError(const ConnectionException& error);

    Kestin& owner_;  ///< may be destroyed once this session is over
    // A copy, so that the session can still log after its owner is gone. It must be declared
    // before ombry_, which is initialised with it.
    const Logger logger_{owner_.logger_};
    const EndpointData endpoint_;
    const ConnectionType connectionType_;
    const ConnectionSettings settings_;
    Subscription onOpen_, onError_;
    // True while the transport's Open runs on the stack of Connect, where an exception can still
    // reach the caller.
    bool isInsideConnect_ = false;

    Ombry ombry_{logger_};
    OutgoingPackets outgoing_{ombry_};
    ConnectResponse response_;
    std::shared_ptr<OutStreamPool> streamPool_;  ///< null until the connect response
    // Kept between calls of Receive only to reuse its memory.
    std::vector<ReceivedPacket> incomingBuffer_;
    LatencyCollection latencies_{settings_.Ping};
    // Indexed by sequence id, so a time is overwritten when its id is used again. The times count
    // from the start of the handshake.
    std::array<TimeSpan, SequenceId::MaxRange> pingSequence_{};  ///< when the packet with each id was sent

    std::mutex lock_;  ///< guards the members below and the owner's send timer
    // Only the main thread changes the state and the transport, so it may read them without the
    // lock. The network thread needs the lock to read them.
    ConnectionState state_ = ConnectionState::Disconnected;
    std::shared_ptr<ITransport> transport_;
    SendCadence cadence_;
    RepeatingTimer keepAlive_;
};

void Kestin::Session::Open() {
    const std::shared_ptr<ITransport> transport = owner_.services_.TransportFactory(logger_);
    // Subscribed before Open is called, because the transport may open or fail during that call.
    // The handlers hold a plain this, so End must remove them.
    onOpen_ = transport->OnOpen.Subscribe([this] { StartHandshake(); });
    onError_ = transport->OnError.Subscribe([this](const ConnectionException& error) { RaiseError(error); });
    {
        const std::lock_guard guard(lock_);
        transport_ = transport;
        state_ = ConnectionState::Opening;
    }
    isInsideConnect_ = true;
    // Called through the local pointer, because a handler may end the session during the call and
    // so clear transport_.
    transport->Open(endpoint_, settings_);
    isInsideConnect_ = false;
}

void Kestin::Session::StartHandshake() {
    // An error handler may end and replace this session, so the function holds it until it
    // returns.
    const auto self = shared_from_this();
    // Clears the flag at once, since an exception that leaves Open would skip the line that resets
    // it.
    const bool isInsideConnect = std::exchange(isInsideConnect_, false);
    owner_.connectionTimer_->Restart();
    {
        const std::lock_guard guard(lock_);
        cadence_.Reset();
        owner_.sendTimer_->Restart();
    }
    try {
        SendConnectRequest();
    } catch (...) {
        if (isInsideConnect) throw;  // to the caller of Connect; later there is no caller
        RaiseError(ConnectionException("Failed to send the connect request", CurrentException()));
    }
}

void Kestin::Session::SendConnectRequest() {
    ConnectInfo info{
        .RoomUid = endpoint_.uniqueRoomId,
        .SchemaId = endpoint_.schemaId,
        .AuthToken = endpoint_.authToken,
        .RoomSecret = endpoint_.roomSecret,
        .IsSimulator = connectionType_ == ConnectionType::Simulator,
        .Scene = owner_.InitialScene,
        .RSVersion = endpoint_.rsVersion,
        .MTU = settings_.Mtu,
    };
    // Comes before the change of state: if a text is too long, the session stays in Opening on the
    // first attempt, and Update does not repeat a request that cannot be written.
    info.Validate();
    {
        const std::lock_guard guard(lock_);
        state_ = ConnectionState::Connecting;
    }
    SendOOBMessage(ConnectRequest{std::move(info)});
}

void Kestin::Session::Accept(const ConnectResponse& response) {
    // Requests are repeated, so several responses may arrive. The first one is taken and the
    // others are ignored.
    if (state_ != ConnectionState::Connecting) return;
    response_ = response;
    // Limits what the server sends to usable values: a packet size of 100 becomes 256, 40000
    // becomes 32767, and a frequency of 0 becomes 1.
    response_.MTU = std::clamp(response.MTU, MinMTU, MaxMTU);
    response_.SendFrequency = std::max<uint8_t>(response.SendFrequency, 1);
    streamPool_ = MakeStreamPool(response_.MTU);
    {
        const std::lock_guard guard(lock_);
        cadence_.SetFrequency(response_.SendFrequency);
        cadence_.Reset();
        // The send timer is not restarted here, so the new cadence takes account of the time since
        // the last send.
        cadence_.Advance(owner_.sendTimer_->Elapsed());
        state_ = ConnectionState::Connected;
    }
    // Raised once the pool and the state are ready, so that a handler can create and send packets
    // at once.
    owner_.OnConnect.Raise(response_);
    if (IsOver()) return;
    ombry_.Connected = true;
    // Started last, so the network thread sends nothing before the handlers have run. The timer
    // gets a weak pointer, so as not to keep the session alive by itself.
    if (owner_.services_.KeepAliveProvider())
        keepAlive_ = RepeatingTimer(keepAlivePeriod, weak_from_this(), &Session::SendKeepAlive);
}

void Kestin::Session::Disconnect(ConnectionCloseReason reason, bool serverInitiated) {
    const bool wasConnected = state_ == ConnectionState::Connected;
    if (wasConnected) {
        transport_->PrepareDisconnect();
        // A failure to notify the server must not keep the session from ending.
        try {
            if (!serverInitiated && transport_->State() == TransportState::Open)
                SendOOBMessage(DisconnectRequest{reason});
        } catch (...) {
            logger_.Warning(Warning::KestinFailedToSendDisconnect, {{"exception", CurrentException()}});
        }
    }
    // Sending may have raised an error whose handler has already ended the session. Going on would
    // raise OnDisconnect twice.
    if (IsOver()) return;
    End();
    // Comes last, because a handler may connect again or destroy the owner. An attempt that was
    // never established ends without this event.
    if (wasConnected) owner_.OnDisconnect.Raise(reason);
}

// May be called repeatedly: the second call finds no transport. State and transport change under
// one lock, so a keep-alive either finishes first or sees that the session is over. Close runs
// outside the lock and after unsubscribing, so its events no longer reach the session.
void Kestin::Session::End() {
    std::shared_ptr<ITransport> transport;
    {
        const std::lock_guard guard(lock_);
        state_ = ConnectionState::Disconnected;
        keepAlive_.Stop();
        transport = std::move(transport_);
    }
    onOpen_.Reset();
    onError_.Reset();
    if (transport) transport->Close();
}

void Kestin::Session::Update() {
    // The order matters: a session that is over has no transport to ask. If a payload packet has
    // just taken the slot, nothing more is sent in this frame.
    if (IsOver() || !IsSlotFree() || !transport_->CanSend()) return;
    if (!ombry_.CanSend()) {
        Send(outgoing_.RepeatLast(*streamPool_));
    } else if (state_ == ConnectionState::Connecting) {
        // Connect requests are unreliable, so this repetition is what makes up for a lost request
        // or response.
        SendConnectRequest();
    } else if (state_ == ConnectionState::Connected) {
        SendOOBMessage(Ack{});  // only reliable packets acknowledge, so every slot must send one
    }
}

bool Kestin::Session::CanSend() {
    return state_ == ConnectionState::Connected && ombry_.CanSend() && transport_->CanSend() && IsSlotFree();
}

// Takes the lock because a keep-alive may change the cadence and the timer at any time. Must not
// be called with the lock held, as the mutex is not recursive.
bool Kestin::Session::IsSlotFree() {
    const std::lock_guard guard(lock_);
    return cadence_.IsDue(owner_.sendTimer_->Elapsed());
}

OutPacket Kestin::Session::CreatePacket(bool reliable) {
    // Both checks are needed: the pool is missing before the connect response, and the transport
    // is missing after the end, when the pool still exists.
    if (!transport_ || !streamPool_) throw InvalidOperationException("Cannot create a packet without a connection.");
    return outgoing_.Create(*streamPool_, transport_->HeaderSize(), reliable);
}

void Kestin::Session::Send(OutPacket packet) {
    if (!packet.Stream) return logger_.Warning(Warning::KestinOutPacketStreamNull);
    // Keeps the transport alive through its own Send, even if an event handler ends the session
    // meanwhile.
    const std::shared_ptr<ITransport> transport = transport_;
    if (transport->State() == TransportState::Closed)
        logger_.Error(Error::KestinUnexpectedAccessOfClosedTransport,
                      {{"caller", "Send"}, {"transport", transport->Description()}});
    // Stored before the packet leaves, for AddLatency to look up when the id is acknowledged.
    if (packet.IsReliable) pingSequence_[packet.SequenceId.Value()] = owner_.connectionTimer_->Elapsed();
    outgoing_.OnPacketSent(packet);
    {
        // The slot is taken before sending, so a failed send uses it up as well. The lock is
        // released before the transport is called.
        const std::lock_guard guard(lock_);
        TakeSlot();
    }
    transport->Send(std::move(packet.Stream));
}

/// Requires the lock.
void Kestin::Session::TakeSlot() {
    // The elapsed time must be read before the restart, which sets it back to zero.
    cadence_.Advance(owner_.sendTimer_->Elapsed());
    owner_.sendTimer_->Restart();
}

// Takes its stream from the owner's pool, which exists before the connect response, so the
// handshake can use it. It does not wait for a free slot, but it does take one.
void Kestin::Session::SendOOBMessage(const OobMessage& message) {
    if (!transport_) throw InvalidOperationException("Cannot send a message without a connection.");
    LogMessage("Sending a control message.", message);
    Send(outgoing_.Create(*owner_.oobStreamPool_, transport_->HeaderSize(), message));
}

/// Runs on the network thread.
void Kestin::Session::SendKeepAlive() {
    LogMessage("Sending a control message.", KeepAlive{});
    const std::lock_guard guard(lock_);
    if (state_ != ConnectionState::Connected) return;
    try {
        OutPacket packet = outgoing_.Create(*owner_.oobStreamPool_, transport_->HeaderSize(), KeepAlive{});
        TakeSlot();
        transport_->Send(std::move(packet.Stream));
    } catch (...) {
        // The main thread's next send fails in the same way and reports it.
    }
}

void Kestin::Session::Receive(std::vector<InPacket>& buffer) {
    if (IsOver()) return;
    const size_t countBefore = buffer.size();
    const std::shared_ptr<ITransport> transport = transport_;
    // The loop works on a local vector, so a handler that calls Receive again cannot disturb it.
    std::vector<ReceivedPacket> received = std::exchange(incomingBuffer_, {});
    transport->Receive(received);
    for (ReceivedPacket& datagram : received) {
        if (IsOver()) break;
        if (InPacket packet; Read(datagram, packet)) buffer.push_back(std::move(packet));
    }
    // Packets from before the end must not reach a connection that a handler has opened since.
    if (IsOver()) buffer.erase(buffer.begin() + static_cast<ptrdiff_t>(countBefore), buffer.end());
    received.clear();
    incomingBuffer_ = std::move(received);
}

/// Returns true for a payload packet. Handles the connection's own messages itself.
bool Kestin::Session::Read(ReceivedPacket& received, InPacket& packet) {
    try {
        OmbryHeader header;
        DeliveryReports reports;
        if (!ombry_.ReadHeader(*received.stream, header, reports)) return false;
        // Takes one sample for each packet that brings new reports. A header that only repeats an
        // acknowledgement would give too long a time.
        if (!reports.IsEmpty()) AddLatency(header.receivedId);
        for (const DeliveryInfo& info : reports) {
            ReportDelivery(info);
            if (IsOver()) return false;
        }
        if (KestinHeader::Deserialize(*received.stream).Mode == Mode::OobMode) {
            Handle(DeserializeOobMessage(*received.stream));
            return false;
        }
        packet = {std::move(received.stream), header.packetId, header.isReliable, false, received.from};
        // Payload that arrives before the connection is established is dropped.
        return state_ == ConnectionState::Connected;
    } catch (...) {
        RaiseError(ConnectionException("Failed to deserialize packet headers", CurrentException()));
        return false;
    }
}

void Kestin::Session::AddLatency(SequenceId acknowledged) {
    // Half the round trip counts as latency: sent at 2000 ms and acknowledged at 2090 ms gives 45
    // ms. The threshold of 10 s limits the result to 5000 ms, which fits into 16 bits.
    const TimeSpan roundTrip = owner_.connectionTimer_->Elapsed() - pingSequence_[acknowledged.Value()];
    if (roundTrip < TimeSpan::zero() || roundTrip > roundTripTimeThreshold) return;
    const auto latency = std::chrono::duration_cast<std::chrono::milliseconds>(roundTrip / 2);
    latencies_.AddLatency(static_cast<uint16_t>(latency.count()));
}

// Reports on control messages stay inside the session, and the others go to the owner. A lost
// message is sent again in a new packet. An Ack is not, because Update sends a fresh one when a
// slot is free.
void Kestin::Session::ReportDelivery(const DeliveryInfo& info) {
    const std::optional<OobMessage> message = outgoing_.TakeMessage(info.PacketSequenceId);
    if (!message) return owner_.OnDeliveryInfo.Raise(info);
    if (!info.WasDelivered && TypeOf(*message) != OobMessageType::Ack) SendOOBMessage(*message);
}

void Kestin::Session::Handle(const OobMessage& message) {
    LogMessage("Received a control message.", message);
    if (const auto* response = std::get_if<ConnectResponse>(&message)) {
        Accept(*response);
    } else if (const auto* change = std::get_if<ChangeSendFrequencyRequest>(&message)) {
        const std::lock_guard guard(lock_);
        if (state_ == ConnectionState::Connected) cadence_.SetFrequency(change->sendFrequency);
    } else if (const auto* disconnect = std::get_if<DisconnectRequest>(&message)) {
        // Does not end the session itself. The owner hears of the reason through OnError and must
        // then disconnect.
        RaiseError(ConnectionDeniedException(disconnect->Reason));
    } else if (TypeOf(message) == OobMessageType::ConnectRequest) {
        logger_.Warning(Warning::KestinUnknownOOB, {{"message", message}});
    }
}

void Kestin::Session::LogMessage(std::string_view text, const OobMessage& message) const {
    if (IsTraceLog(TypeOf(message))) {
        TESSARY_TRACE(logger_, text, {"message", message});
    } else {
        TESSARY_DEBUG(logger_, text, {"message", message});
    }
}

// Silent once the session is over, because the owner may no longer exist.
void Kestin::Session::RaiseError(const ConnectionException& error) {
    if (!IsOver()) owner_.OnError.Raise(error);
}

KestinServices& KestinServices::Default() {
    // Each Kestin keeps its own copy, so later changes affect only connections made afterwards.
    // Without a transport factory, Connect throws before the session leaves Disconnected.
    static KestinServices services{
        .KeepAliveProvider = [] { return true; },
        .SendTimerProvider = [] { return std::make_unique<SystemStopwatch>(); },
        .ConnectionTimerProvider = [] { return std::make_unique<SystemStopwatch>(); },
        .TransportFactory = nullptr,
    };
    return services;
}

// The timers are made from services_, not from the parameter, which has been moved from. The
// initial session means that session_ is never null.
Kestin::Kestin(const Logger& logger, KestinServices services)
    : logger_(logger.With<Kestin>()),
      services_(std::move(services)),
      sendTimer_(services_.SendTimerProvider()),
      connectionTimer_(services_.ConnectionTimerProvider()),
      oobStreamPool_(MakeStreamPool(DefaultMTU)),
      session_(std::make_shared<Session>(*this, defaultSendFrequency)) {}

// Waits for a keep-alive that is being sent, since that still uses the owner's timer and stream
// pool.
Kestin::~Kestin() { session_->End(); }

void Kestin::Connect(const EndpointData& endpoint, ConnectionType connectionType, const ConnectionSettings& settings) {
    if (!session_->IsOver()) return OnError.Raise(ConnectionException("Already connecting/connected"));
    // The frequency is read from the old session before the new one replaces it.
    session_ = std::make_shared<Session>(*this, SendFrequency(), endpoint, connectionType, settings);
    std::shared_ptr(session_)->Open();
}

// These keep the session alive while it may raise events, because a handler may replace it.
void Kestin::Disconnect(ConnectionCloseReason reason, bool serverInitiated) {
    std::shared_ptr(session_)->Disconnect(reason, serverInitiated);
}
void Kestin::Receive(std::vector<InPacket>& buffer) { std::shared_ptr(session_)->Receive(buffer); }
void Kestin::Update() { std::shared_ptr(session_)->Update(); }
void Kestin::SendOOBMessage(const OobMessage& message) { std::shared_ptr(session_)->SendOOBMessage(message); }
void Kestin::Send(OutPacket packet) {
    // Reports the error as an event, whereas CreatePacket throws in the same situation.
    if (session_->IsOver()) return OnError.Raise(ConnectionException("Sending failed due to null transport"));
    std::shared_ptr(session_)->Send(std::move(packet));
}
OutPacket Kestin::CreatePacket(bool reliable) { return session_->CreatePacket(reliable); }

bool Kestin::CanSend() const { return session_->CanSend(); }
bool Kestin::UseDebugStreams() const { return session_->Settings().UseDebugStreams; }
ConnectionState Kestin::State() const { return session_->State(); }
// The response outlives the connection, so the last id stays readable until the next Connect.
ClientID Kestin::ClientID() const { return session_->Response().ClientID; }
Ping Kestin::Ping() const { return session_->Ping(); }
bool Kestin::IsTraceLog(OobMessageType type) {
    return type != OobMessageType::ChangeSendFrequencyRequest && type != OobMessageType::DisconnectRequest;
}
uint8_t Kestin::SendFrequency() const { return session_->SendFrequency(); }
uint16_t Kestin::ConnectionMTU() const { return session_->Response().MTU; }
std::string Kestin::TransportDescription() const {
    return session_->Transport() ? session_->Transport()->Description() : std::string();
}

}  // namespace tessary

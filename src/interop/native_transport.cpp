/*
 * Lets a native core drive one of the client's transports through a table of plain function
 * pointers. Construct wraps a new transport in an adapter, stores it in a process-wide map under a
 * fresh cookie and fills the table, whose functions find the adapter again by that cookie. Events
 * take the opposite way, from the transport's subscriptions to the callbacks that the core has
 * set. Exceptions are turned into failure values before they reach the core. Destruct removes the
 * cookie, but the adapter lives on while its transport is open and still holds the event handlers.
 */
#include "interop/native_transport.h"

#include <map>

#include "foundation/net/connection_errors.h"

namespace tessary {

// The transport gets ownership of the streams and may drop them on another thread, hence the
// concurrent pool. A stream is reset on its return, so OnSend need not clear it.
NativeTransport::NativeTransport(std::shared_ptr<ITransport> transport, const Logger& logger, uint16_t mtu)
    : transport_(std::move(transport)),
      logger_(logger.With<NativeTransport>()),
      streamPool_(Pool<OutOctetStream>::Builder([mtu] { return std::make_unique<OutOctetStream>(mtu); })
                      .WithReturnAction([](OutOctetStream& stream) { stream.Reset(); })
                      .Concurrent()
                      .Build()) {}

std::shared_ptr<NativeTransport> NativeTransport::Create(std::shared_ptr<ITransport> transport, const Logger& logger,
                                                         uint16_t mtu) {
    // The event handlers need a shared pointer to the adapter, which does not exist yet while its
    // constructor runs. That is why subscribing happens here. The private constructor rules out
    // std::make_shared.
    std::shared_ptr<NativeTransport> self(new NativeTransport(std::move(transport), logger, mtu));
    // An event may arrive on another thread as soon as the first Subscribe is done. Its handler
    // then waits until both subscriptions are stored.
    const std::lock_guard guard(self->lock_);
    // The handler owns the adapter, and the adapter owns the transport. This circle keeps both
    // alive until Unsubscribe breaks it.
    self->openSubscription_ = self->transport_->OnOpen.Subscribe([self] { self->OnOpenInvoked(); });
    self->errorSubscription_ =
        self->transport_->OnError.Subscribe([self](const ConnectionException& e) { self->OnErrorInvoked(e); });
    return self;
}

void NativeTransport::Release() noexcept {
    {
        // The flag must be set before the state is read. If the transport fails in between,
        // OnErrorInvoked sees the flag and unsubscribes. In the reverse order, a failure after the
        // reading but before the flag would leave nobody to unsubscribe.
        const std::lock_guard guard(lock_);
        isReleased_ = true;
    }
    try {
        if (transport_->State() != TransportState::Closed) return;
    } catch (...) {
        // A transport whose state cannot be read is released too.
    }
    Unsubscribe();
}

// This may drop the last reference to the adapter, so callers make it their last step and touch no
// member afterwards.
void NativeTransport::Unsubscribe() {
    Subscription open, error;  // destroyed after the lock, because they may hold the last reference to this object
    const std::lock_guard guard(lock_);
    open = std::move(openSubscription_);
    error = std::move(errorSubscription_);
}

void NativeTransport::OnSetOnError(void* context, void (*callback)(void*, InteropTransportError)) {
    const std::lock_guard guard(lock_);
    // Both parts change under one lock, so an event cannot combine a new function with an old
    // context. A null function removes the callback.
    onErrorCallback_ = {context, callback};
}

void NativeTransport::OnSetOnOpen(void* context, void (*callback)(void*)) {
    const std::lock_guard guard(lock_);
    onOpenCallback_ = {context, callback};
}

void NativeTransport::OnOpenInvoked() {
    std::unique_lock guard(lock_);
    // The callback is copied under the lock but runs without it. The core may therefore set
    // callbacks or release the transport from inside it, which would deadlock on this
    // non-recursive mutex.
    const auto callback = onOpenCallback_;
    guard.unlock();
    callback();
}

void NativeTransport::OnErrorInvoked(const ConnectionException& e) {
    logger_.Error(Error::CoreNativeTransportError, {{"exception", e}});
    std::unique_lock guard(lock_);
    const auto callback = onErrorCallback_;
    const bool isReleased = isReleased_;
    guard.unlock();
    // The cast also matches types derived from ConnectionTimeoutException. Any other error reaches
    // the core as Unknown, and its details appear in the log alone.
    const bool isTimeout = dynamic_cast<const ConnectionTimeoutException*>(&e) != nullptr;
    callback(isTimeout ? InteropTransportError::Timeout : InteropTransportError::Unknown);
    // The core has already let go of this transport, so Release left the unsubscribing to this
    // failure.
    if (isReleased) Unsubscribe();
}

/// Runs an operation and catches its exceptions, which must not reach the native core.
template <class Operation>
int32_t NativeTransport::Guarded(Error failure, Operation&& operation) {
    try {
        return operation();
    } catch (...) {
        logger_.Error(failure, {{"exception", *CurrentException()}});
        return -1;
    }
}

int32_t NativeTransport::OnOpen(const InteropEndpointData& endpoint, const InteropConnectionSettings& settings) {
    return Guarded(Error::CoreNativeTransportFailedToOpen, [&] {
        // The conversions run inside the guard too, so an exception from Into is logged and
        // becomes -1 like one from Open.
        transport_->Open(endpoint.Into(), settings.Into());
        return 0;
    });
}

int32_t NativeTransport::OnClose() {
    return Guarded(Error::CoreNativeTransportFailedToClose, [&] {
        transport_->Close();
        return 0;
    });
}

int32_t NativeTransport::OnSend(const uint8_t* bytes, int32_t count) {
    return Guarded(Error::CoreNativeTransportFailedToSend, [&] {
        // Must come before the cast below, which would turn -1 into the largest size_t.
        if (count < 0) throw ArgumentOutOfRangeException("count", Format("Can't send {0} bytes.", count));
        PooledOutStream stream = streamPool_->Rent();
        // Leaves room for the transport's header. With a header of 4 octets and a count of 10, the
        // payload fills octets 4 to 13.
        stream->Seek(transport_->HeaderSize());
        stream->WriteOctets({bytes, static_cast<size_t>(count)});
        transport_->Send(std::move(stream));
        return 0;
    });
}

int32_t NativeTransport::OnBeginReceive() {
    return Guarded(Error::CoreNativeTransportFailedToReceive, [&] {
        transport_->Receive(receiveBuffer_);
        // Packets stay in the buffer until OnReceiveOne removes them. The buffer has no lock,
        // because the core calls from one thread at a time.
        return static_cast<int32_t>(receiveBuffer_.size());
    });
}

int32_t NativeTransport::OnReceiveOne(uint8_t* buffer, int32_t capacity, uint8_t* fromAddress,
                                      int32_t fromAddressLength, uint8_t* isIPv6, uint16_t* port) {
    if (receiveBuffer_.empty()) return 0;
    return Guarded(Error::CoreNativeTransportFailedToReceiveOnePacket, [&] {
        const auto& [stream, from] = receiveBuffer_.front();
        // For a packet with a default endpoint, the address, isIPv6 and port outputs are left
        // unwritten.
        if (from != IPEndpoint()) {
            if (fromAddressLength < 0)
                throw ArgumentOutOfRangeException("fromAddressLength", "The length can't be negative.");
            const int32_t addressLength = from.isIPv6 ? 16 : 4;
            if (addressLength > fromAddressLength) {
                logger_.Error(Error::CoreNativeTransportFailedToWriteIPAddress);
                // Returning here, like throwing below, happens before the erase, so the packet
                // stays first and can be fetched again with larger buffers.
                return -1;
            }
            std::copy_n(from.address.begin(), addressLength, fromAddress);
            *isIPv6 = from.isIPv6;
            *port = from.port;
        }
        const Octets octets = stream->GetOffsetBuffer();
        // Compares by value across signedness. With a plain >, a capacity of -1 would become a
        // huge unsigned number, and the packet would seem to fit.
        if (std::cmp_greater(octets.size(), capacity))
            throw ArgumentOutOfRangeException(
                "capacity", Format("A packet of {0} bytes does not fit into {1}.", octets.size(), capacity));
        std::ranges::copy(octets, buffer);
        const auto size = static_cast<int32_t>(octets.size());
        // Comes after the copy, because octets points into the stream that this destroys.
        receiveBuffer_.erase(receiveBuffer_.begin());
        return size;
    });
}

int32_t NativeTransport::OnPrepareDisconnect() {
    return Guarded(Error::CoreNativeTransportFailedToPrepareDisconnect, [&] {
        transport_->PrepareDisconnect();
        return 0;
    });
}

namespace {

/// The transports that the native core uses, shared by all factories of the process.
struct Registry {
    std::mutex lock;
    // Starts at 1, so 0 is not handed out before the counter wraps around.
    uint32_t nextCookie = 1;
    std::map<uint32_t, std::shared_ptr<NativeTransport>> transports;

    static Registry& Instance() {
        static auto& registry = *new Registry;  // the core may call during shutdown too
        return registry;
    }
};

/// Runs one function of the table. Exceptions that the operation does not log itself end here, because they must not
/// reach the native core.
template <class Operation, class Result = std::invoke_result_t<Operation, NativeTransport&>>
Result Forward(uint32_t cookie, std::type_identity_t<Result> failure, Operation&& operation) noexcept {
    try {
        // This reference keeps the adapter alive for the whole call, even if Destruct removes the
        // cookie meanwhile.
        const auto transport = NativeTransportFactory::GetTransport(cookie);
        return transport ? operation(*transport) : failure;
    } catch (...) {
        return failure;
    }
}

InteropTransport MakeTable(uint32_t cookie) {
    using Transport = NativeTransport;
    // The lambdas capture nothing, as they must convert to plain function pointers. They find
    // their transport through the cookie argument alone.
    return {
        .Cookie = cookie,
        .SetOnErrorCallback =
            [](uint32_t cookie, void* context, void (*onError)(void*, InteropTransportError)) {
                // Forward needs a result type, so operations without a result return a 0 that is
                // dropped.
                Forward(cookie, 0, [&](Transport& t) {
                    t.OnSetOnError(context, onError);
                    return 0;
                });
            },
        .SetOnOpenCallback =
            [](uint32_t cookie, void* context, void (*onOpen)(void*)) {
                Forward(cookie, 0, [&](Transport& t) {
                    t.OnSetOnOpen(context, onOpen);
                    return 0;
                });
            },
        .GetState = [](uint32_t cookie) { return Forward(cookie, {}, [](Transport& t) { return t.OnGetState(); }); },
        .IsReliable = [](uint32_t cookie) -> uint8_t {
            return Forward(cookie, false, [](Transport& t) { return t.OnGetIsReliable(); });
        },
        .CanSend = [](uint32_t cookie) -> uint8_t {
            return Forward(cookie, false, [](Transport& t) { return t.OnGetCanSend(); });
        },
        .GetHeaderSize =
            [](uint32_t cookie) { return Forward(cookie, 0, [](Transport& t) { return t.OnGetHeaderSizeFn(); }); },
        .Open =
            [](uint32_t cookie, InteropEndpointData endpoint, InteropConnectionSettings settings) {
                return Forward(cookie, -1, [&](Transport& t) { return t.OnOpen(endpoint, settings); });
            },
        .Close = [](uint32_t cookie) { Forward(cookie, -1, [](Transport& t) { return t.OnClose(); }); },
        .Send = [](uint32_t cookie, const uint8_t* bytes,
                   int32_t count) { return Forward(cookie, -1, [&](Transport& t) { return t.OnSend(bytes, count); }); },
        .BeginReceive =
            [](uint32_t cookie) { return Forward(cookie, -1, [](Transport& t) { return t.OnBeginReceive(); }); },
        .ReceiveOne =
            [](uint32_t cookie, uint8_t* buffer, int32_t capacity, uint8_t* address, int32_t addressLength,
               uint8_t* isIPv6, uint16_t* port) {
                return Forward(cookie, -1, [&](Transport& t) {
                    return t.OnReceiveOne(buffer, capacity, address, addressLength, isIPv6, port);
                });
            },
        .PrepareDisconnect =
            [](uint32_t cookie) { Forward(cookie, -1, [](Transport& t) { return t.OnPrepareDisconnect(); }); },
    };
}

}  // namespace

int32_t NativeTransportFactory::Construct(InteropTransport* outFunctions, uint16_t mtu) noexcept try {
    if (!Factory) {
        instanceLogger_.Error(Error::CoreNativeTransportFailedToConstruct);
        return -1;
    }
    // Runs before the registry is locked, so a slow factory does not hold up calls on other
    // transports.
    const auto transport = NativeTransport::Create(Factory->Create(mtu, stats_, instanceLogger_), instanceLogger_, mtu);
    Registry& registry = Registry::Instance();
    const std::lock_guard guard(registry.lock);
    const uint32_t cookie = registry.nextCookie++;
    *outFunctions = MakeTable(cookie);
    // Fails if the counter has wrapped around to a cookie that is still in use. The older
    // transport keeps the cookie and the new one is released. The core may use the table only
    // after a result of 0.
    if (registry.transports.emplace(cookie, transport).second) return 0;
    transport->Release();
    instanceLogger_.Error(Error::CoreNativeTransportFailedToAddCookie, {{"cookie", cookie}});
    return -1;
} catch (...) {
    instanceLogger_.Error(Error::CoreNativeTransportFailedToConstruct, "Failed to construct a new transport.",
                          {{"exception", *CurrentException()}});
    return -1;
}

void NativeTransportFactory::Destruct(uint32_t cookie) noexcept {
    Registry& registry = Registry::Instance();
    std::unique_lock guard(registry.lock);
    // Takes the entry out under the lock, but releases it after unlocking, so that the registry
    // stays available while a transport is torn down. An unknown cookie, or a second call, yields
    // an empty entry and does nothing.
    const auto entry = registry.transports.extract(cookie);
    guard.unlock();
    if (entry) entry.mapped()->Release();
}

std::shared_ptr<NativeTransport> NativeTransportFactory::GetTransport(uint32_t cookie) {
    Registry& registry = Registry::Instance();
    {
        const std::lock_guard guard(registry.lock);
        const auto entry = registry.transports.find(cookie);
        // The copy is made under the lock, so a concurrent Destruct cannot free the adapter before
        // the caller owns a share of it.
        if (entry != registry.transports.end()) return entry->second;
    }
    Log::GetLogger<NativeTransportFactory>().Error(Error::CoreNativeTransportFailedToGetCookie, {{"cookie", cookie}});
    return nullptr;
}

}  // namespace tessary

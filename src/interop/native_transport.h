#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "foundation/log/log.h"
#include "interop/interop_records.h"
#include "wire/transports/transport.h"

namespace tessary {

/// The table of functions through which a native core drives a transport. Each takes the cookie as its first argument.
/// If the cookie is unknown or the call fails, a function with a result returns -1, or 0 if it is a simple getter.
struct InteropTransport {
    uint32_t Cookie;
    void (*SetOnErrorCallback)(uint32_t cookie, void* context, void (*onError)(void* context, InteropTransportError));
    void (*SetOnOpenCallback)(uint32_t cookie, void* context, void (*onOpen)(void* context));
    TransportState (*GetState)(uint32_t cookie);
    uint8_t (*IsReliable)(uint32_t cookie);
    uint8_t (*CanSend)(uint32_t cookie);
    int32_t (*GetHeaderSize)(uint32_t cookie);
    int32_t (*Open)(uint32_t cookie, InteropEndpointData endpoint, InteropConnectionSettings settings);
    void (*Close)(uint32_t cookie);
    int32_t (*Send)(uint32_t cookie, const uint8_t* bytes, int32_t count);
    int32_t (*BeginReceive)(uint32_t cookie);
    int32_t (*ReceiveOne)(uint32_t cookie, uint8_t* buffer, int32_t capacity, uint8_t* fromAddress,
                          int32_t fromAddressLength, uint8_t* isIPv6, uint16_t* port);
    void (*PrepareDisconnect)(uint32_t cookie);
};
static_assert(sizeof(InteropTransport) == 104);

/// Adapts one of the client's transports for a native core, which calls it from one thread at a time. The transport may
/// raise events on other threads, even after the core has released it, if it is still open. The event handlers
/// therefore share ownership of the adapter.
class NativeTransport {
public:
    static std::shared_ptr<NativeTransport> Create(std::shared_ptr<ITransport> transport, const Logger& logger,
                                                   uint16_t mtu);
    /// Call it when the core no longer uses the transport. A closed transport is destroyed now, an open one when it
    /// fails.
    void Release() noexcept;

    void OnSetOnError(void* context, void (*callback)(void*, InteropTransportError));
    void OnSetOnOpen(void* context, void (*callback)(void*));
    TransportState OnGetState() const { return transport_->State(); }
    bool OnGetIsReliable() const { return transport_->IsReliable(); }
    bool OnGetCanSend() const { return transport_->CanSend(); }
    int32_t OnGetHeaderSizeFn() const { return static_cast<int32_t>(transport_->HeaderSize()); }

    // These log errors and return -1.

    int32_t OnOpen(const InteropEndpointData& endpoint, const InteropConnectionSettings& settings);
    int32_t OnClose();
    int32_t OnSend(const uint8_t* bytes, int32_t count);
    /// Collects received packets and returns how many are waiting.
    int32_t OnBeginReceive();
    /// Copies the oldest packet into the buffer and returns its size, or 0 if none is waiting. A packet that does not
    /// fit stays the oldest.
    int32_t OnReceiveOne(uint8_t* buffer, int32_t capacity, uint8_t* fromAddress, int32_t fromAddressLength,
                         uint8_t* isIPv6, uint16_t* port);
    int32_t OnPrepareDisconnect();

private:
    NativeTransport(std::shared_ptr<ITransport> transport, const Logger& logger, uint16_t mtu);
    void OnOpenInvoked();
    void OnErrorInvoked(const ConnectionException& e);
    void Unsubscribe();
    template <class Operation>
    int32_t Guarded(Error failure, Operation&& operation);

    const std::shared_ptr<ITransport> transport_;
    const Logger logger_;
    const std::shared_ptr<Pool<OutOctetStream>> streamPool_;
    std::vector<ReceivedPacket> receiveBuffer_;  // oldest first

    /// A function of the native core, and the pointer that it expects as an argument. The core may remove the function.
    template <class... Args>
    struct Callback {
        void* context = nullptr;
        void (*function)(void* context, Args...) = nullptr;
        void operator()(Args... args) const {
            if (function) function(context, args...);
        }
    };

    std::mutex lock_;  // protects the members below
    Callback<InteropTransportError> onErrorCallback_;
    Callback<> onOpenCallback_;
    bool isReleased_ = false;
    Subscription openSubscription_, errorSubscription_;
};

/// Creates transports for a native core, and looks them up by the cookies that it hands out. Any thread may call it.
class NativeTransportFactory {
public:
    NativeTransportFactory(std::shared_ptr<ITrafficCounter> stats, const Logger& logger)
        : stats_(std::move(stats)), instanceLogger_(logger) {}

    std::shared_ptr<ITransportFactory> Factory;  ///< set by the owner before the first Construct

    /// Creates a transport and fills the table. Returns 0, or -1 after a failure.
    int32_t Construct(InteropTransport* outFunctions, uint16_t mtu) noexcept;
    /// Invalidates the cookie. An open transport stays open.
    static void Destruct(uint32_t cookie) noexcept;
    /// Returns null and logs an error if the cookie is unknown.
    static std::shared_ptr<NativeTransport> GetTransport(uint32_t cookie);

private:
    std::shared_ptr<ITrafficCounter> stats_;
    Logger instanceLogger_;
};

}  // namespace tessary

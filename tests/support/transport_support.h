#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <vector>

#include "local/harness/settable_clock.h"
#include "wire/transports/socket.h"
#include "wire/transports/transport.h"

/// Helpers for the transport tests, which use real sockets on the loopback interface.
namespace tessary {

struct TrafficCounter : ITrafficCounter {
    std::atomic<uint32_t> incomingPackets{0}, incomingOctets{0}, outgoingPackets{0}, outgoingOctets{0};
    void TrackIncomingPacket(uint32_t count) override {
        ++incomingPackets;
        incomingOctets += count;
    }
    void TrackOutgoingPacket(uint32_t count) override {
        ++outgoingPackets;
        outgoingOctets += count;
    }
};

inline const IPEndpoint loopback = *IPEndpoint::Parse("127.0.0.1", 0);

inline EndpointData EndpointAt(const IPEndpoint& server) {
    return {.host = "127.0.0.1", .port = server.port, .roomId = 5, .uniqueRoomId = 0x0102030405060708};
}

using OctetList = std::vector<uint8_t>;

/// Creates a packet as the connection does: space for the header, then the content.
inline PooledOutStream MakePacket(const ITransport& transport, const OctetList& content) {
    static const auto pool =
        Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(0); }).Concurrent().Build();
    PooledOutStream packet = pool->Rent();
    packet->ResizeAndReset(transport.HeaderSize() + content.size());
    packet->Seek(transport.HeaderSize());
    packet->WriteOctets(content);
    return packet;
}

/// Repeats a step until it returns true. Returns false after ten seconds. Packets on loopback usually arrive at once,
/// but the system does not guarantee that.
template <class Step>
bool Eventually(Step step) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (!step()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    return true;
}

/// Waits until the transport has received this many packets, and returns the unread rest of each.
inline std::vector<OctetList> ReceivePackets(ITransport& transport, size_t count) {
    std::vector<ReceivedPacket> received;
    EXPECT_TRUE(Eventually([&] {
        transport.Receive(received);
        return received.size() >= count;
    }));
    std::vector<OctetList> packets;
    for (const ReceivedPacket& packet : received) {
        const Octets rest = packet.stream->GetOffsetBuffer();
        packets.emplace_back(rest.begin(), rest.end());
    }
    return packets;
}

}  // namespace tessary

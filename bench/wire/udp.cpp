/*
 * Times datagrams of 200 octets from one socket to another on the same machine, once through the
 * transports and once through bare system calls. Both send a whole burst of 64 before they receive
 * any of it, and then wait until all 64 have come. The receiving socket must therefore be able to
 * hold a full burst, which matters to anyone who raises the numbers.
 */
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "bench/support.h"
#include "wire/transports/udp_transport.h"

/// Datagrams over the loopback interface: through the transport, and with nothing but the system's calls. A burst is
/// what a frame sends to many peers; each iteration is one datagram sent and received.
namespace tessary {
namespace {

constexpr size_t burst = 64, packetSize = 200;

void UdpTransportDatagrams(benchmark::State& state) {
    const EndpointData endpoint{.host = "127.0.0.1"};
    UdpListenTransport server(nullptr, Logger());
    server.Listen(endpoint, {});
    UdpTransport client(nullptr, Logger());
    // The server was given no port, so the client asks for the one it got. Listen has to come
    // first.
    client.Open({.host = "127.0.0.1", .port = server.LocalEndpoint().port}, {});

    const auto pool = Pool<OutOctetStream>::Builder([] { return std::make_unique<OutOctetStream>(1280); })
                          .WithReturnAction([](OutOctetStream& stream) { stream.Reset(); })
                          .Concurrent()
                          .Build();
    std::vector<ReceivedPacket> received;
    const auto exchange = [&] {
        for (size_t i = 0; i < burst; ++i) {
            PooledOutStream packet = pool->Rent();
            packet->Seek(packetSize);
            client.Send(std::move(packet));
        }
        // One Receive may bring only a part of the burst, say 40 and then 24. The vector is
        // cleared before each call, or the first 40 would count twice.
        for (size_t count = 0; count < burst; count += received.size()) {
            received.clear();
            server.Receive(received);
        }
    };
    // One burst ahead of the counter keeps the first allocations of the pool and the vector out of
    // the result.
    exchange();
    AllocationCounter allocations(state);
    while (state.KeepRunningBatch(burst)) exchange();
}
BENCHMARK(UdpTransportDatagrams);

void BaselineSendtoAndRecvfrom(benchmark::State& state) {
    const int server = socket(AF_INET, SOCK_DGRAM, 0), client = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}}, from{};
    socklen_t size = sizeof address;
    auto* to = reinterpret_cast<sockaddr*>(&address);
    // The address has port zero, which lets the system choose a free one. The call to getsockname
    // then writes the chosen port into the same address, where sendto finds it.
    if (bind(server, to, size) != 0) return state.SkipWithError("No port is free.");
    getsockname(server, to, &size);
    uint8_t packet[packetSize] = {}, received[1280];
    while (state.KeepRunningBatch(burst)) {
        for (size_t i = 0; i < burst; ++i) sendto(client, packet, sizeof packet, 0, to, size);
        // Each call blocks until it has one datagram. It also writes the length of the sender's
        // address to size, which stays right for sendto because both addresses are of the same
        // type.
        for (size_t i = 0; i < burst; ++i)
            recvfrom(server, received, sizeof received, 0, reinterpret_cast<sockaddr*>(&from), &size);
    }
    close(client);
    close(server);
}
BENCHMARK(BaselineSendtoAndRecvfrom);

}  // namespace
}  // namespace tessary

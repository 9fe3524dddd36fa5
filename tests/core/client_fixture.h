#pragma once

#include "core/client_core.h"
#include "tests/core/peers.h"
#include "tests/support/fake_transport.h"

namespace tessary {

/// A fixture with one client, for which the test acts as the server. It uses a fake transport and a clock that the test
/// advances.
class ClientFixture : public testing::Test {
protected:
    ClientFixture();
    ~ClientFixture() override;
    void NewClient(std::shared_ptr<IDomainNameResolver> resolver = nullptr);

    static EndpointData Endpoint();

    /// Runs this many send slots. In each, the client and then the server are updated, and each receives the other's
    /// packets.
    void Slot(int count = 1);
    void Exchange();
    /// Connects the client and waits until it is connected.
    void Connect();

    std::shared_ptr<SettableClock> clock;
    std::shared_ptr<FakeTransport> transport;  ///< of the current connection attempt
    std::unique_ptr<Peer> server;              ///< of the current connection attempt
    std::optional<OobMessage> answer = ConnectResponse{ClientID(7), 20, 5000, 1280};  ///< to a connect request
    AbsoluteSimulationFrame frame = 5000;
    std::shared_ptr<ClientCore> core;

    using Lines = std::vector<std::string>;
    Lines events;  ///< the events that the client has raised
    Lines heard;   ///< the control messages that the server has received

private:
    void Listen();
    Subscriptions subscriptions_;
};

}  // namespace tessary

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

    /// So many send slots: the client works, then the server, and each gets what the other has sent.
    void Slot(int count = 1);
    void Exchange();
    /// Until the client is connected.
    void Connect();

    std::shared_ptr<SettableClock> clock;
    std::shared_ptr<FakeTransport> transport;                                         ///< of the present attempt
    std::unique_ptr<Peer> server;                                                     ///< likewise
    std::optional<OobMessage> answer = ConnectResponse{ClientID(7), 20, 5000, 1280};  ///< to a connect request
    AbsoluteSimulationFrame frame = 5000;
    std::shared_ptr<ClientCore> core;

    using Lines = std::vector<std::string>;
    Lines events;  ///< what the client said
    Lines heard;   ///< control messages that the server got

private:
    void Listen();
    Subscriptions subscriptions_;
};

}  // namespace tessary

#include "wire/transports/udp_transport_v2.h"

namespace tessary {

constexpr UdpTransport::Variant UdpTransportV2::Experimental{
    .description = "UDPv2",
    .openFailure = "Open failed",
    .listenFailure = "Listen failed",
    .wrongSender = Warning::UDPReceivedFromInvalidIP,
    .wrongRoom = Warning::UDPWrongRoomID,
    .senderKey = "actual",
    .roomKey = "actual",
    .uncountedOctets = 0,
    .isConnected = true,
    .logsTimeout = true,
};

}  // namespace tessary

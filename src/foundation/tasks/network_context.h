#pragma once

#include <boost/asio/io_context.hpp>

namespace tessary {

/// What the network thread runs. Its sockets and timers belong to that thread: others reach them by posting.
boost::asio::io_context& NetworkContext();

}  // namespace tessary

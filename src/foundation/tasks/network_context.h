#pragma once

#include <boost/asio/io_context.hpp>

namespace tessary {

/// Returns the io_context that the network thread runs. Its sockets and timers belong to that thread, so other threads
/// must post work to use them.
boost::asio::io_context& NetworkContext();

}  // namespace tessary

#pragma once

#include <string>

#include "foundation/errors.h"
#include "foundation/net/ids.h"

namespace tessary {

/// The base class of the network failures that connections and transports report. Its message begins with the message
/// of the inner error.
class ConnectionException : public Exception {
public:
    explicit ConnectionException(const std::string& message = {}, const ExceptionRef& inner = nullptr)
        : Exception(inner ? inner->Message() + ": " + message : message, inner) {}
};

/// Reports that the peer or the socket has closed the connection.
TESSARY_EXCEPTION(ConnectionClosedException, ConnectionException);

/// Reports that nothing was received for the time After.
class ConnectionTimeoutException : public ConnectionException {
public:
    explicit ConnectionTimeoutException(TimeSpan after, const std::string& message = {},
                                        const ExceptionRef& inner = nullptr);
    TimeSpan After() const { return after_; }

private:
    TimeSpan after_;
};

/// Reports that the server has refused the connection.
class ConnectionDeniedException : public ConnectionException {
public:
    explicit ConnectionDeniedException(ConnectionCloseReason reason, const std::string& message = {},
                                       const ExceptionRef& inner = nullptr);
    ConnectionCloseReason CloseReason() const { return reason_; }

private:
    ConnectionCloseReason reason_;
};

}  // namespace tessary

#pragma once

#include <functional>
#include <memory>
#include <string>

#include "web/http_message.h"
#include "web/internal/net_stream.h"

/// Reads and formats HTTP messages. A connection carries one message in each direction.
namespace tessary {

/// A request that is broken, cut or longer than the limit is none.
void ReadHttpRequest(std::shared_ptr<NetStream> stream, size_t maxBodySize,
                     std::function<void(std::optional<HttpRequest>)> done);
/// An answer that cannot be read has the status 0 and says why.
void ReadHttpResponse(std::shared_ptr<NetStream> stream, size_t maxBodySize, bool hasBody,
                      std::function<void(HttpResponse)> done);

// These fail with an ArgumentException where a line end in a method or header would let it say something else.
std::string ToHttpText(const HttpRequest& request, const Url& url);
std::string ToHttpText(const HttpResponse& response);

}  // namespace tessary

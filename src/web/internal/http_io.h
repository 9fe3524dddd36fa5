#pragma once

#include <functional>
#include <memory>
#include <string>

#include "web/http_message.h"
#include "web/internal/net_stream.h"

/// Reads and formats HTTP messages. A connection carries one message in each direction.
namespace tessary {

/// Refuses a malformed request with the status 400, and one above the limit with 413. Then calls back without a
/// request.
void ReadHttpRequest(std::shared_ptr<NetStream> stream, size_t maxBodySize,
                     std::function<void(std::optional<HttpRequest>)> done);
/// A response that cannot be read has the status 0 and an error text.
void ReadHttpResponse(std::shared_ptr<NetStream> stream, size_t maxBodySize, bool hasBody,
                      std::function<void(HttpResponse)> done);

// These throw an ArgumentException if a method or header contains a line break, which could inject another header.
std::string ToHttpText(const HttpRequest& request, const Url& url);
std::string ToHttpText(const HttpResponse& response);

}  // namespace tessary

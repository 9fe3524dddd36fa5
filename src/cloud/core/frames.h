#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "foundation/json.h"
#include "web/http_message.h"

/// A frame on the cloud's WebSocket consists of a one-line JSON header, a line feed and the body.
namespace tessary {

struct RequestMeta {
    int32_t id = 0;
    std::string method;
    HttpHeaders headers;
    std::string path;
    std::string resumeId;
    void DescribeJson(JsonRecord& json);
};

/// The header of a response or a push. A push has the id 0, and its path in `requestId`.
struct ResponseMeta {
    int32_t id = 0;
    std::string requestId;
    int32_t code = 0;
    int64_t timestamp = 0;
    std::string resumeId;
    void DescribeJson(JsonRecord& json);
};

template <class Meta>
struct CloudFrame {
    Meta meta;
    std::string body;

    /// Fails with a JsonException.
    static CloudFrame Parse(std::string_view text);
    std::string ToString() const;
};

}  // namespace tessary

#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// HTTP requests, responses and headers as plain values, for both clients and servers.
namespace tessary {

/// HTTP headers, in the order in which they were first set. Names are case-insensitive.
class HttpHeaders {
public:
    using Header = std::pair<std::string, std::string>;
    using mapped_type = std::string;  ///< in JSON they are an object
    using key_type = std::string;

    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<Header> headers) : headers_(headers) {}

    void Set(std::string name, std::string value);
    void Set(const HttpHeaders& others);
    std::string_view Get(std::string_view name) const;  ///< empty when there is none

    auto begin() const { return headers_.begin(); }
    auto end() const { return headers_.end(); }
    bool empty() const { return headers_.empty(); }
    void clear() { headers_.clear(); }
    /// For the reader of JSON, which must not search: the list may be long. Of a repeated name, Get gives the last.
    void insert_or_assign(std::string name, std::string value) {
        headers_.emplace_back(std::move(name), std::move(value));
    }

private:
    std::vector<Header> headers_;
};

struct HttpRequest {
    std::string method = "GET";
    std::string target;  ///< the whole address for a client, path and query for a server
    HttpHeaders headers;
    std::string body;
};

struct HttpResponse {
    int32_t status = 200;  ///< 0 when no answer came
    std::string body;
    HttpHeaders headers;
    std::string error;  ///< why no answer came
};

/// "Not Found"; empty for a number without a name.
std::string_view HttpReason(int32_t status);

}  // namespace tessary

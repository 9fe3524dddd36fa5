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
    std::string_view Get(std::string_view name) const;  ///< empty if there is no such header

    auto begin() const { return headers_.begin(); }
    auto end() const { return headers_.end(); }
    bool empty() const { return headers_.empty(); }
    void clear() { headers_.clear(); }
    /// Appends without a search, for the JSON reader, because the list may be long. If a name repeats, Get returns the
    /// last value.
    void insert_or_assign(std::string name, std::string value) {
        headers_.emplace_back(std::move(name), std::move(value));
    }

private:
    std::vector<Header> headers_;
};

struct HttpRequest {
    std::string method = "GET";
    std::string target;  ///< the whole URL in a client, the path and query in a server
    HttpHeaders headers;
    std::string body;
};

struct HttpResponse {
    int32_t status = 200;  ///< 0 if no response was received
    std::string body;
    HttpHeaders headers;
    std::string error;  ///< why no response was received
};

/// Returns the name of a status, such as "Not Found", or an empty text if it has none.
std::string_view HttpReason(int32_t status);

}  // namespace tessary

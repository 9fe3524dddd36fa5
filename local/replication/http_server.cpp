/*
 * Serves short HTTP exchanges by polling. Each Update accepts new connections, then moves every
 * client one step: it reads a piece of the request or sends a piece of the answer. Once a request
 * is complete, the handler runs inside that Update, so a slow handler delays all clients. A client
 * is erased as soon as its step returns false, after success and failure alike.
 */
#include "local/replication/http_server.h"

#include <boost/beast/http.hpp>
#include <sstream>

namespace tessary::local {
namespace http = boost::beast::http;
namespace {

constexpr size_t maxClients = 64;
constexpr uint64_t maxBodySize = 1 << 20;
// Covers the whole exchange from accepting to the last octet sent; progress does not extend it.
constexpr TimeSpan patience = std::chrono::seconds(10);

}  // namespace

struct HttpServer::Client {
    Socket socket;
    DateTime deadline;
    http::request_parser<http::string_body> parser;
    std::string received;  ///< not parsed yet
    std::string answer;    ///< not sent yet
};

HttpServer::HttpServer(const IPEndpoint& bind, std::shared_ptr<const IDateTimeProvider> clock, Handler handler)
    : listener_(Socket::Kind::Stream, bind), clock_(std::move(clock)), handler_(std::move(handler)) {
    listener_.Bind(bind);
    listener_.Listen();
}

// Defined here because destroying clients_ needs the complete Client type.
HttpServer::~HttpServer() = default;

void HttpServer::Update() {
    IPEndpoint from;
    for (Socket accepted; (accepted = listener_.Accept(from)).IsOpen();) {
        if (clients_.size() >= maxClients) continue;
        auto client = std::make_unique<Client>();
        client->socket = std::move(accepted);
        client->deadline = clock_->UtcNow() + patience;
        client->parser.body_limit(maxBodySize);
        client->parser.eager(true);  // else the body waits for more octets than there are
        clients_.push_back(std::move(client));
    }
    std::erase_if(clients_, [this](const std::unique_ptr<Client>& client) { return !Serve(*client); });
}

/// False once the client is done with.
bool HttpServer::Serve(Client& client) {
    if (clock_->UtcNow() >= client.deadline) return false;
    if (!client.answer.empty()) return Answer(client);

    std::array<uint8_t, 4096> buffer;
    // At most 4096 octets are read in each Update, so a body of 1 MiB needs at least 256 of them
    // before the deadline.
    const Socket::Transfer received = client.socket.Receive(buffer);
    if (received.WouldBlock()) return true;
    if (received.error || received.count == 0) return false;
    client.received.append(reinterpret_cast<const char*>(buffer.data()), received.count);

    boost::system::error_code error;
    // The parser may leave an incomplete header line unconsumed. It stays in received and is
    // parsed again with the next octets.
    client.received.erase(0, client.parser.put(boost::asio::buffer(client.received), error));
    if (error && error != http::error::need_more) return false;
    if (!client.parser.is_done()) return true;

    const auto& message = client.parser.get();
    const Response response = handler_({std::string(message.method_string()), std::string(message.target()),
                                        std::string(message[http::field::authorization]), message.body()});
    http::response<http::string_body> answer(static_cast<http::status>(response.status), 11, response.body);
    answer.set(http::field::content_type, "application/json");
    answer.set(http::field::connection, "close");
    answer.prepare_payload();
    std::ostringstream text;
    text << answer;
    // From now on the answer is not empty, so later steps only send and the handler is not called
    // twice.
    client.answer = text.str();
    return Answer(client);
}

bool HttpServer::Answer(Client& client) {
    const Socket::Transfer sent =
        client.socket.Send({reinterpret_cast<const uint8_t*>(client.answer.data()), client.answer.size()});
    if (sent.WouldBlock()) return true;
    if (sent.error) return false;
    // A send may take only a part; the rest waits for the next Update.
    client.answer.erase(0, sent.count);
    if (!client.answer.empty()) return true;
    client.socket.ShutdownSend();
    return false;
}

}  // namespace tessary::local

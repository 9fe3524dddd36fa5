/*
 * Keeps the open sockets under numbers and turns their messages into API calls. Receive parses a
 * frame and passes the call to onCall_; its responder leads back through Send to the same number.
 * byUser_ maps a player to their current socket, and userByResumeId_ lets a later socket take the
 * player over. Assign updates both maps, while Remove leaves the resume id in place for a client
 * that comes back.
 */
#include "local/cloud/connections.h"

#include "cloud/core/request.h"
#include "foundation/random.h"

namespace tessary::local {

CloudConnections::CloudConnections(const CloudServerSettings& settings, std::shared_ptr<const IDateTimeProvider> clock,
                                   OnCall onCall)
    : settings_(settings), clock_(std::move(clock)), onCall_(std::move(onCall)) {}

CloudConnections::~CloudConnections() {
    ForEach([this](uint64_t connection) { Abort(connection); });
}

void CloudConnections::Accept(HttpExchange& upgrade) {
    const uint64_t number = ++lastNumber_;
    // The callback holds the number rather than a pointer, so a report that arrives after the
    // removal finds nothing and does no harm.
    auto socket = upgrade.Upgrade([this, number](const WebSocketReport& report) {
        if (report.event == WebSocketEvent::Received) Receive(number, report.text);
        if (report.IsLast()) Remove(number);
    });
    const RateLimiter requests(settings_.requestsPerSecond, settings_.requestBurst, clock_->UtcNow());
    if (socket) connections_.emplace(number, Connection{std::move(socket), NewGuid(), {}, requests});
}

void CloudConnections::Receive(uint64_t number, const std::string& text) {
    Connection* connection = Find(number);
    if (!connection) return;
    CloudFrame<RequestMeta> frame;
    try {
        frame = CloudFrame<RequestMeta>::Parse(text);
    } catch (const JsonException&) {
        return Abort(number);
    }
    // Resuming may abort another connection, but not this one, because this one has no player yet.
    // The pointer therefore stays valid for the lines below.
    if (connection->userId.empty()) Resume(number, frame.meta.resumeId);
    const ResponseMeta meta{frame.meta.id, std::string(frame.meta.headers.Get(CloudHeaders::RequestId))};
    ApiCall call{.method = std::move(frame.meta.method),
                 .target = std::move(frame.meta.path),
                 .body = std::move(frame.body),
                 .sessionToken = std::string(frame.meta.headers.Get(CloudHeaders::Session)),
                 .connection = number,
                 .respond = [this, number, meta](ApiAnswer answer) {
                     Send(number, {meta.id, meta.requestId, answer.status}, std::move(answer.body));
                 }};
    // A request over the limit does not reach onCall_. It gets an error that asks the client to
    // retry.
    if (connection->requests.Take(clock_->UtcNow())) return onCall_(std::move(call));
    call.respond(ApiError(StatusCodes::TooManyRequests, ErrorCode::TooManyRequests, {}, /*retry*/ true).answer);
}

/// Lets a socket resume the player of an earlier one. It keeps the same resume id, because the connection may end
/// before the client has received a new one.
void CloudConnections::Resume(uint64_t number, const std::string& resumeId) {
    const auto found = userByResumeId_.find(resumeId);
    if (found == userByResumeId_.end()) return;
    // This must be a copy: Assign erases the map entry that was found and uses the id afterwards.
    const std::string userId = found->second;
    Abort(Of(userId));  // the client no longer uses it, even if the server has not noticed yet
    // Set before Assign, which files the player under the resume id that the connection has then.
    Find(number)->resumeId = resumeId;
    Assign(number, userId);
}

void CloudConnections::Send(uint64_t number, ResponseMeta meta, std::string body) {
    const Connection* connection = Find(number);
    if (!connection) return;
    meta.timestamp = clock_->UtcNow().time_since_epoch() / std::chrono::milliseconds(1);
    meta.resumeId = connection->resumeId;
    CloudFrame<ResponseMeta> frame{std::move(meta), std::move(body)};
    std::string text = frame.ToString();
    if (text.size() > WebSocket::MaxMessageSize) {  // the client would close the connection
        // Push sends id 0. Nobody waits for an answer to a push, so one that is too large is
        // dropped, while a request gets a short error instead.
        if (frame.meta.id == 0) return;
        frame.meta.code = 413;
        frame.body = ApiError(frame.meta.code, "The answer is too large.").answer.body;
        text = frame.ToString();
    }
    SendText(number, std::move(text));
}

void CloudConnections::SendText(uint64_t number, std::string text) {
    if (const Connection* connection = Find(number)) connection->socket->Send(std::move(text));
}

void CloudConnections::Push(uint64_t number, std::string_view path, std::string body) {
    Send(number, {0, std::string(path), 200}, std::move(body));
}

void CloudConnections::Assign(uint64_t number, const std::string& userId) {
    Connection* connection = Find(number);
    if (!connection) return;
    // Nothing is left to do if the player is on this connection and its resume id is known. After
    // ForgetResumeId the second part fails, and the id is recorded anew.
    if (Of(userId) == number && userByResumeId_.contains(connection->resumeId)) return;
    // A newer connection may have taken the player over, and its entry must stay.
    if (Of(connection->userId) == number) byUser_.erase(connection->userId);
    userByResumeId_.erase(connection->resumeId);
    connection->userId = userId;
    if (userId.empty()) return;
    byUser_[userId] = number;
    // Leaves one resume id for each player. It must come before the next line, or it would erase
    // the new entry as well.
    ForgetResumeId(userId);
    userByResumeId_[connection->resumeId] = userId;
}

void CloudConnections::ForgetResumeId(const std::string& userId) {
    std::erase_if(userByResumeId_, [&](const auto& entry) { return entry.second == userId; });
}

// Returns 0 if the player has no connection.
uint64_t CloudConnections::Of(const std::string& userId) const {
    const auto found = byUser_.find(userId);
    return found == byUser_.end() ? 0 : found->second;
}

void CloudConnections::Close(uint64_t number) {
    if (const auto socket = Remove(number)) socket->Close();
}

void CloudConnections::Abort(uint64_t number) {
    // The connection leaves the maps first, so a report that the abort causes finds nothing to
    // remove.
    if (const auto socket = Remove(number)) socket->Abort();
}

void CloudConnections::ForEach(const std::function<void(uint64_t)>& visit) const {
    // Steps on before the visit, since that may remove the visited connection. It must not remove
    // the one after it.
    for (auto next = connections_.begin(); next != connections_.end();) visit((next++)->first);
}

CloudConnections::Connection* CloudConnections::Find(uint64_t number) {
    const auto found = connections_.find(number);
    return found == connections_.end() ? nullptr : &found->second;
}

std::shared_ptr<WebSocket> CloudConnections::Remove(uint64_t number) {
    const auto removed = connections_.extract(number);
    // A second removal ends here, for instance when the last report follows a Close.
    if (!removed) return nullptr;
    if (Of(removed.mapped().userId) == number) byUser_.erase(removed.mapped().userId);
    return removed.mapped().socket;
}

}  // namespace tessary::local

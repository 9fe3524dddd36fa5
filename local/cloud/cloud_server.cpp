/*
 * Serves the cloud's web interface and drives the replication servers from Update. HTTP requests
 * enter through HandleHttp and socket requests through connections_; both reach HandleCall, which
 * finds the player, applies a waiting script and lets routes_ run the operation. Logins queue in
 * logins_ until AnswerNextLogin responds, and disturbed answers wait in delayed_, so both depend
 * on further calls of Update. Between them, accounts_, connections_ and lastHeardOf_ hold who is
 * signed in, on which socket, and when a player was last heard of.
 */
#include "local/cloud/cloud_server.h"

#include "cloud/core/analytics_client.h"
#include "foundation/hash.h"
#include "local/replication/server.h"
#include "web/url.h"

namespace tessary::local {
namespace {

constexpr size_t maxWaitingLogins = 256;

/// Returns the response of a script, if it replaces that of the operation.
std::optional<ApiAnswer> ScriptedAnswer(const CloudScript& script) {
    // A body without a status is sent with 200. A status without a body becomes an error below,
    // and with neither the operation runs as usual.
    if (script.body) return ApiAnswer{script.status ? script.status : 200, *script.body};
    if (script.status == 0) return {};
    return ApiError(script.status, ErrorCodeOf(script.errorCode), script.userMessage, script.retry).answer;
}

/// Returns the response for the current exception. Call it in a catch block.
ApiAnswer AnswerToException() {
    try {
        // Throws the exception being handled once more, so that the handlers below can sort it by
        // type. With no current exception, this would terminate the program.
        throw;
    } catch (const ApiError& refusal) {
        return refusal.answer;
    } catch (const JsonException& error) {
        return ApiError(400, "The body does not fit. " + error.Message()).answer;
    } catch (...) {
        // The details go to the log, while the client only learns that the server has failed.
        LogUnhandled("CloudServer", *CurrentException());
        return ApiError(500, "The server has failed.").answer;
    }
}

}  // namespace

CloudServer::CloudServer(const CloudServerSettings& settings, const Logger& logger,
                         std::shared_ptr<IDateTimeProvider> clock)
    : settings_(settings),
      clock_(std::move(clock)),
      logger_(logger.With<CloudServer>()),
      web_({.bind = settings.bind, .port = settings.port, .clock = clock_},
           [this](const std::shared_ptr<HttpExchange>& exchange) { HandleHttp(exchange); }),
      connections_(settings_, clock_, [this](ApiCall call) { HandleCall(std::move(call)); }),
      accounts_(settings_, clock_, logger_) {
    // accounts_ has copied the settings already, so it does not see the ports that are filled in
    // from here on. It uses none of them.
    settings_.port = web_.Port();
    StartReplicationServers();
    AddSessionRoutes();
    // The features receive the whole server, and RoomServer() dereferences rooms_, so the
    // replication servers must have started before.
    features_ = MakeCloudFeatures(*this);
    logger_.Info("serving the cloud", {{"address", settings_.bind},
                                       {"port", settings_.port},
                                       {"worldPort", settings_.worldPort},
                                       {"accounts", accounts_.Count()}});
}

// Defined here because the header only declares Server, and a unique_ptr needs the complete type
// to delete it.
CloudServer::~CloudServer() = default;

void CloudServer::StartReplicationServers() {
    // The ports are passed by reference and are overwritten with those the server really uses. If
    // its constructor throws, they keep their configured values.
    const auto start = [this](bool servesRooms, uint16_t& port, uint16_t& apiPort) {
        auto server = std::make_unique<Server>(ServerSettings{.servesRooms = servesRooms,
                                                              .bind = settings_.bind,
                                                              .udpPort = port,
                                                              .apiPort = apiPort,
                                                              .maxExtraFrequency = settings_.maxExtraFrequency,
                                                              .disconnectTimeout = settings_.disconnectTimeout,
                                                              .definition = settings_.definition,
                                                              .secret = settings_.secret},
                                               logger_, clock_);
        port = server->UdpPort();
        apiPort = server->ApiPort();
        return server;
    };
    rooms_ = start(true, settings_.roomsPort, settings_.roomsApiPort);
    try {
        // If this throws, world_ stays null and Update skips it. A failure of the rooms' server
        // above is not caught and ends the constructor.
        world_ = start(false, settings_.worldPort, settings_.worldApiPort);
    } catch (const Exception&) {
        logger_.Info("the world's ports are taken; whatever runs there is the world", {{"port", settings_.worldPort}});
    }
}

// Delayed answers run in the order of their times, once they are due. Each is taken out of the map
// before it runs, so it may add others.
void CloudServer::Update() {
    web_.Update();
    AnswerNextLogin();
    while (!delayed_.empty() && delayed_.begin()->first <= Now()) delayed_.extract(delayed_.begin()).mapped()();
    // The time moves along while a player has a socket. Once that closes, it stands still at the
    // last update or request.
    for (auto& [userId, time] : lastHeardOf_)
        if (connections_.Of(userId)) time = Now();
    rooms_->Update();
    if (world_) world_->Update();
    for (const auto& feature : features_) GuardedCall("CloudServer", [&] { feature->Update(); });
}

// Players.

void CloudServer::AddSessionRoutes() {
    const auto logIn = [this](ApiCall& call) {
        // The check precedes the only place that adds a login, so the queue cannot grow past the
        // limit.
        if (logins_.size() == maxWaitingLogins)
            throw ApiError(StatusCodes::TooManyRequests, ErrorCode::TooManyRequests, {}, /*retry*/ true);
        auto request = call.Body<LoginRequest>();
        logins_.push_back({std::move(request), call.connection, call.Defer()});
        return std::string();
    };
    const auto renew = [this](ApiCall& call) {
        // A renewal skips FinishLogin, so it does not close another socket of the player.
        return AnswerLogin(call.connection, accounts_.RenewSession(call.Caller()));
    };
    const auto note = [this](ApiCall& call) {
        const auto event = call.Body<AnalyticsRequest>();
        // As JSON, so that it is one line, regardless of what the client sends.
        const auto quoted = [](const std::string& text) { return TessaryJson::SerializeObject(text.substr(0, 40)); };
        logger_.Info("analytics", {{"event", quoted(event.EventName)}, {"sdk", quoted(event.SDKVersion)}});
        return std::string();
    };
    routes_.Add(
        "GET", "/validate", [](ApiCall&) { return std::string(); }, Access::Anybody);
    routes_.Add("POST", "/account", logIn, Access::Anybody);
    routes_.Add("POST", "/session", renew);
    routes_.Add("POST", "/analytics", note, Access::Anybody);
}

/// Answers at most one login, because each saves a file, on the thread that also runs the replication servers.
void CloudServer::AnswerNextLogin() {
    if (logins_.empty()) return;
    WaitingLogin& login = logins_.front();
    ApiAnswer answer;
    try {
        // Only the first login in the queue is begun. If two carry the same new name, the first
        // creates the account, and the second then finds it and must match its password.
        if (!login.begun) login.begun = accounts_.BeginLogin(login.request);
        // While the other thread is hashing, the login stays in front, and a later update looks
        // again. A deferred hash reports another status than timeout, so it goes on and is
        // computed inside FinishLogin.
        if (login.begun->passwordHash.wait_for(std::chrono::seconds(0)) == std::future_status::timeout) return;
        answer.body = FinishLogin(std::move(*login.begun), login.connection);
    } catch (...) {
        answer = AnswerToException();
    }
    // The login is a reference into the queue, so it must be answered before it is removed.
    login.respond(std::move(answer));
    logins_.pop_front();
}

std::string CloudServer::FinishLogin(AccountStore::Login login, uint64_t connection) {
    const AccountStore::SignedIn signedIn = accounts_.FinishLogin(std::move(login));
    const Account& account = signedIn.account;
    // Without a socket, the older number is 0. Push and Close ignore a number that they do not
    // find.
    if (const uint64_t older = connections_.Of(account.id); older != connection) {
        connections_.Push(older, AuthClient::ConnectionClosedPath, "The player has logged in elsewhere.");
        connections_.Close(older);
    }
    // Resume ids outlive their sockets, so the device that was just closed could otherwise resume
    // the player. It also makes the Assign in AnswerLogin record the id of this connection again,
    // if the player was on it already.
    connections_.ForgetResumeId(account.id);
    logger_.Info("player logged in", {{"name", account.PublicName()}, {"id", account.id}});
    return AnswerLogin(connection, signedIn);
}

std::string CloudServer::AnswerLogin(uint64_t connection, const AccountStore::SignedIn& signedIn) {
    const Account& account = signedIn.account;
    connections_.Assign(connection, account.id);
    lastHeardOf_[account.id] = Now();
    LoginResponse response{signedIn.sessionToken, account.id, account.kv};
    for (const auto& feature : features_) feature->CompleteLogin(account, response);
    return TessaryJson::SerializeObject(response);
}

void CloudServer::Push(const std::string& userId, std::string_view path, std::string body) {
    connections_.Push(connections_.Of(userId), path, std::move(body));
}

std::optional<DateTime> CloudServer::LastHeardOf(const std::string& userId) const {
    const auto found = lastHeardOf_.find(userId);
    return found == lastHeardOf_.end() ? std::nullopt : std::optional(found->second);
}

size_t CloudServer::CountPlayersHeardWithin(TimeSpan span) const {
    return std::ranges::count_if(lastHeardOf_, [&](const auto& entry) { return Now() - entry.second <= span; });
}

// Requests.

void CloudServer::HandleHttp(const std::shared_ptr<HttpExchange>& exchange) {
    const HttpRequest& request = exchange->Request();
    const std::string_view path = PathOf(request.target);
    // The copy of the shared pointer keeps the exchange alive, so a queued login or a delayed
    // answer can respond after HandleHttp has returned.
    const auto respond = [exchange](ApiAnswer answer) { exchange->Respond({answer.status, std::move(answer.body)}); };
    try {
        // Browsers add this header. Without the check, any web page could reach a server on the user's machine.
        if (!request.headers.Get("Origin").empty()) throw ApiError(403, "Requests from web pages are not allowed.");
        if (path == SocketPath) {
            // Only the status and body of a script count here; drop and delayMs take effect in
            // HandleCall.
            if (const auto answer = ScriptedAnswer(TakeScript(request.method, path))) return respond(*answer);
            CheckProject(QueryValue(request.target, "runtime_key"), QueryValue(request.target, "schema_id"));
            connections_.Accept(*exchange);
        } else if (path.starts_with(ApiPath)) {
            CheckProject(request.headers.Get(CloudHeaders::RuntimeKey), request.headers.Get(CloudHeaders::SchemaId));
            // The prefix is cut off, so "/play/api/v1/account" becomes "/account", the form in
            // which the routes are added.
            HandleCall({.method = request.method,
                        .target = request.target.substr(ApiPath.size()),
                        .body = request.body,
                        .sessionToken = std::string(request.headers.Get(CloudHeaders::Session)),
                        .respond = respond});
        } else if (path == ScriptPath && request.method == "POST") {
            // Without a secret, scripts are refused altogether, since a header with nothing after
            // "Bearer " would match otherwise.
            if (settings_.secret.empty() ||
                !EqualsInConstantTime(request.headers.Get("Authorization"), "Bearer " + settings_.secret))
                throw ApiError(StatusCodes::Unauthorized, ErrorCode::InvalidCredentials);
            Run(TessaryJson::DeserializeObject<CloudScript>(request.body));
            respond({});
        } else {
            throw ApiError(StatusCodes::NotFound, "There is no such operation.");
        }
    } catch (...) {
        respond(AnswerToException());
    }
}

void CloudServer::CheckProject(std::string_view runtimeKey, std::string_view schemaId) const {
    if (runtimeKey != settings_.runtimeKey) throw ApiError(StatusCodes::NotFound, ErrorCode::ProjectNotFound);
    if (schemaId != settings_.schemaId) throw ApiError(StatusCodes::NotFound, ErrorCode::SchemaNotFound);
}

void CloudServer::HandleCall(ApiCall call) {
    // Lets an operation that parses its body read an empty JSON object.
    if (call.body.empty()) call.body = "{}";
    Identify(call);
    OnRequest.Raise(call);
    const CloudScript script = TakeScript(call.method, call.target);
    // The responder is wrapped before anything can answer, so scripted and real answers are
    // disturbed alike. With drop alone, the operation still runs and only its answer is lost.
    if (script.drop || script.delayMs > 0) call.respond = Disturbed(call, script);
    if (const auto answer = ScriptedAnswer(script)) return call.respond(*answer);
    Answer(call);
}

void CloudServer::Identify(ApiCall& call) {
    if (call.sessionToken.empty()) return;
    call.account = accounts_.FindBySession(call.sessionToken);
    // A token that is unknown or has ended gives an empty id, which detaches the socket from its
    // player. A request without a token returned above and leaves the socket as it was.
    connections_.Assign(call.connection, call.account ? call.account->id : std::string());
    if (call.account) lastHeardOf_[call.account->id] = Now();
}

void CloudServer::Answer(ApiCall& call) {
    ApiAnswer answer;
    try {
        // For an empty result, the default body of ApiAnswer stays in place.
        if (std::string body = routes_.Run(call); !body.empty()) answer.body = std::move(body);
    } catch (...) {
        answer = AnswerToException();
    }
    if (call.respond) call.respond(std::move(answer));
}

// Scripts.

void CloudServer::Run(CloudScript script) {
    if (!script.push.empty()) Push(script.userId, script.push, script.body.value_or("{}"));
    if (const Account* account = accounts_.Find(script.endSession)) accounts_.EndSessions(*account);
    // If both are set, abort wins. ForEach allows the visited connection to be removed.
    if (script.close || script.abort)
        connections_.ForEach([&](uint64_t each) {
            if (script.abort) {
                connections_.Abort(each);
            } else {
                connections_.Close(each);
            }
        });
    if (script.path.empty()) return;
    // With times 0, a script cancels earlier ones instead of waiting itself: the path "/acc" also
    // removes a script for "/account".
    if (script.times == 0)
        std::erase_if(scripts_, [&](const CloudScript& earlier) { return earlier.path.starts_with(script.path); });
    if (script.times > 0) scripts_.push_back(std::move(script));
}

/// Returns the script for a request, or one that does nothing.
CloudScript CloudServer::TakeScript(std::string_view method, std::string_view path) {
    // The earliest matching script wins. An empty method matches each method, and the path only
    // has to begin with that of the script.
    const auto found = std::ranges::find_if(scripts_, [&](const CloudScript& script) {
        return (script.method.empty() || script.method == method) && path.starts_with(script.path);
    });
    if (found == scripts_.end()) return {};
    CloudScript script = *found;
    // A script with times 2 drops to 1 at its first use and is erased at its second. The copy
    // above is needed because of that.
    if (--found->times == 0) scripts_.erase(found);
    return script;
}

ApiCall::Responder CloudServer::Disturbed(const ApiCall& call, const CloudScript& script) {
    // Captures copies, because the call and the script are gone by the time the answer is due.
    // Even without a delay, the answer waits for Update to run it.
    return [this, script, respond = call.respond, connection = call.connection](ApiAnswer answer) {
        // Destroying the responder of an HTTP request ends the request.
        delayed_.emplace(Now() + std::chrono::milliseconds(script.delayMs), [=, this] {
            if (script.drop) {
                connections_.Abort(connection);
            } else {
                respond(answer);
            }
        });
    };
}

}  // namespace tessary::local

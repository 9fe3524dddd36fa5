/*
 * Plays the table, the identity service and the account request on one local port, with maps in
 * memory as their state. The web server calls Serve on the network thread; it works out the
 * operation's name, applies a scripted trouble if there is one, and otherwise passes the body to
 * Work. Tests script and inspect the same maps from their own thread, so those methods take lock_.
 * Mend and the destructor instead hand their work to the network thread, where Serve runs.
 */
#include "local/harness/scripted_services.h"

#include <nlohmann/json.hpp>

#include "foundation/json.h"
#include "foundation/tasks/network_thread.h"

namespace tessary::game {
namespace {

// InitiateAuth puts this before the address, and GetUser cuts off as many characters again, so the
// token itself carries the identity and no session is stored.
constexpr std::string_view scriptedTokenPrefix = "access-token-of-";
constexpr size_t largestScriptedRow = 400 * 1024;

/// Returns the size of a row as the real table counts it: the names and values of all attributes.
size_t SizeOfRow(const Json& row) {
    // An attribute's value is an object with one type key, and front() takes the text inside it.
    // {"ts": {"N": "1"}, "data": {"S": "abc"}} counts 2 + 1 + 4 + 3 = 10.
    size_t size = 0;
    for (const auto& [name, value] : row.items()) size += name.size() + value.front().get<std::string>().size();
    return size;
}

HttpResponse ScriptedRefusal(int32_t status, const char* type, const char* message) {
    return {status, Json{{"__type", type}, {"message", message}}.dump()};
}

}  // namespace

ScriptedServices::ScriptedServices()
    : server_({.runsOnNetworkThread = true}, [this](const auto& exchange) { Serve(exchange); }) {}

ScriptedServices::~ScriptedServices() {
    // Clearing troubles_ as well means that a request which still arrives is not put into held_
    // again.
    NetworkThread::Run([this] {
        troubles_.clear();
        held_.clear();
    });
}

DeploymentSettings ScriptedServices::Settings() const {
    // Both services share this address, because Serve tells them apart by the request's header and
    // not by its port.
    const std::string address = Format("http://localhost:{0}", server_.Port());
    return {"client", "secret-of-the-app", "KEY", "secret-of-the-table", address, address};
}

std::string ScriptedServices::AccountEndpoint() const { return Settings().identityEndpoint + "/accounts"; }

void ScriptedServices::AddAccount(const std::string& email, const std::string& password) {
    const std::lock_guard guard(lock_);
    passwords_[email] = password;
}

bool ScriptedServices::HasAccount(const std::string& email) const {
    const std::lock_guard guard(lock_);
    return passwords_.contains(email);
}

void ScriptedServices::AddSnapshot(const std::string& data, int64_t timestamp) {
    const std::lock_guard guard(lock_);
    rows_[timestamp] = data;
}

std::string ScriptedServices::NewestSnapshot() const {
    const std::lock_guard guard(lock_);
    return rows_.empty() ? "" : rows_.rbegin()->second;
}

size_t ScriptedServices::CountOf(const std::string& operation) const {
    const std::lock_guard guard(lock_);
    return counts_.contains(operation) ? counts_.at(operation) : 0;
}

void ScriptedServices::Answer(const std::string& operation, int32_t status, std::string body) {
    const std::lock_guard guard(lock_);
    // This replaces an earlier Hold of the same operation, but requests that are already held stay
    // held until Mend.
    troubles_[operation] = HttpResponse{status, std::move(body)};
}

void ScriptedServices::Hold(const std::string& operation) {
    const std::lock_guard guard(lock_);
    // An entry without a response means "hold", while a missing entry means normal operation.
    troubles_[operation] = std::nullopt;
}

void ScriptedServices::Mend() {
    NetworkThread::Run([this] {
        troubles_.clear();
        // Serve locks lock_ itself, and a std::mutex cannot be locked twice by one thread, so the
        // lock is not taken here. The list is emptied before the loop, so Serve never changes the
        // vector that is being walked.
        for (const auto& exchange : std::exchange(held_, {})) Serve(exchange);
    });
}

size_t ScriptedServices::HeldCount() const {
    const std::lock_guard guard(lock_);
    return held_.size();
}

void ScriptedServices::Serve(const std::shared_ptr<HttpExchange>& exchange) {
    const HttpRequest& request = exchange->Request();
    const std::string_view target = request.headers.Get("X-Amz-Target");
    // A header such as "Table.Query" gives "Query". Without the header, the path "/accounts" gives
    // "accounts".
    const std::string operation(target.empty() ? request.target.substr(1) : target.substr(target.find('.') + 1));
    const std::lock_guard guard(lock_);
    const auto trouble = troubles_.find(operation);
    // A held request returns before the count, so it counts once, when Mend serves it again.
    if (trouble != troubles_.end() && !trouble->second) return held_.push_back(exchange);
    ++counts_[operation];
    const HttpResponse response = trouble == troubles_.end() ? Work(operation, request.body) : *trouble->second;
    if (response.status == Cut) {
        exchange->Abort();
    } else {
        exchange->Respond(response);
    }
}

HttpResponse ScriptedServices::Work(const std::string& operation, const std::string& body) {
    // The caller holds lock_, so this method uses the maps directly.
    Json request = Json::parse(body), answer = Json::object();
    if (operation == "Query") {
        answer["Items"] = Json::array();
        // The map is sorted by timestamp, so its last entry is the newest row. An empty table
        // leaves "Items" empty.
        if (const auto row = rows_.rbegin(); row != rows_.rend())
            answer["Items"][0] = {{"ts", {{"N", ToText(row->first)}}}, {"data", {{"S", row->second}}}};
    } else if (operation == "PutItem") {
        if (SizeOfRow(request["Item"]) > largestScriptedRow)
            return ScriptedRefusal(400, "ValidationException", "Item size has exceeded the maximum allowed size");
        // A second row with the same timestamp replaces the first.
        rows_[std::stoll(request["Item"]["ts"]["N"].get<std::string>())] = request["Item"]["data"]["S"];
    } else if (operation == "InitiateAuth") {
        const std::string email = request["AuthParameters"]["USERNAME"],
                          password = request["AuthParameters"]["PASSWORD"];
        if (!passwords_.contains(email) || passwords_[email] != password)
            return ScriptedRefusal(400, "NotAuthorizedException", "Incorrect username or password.");
        answer["AuthenticationResult"]["AccessToken"] = std::string(scriptedTokenPrefix) + email;
    } else if (operation == "GetUser") {
        const std::string email = request["AccessToken"].get<std::string>().substr(scriptedTokenPrefix.size());
        answer["UserAttributes"][0] = {{"Name", "custom:username"}, {"Value", email.substr(0, email.find('@'))}};
    } else if (request["message"]["email"] == "") {
        // Whatever is not one of the four operations above is treated as an account request.
        return ScriptedRefusal(400, "InvalidParameterException", "Type an e-mail address first.");
    } else if (const Json& account = request["message"];
               passwords_.emplace(account["email"], account["pwd"]).first->second !=
               account["pwd"].get<std::string>()) {
        // emplace leaves an existing account unchanged, so repeating a request with the same
        // password succeeds, and a different password is refused here.
        return ScriptedRefusal(409, "UsernameExistsException", "This address has an account already.");
    }
    return {200, answer.dump()};
}

}  // namespace tessary::game

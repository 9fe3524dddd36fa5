#include "local/player_services/player_services.h"

#include <nlohmann/json.hpp>

#include "foundation/log/console.h"
#include "foundation/tasks/main_thread.h"
#include "foundation/tasks/network_thread.h"
#include "local/player_services/accounts.h"
#include "local/player_services/database.h"
#include "local/player_services/deployment.h"
#include "local/player_services/refusal.h"
#include "local/player_services/signature.h"
#include "local/player_services/snapshots.h"
#include "web/web_server.h"

namespace tessary::local {
namespace {

/// Returns the refusal for the exception that is being handled.
Refusal CurrentRefusal() {
    try {
        throw;
    } catch (const Refusal& refusal) {
        return refusal;
    } catch (const JsonException&) {
        // The message stays here, because it may quote a secret.
    } catch (const Json::exception&) {
    } catch (...) {
        // Only the main thread logs, so that its listeners need no lock.
        MainThreadQueue::Instance().Post([error = CurrentException()] { EngineConsole::Error(error->Message()); });
        return {500, "InternalFailure", "The request has failed."};
    }
    return {400, "SerializationException", "The request is not a valid JSON object."};
}

}  // namespace

/// All of this runs on the network thread, and the server accepts no connection before that thread has created it.
class PlayerServices::Core {
public:
    /// The port comes first: a second start fails there, with the usual advice.
    Core(const PlayerServices& services, uint16_t port)
        : server({.port = port, .runsOnNetworkThread = true},
                 [this](const auto& exchange) { exchange->Respond(Answer(exchange->Request())); }),
          database_(services.folder_ / "players.db"),
          deployment_(Deployment::Load(services.DeploymentFile(), Address())) {
        if (!database_.Run("SELECT 1 FROM sqlite_schema").empty()) return;
        database_.RunTogether([&] {
            // Without row ids, each comparison of a key would read a whole row, which can have 400 KB.
            database_.Run(
                "CREATE TABLE gvl (tableName TEXT, ts INTEGER, date TEXT NOT NULL, data TEXT NOT NULL, "
                "PRIMARY KEY (tableName, ts))");
            database_.Run(
                "CREATE TABLE accounts (email TEXT PRIMARY KEY, salt TEXT NOT NULL, hash TEXT NOT NULL) WITHOUT ROWID");
        });
    }

    std::string Address() const { return Format("http://localhost:{0}", server.Port()); }

    const WebServer server;

private:
    HttpResponse Answer(const HttpRequest& request) {
        try {
            return {.body = Handle(request).dump() + "\n"};
        } catch (...) {
            const Refusal refusal = CurrentRefusal();
            return {refusal.status, Json{{"__type", refusal.type}, {"message", refusal.Message()}}.dump() + "\n"};
        }
    }

    Json Handle(const HttpRequest& request) {
        // Browsers send this header and the game does not. Without the check, any web page could reach these services.
        if (!request.headers.Get("Origin").empty())
            throw Refusal(403, "AccessDeniedException", "Requests from web pages are refused.");
        if (request.method != "POST") throw Refusal(405, "UnknownOperationException", "Only POST is served.");
        const Json json = TessaryJson::DeserializeObject(request.body);
        if (request.target == "/accounts") return CreateAccount(database_, json);
        const std::string_view operation = request.headers.Get("X-Amz-Target");
        if (operation.starts_with("DynamoDB_20120810.") && !IsSigned(request, deployment_))
            throw Refusal(400, "InvalidSignatureException", "The request signature does not match.");
        if (operation == "DynamoDB_20120810.PutItem") return PutItem(database_, json);
        if (operation == "DynamoDB_20120810.Query") return Query(database_, json);
        if (operation == "AWSCognitoIdentityProviderService.InitiateAuth")
            return InitiateAuth(database_, deployment_, json);
        if (operation == "AWSCognitoIdentityProviderService.GetUser") return GetUser(deployment_, json);
        throw Refusal(400, "UnknownOperationException", "There is no such operation.");
    }

    Database database_;
    const Deployment deployment_;
};

PlayerServices::PlayerServices(const std::filesystem::path& folder, uint16_t port) : folder_(folder) {
    std::filesystem::create_directories(folder);
    NetworkThread::Run([&] { core_ = std::make_unique<Core>(*this, port); });
}

PlayerServices::~PlayerServices() {
    NetworkThread::Run([&] { core_ = nullptr; });
}

uint16_t PlayerServices::Port() const { return core_->server.Port(); }
std::string PlayerServices::AccountEndpoint() const { return core_->Address() + "/accounts"; }

}  // namespace tessary::local

/*
 * Answers the requests that deploy, list, match, suspend and delete game servers, which exist here
 * as records with the address 127.0.0.1. The constructor loads the records from a JSON file and
 * adds the routes. Requests that read look straight into records_, whereas those that modify go
 * through Change, which writes the file before it replaces the state in memory. Deploy hands out a
 * secret, and SetState and Delete pass through Authorize, which compares the hash of the secret
 * they present with the stored one.
 */
#include "local/cloud/game_servers.h"

#include "foundation/files.h"
#include "foundation/hash.h"
#include "foundation/random.h"
#include "local/cloud/cloud_server.h"

namespace tessary::local {
namespace {

std::string HashOfServerSecret(std::string_view secret) { return ToBase64(HmacSha256("game server", secret)); }

/// Whether a server matches the options. An empty text, 0 and false match any.
bool ServerFits(const GameServerData& server, const GameServerListOptions& wanted) {
    // T{} is the empty value of the field's type, so a filter for Suspended can demand true but
    // cannot demand false: false lets both kinds through.
    const auto fits = []<class T>(const T& value, const T& filter) { return filter == T{} || value == filter; };
    return fits(server.Region, wanted.Region) && fits(server.Slug, wanted.Slug) && fits(server.Tag, wanted.Tag) &&
           fits(server.Size, wanted.Size) && fits(server.MaxPlayers, wanted.MaxPlayers) &&
           fits(server.Suspended, wanted.Suspended);
}

}  // namespace

void GameServers::Record::DescribeJson(JsonRecord& json) { json("server", data)("secret_hash", secretHash); }

void GameServers::Records::DescribeJson(JsonRecord& json) { json("last_id", lastId)("servers", byId); }

GameServers::GameServers(CloudServer& server)
    : server_(server), file_(server.Settings().dataPath / "game_servers" / "records.json") {
    // Without a file the list starts empty. The assignment comes after the parsing, so a file that
    // cannot be parsed also leaves records_ empty instead of half filled, and the server still
    // starts.
    try {
        if (std::filesystem::exists(file_)) records_ = TessaryJson::DeserializeObject<Records>(ReadFile(file_));
    } catch (const Exception& error) {
        server.GetLogger().LogImpl(
            LogLevel::Warning, Format("{0} is not a valid list of game servers: {1}", file_.string(), error.Message()),
            {});
    }
    RouteTable& routes = server.Routes();
    routes.Add("POST", "/gameservers", std::bind_front(&GameServers::Deploy, this));
    routes.Add("GET", "/gameservers", std::bind_front(&GameServers::List, this));
    routes.Add("POST", "/gameservers/match", std::bind_front(&GameServers::Match, this));
    routes.Add("GET", "/gameservers/*", std::bind_front(&GameServers::Get, this));
    routes.Add("POST", "/gameservers/*/status", std::bind_front(&GameServers::SetState, this));
    routes.Add("DELETE", "/gameservers/*", std::bind_front(&GameServers::Delete, this));
}

std::string GameServers::Deploy(ApiCall& call) {
    const auto options = call.Body<GameServerDeployOptions>();
    // The id is worked out here because the answer needs it; Change below counts lastId up to the
    // same number. With lastId 7, both arrive at 8. Delete leaves lastId alone, so the id of a
    // deleted server is not given out again.
    const GameServerData data{.Id = records_.lastId + 1,
                              .Region = options.Region.value_or(""),
                              .Slug = options.Slug.value_or(""),
                              .Tag = options.Tag.value_or(""),
                              .KV = options.KV.value_or(GameServerKV()),
                              .Size = options.Size.value_or(""),
                              .MaxPlayers = options.MaxPlayers,
                              .Ip = "127.0.0.1",
                              .CreatedAt = UnixSeconds(),
                              .LastStartedAt = UnixSeconds()};
    if (TessaryJson::SerializeObject(data).size() > MaxRecordSize) throw ApiError(413, "The options are too long.");
    // This answer is the one place where the secret appears in plain text, since the record keeps
    // just its hash.
    const GameServerDeployResult deployed{data.Id, NewGuid()};
    Change([&](Records& records) { records.byId[++records.lastId] = {data, HashOfServerSecret(deployed.Secret)}; });
    return TessaryJson::SerializeObject(deployed);
}

std::string GameServers::List(ApiCall& call) {
    const auto number = [&](std::string_view name) { return ParseInteger<int32_t>(call.Query(name)).value_or(0); };
    const GameServerListOptions wanted{.Limit = number("limit"),
                                       .MaxPlayers = number("max_players"),
                                       .Region = call.Query("region"),
                                       .Size = call.Query("size"),
                                       .Slug = call.Query("slug"),
                                       .Suspended = call.Query("suspended") == "true",
                                       .Tag = call.Query("tag")};
    // A limit of 0 or less means the maximum: 0 gives 200, 20 gives 20 and 500 gives 200. The map
    // is sorted by id, so the oldest records fill the list first.
    const size_t limit = wanted.Limit > 0 ? std::min<size_t>(wanted.Limit, MaxListLength) : MaxListLength;
    std::vector<GameServerData> found;
    for (const auto& [id, record] : records_.byId)
        if (found.size() < limit && ServerFits(record.data, wanted)) found.push_back(record.data);
    return TessaryJson::SerializeObject(found);
}

std::string GameServers::Match(ApiCall& call) {
    const auto options = call.Body<GameServerMatchOptions>();
    // Suspended stays false here, which ServerFits takes as "any", so the loop has to rule out
    // suspended servers itself. The match with the lowest id wins.
    const GameServerListOptions wanted{.MaxPlayers = options.MaxPlayers,
                                       .Region = options.Region.value_or(""),
                                       .Size = options.Size.value_or(""),
                                       .Slug = options.Slug.value_or(""),
                                       .Tag = options.Tag.value_or("")};
    for (const auto& [id, record] : records_.byId)
        if (!record.data.Suspended && ServerFits(record.data, wanted))
            return TessaryJson::SerializeObject(OptionalGameServerData{record.data});
    return TessaryJson::SerializeObject(OptionalGameServerData());
}

std::string GameServers::Get(ApiCall& call) { return TessaryJson::SerializeObject(Find(call).data); }

std::string GameServers::SetState(ApiCall& call) {
    // Authorize throws for an unknown id or a wrong secret, so at() below finds the record.
    const uint64_t id = Authorize(call);
    const bool suspends = call.Body<GameServerStateOptions>().Suspended;
    Change([&](Records& records) {
        GameServerData& data = records.byId.at(id).data;
        // The exchange yields the previous state, so the start time moves only when a suspended
        // server resumes. Resuming one that already runs leaves it as it was.
        if (std::exchange(data.Suspended, suspends) && !suspends) data.LastStartedAt = UnixSeconds();
    });
    return {};
}

std::string GameServers::Delete(ApiCall& call) {
    // The capture is evaluated before Change is entered, so a refused request neither copies the
    // records nor writes the file.
    Change([id = Authorize(call)](Records& records) { records.byId.erase(id); });
    return {};
}

const GameServers::Record& GameServers::Find(const ApiCall& call) const {
    // Text that is not a number becomes 0, which Deploy does not assign because its ids begin at
    // 1.
    const auto found = records_.byId.find(ParseInteger<uint64_t>(call.params[0]).value_or(0));
    if (found == records_.byId.end()) throw ApiError(StatusCodes::NotFound, "There is no such game server.");
    return found->second;
}

uint64_t GameServers::Authorize(const ApiCall& call) const {
    const Record& record = Find(call);
    const std::string secret = call.Body<GameServerDeleteOptions>().Secret.value_or("");
    if (!EqualsInConstantTime(HashOfServerSecret(secret), record.secretHash))
        throw ApiError(403, "That is not the secret of this game server.");
    return record.data.Id;
}

void GameServers::Change(const std::function<void(Records&)>& change) {
    // The change is made to a copy, and memory takes it over as the last step, once the file has
    // been replaced. This discards the old map, so a reference from Find must not be used after
    // Change; that is why Authorize returns an id.
    Records changed = records_;
    change(changed);
    std::filesystem::create_directories(file_.parent_path());
    ReplaceFile(file_, TessaryJson::SerializeObject(changed) + "\n");
    records_ = std::move(changed);
}

int32_t GameServers::UnixSeconds() const {
    return static_cast<int32_t>(server_.Now().time_since_epoch() / std::chrono::seconds(1));
}

}  // namespace tessary::local

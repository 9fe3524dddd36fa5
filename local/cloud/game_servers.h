#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>

#include "cloud/services/game_server_records.h"
#include "local/cloud/features.h"

namespace tessary::local {

struct ApiCall;

/// Keeps a record of each deployed game server; no process is started. Any player may read the records, but changing
/// one requires its secret. They are stored in their own file and survive a restart.
class GameServers final : public CloudFeature {
public:
    static constexpr size_t MaxRecordSize = 4096, MaxListLength = 200;  ///< so that a list fits into one response

    explicit GameServers(CloudServer& server);

private:
    struct Record {
        GameServerData data;
        std::string secretHash;
        void DescribeJson(JsonRecord& json);
    };
    struct Records {
        uint64_t lastId = 0;
        std::map<uint64_t, Record> byId;
        void DescribeJson(JsonRecord& json);
    };

    std::string Deploy(ApiCall& call);
    std::string List(ApiCall& call);
    std::string Match(ApiCall& call);
    std::string Get(ApiCall& call);
    std::string SetState(ApiCall& call);
    std::string Delete(ApiCall& call);

    const Record& Find(const ApiCall& call) const;
    /// Returns the id of the server in the path. Throws if the body does not contain its secret.
    uint64_t Authorize(const ApiCall& call) const;
    /// Changes the records. The change is on the disk when this returns. After an exception, nothing has changed.
    void Change(const std::function<void(Records&)>& change);
    int32_t UnixSeconds() const;

    const CloudServer& server_;
    const std::filesystem::path file_;
    Records records_;
};

}  // namespace tessary::local

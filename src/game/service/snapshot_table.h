#pragma once

#include "game/service/aws_client.h"

namespace tessary::game {

class PlayerRecords;

/// Persists the player records. Each upload appends one row with all records to the world's partition of the table, and
/// the newest row is the current state. The player service owns it. A failed upload is logged, and its changes count as
/// unwritten. Another game server that stores its records in the same partition is logged, too.
class SnapshotTable {
public:
    /// How long UploadAndWait repeats a failed attempt, and how long each attempt may take.
    static constexpr TimeSpan LastWait = std::chrono::seconds(5);

    SnapshotTable(AwsClient& client, const DeploymentSettings& settings, PlayerRecords& records);

    /// Replaces the records with the newest snapshot, or keeps them if there is none. Fails if the snapshot cannot be
    /// fetched or read.
    Task<> Load();
    // These write only if the table lacks a change, and never before a load has succeeded, because that would supersede
    // the stored state.
    void Upload();
    [[nodiscard]] bool UploadAndWait();  ///< returns false if the table still lacks a change

private:
    bool IsBehind() const;
    Task<> Write();
    Json NewestRowSince(int64_t timestamp) const;
    void OnOtherRow(int64_t timestamp);
    Json NextRow();

    AwsClient& client_;
    const AwsService service_;
    const std::string partition_;
    PlayerRecords& records_;
    bool isLoaded_ = false;
    int64_t loadTime_ = 0;
    uint64_t writtenChanges_ = 0;
    int64_t lastTimestamp_ = 0;
    int64_t otherTimestamp_ = 0;  ///< of the last row from another game server
    TaskOwner tasks_;
};

}  // namespace tessary::game

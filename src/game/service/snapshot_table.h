#pragma once

#include "game/service/aws_client.h"

namespace tessary::game {

class PlayerRecords;

/// Persists the player records. Each upload appends one row with all records to the table, and the newest row is the
/// current state. The player service owns it. A failed upload is logged, and its changes count as unwritten.
class SnapshotTable {
public:
    static constexpr TimeSpan LastWait = std::chrono::seconds(5);

    SnapshotTable(AwsClient& client, AwsService service, PlayerRecords& records)
        : client_(client), service_(std::move(service)), records_(records) {}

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
    Json NextRow();

    AwsClient& client_;
    const AwsService service_;
    PlayerRecords& records_;
    bool isLoaded_ = false;
    uint64_t writtenChanges_ = 0;
    int64_t lastTimestamp_ = 0;
    TaskOwner tasks_;
};

}  // namespace tessary::game

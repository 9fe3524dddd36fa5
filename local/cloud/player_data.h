#pragma once

#include <cstddef>

#include "local/cloud/features.h"

namespace tessary::local {

/// Serves the data that players keep in the cloud: stored objects and key-value pairs. Both are stored in the session's
/// account, and a request cannot name another account. Each request is atomic.
class PlayerData final : public CloudFeature {
public:
    /// In octets of JSON. Stored data must fit into the response that returns it, which is that of a load or of the
    /// login.
    static constexpr size_t MaxLoadSize = 1'000'000, MaxKvSize = 256 * 1024;

    explicit PlayerData(CloudServer& server);
};

}  // namespace tessary::local

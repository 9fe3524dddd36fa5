#pragma once

#include <cstddef>

#include "local/cloud/features.h"

namespace tessary::local {

/// What players keep in the cloud: stored objects, and pairs of key and value. Both lie in the account of the session,
/// and no request can name another one. A request takes effect whole or not at all.
class PlayerData final : public CloudFeature {
public:
    /// In octets of JSON. What is stored must fit the answer that brings it back: a load's, or the login's.
    static constexpr size_t MaxLoadSize = 1'000'000, MaxKvSize = 256 * 1024;

    explicit PlayerData(CloudServer& server);
};

}  // namespace tessary::local

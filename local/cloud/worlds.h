#pragma once

#include "local/cloud/features.h"

namespace tessary::local {

/// Lists the only world: either the cloud server's, or the developer's own, which then runs on the same ports.
class WorldList final : public CloudFeature {
public:
    explicit WorldList(CloudServer& server);
};

}  // namespace tessary::local

#pragma once

#include "foundation/net/entity.h"
#include "foundation/net/ids.h"

namespace tessary {

/// An input that is sent to an entity. It has no body, because the schema defines no input types yet.
struct InputData {
    tessary::Entity Entity;
    tessary::ChannelID ChannelID;
    MessageTarget Routing = MessageTarget::AuthorityOnly;
    uint32_t Sender = 0;
    int64_t Frame = 0;  ///< the simulation frame that the input belongs to
    uint32_t inputType = 0;

    uint32_t GetComponentType() const { return inputType; }
};

}  // namespace tessary

#pragma once

#include "web/http_message.h"

namespace tessary::local {

struct Deployment;

/// Whether a request to the table has a valid AWS signature, version 4, of the game server's access key.
bool IsSigned(const HttpRequest& request, const Deployment& deployment);

}  // namespace tessary::local

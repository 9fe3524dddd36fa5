#pragma once

#include <cstdint>
#include <string>

#include "foundation/errors.h"

namespace tessary::local {

/// Refuses a request, with the type and the message that the real service has for it.
class Refusal : public Exception {
public:
    Refusal(int32_t status, std::string type, std::string message)
        : Exception(std::move(message)), status(status), type(std::move(type)) {}

    const int32_t status;
    const std::string type;
};

}  // namespace tessary::local

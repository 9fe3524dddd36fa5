#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "foundation/log/log.h"

namespace tessary {

/// Generates the request ids of one cloud client: "3fa85f64:1", "3fa85f64:2" and so on. Any thread may call it.
class RequestIdSource {
public:
    RequestIdSource();

    std::string Next();
    std::string Next(int32_t& counter);  ///< `counter` receives the number after the colon, which is never 0
    LogArg IdBaseLogParam() const { return {"connId", idBase_}; }

private:
    const std::string idBase_;
    std::atomic<int32_t> counter_{0};
};

}  // namespace tessary

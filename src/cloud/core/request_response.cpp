#include "cloud/core/request_response.h"

namespace tessary {

RequestOutcome RequestOutcome::Failure(std::exception_ptr failure) {
    try {
        std::rethrow_exception(failure);
    } catch (...) {
        return {RequestStatus::Fail, CurrentException(), failure};
    }
}

}  // namespace tessary

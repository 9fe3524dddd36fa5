#include "cloud/core/waits.h"

#include "foundation/log/log.h"

namespace tessary {

void LogMissingRequestAction() { Log::GetLogger("WaitForRequestResponse").Error(Error::RuntimeCloudRequestActionNull); }

}  // namespace tessary

/*
 * Makes errors that nobody looked at show up in the log. The constructor stores the creation time,
 * reading the message or text sets the observed flag, and the destructor logs a report with the
 * error's age if the flag is still unset.
 */
#include "foundation/log/error_value.h"

#include <cmath>

#include "foundation/log/log.h"
#include "foundation/log/log_format.h"

namespace tessary {

TessaryError::TessaryError(std::string name, std::string message, tessary::Error error, bool observed)
    : name_(std::move(name)),
      message_(std::move(message)),
      error_(error),
      isObserved_(observed),
      createdAt_(Log::UtcNow()) {}

TessaryError::~TessaryError() {
    if (isObserved_) return;
    try {
        Log(ReportText() + ToString());
    } catch (...) {
        // Ignored, because this runs in a destructor, on any thread.
    }
}

std::string TessaryError::ReportText() const {
    const double seconds = std::chrono::duration<double>(tessary::Log::UtcNow() - createdAt_).count();
    // A younger error is reported without its age. From 60 seconds on the age is in rounded
    // minutes, so 89 seconds gives 1 and 90 gives 2.
    if (seconds < 3) return "An unhandled error occurred:\n";
    std::string time;
    LogFormatter::AppendTimeOfDay(time, createdAt_);
    const bool inMinutes = seconds >= 60;
    return Format("An unhandled error occurred {0} {1} ago (at {2}):\n",
                  std::llround(inMinutes ? seconds / 60 : seconds), inMinutes ? "minutes" : "seconds", time);
}

std::string TessaryError::ToString() const {
    Ignore();
    return message_.empty() ? name_ : name_ + ": " + message_;
}

void TessaryError::Log(std::string_view text) const { tessary::Log::GetLogger<TessaryError>().Error(error_, text); }

}  // namespace tessary

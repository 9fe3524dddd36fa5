#pragma once

#include <functional>

#include "foundation/event.h"
#include "foundation/text.h"

namespace tessary {

/// The update loop and the clock of the cloud client. It needs no engine: it is an entry in the main-thread queue that
/// posts itself again while any step is registered. Main thread only.
struct Updater {
    /// Runs the step once a frame until the subscription ends. Steps that were registered later run earlier. Exceptions
    /// are logged.
    static Subscription RegisterForUpdate(std::function<void()> step);

    /// Returns the time for throttling, timeouts and back-off. It is the clock of the main-thread queue, which tests
    /// replace.
    static DateTime UtcNow();
};

}  // namespace tessary

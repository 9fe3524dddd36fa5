#pragma once

#include <functional>

#include "foundation/event.h"
#include "foundation/text.h"

namespace tessary {

/// The update loop and the clock of the cloud client. It needs no engine: it is an entry in the main-thread queue that
/// posts itself again while any step is registered. Main thread only.
struct Updater {
    /// The step runs once a frame until the subscription ends, before those that were registered earlier. What it
    /// throws is logged.
    static Subscription RegisterForUpdate(std::function<void()> step);

    /// The time of throttle, expiry and back-off: that of the queue's delays, which a test replaces.
    static DateTime UtcNow();
};

}  // namespace tessary

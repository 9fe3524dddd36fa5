#include "foundation/log/disposal.h"

#include <mutex>

#include "foundation/log/log.h"

namespace tessary {
namespace {

struct CurrentContext {
    std::mutex lock;
    std::string text;
};
CurrentContext& TheContext() {
    static CurrentContext& context = *new CurrentContext;  // never destroyed, because objects are created at exit too
    return context;
}

}  // namespace

DisposalTracker::DisposalTracker() {
    const std::lock_guard guard(TheContext().lock);
    context_ = TheContext().text;
}

void DisposalTracker::SetCurrentInitializationContext(std::string context) {
    const std::lock_guard guard(TheContext().lock);
    TheContext().text.swap(context);
}

void DisposalTracker::DisposeForgotten(std::string_view className,
                                       const std::function<void()>& dispose) const noexcept {
    try {
        dispose();
    } catch (...) {
        try {
            Log::GetLogger(std::string(className))
                .Error(Error::CommonIDisposibleFinalize,
                       Format("An exception occurred while finalizing {0} which had not been disposed.", className),
                       {{"InitializationContext", context_},
                        {"InitializationStackTrace", InitializationStackTrace},
                        {"Exception", CurrentException()}});
        } catch (...) {
            // Ignored, because this runs in a destructor.
        }
    }
}

std::string DisposalTracker::LeakText(std::string_view className) const {
    return Format(
        "Finalizer ~{0} executed without Dispose having been called. This is a potential resource leak.\n"
        "Initialization Context: {1}\nInitialization Stack Trace: {2}",
        className, context_, InitializationStackTrace);
}

}  // namespace tessary

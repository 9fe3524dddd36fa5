#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "foundation/type_name.h"

namespace tessary {

/// Detects objects that are destroyed without having been disposed, and remembers where they were created. Each class
/// that owns sockets or tasks has one as a member, and the final class checks it in its own destructor:
///     void Dispose() { if (disposal_.OnDisposed()) return; ... }
///     ~Service() {
///         if (!disposal_.OnFinalized(*this))
///             logger_.Warning(Warning::ServiceResourceLeak, disposal_.GetResourceLeakWarningMessage<Service>());
///     }
class DisposalTracker {
public:
    static constexpr std::string_view InitializationStackTrace = "<Stack trace available only in debug mode>";

    DisposalTracker();
    /// Sets a description of the program's current work, which the reports of objects created from now on contain.
    static void SetCurrentInitializationContext(std::string context);

    const std::string& InitializationContext() const { return context_; }
    bool IsDisposed() const { return isDisposed_; }

    /// Marks the object as disposed. Returns whether it already was.
    bool OnDisposed() { return std::exchange(isDisposed_, true); }
    /// Disposes the object if necessary. Returns whether it already was disposed. Never throws.
    template <class T>
    bool OnFinalized(T& object) {
        if (isDisposed_) return true;
        DisposeForgotten(TypeName<T>(), [&] { object.Dispose(); });
        return false;
    }
    template <class T>
    std::string GetResourceLeakWarningMessage() const {
        return LeakText(TypeName<T>());
    }

private:
    void DisposeForgotten(std::string_view className, const std::function<void()>& dispose) const noexcept;
    std::string LeakText(std::string_view className) const;

    std::string context_;
    bool isDisposed_ = false;
};

}  // namespace tessary

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "foundation/errors.h"
#include "foundation/log/log_events.h"
#include "foundation/text.h"

namespace tessary {

/// An error that an operation returns to its caller instead of throwing it. Its owners share it. If the last one
/// releases it and it was never observed, the error logs itself.
class TessaryError {
public:
    explicit TessaryError(tessary::Error error, bool observed = false)
        : TessaryError(std::string(LogTextMap::GetText(error)), error, observed) {}
    TessaryError(std::string message, tessary::Error error, bool observed = false)
        : TessaryError("TessaryError", std::move(message), error, observed) {}
    ~TessaryError();
    TessaryError(const TessaryError&) = delete;
    TessaryError& operator=(const TessaryError&) = delete;

    // Calling any of these marks the error as observed.
    void Ignore() const { isObserved_ = true; }
    const std::string& Message() const {
        Ignore();
        return message_;
    }
    std::string ToString() const;  ///< "TessaryError: message"
    Exception ToException() const { return Exception(ToString()); }
    [[noreturn]] void Throw() const { throw ToException(); }

    /// Logs the error's own event.
    void Log() const { Log(ToString()); }
    void Log(std::string_view text) const;

protected:
    /// The name precedes the message.
    TessaryError(std::string name, std::string message, tessary::Error error, bool observed);

private:
    std::string ReportText() const;

    const std::string name_;
    const std::string message_;
    const tessary::Error error_;
    mutable bool isObserved_;
    const DateTime createdAt_;
};

/// An error with a code that tells the caller how to react. Its text begins with the name of the code.
template <class T>
requires std::is_enum_v<T>
class TypedTessaryError : public TessaryError {
public:
    TypedTessaryError(T type, tessary::Error error, bool observed = false)
        : TypedTessaryError(type, std::string(LogTextMap::GetText(error)), error, observed) {}
    TypedTessaryError(T type, std::string message, tessary::Error error, bool observed = false)
        : TessaryError(ToText(type), std::move(message), error, observed), type_(type) {}

    T Type() const {
        Ignore();
        return type_;
    }
    friend bool operator==(const TypedTessaryError& a, const TypedTessaryError& b) { return a.Type() == b.Type(); }
    friend bool operator==(const TypedTessaryError& error, T code) { return error.Type() == code; }

private:
    const T type_;
};

/// A null error is equal to no code.
template <class T>
bool operator==(const std::shared_ptr<TypedTessaryError<T>>& error, T code) {
    return error && *error == code;
}

}  // namespace tessary

#pragma once

#include <exception>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "foundation/text.h"

namespace tessary {

class Exception;
using ExceptionRef = std::shared_ptr<const Exception>;

/// The base class of all our exceptions. It holds a message and, if another error caused this one, the inner error.
class Exception : public std::exception {
public:
    explicit Exception(std::string message = {}, ExceptionRef inner = nullptr);
    Exception(const Exception&);
    Exception& operator=(const Exception&);
    ~Exception() override;

    const char* what() const noexcept override { return message_.c_str(); }
    const std::string& Message() const { return message_; }
    const ExceptionRef& Inner() const { return inner_; }
    /// Returns "ClassName: message", followed by the inner errors, each after " ---> ".
    std::string ToString() const;

private:
    std::string message_;
    ExceptionRef inner_;
};

/// Reports an invalid argument. ParamName is the parameter's name, or empty if the error concerns no single one.
class ArgumentException : public Exception {
public:
    explicit ArgumentException(std::string message, std::string paramName = {}, ExceptionRef inner = nullptr);
    const std::string& ParamName() const { return paramName_; }

private:
    std::string paramName_;
};
class ArgumentNullException : public ArgumentException {
public:
    explicit ArgumentNullException(std::string paramName, std::string message = "Value cannot be null.");
};
class ArgumentOutOfRangeException : public ArgumentException {
public:
    ArgumentOutOfRangeException(std::string paramName, std::string message);
};

#define TESSARY_EXCEPTION(Name, Base) \
    class Name : public Base {        \
    public:                           \
        using Base::Base;             \
    }
TESSARY_EXCEPTION(InvalidOperationException, Exception);
TESSARY_EXCEPTION(InvalidCastException, Exception);
TESSARY_EXCEPTION(NotSupportedException, Exception);
TESSARY_EXCEPTION(PlatformNotSupportedException, NotSupportedException);
TESSARY_EXCEPTION(OverflowException, Exception);
TESSARY_EXCEPTION(FormatException, Exception);
TESSARY_EXCEPTION(TimeoutException, Exception);
TESSARY_EXCEPTION(IOException, Exception);
TESSARY_EXCEPTION(OperationCanceledException, Exception);

/// Contains several errors.
class AggregateException : public Exception {
public:
    AggregateException(std::string message, std::vector<ExceptionRef> inners);
    const std::vector<ExceptionRef>& Inners() const { return inners_; }

private:
    std::vector<ExceptionRef> inners_;
};

/// Returns the exception that is being handled, as an object that can be stored. Call it inside a catch block. Other
/// libraries' exceptions are converted to an Exception that says the same.
ExceptionRef CurrentException();

/// Finds an error of kind T: the error itself, one of an aggregate's errors, or one further down the inner causes.
template <class T>
const T* TryExtract(const Exception* exception) {
    if (!exception) return nullptr;
    if (const auto* found = dynamic_cast<const T*>(exception)) return found;
    if (const auto* aggregate = dynamic_cast<const AggregateException*>(exception)) {
        for (const ExceptionRef& inner : aggregate->Inners())
            if (const T* found = TryExtract<T>(inner.get())) return found;
        return nullptr;
    }
    return TryExtract<T>(exception->Inner().get());
}

}  // namespace tessary

/*
 * Builds the exception objects and turns whatever is being handled into a shared Exception. Each
 * constructor hands message and cause up to the base class, which shares ownership of the cause,
 * so a stored error keeps its whole chain alive.
 */
#include "foundation/errors.h"

#include <filesystem>

#include "foundation/type_name.h"

namespace tessary {

Exception::Exception(std::string message, ExceptionRef inner)
    : message_(std::move(message)), inner_(std::move(inner)) {}
Exception::Exception(const Exception&) = default;
Exception& Exception::operator=(const Exception&) = default;
Exception::~Exception() = default;

std::string Exception::ToString() const {
    // The class is polymorphic, so typeid gives the thrown object's own class and derived
    // exceptions need no override.
    std::string out(TypeName(typeid(*this)));
    if (!message_.empty()) out += ": " + message_;
    if (inner_) out += " ---> " + inner_->ToString();
    return out;
}

ArgumentException::ArgumentException(std::string message, std::string paramName, ExceptionRef inner)
    : Exception(std::move(message), std::move(inner)), paramName_(std::move(paramName)) {}

ArgumentNullException::ArgumentNullException(std::string paramName, std::string message)
    : ArgumentException(std::move(message), std::move(paramName)) {}

ArgumentOutOfRangeException::ArgumentOutOfRangeException(std::string paramName, std::string message)
    : ArgumentException(std::move(message), std::move(paramName)) {}

// The base is initialized before inners_, so the first error is copied out before the vector is
// moved. ToString follows only this first error; the others are reached through Inners.
AggregateException::AggregateException(std::string message, std::vector<ExceptionRef> inners)
    : Exception(std::move(message), inners.empty() ? nullptr : inners.front()), inners_(std::move(inners)) {}

ExceptionRef CurrentException() {
    // An exception object lives as long as an exception_ptr to it, so the result owns such a pointer.
    auto current = std::make_shared<std::exception_ptr>(std::current_exception());
    try {
        std::rethrow_exception(*current);
    } catch (const Exception& own) {
        // The result points at the thrown object but shares ownership of the exception_ptr.
        // Nothing is copied, so the derived class and its fields survive for TryExtract.
        return ExceptionRef(std::move(current), &own);
    } catch (const std::exception& foreign) {
        const auto* const failure = dynamic_cast<const std::filesystem::filesystem_error*>(&foreign);
        // Errors that name two paths, such as a failed copy, take the general conversion below.
        if (failure && !failure->path1().empty() && failure->path2().empty())
            return std::make_shared<IOException>(
                Format("Cannot access {0}: {1}", failure->path1().string(), failure->code().message()));
        return std::make_shared<Exception>(std::string(TypeName(typeid(foreign))) + ": " + foreign.what());
    } catch (...) {
        return std::make_shared<Exception>("Unknown error");
    }
}

}  // namespace tessary

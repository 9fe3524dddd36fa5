#include "foundation/errors.h"

#include "foundation/type_name.h"

namespace tessary {

std::string Exception::ToString() const {
    std::string out(TypeName(typeid(*this)));
    if (!message_.empty()) out += ": " + message_;
    if (inner_) out += " ---> " + inner_->ToString();
    return out;
}

ExceptionRef CurrentException() {
    // The object of an exception lives as long as an exception_ptr to it, so that pointer is what the result owns.
    auto current = std::make_shared<std::exception_ptr>(std::current_exception());
    try {
        std::rethrow_exception(*current);
    } catch (const Exception& own) {
        return ExceptionRef(std::move(current), &own);
    } catch (const std::exception& foreign) {
        return std::make_shared<Exception>(std::string(TypeName(typeid(foreign))) + ": " + foreign.what());
    } catch (...) {
        return std::make_shared<Exception>("Unknown error");
    }
}

}  // namespace tessary

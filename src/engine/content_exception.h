#pragma once

#include <string>
#include <string_view>

#include "foundation/errors.h"
#include "foundation/text.h"

namespace tessary::engine {

/// Reports an error in a content file. The message starts with the location: 'scenes/pen.json, object "Pen/Lamb",
/// component "Mover", field "speed": what is wrong'.
class ContentException : public Exception {
public:
    explicit ContentException(std::string fault, std::string place = {})
        : Exception(place.empty() ? fault : place + ": " + fault), fault_(std::move(fault)), place_(std::move(place)) {}

    /// Returns the error with one more place in front.
    static ContentException At(std::string place, const Exception& error) {
        const auto* inner = dynamic_cast<const ContentException*>(&error);
        if (!inner) return ContentException(error.Message(), std::move(place));
        if (inner->namesFile_) return *inner;
        return ContentException(inner->fault_, inner->place_.empty() ? place : place + ", " + inner->place_);
    }
    /// Returns the error with the file in front. Files that refer to this one add nothing, because they are not at
    /// fault.
    static ContentException InFile(std::string file, const Exception& error) {
        ContentException placed = At(std::move(file), error);
        placed.namesFile_ = true;
        return placed;
    }

private:
    std::string fault_, place_;
    bool namesFile_ = false;
};

/// Runs a part of the loading and adds the place to its errors, as in LoadAt("component", "Mover", ...).
template <class Work>
decltype(auto) LoadAt(std::string_view kind, std::string_view name, Work work) {
    try {
        return work();
    } catch (...) {
        throw ContentException::At(Format("{0} \"{1}\"", kind, name), *CurrentException());
    }
}

}  // namespace tessary::engine

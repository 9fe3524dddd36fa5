/*
 * Turns message types into names and takes one authority away from another.
 */
#include "foundation/net/ids.h"

#include "foundation/errors.h"

namespace tessary {

std::string_view AsString(MessageType messageType) {
    const std::string_view name = EnumName(messageType);
    // An empty name means that the value is not a member of the enumeration.
    if (name.empty()) throw ArgumentOutOfRangeException("messageType", Format("Unknown message type {0}", messageType));
    return name;
}

AuthorityType Subtract(AuthorityType a, AuthorityType b) {
    switch (a) {
        case AuthorityType::None:
            return a;
        case AuthorityType::State:
            return ControlsState(b) ? AuthorityType::None : a;
        case AuthorityType::Input:
            return ControlsInput(b) ? AuthorityType::None : a;
        case AuthorityType::Full:
            // Only this case rejects an unknown b, because the subtraction below would leave the
            // enumeration.
            if (b > AuthorityType::Full) throw ArgumentException("Unsupported AuthorityType", "other");
            // Full has both flag bits set, so subtracting clears those of b: without Input, 3 - 2
            // = 1, which is State.
            return static_cast<AuthorityType>(3 - static_cast<int>(b));
    }
    throw ArgumentException("Unsupported AuthorityType", "authorityType");
}

}  // namespace tessary

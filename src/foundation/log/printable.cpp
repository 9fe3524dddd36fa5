#include "foundation/log/printable.h"

#include "foundation/text.h"

namespace tessary {

std::string ToPrintable(std::string_view text) {
    std::string printable;
    for (const unsigned char byte : ToValidUtf8(text)) {
        if (printable.ends_with('\xC2') && byte < 0xA0) {
            printable.back() = '?';  // the control characters U+0080 to U+009F take two bytes
        } else {
            printable += byte < ' ' || byte == 0x7F ? '?' : static_cast<char>(byte);
        }
    }
    return printable;
}

}  // namespace tessary

/*
 * Both entry points repair the text to valid UTF-8 and pass it to Mangle with a predicate that
 * decides which characters stay. Mangle walks the text one character at a time and escapes those
 * that the predicate rejects. The repair has to come first, because Mangle takes the length of
 * each character from its first byte.
 */
#include "schema/name_mangler.h"

#include <algorithm>
#include <bit>
#include <boost/spirit/home/support/char_encoding/unicode/query.hpp>

#include "foundation/text.h"
#include "schema/utf16.h"

namespace tessary {
namespace {

using Unicode = boost::spirit::ucd::properties;

bool IsInSchemaIdentifier(char16_t c, bool) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

bool IsInIdentifier(char16_t c, bool isFirst) {
    if (c == '_' || boost::spirit::ucd::get_major_category(c) == Unicode::letter) return true;
    // These are kept only after the start, so "a1" stays as it is, but "1a" becomes "_49_a".
    constexpr Unicode::category onlyLater[] = {Unicode::letter_number,         Unicode::nonspacing_mark,
                                               Unicode::spacing_mark,          Unicode::decimal_number,
                                               Unicode::connector_punctuation, Unicode::format};
    return !isFirst && std::ranges::count(onlyLater, boost::spirit::ucd::get_category(c)) > 0;
}

std::string Mangle(const std::string& text, bool (*isAllowed)(char16_t character, bool isFirst)) {
    std::string mangled;
    for (size_t at = 0, length = 0; at < text.size(); at += length) {
        // The leading one bits of the first byte give the length: 0xC3 has two, so the character
        // takes 2 bytes. ASCII has none, and without the max the loop would not advance.
        length = std::max(std::countl_one(static_cast<uint8_t>(text[at])), 1);
        const std::string character = text.substr(at, length);
        const std::u16string units = ToUtf16(character);
        // A character beyond U+FFFF has two units, so it is escaped even if it is a letter:
        // U+1F600 becomes "_55357__56832_".
        if (units.size() == 1 && isAllowed(units[0], at == 0)) {
            mangled += character;
        } else {
            for (const char16_t unit : units) mangled += Format("_{0}_", uint32_t{unit});
        }
    }
    return mangled;
}

}  // namespace

std::string NameMangler::MangleSchemaIdentifier(std::string_view text) {
    return Mangle(ToValidUtf8(text), IsInSchemaIdentifier);
}

std::string NameMangler::MangleIdentifier(std::string_view text) { return Mangle(ToValidUtf8(text), IsInIdentifier); }

}  // namespace tessary

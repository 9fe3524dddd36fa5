/*
 * Checks number parsing, UTF-8 repair and the printable form of texts by comparing results with
 * literals. Broken bytes are written as escapes, so the expected U+FFFD characters show how many
 * replacements a sequence costs.
 */
#include "foundation/text.h"
#include "foundation/log/printable.h"

#include <gtest/gtest.h>

#include <limits>

namespace tessary {
namespace {

TEST(TextTest, OnlyCompleteNumbersAreParsed) {
    EXPECT_EQ(ParseInteger<int32_t>("-5"), -5);
    EXPECT_EQ(ParseInteger<uint8_t>("+255"), 255);
    EXPECT_EQ(ParseFloat("+1e3"), 1000);
    EXPECT_EQ(ParseDouble("-Infinity"), -std::numeric_limits<double>::infinity());
    // 256 is one above the uint8_t range and has to give no value instead of wrapping to 0.
    EXPECT_EQ(ParseInteger<uint8_t>("256"), std::nullopt);
    for (const char* text : {"", "+", "+-5", "++5", "5 ", "0x5"}) {
        EXPECT_EQ(ParseInteger<int32_t>(text), std::nullopt) << text;
        EXPECT_EQ(ParseFloat(text), std::nullopt) << text;
    }
}

TEST(TextTest, AnInvalidCharacterIsReplacedOnce) {
    // A cut sequence that began correctly, such as E2 82, gives one U+FFFD. ED A0 80 gives three,
    // because A0 cannot follow ED and each byte then counts alone.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"a\u00E4\u20AC\U0001F600z", "a\u00E4\u20AC\U0001F600z"},
        {"cut \xF0\x9F\x98", "cut \uFFFD"},
        {"\xE2\x82(\xE2(", "\uFFFD(\uFFFD("},
        {"\xC3\xC3\xA4", "\uFFFD\u00E4"},
        {"\x80\xFF", "\uFFFD\uFFFD"},                      // never part of a character
        {"\xC0\xAF", "\uFFFD\uFFFD"},                      // "/" in a longer form
        {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},            // half a surrogate pair
        {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // above the last character
    };
    for (const auto& [text, valid] : cases) {
        EXPECT_EQ(ToValidUtf8(text), valid);
        EXPECT_EQ(IsValidUtf8(text), text == valid) << valid;
    }
}

TEST(PrintableTest, ReplacesControlCharactersAndKeepsAllOthers) {
    // The length 8 is given because the text begins with a zero byte, where a plain literal would
    // end.
    EXPECT_EQ(ToPrintable(std::string("\0\t\r\n\x1F ~\x7F", 8)), "????? ~?");
    EXPECT_EQ(ToPrintable("\u0080\u009F\u00A0\u00C4\u20AC"), "??\u00A0\u00C4\u20AC");
    EXPECT_EQ(ToPrintable("\x9B\xC2\n"), "\uFFFD\uFFFD?");
}

}  // namespace
}  // namespace tessary

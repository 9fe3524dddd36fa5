/*
 * Writes chunks to the write end of a LineReader and checks that the lines come out the same
 * wherever a chunk stops. Each chunk is read before the next one is written. Once the write end is
 * closed, Read returns false and Flush hands over a last line that has no line ending.
 */
#include "foundation/tasks/line_reader.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <string>
#include <vector>

namespace tessary {
namespace {

using Texts = std::vector<std::string>;

TEST(LineReaderTest, LinesDoNotDependOnWhereTheReadsEnd) {
    // "\r\n" is one ending even when split between reads, while "\n\r" is two and gives an empty
    // line. In "a\r", "\n", "\nb" the first "\n" completes the "\r" and the second ends an empty
    // line. The last case splits a UTF-8 character between its two bytes.
    const struct {
        Texts reads, lines;
    } cases[] = {
        {{"x\n\ny"}, {"x", "", "y"}},           {{"a\rb\r\nc\n\rd\n"}, {"a", "b", "c", "", "d"}},
        {{"ab", "c\r", "\nd"}, {"abc", "d"}},   {{"a\r", "b\n", "\nc"}, {"a", "b", "", "c"}},
        {{"a\r", "\n", "\nb"}, {"a", "", "b"}}, {{"gr\xC3", "\xBC\xC3\x9F", "e\n"}, {"gr\u00FC\u00DFe"}},
    };
    for (const auto& [reads, expected] : cases) {
        Texts lines;
        LineReader reader([&](std::string_view line) { lines.emplace_back(line); });
        for (const std::string& text : reads) {
            ASSERT_EQ(write(reader.WriteEnd(), text.data(), text.size()), static_cast<ssize_t>(text.size()));
            EXPECT_EQ(reader.Available(), text.size());
            EXPECT_TRUE(reader.Read());
        }
        reader.CloseWriteEnd();
        EXPECT_FALSE(reader.Read());
        reader.Flush();
        EXPECT_EQ(lines, expected);
    }
}

}  // namespace
}  // namespace tessary

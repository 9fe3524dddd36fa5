#include "foundation/command_line.h"

#include <gtest/gtest.h>

namespace tessary {
namespace {

TEST(CommandLineTest, ReadsTheArgumentsOfTheProcess) {
    ASSERT_FALSE(CommandLine::Arguments().empty());
    EXPECT_TRUE(CommandLine::Arguments()[0].ends_with("foundation_tests")) << CommandLine::Arguments()[0];
}

TEST(CommandLineTest, FindsValues) {
    const std::vector<std::string> saved = CommandLine::Arguments();
    CommandLine::SetArguments({"game", "--a", "1", "--a", "2", "--empty", "", "--last"});
    EXPECT_EQ(CommandLine::FindValue("--a"), "1");
    EXPECT_EQ(CommandLine::FindValue("--empty"), "");
    EXPECT_EQ(CommandLine::FindValue("--last"), std::nullopt);
    EXPECT_EQ(CommandLine::FindValue("--absent"), std::nullopt);
    CommandLine::SetArguments(saved);
}

}  // namespace
}  // namespace tessary

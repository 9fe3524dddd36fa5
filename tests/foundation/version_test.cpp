/*
 * Checks which version texts are accepted and how types are named, including nested template
 * arguments.
 */
#include "foundation/version.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "foundation/errors.h"
#include "foundation/net/ids.h"
#include "foundation/type_name.h"

namespace tessary {
namespace {

TEST(SemVersionTest, Parse) {
    const auto show = [](std::string_view text) -> std::string {
        const auto v = SemVersion::TryParse(text);
        // An empty Prerelease and Build still leave their separators, so "1" shows as "1 0 0" with
        // two spaces after it.
        return v ? Format("{0} {1} {2} {3} {4}", v->Major, v->Minor, v->Patch, v->Prerelease, v->Build) : "none";
    };
    // Text after a usable number may be dropped, as in "2x", but the dot after Major must be
    // followed by a number, so "2.x" gives none.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"1.2.3-beta.1+exp.sha", "1 2 3 beta.1 exp.sha"},
        {"1", "1 0 0  "},
        {"2x", "2 0 0  "},
        {"1.2+b-c", "1 2 0  b-c"},
        {"1.2.3.-a", "1 2 3  "},
        {"", "none"},
        {"1..2", "none"},
        {"2.x", "none"},
        {"99999999999", "none"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(show(text), expected) << text;
    try {
        SemVersion::Parse("1..2");
        FAIL();
    } catch (const ArgumentException& error) {
        EXPECT_EQ(error.Message(), "1..2 is not valid Semantic Version");
    }
}

TEST(TypeNameTest, WithGenericArguments) {
    EXPECT_EQ(ToStringWithGenericArguments<int>(), "int");
    EXPECT_EQ(ToStringWithGenericArguments<ClientID>(), "ClientID");
    // The extra parentheses keep the comma between the template arguments from splitting the
    // macro's arguments.
    EXPECT_EQ((ToStringWithGenericArguments<std::map<std::string, std::vector<ClientID>>>()),
              "map<string, vector<ClientID>>");
}

}  // namespace
}  // namespace tessary

/*
 * Checks how options are looked up among the process arguments, and how a Program turns a command
 * line into an exit code and console output. The arguments are state of the whole process, so a
 * test that replaces them has to put them back. ProgramTest::Run builds a fresh program for each
 * command line and joins the exit code and the printed text into one string, which a table of
 * cases can compare.
 */
#include "foundation/command_line.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/program.h"
#include "tests/support/log_fixture.h"

namespace tessary {
namespace {

TEST(CommandLineTest, ReadsTheArgumentsOfTheProcess) {
    ASSERT_FALSE(CommandLine::Arguments().empty());
    EXPECT_TRUE(CommandLine::Arguments()[0].ends_with("foundation_tests")) << CommandLine::Arguments()[0];
}

TEST(CommandLineTest, FindsValues) {
    const std::vector<std::string> saved = CommandLine::Arguments();
    CommandLine::SetArguments({"game", "--a", "1", "--a", "2", "--empty", "", "--last"});
    // The first of two equal options wins here.
    EXPECT_EQ(CommandLine::FindValue("--a"), "1");
    // An empty argument counts as a value, whereas an option at the very end has none and looks
    // the same as an absent one.
    EXPECT_EQ(CommandLine::FindValue("--empty"), "");
    EXPECT_EQ(CommandLine::FindValue("--last"), std::nullopt);
    EXPECT_EQ(CommandLine::FindValue("--absent"), std::nullopt);
    CommandLine::SetArguments(saved);
}

class ProgramTest : public LogFixture {
protected:
    /// The exit code and all that the program says.
    std::string Run(std::string_view commandLine) {
        const std::vector<std::string_view> arguments = Split(commandLine, ' ');
        Start({arguments.begin(), arguments.end()});
        // Drops what was printed up to here, so that the outcome holds just the output of this
        // program.
        console.clear();
        std::string mode;
        uint16_t port = 80;
        double seconds = 0;
        bool fails = false;
        Program program("Serves.");
        // The last argument of --port is its minimum, so 0 is refused; 65536 is refused because it
        // does not fit uint16_t.
        program.Option("MODE", "what", mode).Option("--port N", "where", port, 1);
        program.Option("--seconds N", "how long", seconds).Option("--fail", "at once", fails);
        std::string outcome = ToText(program.Run([&] {
            if (fails) throw IOException("No disk", std::make_shared<Exception>("gone"));
            Log::GetLogger("Source");  // must not warn of missing levels
            EngineConsole::Log(Format("{0} {1} {2}", mode, port, seconds));
            return 7;
        }));
        for (const Entry& entry : console) outcome += " " + entry.text;
        return outcome;
    }
};

TEST_F(ProgramTest, RunsOnlyWithAValidCommandLine) {
    // Exit code 7 comes from the body, 1 from an exception that leaves it, and 2 from a command
    // line that is refused before the body runs. The options --tessary-region and --dev-blockudp
    // pass although the program does not declare them, but a misspelt --tessary-regoin is
    // reported.
    const std::pair<const char*, const char*> cases[] = {
        {"bin/p a", "7 a 80 0"},
        {"p --port 5 a --seconds 0.5 --tessary-region eu --dev-blockudp", "7 a 5 0.5"},
        {"bin/p a --fail", "1 p: No disk: gone"},
        {"p", "2 p: Expected MODE. See --help."},
        {"p a b", "2 p: There is no option b. See --help."},
        {"p a --tessary-regoin eu", "2 p: There is no option --tessary-regoin. See --help."},
        {"p a --port", "2 p: --port needs a value. See --help."},
        {"p a --port 0", R"(2 p: --port does not take the value "0". See --help.)"},
        {"p a --port 65536", R"(2 p: --port does not take the value "65536". See --help.)"},
        {"p a --seconds NaN", R"(2 p: --seconds does not take the value "NaN". See --help.)"},
        {"p a --tessary-file-log-level loud",
         "2 p: --tessary-file-log-level: Value loud is not a valid enum value. See --help."},
    };
    for (const auto& [commandLine, outcome] : cases) EXPECT_EQ(Run(commandLine), outcome);
    EXPECT_THAT(Run("p --port 5 --help"),
                testing::MatchesRegex(R"(0 Serves\..*Usage: p MODE .*--port N +where \(default: 80\).*--help.*)"));
}

}  // namespace
}  // namespace tessary

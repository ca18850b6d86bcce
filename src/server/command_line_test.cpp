/*
 * Pins down which spellings of an option are accepted, and that a mistake yields exit code 1 and
 * the help text 0. Each command line is read into fresh settings.
 */
#include "server/command_line.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(CommandLine, AllWaysToGiveAValue) {
    config::CmdFlag flag;
    // Covers values in the next argument, behind "=" and joined to the letter. `--daemon` stands
    // last, so it has to do without a value.
    const std::vector<const char*> arguments = {"-p", "8080", "-d=x.example", "-e", "true", "-k./a.key", "--daemon"};
    EXPECT_EQ(server::ReadCommandLine(arguments, flag), std::nullopt);
    EXPECT_EQ(flag.port, 8080);
    EXPECT_EQ(flag.domain, "x.example");
    EXPECT_TRUE(flag.enableHttps);
    EXPECT_EQ(flag.httpsKeyFile, "./a.key");
    EXPECT_TRUE(flag.daemon);
}

TEST(CommandLine, MistakesEndTheStart) {
    // "--port" is unknown because the table calls that option "listen port", and "-p" alone lacks
    // its value.
    for (const std::vector<const char*>& arguments :
         std::vector<std::vector<const char*>>{{"-p", "eighty"},
                                               {"-p", "70000"},
                                               {"-p"},
                                               {"-x"},
                                               {"--port", "1"},
                                               {"8080"},
                                               {"-e=maybe"},
                                               {"-"},
                                               {"-d", "https://x.example"}}) {
        config::CmdFlag flag;
        EXPECT_EQ(server::ReadCommandLine(arguments, flag), 1) << arguments[0];
    }
    config::CmdFlag flag;
    EXPECT_EQ(server::ReadCommandLine(std::vector<const char*>{"--help"}, flag), 0);
}

}  // namespace

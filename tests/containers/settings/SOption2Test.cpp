#include "containers/settings/SOption2.h"

#include "base/process/Argument.h"
#include "base/process/UArgs.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

struct Program {
    bool simulate = false;
    std::string log;
    std::uint32_t number = 0;
    std::int32_t x = 0;
    double y = 0;

    // What is left behind the options, or "usage".
    std::string Run(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "program");
        std::vector<char*> argv;
        for (std::string& argument : arguments) argv.push_back(argument.data());
        argv.push_back(nullptr);
        UArgs_Store(static_cast<int>(arguments.size()), argv.data(), nullptr);
        UArgs_InitArgs();
        Argument_Rewind();
        SOption2_DefineOption('s', &simulate, "-s");
        SOption2_DefineOption('l', &log, "-l <file>");
        SOption2_DefineOption('n', &number, "-n <number>");
        SOption2_DefineOption('x', &x, "-x <x> <y>");
        SOption2_DefineOption('x', &y, "");
        if (!SOption2_GetOptions()) return "usage";
        std::string rest, operand;
        while (SOption2_GetArg(operand)) rest += operand + "|";
        SOption2_Usage("??"); // forgets the options that weren't given
        return rest;
    }
};

TEST(SOption2, ReadsClustersValuesAndOperands) {
    for (const std::vector<std::string>& arguments : {std::vector<std::string>{"-s", "-l", "/tmp/x.log"},
                                                      {"-sl/tmp/x.log"},
                                                      {"-", "-s", "-l/tmp/x.log"}}) {
        Program program;
        EXPECT_EQ(program.Run(arguments), "");
        EXPECT_TRUE(program.simulate);
        EXPECT_EQ(program.log, "/tmp/x.log");
    }
    Program program;
    EXPECT_EQ(program.Run({"-n12s", "-x-5", "3.5", "file", "-l"}), "file|-l|");
    EXPECT_EQ(program.number, 12u);
    EXPECT_TRUE(program.simulate);
    EXPECT_EQ(program.x, -5);
    EXPECT_EQ(program.y, 3.5);
    EXPECT_EQ(Program().Run({"--ignored", "-s"}), "-s|");
    EXPECT_EQ(Program().Run({"", "-s"}), "|-s|");
}

TEST(SOption2, RefusesWhatItCannotRead) {
    for (const std::vector<std::string>& arguments :
         {std::vector<std::string>{"-s", "-s"}, {"-q"}, {"-?"}, {"-n"}, {"-nx"}, {"-l"}, {"-x", "1"}})
        EXPECT_EQ(Program().Run(arguments), "usage") << arguments[0];
    bool flag = false;
    for (const char letter : {'-', '0', '?'}) EXPECT_FALSE(SOption2_DefineOption(letter, &flag, ""));
}

} // namespace

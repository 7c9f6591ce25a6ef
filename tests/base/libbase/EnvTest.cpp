#include "std/base/libbase/Env.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

TEST(Env, TakesTheLanguageFromTheEnvironment) {
    const struct {
        const char *language, *lang, *code;
    } cases[] = {{"", "de_DE.UTF-8", "deu"}, {"", "POSIX", "POSIX"}, {"fr", "de", "fra"}, {"", "", "eng"}};
    for (const auto& [language, lang, code] : cases) {
        setenv("LANGUAGE", language, 1);
        setenv("LANG", lang, 1);
        EnvReset();
        EXPECT_EQ(EnvGetLANGUAGE(), code);
    }
    setenv("LANG", "it", 1);
    EXPECT_EQ(EnvGetLANGUAGE(), "eng"); // kept
}

TEST(Env, FindsTheInstallationFromTheProgram) {
    const std::string here = fs::current_path();
    for (const char* variable : {"YOLTLIB", "YOLTENV", "QL_CUSTOMER", "VUDOVUR"}) unsetenv(variable);
    for (const char* directory : {"x/bin", "u/yoltbuild/Linux/bin", "u/yoltlib"})
        fs::create_directories(directory);
    for (const char* program : {"x/bin/prog", "u/yoltbuild/Linux/bin/built"}) {
        std::ofstream{program};
        fs::permissions(program, fs::perms::owner_all);
    }

    EnvReset();
    EXPECT_EQ(EnvGetYOLTLIB(), ""); // no program is known
    EXPECT_EQ(EnvGetYOLTENV(), "/customer:/yoltlib/env");
    EXPECT_EQ(EnvGetVUDOVUR(), "/opt/quelor/var");

    const auto installation = [&](std::string_view program) {
        EnvReset();
        EnvSetExecName(program);
        return std::string(EnvGetDistribDir());
    };
    EXPECT_EQ(installation("./x/bin/prog"), here + "/x");
    EXPECT_EQ(EnvGetYOLTENV(), "/customer:" + here + "/x/env");
    EXPECT_EQ(installation("/a/b/c/prog"), "/a/b");
    EXPECT_EQ(installation("u/yoltbuild/Linux/bin/built"), here + "/u/yoltlib");
    EXPECT_EQ(installation("nowhere"), "");
    setenv("PATH", ("/bin::" + here + "/x/bin").c_str(), 1);
    fs::create_directory("prog"); // is not the program
    EXPECT_EQ(installation("prog"), here + "/x");
    EXPECT_EXIT(
        {
            EnvReset();
            EnvGetDistribDir("nowhere", true);
        },
        testing::ExitedWithCode(1), "installation directory of nowhere");

    setenv("QUELOR_DISTRIBUTION", "", 1); // counts as unset
    setenv("YOLTLIB", "/lib", 1);
    EXPECT_EQ(installation("prog"), "/lib");
    Text<4> cut;
    EnvGetExecName(cut);
    EXPECT_EQ(cut, "prog");
}

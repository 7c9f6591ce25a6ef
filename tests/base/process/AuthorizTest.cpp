#include "base/process/Authoriz.h"
#include "base/process/UArgs.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

PWDentry Lovelace() {
    PWDentry user;
    user.login = "lovelace";
    Authoriz_CryptPW("engine", "$6$saltsalt$", user.encryptedPassword);
    return user;
}

void Print(const PWDentry& user, const char* password) {
    std::printf("%s:%d ", password, Authoriz_CheckEntry(user, password));
}

} // namespace

PROGRAM(ChecksPasswords) {
    for (const char* password : {"engine", "engin", "", "pam-lovelace"}) Print(Lovelace(), password);
}

// A refusal by the password library stands, whatever the hash says.
TEST(Authoriz, TheHashDecidesOnlyWhereNoPamCanBeAsked) {
    mkdir("no_pam", 0755);
    std::ofstream("no_pam/libpam.so.0") << "hides the machine's own";
    Child without("ChecksPasswords", {"LD_LIBRARY_PATH=no_pam"});
    EXPECT_EQ(without.output(), "engine:1 engin:0 :0 pam-lovelace:0 ");
    Child with("ChecksPasswords", {"LD_LIBRARY_PATH=" FAKE_PAM});
    EXPECT_EQ(with.errors(), "");
    EXPECT_EQ(with.output(), "engine:0 engin:0 :0 pam-lovelace:1 ");
}

TEST(Authoriz, HiddenHashesAreLeftToTheChecker) {
    PWDentry user = Lovelace();
    user.encryptedPassword = "x";
    setenv("PATH", ("checkers:" + std::string(getenv("PATH"))).c_str(), 1);
    for (int i = 0; i < 20; ++i) { // without a checker nobody comes in
        ASSERT_FALSE(Authoriz_CheckEntry(user, "password" + std::to_string(i)));
    }

    const std::string password = "$(touch pwned) 'x' %s";
    mkdir("checkers", 0755);
    std::ofstream("checkers/Mordact") << "#!/bin/sh\ntr '\\0' ' ' < /proc/$$/cmdline > seen\ncat > "
                                         "read\necho $QL_NO_RUN_FILE >> read\nexit "
                                      << Authoriz_CryptedExitCode("lovelace", password) << "\n";
    chmod("checkers/Mordact", 0755);
    EXPECT_TRUE(Authoriz_CheckEntry(user, password));
    std::string line, all;
    for (std::ifstream read("read"); std::getline(read, line);) all += line + "|";
    EXPECT_EQ(all, "lovelace|" + password + "|yes|");
    std::ifstream seen("seen"); // the command line, which every user can list
    std::getline(seen, all);
    EXPECT_EQ(all.find("touch"), std::string::npos) << all;
    EXPECT_NE(access("pwned", F_OK), 0);

    bool right[256] = {};
    for (int i = 0; i < 5000; ++i) right[Authoriz_CryptedExitCode("a", std::to_string(i))] = true;
    for (const int never : {0, 1, 2, 126, 127, 128, 255}) EXPECT_FALSE(right[never]);

    char name[] = "Mordact";
    char* self = name;
    char** const before = std::exchange(UArgs_argv, &self);
    EXPECT_FALSE(Authoriz_CheckEntry(user, password));
    UArgs_argv = before;
}

TEST(Authoriz, KeepsPasswordsAsBcrypt) {
    std::string hash, setting;
    Authoriz_BC_Gensalt(setting);
    EXPECT_EQ(setting.substr(0, 7), "$2a$12$");
    EXPECT_EQ(setting.size(), 29u);
    Authoriz_BC_HashPWwithSalt("engine", "$2a$04$" + setting.substr(7), hash);
    EXPECT_TRUE(Authoriz_BC_CheckPW("engine", hash));
    EXPECT_FALSE(Authoriz_BC_CheckPW("Engine", hash));
    for (const char* malformed : {"", ":", "$2a$"}) EXPECT_FALSE(Authoriz_BC_CheckPW("engine", malformed));
}

TEST(Authoriz, ReadsTheDatabases) {
    const passwd* entry = getpwuid(0);
    PWDentry root;
    EXPECT_TRUE(Authoriz_GetUserEntry(entry->pw_name, root));
    EXPECT_EQ(root.homeDirectory, entry->pw_dir);
    EXPECT_EQ(root.display.substr(0, 11), "root     = ");
    EXPECT_FALSE(Authoriz_CheckPW("no-such-user", ""));
    for (const PWDentry& user : Authoriz_ReadPasswdDatabase(1)) EXPECT_NE(user.uid, 0u);
    EXPECT_EQ(Authoriz_ReadPasswdDatabase(0).front().login, "root");
    EXPECT_EQ(Authoriz_ReadGroupDatabase(0).front().name, getgrgid(0)->gr_name);
    EXPECT_EQ(Authoriz_OriginalUID(), getuid());
}

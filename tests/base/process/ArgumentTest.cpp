#include "base/process/Argument.h"

#include "base/files/FileIO.h"
#include "base/messages/Messages.h"
#include "base/process/UArgs.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <sys/wait.h>
#include <unistd.h>

TEST(Argument, WalksWhatTheProgramWasStartedWith) {
    char program[] = "/opt/x/bin/prog", first[] = "first", second[] = "0123456789";
    char* arguments[] = {program, first, second, nullptr};
    UArgs_Store(3, arguments, environ);

    EXPECT_EQ(Argument_GetBinaryName(), "prog");
    EXPECT_EQ(Argument_Number(), 2u);
    EXPECT_STREQ(Argument_Get(), "first");
    EXPECT_EQ(Argument_Number(), 1u);
    Argument_Unget();
    EXPECT_STREQ(Argument_Shift(), "first");
    std::string text;
    EXPECT_TRUE(Argument_GetArg(text));
    EXPECT_EQ(text, "0123456789");
    EXPECT_FALSE(Argument_GetArg(text));
    EXPECT_EQ(Argument_Get(), nullptr);
    EXPECT_EQ(Argument_Number(), 0u);
    Argument_Rewind();
    EXPECT_EQ(Argument_Number(), 2u);
    EXPECT_STREQ(Argument_Seek(0), program);
    EXPECT_EQ(Argument_Seek(3), nullptr);

    Text<4> field("old");
    UArgs_GetParam(2, field);
    EXPECT_EQ(field, "012"); // with a NUL behind
    UArgs_GetParam(3, field);
    EXPECT_EQ(field, "");

    UArgs_Store(0, nullptr, nullptr);
    EXPECT_EQ(Argument_GetBinaryName(), "???");
    EXPECT_EQ(Argument_Number(), 0u);
}

TEST(UArgs, AProgramWithoutStandardFilesWritesNoMessageIntoItsData) {
    const pid_t child = fork();
    if (child == 0) {
        for (const int descriptor : {0, 1, 2}) close(descriptor);
        UArgs_Store(0, nullptr, nullptr);
        const ErrorLevel level;
        for (const char* name : {"a", "b", "c"})
            if (!FileIO_Create(name, FileAccessMode::Write)) _exit(1);
        std::fputs("a message", stderr);
        _exit(0);
    }
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(ReadFile("a") + ReadFile("b") + ReadFile("c"), "");
}

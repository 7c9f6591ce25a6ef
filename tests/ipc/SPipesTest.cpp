#include "ipc/SPipes.h"

#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

double seconds(auto&& action) {
    const auto start = std::chrono::steady_clock::now();
    action();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

std::string readAll(FileIO file) {
    std::string text(100000, '\0');
    FileIO_Read(file, text.data(), text.size());
    text.resize(FileIO_bytesTransferred);
    return text;
}

// Polls as callers do.
std::vector<std::string> lines(SPipesAsync* reader, TextOut line) {
    std::vector<std::string> result;
    while (!SPipes_AsyncEOF(reader)) {
        if (SPipes_AsyncReadLine(reader, line))
            result.emplace_back(line.view());
        else
            Utility_Delay(5);
    }
    return result;
}

void expectNoChild() {
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
}

} // namespace

TEST(SPipes, ReadsACommandsOutputAndItsStatus) {
    const struct {
        std::string command, output;
        bool succeeds;
    } cases[] = {{"echo one; echo two", "one\ntwo\n", true},
                 {"printf x; exit 3", "x", false},
                 {"no_such_program 2>/dev/null", "", false},
                 {"printf %s " + std::string(20000, 'y') + "z", std::string(20000, 'y') + "z", true}};
    for (const auto& [command, output, succeeds] : cases) {
        FileIO file = SPipes_PipeOpen(command, FileAccessMode::Read);
        EXPECT_EQ(readAll(file), output);
        EXPECT_EQ(SPipes_PipeCloseWithStatus(file), succeeds) << command.substr(0, 30);
        EXPECT_FALSE(file);
    }
    ErrorLevel level; // a command that is too long for the system isn't cut
    EXPECT_FALSE(SPipes_PipeOpen("echo " + std::string(200'000, 'x'), FileAccessMode::Read));
    EXPECT_EQ(SPipes_error, pipesNotStarted);
}

TEST(SPipes, WritersEndAlone) {
    BFileIO first = SPipes_BPipeOpen("gzip > f", FileAccessMode::Write);
    BFileIO second = SPipes_BPipeOpen("cat > g", FileAccessMode::Write);
    const std::string text(300'000, 'a');
    BFileIO_Write(first, text.data(), text.size());
    BFileIO_Write(second, "b", 1);
    EXPECT_LT(seconds([&] { EXPECT_TRUE(SPipes_BPipeCloseWithStatus(first)); }), 60);
    BFileIO unpacked = SPipes_BPipeOpen("gzip -d < f", FileAccessMode::Read);
    std::string back(text.size() + 1, '\0');
    {
        ErrorLevel level;
        BFileIO_Read(unpacked, back.data(), back.size());
    }
    back.resize(BFileIO_bytesTransferred);
    EXPECT_TRUE(back == text);
    EXPECT_TRUE(SPipes_BPipeCloseWithStatus(unpacked));
    SPipes_BPipeClose(second);
    EXPECT_EQ(ReadFile("g"), "b");
    expectNoChild();
}

TEST(SPipes, WhatACommandDidNotTakeIsNoSuccess) {
    BFileIO file = SPipes_BPipeOpen("exec <&-", FileAccessMode::Write);
    Utility_Delay(100);
    ErrorLevel level;
    BFileIO_Write(file, "lost", 4);
    EXPECT_FALSE(SPipes_BPipeCloseWithStatus(file));
    EXPECT_EQ(SPipes_error, pipesNone);
    EXPECT_TRUE(level.Catch());
    expectNoChild();
}

TEST(SPipes, ClosingAReaderEndsItsCommand) {
    Processe_InstallSignalHandler(QLsignal::Usr1, [](QLsignal) {});
    const pid_t nuisance = fork();
    if (nuisance == 0) {
        while (kill(getppid(), SIGUSR1) == 0) usleep(500);
        _exit(0);
    }
    for (const char* command : {"sleep 600", "sleep 600 | cat", "cat /dev/zero"}) {
        FileIO file = SPipes_PipeOpen(command, FileAccessMode::Read);
        EXPECT_LT(seconds([&] { SPipes_PipeClose(file); }), 60) << command;
        EXPECT_EQ(SPipes_error, pipesNone);
    }
    // A writer's end is awaited through all signals.
    FileIO file = SPipes_PipeOpen("cat >/dev/null; sleep 0.3; echo done > h", FileAccessMode::Write);
    EXPECT_TRUE(SPipes_PipeCloseWithStatus(file));
    EXPECT_EQ(ReadFile("h"), "done\n");
    kill(nuisance, SIGKILL);
    while (waitpid(nuisance, nullptr, 0) < 0) {
    }
    expectNoChild();

    file = SPipes_PipeOpen("trap '' TERM HUP; echo; while :; do sleep 1; done", FileAccessMode::Read);
    char c = 0;
    FileIO_ReadChar(file, c); // it ignores the signals by now
    const double time = seconds([&] { SPipes_PipeCloseAndKill(file); });
    EXPECT_GT(time, 1.9);
    EXPECT_LT(time, 60);
}

TEST(SPipes, ClosingWhatIsNoPipeIsAnError) {
    FileIO file = FileIO_Create("plain", FileAccessMode::Write);
    ErrorLevel level;
    EXPECT_FALSE(SPipes_PipeCloseWithStatus(file));
    EXPECT_FALSE(file);
    EXPECT_EQ(SPipes_error, pipesNoChild);
}

TEST(SPipes, TalksInBothDirections) {
    FileIO output, input;
    SPipes_BiPipeOpen("while read line; do echo \"<$line>\"; done", output, input);
    for (const std::string word : {"one", "two"}) {
        FileIO_Write(input, (word + "\n").data(), 4);
        std::string answer(6, '\0');
        FileIO_Read(output, answer.data(), answer.size());
        EXPECT_EQ(answer, "<" + word + ">\n");
    }
    SPipes_BiPipeClose(output, input, SPipesEnding::Wait);
    EXPECT_EQ(SPipes_error, pipesNone);

    SPipes_BiPipeOpen("sleep 0.2", output, input);
    EXPECT_LT(seconds([&] { SPipes_BiPipeClose(output, input, SPipesEnding::Leave); }), 0.15);
    siginfo_t ended;
    waitid(P_ALL, 0, &ended, WEXITED | WNOWAIT);
    SPipes_BiPipeOpen("sleep 600", output, input); // forgets the one before
    EXPECT_LT(seconds([&] { SPipes_BiPipeClose(output, input, SPipesEnding::Terminate); }), 60);
    expectNoChild();
}

// With its standard descriptors closed, the pipes get their numbers.
PROGRAM(RunsCommandsWithoutStandardFiles) {
    for (const int closed : {0, 1}) {
        for (int descriptor = 0; descriptor <= closed; ++descriptor) close(descriptor);
        FileIO file = SPipes_PipeOpen("cat > written" + std::to_string(closed), FileAccessMode::Write);
        FileIO_Write(file, "text", 4);
        SPipes_PipeClose(file);
        file = SPipes_PipeOpen("printf read", FileAccessMode::Read);
        std::string text = readAll(file);
        SPipes_PipeClose(file);
        FileIO output, input;
        SPipes_BiPipeOpen("cat", output, input);
        FileIO_Write(input, "both", 4);
        FileIO_Close(input);
        text += readAll(output);
        std::ofstream("read" + std::to_string(closed)) << text;
    }
}

TEST(SPipes, WorksWithoutStandardFiles) {
    Child child("RunsCommandsWithoutStandardFiles");
    EXPECT_EQ(child.status(), 0) << child.errors();
    for (const std::string number : {"0", "1"}) {
        EXPECT_EQ(ReadFile("written" + number), "text");
        EXPECT_EQ(ReadFile("read" + number), "readboth");
    }
}

TEST(SPipes, DeliversLinesWithoutWaiting) {
    std::string line;
    Owned<SPipesAsync> reader = SPipes_AsyncPipeOpen("sleep 600", 8);
    EXPECT_LT(seconds([&] { EXPECT_FALSE(SPipes_AsyncReadLine(reader, line)); }), 60);
    SPipes_AsyncPipeClose(reader);

    Text<4> small;
    reader = SPipes_AsyncPipeOpen("printf 'abcdef\\n\\ngh'", 100);
    EXPECT_EQ(lines(reader, small), (std::vector<std::string>{"abcd", "", "gh"}));
    EXPECT_TRUE(SPipes_AsyncPipeCloseWithStatus(reader));

    reader = SPipes_AsyncPipeOpen("printf '0123456789\\nxy'; sleep 0.1; printf z", 8);
    EXPECT_EQ(lines(reader, line), (std::vector<std::string>{"01234567", "xyz"}));
    EXPECT_TRUE(SPipes_AsyncEOF(nullptr));
    EXPECT_FALSE(SPipes_AsyncReadLine(nullptr, line));

    ASSERT_EQ(mkfifo("fifo", 0600), 0);
    std::thread writer([] { std::ofstream("fifo") << "from elsewhere\n"; });
    reader = SPipes_AsyncFifoOpen("fifo", 100);
    writer.join();
    EXPECT_EQ(lines(reader, line), (std::vector<std::string>{"from elsewhere"}));
    EXPECT_FALSE(SPipes_AsyncPipeCloseWithStatus(reader));
    EXPECT_EQ(SPipes_error, pipesNone);
}

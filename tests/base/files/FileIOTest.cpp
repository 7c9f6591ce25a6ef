#include "base/files/FileIO.h"
#include "base/files/BFileIO.h"
#include "base/files/FileReplacement.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The reasons of the open level, newest first, each with "/" behind.
std::string Reasons() {
    std::string all, reason;
    while (Messages_ErrorReason(reason)) all += reason + "/";
    return all;
}

// Both modules behind one set of names.
struct Unbuffered {
    using File = FileIO;
    static constexpr std::uint8_t& error = FileIO_ioError;
    static constexpr std::size_t& transferred = FileIO_bytesTransferred;
    static constexpr auto Open = FileIO_Open;
    static constexpr auto Create = FileIO_Create;
    static constexpr auto Close = FileIO_Close;
    static constexpr auto Read = FileIO_Read;
    static constexpr auto Write = FileIO_Write;
    static constexpr auto ReadChar = FileIO_ReadChar;
    static constexpr auto UngetChar = FileIO_UngetChar;
    static constexpr auto Seek64 = FileIO_Seek64;
    static constexpr auto GetPos64 = FileIO_GetPos64;
    static constexpr auto Truncate = FileIO_Truncate;
    static constexpr auto TestAndLock = FileIO_TestAndLock;
    static constexpr auto UnLock = FileIO_UnLock;
    static constexpr auto IsLocked = FileIO_IsLocked;
};
struct Buffered {
    using File = BFileIO;
    static constexpr std::uint8_t& error = BFileIO_ioError;
    static constexpr std::size_t& transferred = BFileIO_bytesTransferred;
    static constexpr auto Open = BFileIO_Open;
    static constexpr auto Create = BFileIO_Create;
    static constexpr auto Close = BFileIO_Close;
    static constexpr auto Read = BFileIO_Read;
    static constexpr auto Write = BFileIO_Write;
    static constexpr auto ReadChar = BFileIO_ReadChar;
    static constexpr auto UngetChar = BFileIO_UngetChar;
    static constexpr auto Seek64 = BFileIO_Seek64;
    static constexpr auto GetPos64 = BFileIO_GetPos64;
    static constexpr auto Truncate = BFileIO_Truncate;
    static constexpr auto TestAndLock = BFileIO_TestAndLock;
    static constexpr auto UnLock = BFileIO_UnLock;
    static constexpr auto IsLocked = BFileIO_IsLocked;
};

template <class Module> class Files : public testing::Test {};
using Modules = testing::Types<Unbuffered, Buffered>;
TYPED_TEST_SUITE(Files, Modules);

} // namespace

TYPED_TEST(Files, WriteSeekAndRead) {
    auto file = TypeParam::Create("data", FileAccessMode::ReadWrite);
    TypeParam::Write(file, "0123456789", 10);
    EXPECT_EQ(TypeParam::transferred, 10u);
    TypeParam::Truncate(file, 8);
    TypeParam::Seek64(file, -5, SeekOrigin::End);
    EXPECT_EQ(TypeParam::GetPos64(file), 3);
    char bytes[8] = {};
    TypeParam::Read(file, bytes, 0);
    EXPECT_EQ(TypeParam::error, ioNone);
    TypeParam::Read(file, bytes, 8);
    EXPECT_EQ(TypeParam::error, ioEndOfFile);
    EXPECT_EQ(TypeParam::transferred, 5u);
    EXPECT_STREQ(bytes, "34567");
    TypeParam::Close(file);
    EXPECT_FALSE(file);
    TypeParam::Close(file);
    EXPECT_EQ(ReadFile("data"), "01234567");
}

TYPED_TEST(Files, CharactersFollowTheTextRules) {
    WriteFile("text", "a\r\r\n\tb\x1A");
    auto file = TypeParam::Open("text", FileAccessMode::Read);
    std::string read;
    char c = '?';
    for (int i = 0; i < 4; ++i) {
        TypeParam::ReadChar(file, c);
        read += c;
    }
    EXPECT_EQ(read, "a\n b");
    TypeParam::UngetChar(file);
    {
        ErrorLevel level;
        TypeParam::UngetChar(file);
        EXPECT_EQ(TypeParam::error, ioSecondUnget);
    }
    TypeParam::Read(file, &c, 1);
    EXPECT_EQ(c, 'b');
    TypeParam::ReadChar(file, c);
    EXPECT_EQ(c, 26);
    EXPECT_EQ(TypeParam::error, ioEndOfFile);
    c = '?';
    TypeParam::ReadChar(file, c);
    EXPECT_EQ(TypeParam::error, ioEndOfFile);
    EXPECT_EQ(c, (std::is_same_v<TypeParam, Unbuffered> ? ' ' : '?'));
    TypeParam::Close(file);
}

TYPED_TEST(Files, FailuresNameTheFile) {
    ErrorLevel level;
    EXPECT_FALSE(TypeParam::Open("no/such", FileAccessMode::Read));
    EXPECT_EQ(TypeParam::error, ioNotFound);
    std::string reasons = Reasons();
    EXPECT_NE(reasons.find("no/such'"), npos) << reasons;
    EXPECT_NE(reasons.find(" error 2 : No such file"), npos) << reasons;

    EXPECT_FALSE(TypeParam::Create("new", FileAccessMode::Read));
    EXPECT_EQ(TypeParam::error, ioNotPermitted);
    EXPECT_NE(Reasons().find("new'"), npos);
    typename TypeParam::File closed;
    char c;
    TypeParam::Read(closed, &c, 1);
    EXPECT_EQ(TypeParam::error, ioNotOpen);

    auto full = TypeParam::Open("/dev/full", FileAccessMode::Write);
    const std::string much(100000, 'x');
    TypeParam::Write(full, much.data(), much.size());
    EXPECT_LT(TypeParam::transferred, much.size());
    TypeParam::Close(full);
    EXPECT_FALSE(full);
    EXPECT_TRUE(level.Catch());
}

TYPED_TEST(Files, LocksKeepOtherProcessesOut) {
    const auto isFreeForOthers = [] {
        const pid_t child = fork();
        if (child == 0) {
            auto other = TypeParam::Open("locked", FileAccessMode::ReadWrite);
            const bool locked = TypeParam::IsLocked(other), taken = TypeParam::TestAndLock(other);
            _exit(TypeParam::error != ioNone || locked == taken ? 1 : taken ? 7 : 8);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return WEXITSTATUS(status);
    };
    auto file = TypeParam::Create("locked", FileAccessMode::ReadWrite);
    EXPECT_TRUE(TypeParam::TestAndLock(file));
    EXPECT_FALSE(TypeParam::IsLocked(file)); // not by another one
    EXPECT_EQ(isFreeForOthers(), 8);
    TypeParam::Write(file, "abc", 3);
    TypeParam::UnLock(file);
    EXPECT_EQ(isFreeForOthers(), 7);
    TypeParam::Close(file);
}

TYPED_TEST(Files, LoseNothingToSignalsWhileAPipeWaitsForItsReader) {
    std::string much;
    while (much.size() < 300000) much += std::to_string(much.size()) + ' ';
    mkfifo("pipe", 0666);
    const pid_t reader = fork();
    if (reader == 0) execl("/bin/sh", "sh", "-c", "sleep 0.1; (sleep 0.2; cat) <pipe >copy", nullptr);
    Processe_InstallSignalHandler(QLsignal::Alrm, [](QLsignal) {});
    const itimerval often{.it_interval = {0, 1000}, .it_value = {0, 1000}}, never{};
    setitimer(ITIMER_REAL, &often, nullptr);
    auto file = TypeParam::Create("pipe", FileAccessMode::Write);
    for (std::size_t done = 0, piece = 1; done < much.size(); done += TypeParam::transferred, piece *= 3) {
        TypeParam::Write(file, much.data() + done, std::min(piece, much.size() - done));
        ASSERT_EQ(TypeParam::error, ioNone);
    }
    TypeParam::Close(file);
    EXPECT_EQ(TypeParam::error, ioNone);
    setitimer(ITIMER_REAL, &never, nullptr);
    waitpid(reader, nullptr, 0);
    EXPECT_TRUE(ReadFile("copy") == much);
}

// Reasons that nobody reads don't push out the newest one.
TEST(FileIO, TheLastOfTenThousandFailuresIsTheOneShown) {
    ErrorLevel level;
    for (int i = 1; i <= 10000; ++i) FileIO_Open("missing" + std::to_string(i), FileAccessMode::Read);
    const std::string reasons = Reasons();
    EXPECT_EQ(reasons.substr(0, reasons.find('/')), "The file doesn't exist.");
    const std::size_t first = reasons.find("missing");
    EXPECT_EQ(reasons.substr(first, 13), "missing10000'");
}

PROGRAM(LocksTwice) {
    FileIO first = FileIO_Create("locked", FileAccessMode::Write);
    FileIO second = FileIO_Open("locked", FileAccessMode::Write);
    std::printf("%d%d", FileIO_TestAndLock(first), FileIO_IsLocked(first));
    std::printf("%d%d", FileIO_IsLocked(second), FileIO_TestAndLock(second));
    FileIO_UnLock(first);
    std::printf("%d", FileIO_TestAndLock(second));
}

// Asking about an own lock must not release it.
TEST(FileIO, TheSiteMayChooseLocksOfOpenFiles) {
    EXPECT_EQ(Child("LocksTwice").output(), "10011"); // a process never keeps itself out
    EXPECT_EQ(Child("LocksTwice", {"QL_USE_FLOCK_INSTEAD_OF_LOCKF=yes"}).output(), "10101");
}

TEST(FileIO, PushedBackCharactersCountInPositions) {
    WriteFile("text", "abcdef");
    FileIO file = FileIO_Open("text", FileAccessMode::ReadWrite);
    char c;
    FileIO_ReadChar(file, c);
    FileIO_ReadChar(file, c);
    FileIO_UngetChar(file);
    EXPECT_EQ(FileIO_GetPos(file), 1);
    FileIO_Seek(file, SeekOrigin::Current, 2);
    FileIO_ReadChar(file, c);
    EXPECT_EQ(c, 'd');
    FileIO copy = FileIO_Dup(file);
    FileIO_UngetChar(copy);
    FileIO_ReadChar(copy, c);
    EXPECT_EQ(c, 'd');
    FileIO_Close(copy);
    FileIO_Close(file);
}

TEST(FileIO, OpenKeepsAndCreateEmpties) {
    WriteFile("text", "abc");
    FileIO file = FileIO_Open("text", FileAccessMode::Write);
    FileIO_WriteChar(file, 'X');
    FileIO_Close(file);
    EXPECT_EQ(ReadFile("text"), "Xbc");
    file = FileIO_Create("text", FileAccessMode::Write);
    FileIO_Close(file);
    EXPECT_EQ(ReadFile("text"), "");

    WriteFile("text", "abc");
    BFileIO stream = BFileIO_Open("text", FileAccessMode::Write);
    BFileIO_Close(stream);
    EXPECT_EQ(ReadFile("text"), "");
}

TEST(FileIO, ClosingWhatIsNotOpenFails) {
    ErrorLevel level;
    FileIO file = FileIO_Create("text", FileAccessMode::Write), same = file;
    FileIO_Close(file);
    FileIO_Close(same);
    EXPECT_EQ(FileIO_ioError, ioNotOpen);
    EXPECT_TRUE(same);
    FileIO high{5000};
    FileIO_Close(high); // beyond the table
    EXPECT_EQ(FileIO_ioError, ioNotOpen);
    FileIO_EnsureFilePoolSize(5000);
    EXPECT_TRUE(FileIO_LegalFileHandle(high));
}

TEST(FileIO, GuardKeepsTheError) {
    WriteFile("text", "");
    char c;
    {
        FileIO_Guard file(FileIO_Open("text", FileAccessMode::Read));
        FileIO_Read(file, &c, 1);
    }
    EXPECT_EQ(FileIO_ioError, ioEndOfFile);
}

TEST(BFileIO, PipesDuplicatesAndTabs) {
    BFileIO readEnd, writeEnd;
    BFileIO_Pipe(readEnd, writeEnd);
    BFileIO copy = BFileIO_Dup(writeEnd);
    BFileIO_Write(copy, "\tx", 2);
    BFileIO_Close(copy);
    BFileIO_Close(writeEnd);
    BFileIO_PreserveTABs(readEnd);
    char c;
    BFileIO_ReadChar(readEnd, c);
    EXPECT_EQ(c, '\t');
    char bytes[4];
    BFileIO_Read(readEnd, bytes, 4);
    EXPECT_EQ(BFileIO_bytesTransferred, 1u);
    EXPECT_EQ(BFileIO_ioError, ioEndOfFile);
    EXPECT_FALSE(BFileIO_FEof(readEnd)); // cleared, so that a growing file can be read on
    BFileIO_Close(readEnd);
}

TEST(BFileIO, TellsUntilTheEndThatBytesWereLost) {
    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit little = {5000, RLIM_INFINITY};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &little), 0);
    BFileIO file = BFileIO_Create("little", FileAccessMode::Write);
    const std::string text(10000, 'x');
    BFileIO_Write(file, text.data(), text.size()); // the library buffers nothing of what didn't fit
    EXPECT_EQ(BFileIO_ioError, bioTooLarge);
    BFileIO_Flush(file);
    EXPECT_EQ(BFileIO_ioError, bioTooLarge);
    BFileIO_Close(file);
    EXPECT_EQ(BFileIO_ioError, bioTooLarge);
}

TEST(BFileIO, Commands) {
    BFileIO output = BFileIO_POpen("printf abc; exit 3", FileAccessMode::Read);
    char bytes[4] = {};
    BFileIO_Read(output, bytes, 3);
    EXPECT_STREQ(bytes, "abc");
    EXPECT_TRUE(BFileIO_PClose(output));
    EXPECT_FALSE(output);
    BFileIO input = BFileIO_POpen("cat > written", FileAccessMode::Write);
    BFileIO_Write(input, "abc", 3);
    EXPECT_FALSE(BFileIO_PClose(input));
    EXPECT_EQ(ReadFile("written"), "abc");
}

TEST(BFileIO, TheCloseKnowsOfEveryFlushThatFailed) {
    const std::pair<const char*, void (*)(BFileIO)> losses[] = {
        {"flush", BFileIO_Flush},
        {"seek", [](BFileIO file) { BFileIO_Seek64(file, 0, SeekOrigin::Start); }},
        {"command", [](BFileIO) { Processe_System("true"); }},
        {"cleared", [](BFileIO file) { std::fflush(nullptr), BFileIO_ClearErr(file); }}};
    for (const auto& [name, lose] : losses) {
        const ErrorLevel level;
        BFileIO file = BFileIO_Open("/dev/full", FileAccessMode::Write);
        BFileIO_Write(file, "lost", 4);
        lose(file);
        BFileIO_Close(file);
        EXPECT_NE(BFileIO_ioError, ioNone) << name;
    }
}

TEST(FileReplacement, KeepsLinkModeAndOwnerAndRespectsProtection) {
    const auto replace = [](const char* name) {
        const ErrorLevel level;
        FileReplacement replacement(name);
        return replacement.Finish(replacement.file() && OutIn_WriteString(replacement.file(), "new"));
    };
    WriteFile("file", "old");
    ASSERT_EQ(symlink("file", "link") + chmod("file", 0444) + mkfifo("pipe", 0666), 0);
    EXPECT_FALSE(replace("link"));
    EXPECT_FALSE(replace("pipe"));
    EXPECT_EQ(ReadFile("file"), "old");

    const uid_t owner = getuid() == 0 ? 4711 : getuid();
    ASSERT_EQ(chown("file", owner, getgid()) + chmod("file", 0660), 0);
    EXPECT_TRUE(replace("link"));
    EXPECT_EQ(ReadFile("file"), "new");
    struct stat status;
    ASSERT_EQ(stat("file", &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0660u);
    EXPECT_EQ(status.st_uid, owner);
}

PROGRAM(SavesToADiskThatFails) {
    sock_filter filter[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fsync, 0, 1),
                            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSPC),
                            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog program{std::size(filter), filter};
    if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
        prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0)
        return;
    const ErrorLevel level;
    std::puts(FileReplacement_Save("file", "new") ? "saved"
              : FileIO_ioError == ioNoSpace       ? "full"
                                                  : "failed");
}

TEST(FileReplacement, NeedsTheNewFileOnTheDisk) {
    WriteFile("file", "old");
    Child child("SavesToADiskThatFails");
    EXPECT_EQ(child.status(), 0);
    if (child.output().empty()) GTEST_SKIP() << "no system call can be made to fail here";
    EXPECT_EQ(child.output(), "full\n");
    EXPECT_EQ(ReadFile("file"), "old");
}

#include "base/files/DirAcces.h"

#include "base/messages/Messages.h"
#include "base/process/UArgs.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

void write(const fs::path& path, std::string_view contents) {
    std::ofstream(path, std::ios::binary) << contents;
}

// The code that an operation raises, or -1 when it raises nothing.
int raised(const std::function<void()>& operation) {
    ErrorLevel level;
    operation();
    return level.Catch() ? DirAcces_dirError : -1;
}

std::string env(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "(unset)";
}

std::string customerFile(const char* name) {
    return env("QL_CUSTOMER") + "/" + name;
}

} // namespace

// ---- Roles ---------------------------------------------------------------------------------------

TEST(DirAccesRoles, DefaultsReachTheEnvironment) {
    const std::string here = fs::current_path();
    fs::create_directories("x/bin");
    write("x/bin/prog", "");
    fs::permissions("x/bin/prog", fs::perms::owner_all);
    char program[] = "x/bin/prog";
    char* arguments[] = {program, nullptr};
    UArgs_Store(1, arguments, environ);
    for (const char* variable : {"YOLTENV", "YOLTLIB", "QL_NODE", "HOST", "MOVRL"}) unsetenv(variable);
    setenv("QL_CUSTOMER", "", 1); // an empty value is one
    setenv("PATH", "/bin:/usr/bin", 1);

    EXPECT_EQ(DirAcces_EnvVar("YOLTENV"), ":" + here + "/x/env");
    EXPECT_EQ(env("YOLTLIB"), here + "/x");
    EXPECT_EQ(env("QUELOR_DISTRIBUTION"), here + "/x");
    EXPECT_EQ(env("PATH"), "/bin:/usr/bin:" + here + "/x/bin");
    EXPECT_EQ(DirAcces_DetermineDistLocation(), here + "/x");
    EXPECT_EQ(env("PATH"), "/bin:/usr/bin:" + here + "/x/bin"); // not again
    fs::create_directory("prog");                               // is not the program
    std::strcpy(program, "prog");
    EXPECT_EQ(DirAcces_DetermineDistLocation(), here + "/x");
    EXPECT_EQ(DirAcces_EnvVar("MOVRL"), here + "/x/postscript");
    EXPECT_EQ(DirAcces_GetSpecialPath(SpecialPath::Node), "");
    EXPECT_EQ(DirAcces_EnvVar("SOMETHING"), "");
    EXPECT_EQ(env("SOMETHING"), "(unset)");
    EXPECT_EQ(DirAcces_GetInstanceFilename(), "/etc/opt/quelor/instance.default");

    std::string machine = DirAcces_GetMachineName();
    EXPECT_FALSE(machine.empty());
    EXPECT_EQ(machine.find('.'), npos);
    setenv("HOST", "other", 1);
    EXPECT_EQ(DirAcces_GetMachineName(), "other");
}

TEST(DirAccesRoles, SearchLists) {
    std::string_view list = "/a:/b::/x", element;
    std::string elements;
    while (DirAcces_GetPath(list, element)) elements.append(element).append(" ");
    EXPECT_EQ(elements, "/a /b :/x ");

    fs::create_directories("one");
    fs::create_directories("two");
    write("two/x", "");
    setenv("TMP", "one:two", 1);
    std::string path = "old";
    EXPECT_EQ(DirAcces_IncludeSpecialPath(SpecialPath::Temporary, "x"), "one/x");
    EXPECT_TRUE(DirAcces_AccessSpecial(SpecialPath::Temporary, "x", AccessMode::Exists, path));
    EXPECT_EQ(path, "two/x");
    EXPECT_FALSE(DirAcces_AccessSpecial(SpecialPath::Temporary, "y", AccessMode::Exists, path));
    EXPECT_TRUE(DirAcces_Lookup("TMP", "/", "", AccessMode::Execute, path));
    EXPECT_EQ(path, "one");
    EXPECT_TRUE(DirAcces_Lookup("UNSET", "one:two", "x", AccessMode::Read, path));
    EXPECT_EQ(path, "two/x");
    EXPECT_TRUE(DirAcces_ContainsPath("TMP", "two"));
    EXPECT_FALSE(DirAcces_ContainsPath("TMP", "tw"));
    EXPECT_EQ(DirAcces_GetSpecialPath(SpecialPath{7}), "/");

    std::string name, value;
    std::size_t count = 0;
    bool seen = false;
    for (; DirAcces_GetNthEnvVar(count, name, value); ++count) seen |= name == "TMP" && value == "one:two";
    EXPECT_TRUE(seen);
    EXPECT_FALSE(DirAcces_GetNthEnvVar(count + 5, name, value));
    EXPECT_EQ(raised([] { DirAcces_PutEnvVar("a=b", "c"); }), dirFailed);
}

TEST(DirAccesRoles, AProgramWithoutItsDataDirectoryEnds) {
    DirAcces_Body();
    EXPECT_EXIT(
        {
            setenv("VUDOVUR", "/no/such/place", 1);
            DirAcces_EnvVar("VUDOVUR");
        },
        testing::ExitedWithCode(1), "Can't write to directory \\$VUDOVUR==/no/such/place");
}

// ---- Switches ------------------------------------------------------------------------------------

TEST(DirAccesSwitches, OnAndOff) {
    for (const char* off : {"OFF", "No", "false"}) {
        setenv("QL_POST_MORTEM", off, 1);
        EXPECT_FALSE(DirAcces_CheckFlag("POST_MORTEM")) << off;
    }
    for (const char* on : {"0", "disabled", "on"}) {
        setenv("QL_POST_MORTEM", on, 1);
        EXPECT_TRUE(DirAcces_CheckFlag("POST_MORTEM")) << on;
    }
    DirAcces_SetFlag("POST_MORTEM", false); // changes only the environment
    EXPECT_EQ(env("QL_POST_MORTEM"), "off");
    EXPECT_FALSE(fs::exists(customerFile("POST_MORTEM")));

    setenv("QL_POST_MORTEM", "", 1); // counts as unset
    EXPECT_FALSE(DirAcces_CheckFlag("POST_MORTEM"));
    DirAcces_SetFlag("POST_MORTEM", true);
    EXPECT_TRUE(fs::exists(customerFile("POST_MORTEM")));
    EXPECT_TRUE(DirAcces_CheckFlag("POST_MORTEM"));
    DirAcces_SetFlag("POST_MORTEM", false);
    EXPECT_FALSE(DirAcces_CheckFlag("POST_MORTEM"));
    EXPECT_EQ(raised([] { DirAcces_SetFlag("POST_MORTEM", false); }), dirNotFound);
}

TEST(DirAccesSwitches, NumbersAndTexts) {
    const struct {
        const char *variable, *file; // null: none
        bool found;
        std::int32_t integer;
        double real;
        const char* text;
    } cases[] = {
        {nullptr, nullptr, false, 7, 0.5, "none"},
        {"12", "34\n", true, 12, 12, "12"},
        {nullptr, " 2048\n", true, 2048, 2048, " 2048"},
        {nullptr, "-3", true, -3, -3, "-3"},
        {nullptr, "x", true, 7, 0.5, "x"},
        {nullptr, "", true, 7, 0.5, "none"},
        {nullptr, "\nx\n", true, 7, 0.5, ""},
    };
    for (const auto& [variable, file, found, integer, real, text] : cases) {
        variable ? setenv("QL_SIZE", variable, 1) : unsetenv("QL_SIZE");
        fs::remove(customerFile("SIZE"));
        if (file) write(customerFile("SIZE"), file);
        SCOPED_TRACE(std::string(variable ? variable : "-") + " / " + (file ? file : "-"));
        std::int32_t number = 99;
        double fraction = 99;
        Text<5> word("old");
        EXPECT_EQ(DirAcces_CheckIntFlag("SIZE", 7, number), found);
        EXPECT_EQ(DirAcces_CheckRealFlag("SIZE", fraction, 0.5), found);
        EXPECT_EQ(DirAcces_CheckStringFlag("SIZE", "none", word), found);
        EXPECT_EQ(number, integer);
        EXPECT_EQ(fraction, real);
        EXPECT_EQ(word, text);
    }
    setenv("QL_SIZE", "abc", 1); // no number: the file counts
    write(customerFile("SIZE"), "0.02");
    double fraction = 0;
    EXPECT_TRUE(DirAcces_CheckRealFlag("SIZE", fraction, 0.5));
    EXPECT_EQ(fraction, 0.02);
}

// ---- Files ---------------------------------------------------------------------------------------

TEST(DirAccesFiles, Status) {
    setenv("TZ", "XYZ-1", 1);
    tzset();
    write("file", "12345");
    fs::create_symlink("file", "link");
    fs::create_symlink("nowhere", "dangling");
    DirAcces_ChTimes("file", 60, 3600);

    DirEntry entry;
    DirAcces_FileStatN("link", entry);
    EXPECT_EQ(entry.name, "link");
    EXPECT_EQ(entry.size64, 5);
    EXPECT_EQ(entry.size, 5);
    EXPECT_EQ(entry.date, (DateRec{1, 1, 1970, 0}));
    EXPECT_EQ(entry.time, (TimeRec{2, 0, 0, 0}));
    EXPECT_EQ(entry.accessTime, 60);
    EXPECT_TRUE(DirAcces_IsRegularFile(entry));
    EXPECT_FALSE(entry.isSymlink);
    DirAcces_LFileStatN("link", entry);
    EXPECT_TRUE(entry.isSymlink);
    DirAcces_FileStatN(".", entry);
    EXPECT_TRUE(entry.isDirectory);
    DirAcces_FileStatN("/dev/null", entry);
    EXPECT_TRUE(DirAcces_IsCharacterSpecial(entry));
    EXPECT_EQ(raised([&] { DirAcces_FileStatN("dangling", entry); }), dirNotFound);
    EXPECT_EQ(raised([&] { DirAcces_FileStatN("file/x", entry); }), dirNotADirectory);

    EXPECT_EQ(DirAcces_LastModified("file"), 3600);
    EXPECT_EQ(DirAcces_LastModified("nowhere"), -1);
    EXPECT_TRUE(DirAcces_FilesEqual("file", "link"));
    EXPECT_FALSE(DirAcces_FilesEqual("file", "nowhere"));
    EXPECT_EQ(DirAcces_dirError, dirNotFound);
    EXPECT_FALSE(DirAcces_OnSameFilesystem("file", "/proc/version"));
    EXPECT_EQ(DirAcces_ReadLink("dangling"), "nowhere");
    EXPECT_EQ(DirAcces_ReadLink("file"), "file");
    std::string resolved = "link";
    EXPECT_TRUE(DirAcces_RealPath(resolved, resolved));
    EXPECT_EQ(resolved, fs::current_path() / "file");
    EXPECT_FALSE(DirAcces_RealPath("dangling", resolved));
    EXPECT_EQ(resolved, "dangling");
}

TEST(DirAccesFiles, ErrorsSayWhatWasTried) {
    ErrorLevel level;
    DirAcces_Remove("missing");
    EXPECT_EQ(DirAcces_dirError, dirNotFound);
    std::string reason;
    EXPECT_TRUE(Messages_ErrorReason(reason));
    EXPECT_TRUE(Messages_ErrorReason(reason));
    EXPECT_EQ(reason, "    DirAcces.Error : code = 2");
    EXPECT_TRUE(Messages_ErrorReason(reason));
    EXPECT_EQ(reason, "    missing");

    DirAcces_DirError(8);
    EXPECT_EQ(DirAcces_dirError, dirFailed);
    DirAcces_Error(104); // a connection was reset: no code of this module
    EXPECT_EQ(DirAcces_dirError, dirOther);
}

TEST(DirAccesFiles, RenamesLinksAndRemoves) {
    write("a", "a");
    write("b", "b");
    EXPECT_EQ(raised([] { DirAcces_Rename("a", "b"); }), dirExists);
    EXPECT_EQ(ReadFile("b"), "b");
    DirAcces_Rename("a", "c");
    EXPECT_FALSE(fs::exists("a"));
    DirAcces_AtomicRename("c", "b");
    EXPECT_EQ(ReadFile("b"), "a");
    EXPECT_TRUE(DirAcces_LinkFile("b", "d"));
    EXPECT_FALSE(DirAcces_LinkFile("b", "d"));
    DirAcces_Symlink("b", "e");
    EXPECT_EQ(fs::read_symlink("e"), "b");
    EXPECT_TRUE(DirAcces_RemoveFile("d"));
    EXPECT_TRUE(DirAcces_RemoveFile("d"));
    EXPECT_FALSE(DirAcces_RemoveFile("."));
    EXPECT_FALSE(DirAcces_TouchFile("new", false));
    EXPECT_TRUE(DirAcces_TouchFile("new", true));
    DirAcces_ChTime("new", 5);
    DirAcces_Touch("new");
    EXPECT_GT(DirAcces_LastModified("new"), 5);
    EXPECT_EQ(raised([] { DirAcces_Touch("no/new"); }), dirNotFound);
    DirAcces_MkNod("fifo", S_IFIFO | 0600, 0);
    EXPECT_TRUE(fs::is_fifo("fifo"));
}

TEST(DirAccesFiles, MakesAndRemovesDirectories) {
    umask(022);
    EXPECT_TRUE(DirAcces_RecursiveMkDir("a/b/c", 0));
    EXPECT_TRUE(DirAcces_RecursiveMkDir("a/b/c/", 0700));
    EXPECT_EQ(fs::status("a/b/c").permissions(), fs::perms::owner_all);
    EXPECT_EQ(fs::status("a/b").permissions(), fs::perms{0755});
    write("file", "");
    EXPECT_FALSE(DirAcces_RecursiveMkDir("file/x", 0));
    EXPECT_FALSE(DirAcces_RecursiveMkDir("file", 0)); // exists, but is no directory
    EXPECT_EQ(raised([] { DirAcces_MkDir("a"); }), dirDirectoryExists);
    EXPECT_EQ(raised([] { DirAcces_RmDir("a"); }), dirNotEmpty);
    DirAcces_RmDir("a/b/c");
    EXPECT_FALSE(fs::exists("a/b/c"));
}

TEST(DirAccesFiles, CopiesWhole) {
    std::string contents(200'001, 'x');
    contents[65536] = 'y';
    write("file", contents);
    write("longer", std::string(300'000, 'z'));
    fs::create_directory("dir");
    DirAcces_Copy("file", "dir");
    EXPECT_EQ(ReadFile("dir/file"), contents);
    DirAcces_Copy("file", "longer");
    EXPECT_EQ(ReadFile("longer"), contents);
    EXPECT_EQ(raised([] { DirAcces_Copy("dir/file", "dir"); }), dirExists);
    EXPECT_EQ(ReadFile("dir/file"), contents);
    EXPECT_EQ(raised([] { DirAcces_Copy("dir", "other"); }), dirNotPermitted);
    EXPECT_EQ(raised([] { DirAcces_Copy("missing", "other"); }), dirNotFound);
    EXPECT_EQ(raised([] { DirAcces_Copy("file", "/dev/full"); }), dirFailed);
    EXPECT_FALSE(DirAcces_CopyFile("file", "no/such/place"));
}

TEST(DirAccesFiles, MovesWithoutLosingAnything) {
    write("file", "new");
    write("old", "old");
    fs::create_directory("dir");
    DirAcces_Move("file", "old");
    EXPECT_EQ(ReadFile("old"), "new");
    EXPECT_FALSE(fs::exists("file"));
    DirAcces_Move("old", "dir");
    EXPECT_EQ(ReadFile("dir/old"), "new");
    EXPECT_EQ(raised([] { DirAcces_Move("dir/old", "dir"); }), dirExists); // onto itself
    EXPECT_EQ(ReadFile("dir/old"), "new");
    EXPECT_EQ(raised([] { DirAcces_Move("dir/old", "no/such/place"); }), dirNotFound);
    EXPECT_FALSE(DirAcces_MoveFile("dir", "other"));

    // To another file system, where there is one.
    std::string away = "/dev/shm/diracces-XXXXXX";
    if (!mkdtemp(away.data()) || DirAcces_OnSameFilesystem(".", away)) GTEST_SKIP() << "one file system only";
    write(away + "/old", "there");
    DirAcces_Move("dir/old", away);
    EXPECT_EQ(ReadFile(away + "/old"), "new");
    EXPECT_FALSE(fs::exists("dir/old"));
    EXPECT_EQ(std::distance(fs::directory_iterator(away), {}), 1); // nothing temporary is left
    fs::remove_all(away);
}

// ---- Listings and the current directory ------------------------------------------------------------

namespace {

template <class Next> std::string sorted(Next next) {
    std::vector<std::string> names;
    for (std::string name; next(name);)
        if (!name.starts_with('.')) names.push_back(name);
    std::sort(names.begin(), names.end());
    std::string all;
    for (const std::string& name : names) all += name + " ";
    return all;
}

} // namespace

TEST(DirAccesListings, ListsWithAndWithoutLinks) {
    fs::create_directories("list/dir");
    write("list/file", "123");
    fs::create_symlink("dir", "list/link");
    fs::create_symlink("nowhere", "list/lost");

    Owned<DirType> listing = DirAcces_OpenDir("list");
    EXPECT_EQ(sorted([&](std::string& name) { return DirAcces_GetDirEntryName(listing, name); }),
              "dir file link lost ");
    listing = DirAcces_OpenDir("list");
    DirEntry entry;
    const auto next = [&](std::string& name) {
        const bool more = DirAcces_GetDirEntry(listing, entry);
        name = entry.name + "/" + std::to_string(entry.isDirectory);
        return more;
    };
    EXPECT_EQ(sorted(next), "dir/1 file/0 link/1 ");
    EXPECT_EQ(DirAcces_dirError, dirOther);

    SmallDirEntry small;
    const auto kinds = [&](bool (*read)(DirType*, SmallDirEntry&)) {
        listing = DirAcces_OpenDir("list");
        return sorted([&](std::string& name) {
            const bool more = read(listing, small);
            name = small.name + std::to_string(static_cast<int>(small.kind));
            return more;
        });
    };
    EXPECT_EQ(kinds(DirAcces_GetSmallDirEntry), "dir3 file5 link3 lost6 ");
    EXPECT_EQ(kinds(DirAcces_LGetSmallDirEntry), "dir3 file5 link6 lost6 ");
    DirAcces_CloseDir(listing);
    EXPECT_FALSE(DirAcces_GetSmallDirEntry(listing, small));
    EXPECT_EQ(DirAcces_dirError, dirOther);
    EXPECT_EQ(raised([] { DirAcces_OpenDir("nowhere"); }), dirNotFound);

    fs::current_path("list");
    bool first = true;
    const auto nextHere = [&](std::string& name) {
        const bool more =
            std::exchange(first, false) ? DirAcces_LGetFirstEntry(entry) : DirAcces_LGetNextEntry(entry);
        name = entry.name;
        return more;
    };
    EXPECT_EQ(sorted(nextHere), "dir file link lost ");
    EXPECT_FALSE(DirAcces_GetNextEntry(entry));
    EXPECT_TRUE(DirAcces_GetFirstEntry(entry));
}

TEST(DirAccesListings, FindsNamesInAnyCase) {
    fs::create_directories("dir/Sub");
    write("dir/Sub/abc.txt", "");
    const std::string here = fs::current_path();
    const struct {
        std::string asked, found;
    } cases[] = {{"dir/Sub/ABC.txt", "dir/Sub/abc.txt"},
                 {here + "/DIR/sub/ABC.TXT", here + "/dir/Sub/abc.txt"},
                 {"dir/Sub", "dir/Sub"},
                 {"DIR/Sub", ""}, // not from a relative start
                 {here + "/dir/sub/other", ""}};
    for (const auto& [asked, found] : cases) {
        std::string path;
        EXPECT_EQ(DirAcces_AccessICASE(asked, path), !found.empty()) << asked;
        EXPECT_EQ(path, found);
    }
    EXPECT_EQ(Messages_ErrorCount(false), 0u);
}

TEST(DirAccesCurrent, FollowsTheUserThroughLinks) {
    const std::string here = fs::current_path();
    fs::create_directories("data/u");
    fs::create_directories("home");
    fs::create_symlink("../data/u", "home/link");
    fs::current_path("home/link");
    setenv("PWD", (here + "/home/link").c_str(), 1);

    EXPECT_EQ(DirAcces_LogicalCurrentDir(), here + "/home/link");
    EXPECT_EQ(DirAcces_CanonicalCurrentDir(), here + "/data/u");
    EXPECT_EQ(DirAcces_CurrentDir(), here + "/data/u");
    EXPECT_EQ(raised([] { DirAcces_ChDir("../missing"); }), dirNotFound);
    EXPECT_EQ(DirAcces_LogicalCurrentDir(), here + "/home/link");
    DirAcces_ChDir("./..");
    EXPECT_EQ(fs::current_path(), here + "/home");
    EXPECT_EQ(DirAcces_CurrentDir(), here + "/home");
    DirAcces_ChDir("link/.");
    EXPECT_EQ(DirAcces_CurrentDir(), here + "/home/link");
    DirAcces_UpdateCurrDir();
    EXPECT_EQ(DirAcces_CurrentDir(), here + "/data/u");
    DirAcces_ChDir("/../tmp");
    EXPECT_EQ(DirAcces_CurrentDir(), "/tmp");
}

TEST(DirAccesCurrent, DoesNotTrustAForeignPwd) {
    setenv("PWD", "/usr", 1);
    const std::string here = fs::current_path();
    fs::create_directory("dir");
    DirAcces_ChDir("dir");
    EXPECT_EQ(fs::current_path(), here + "/dir");
}

TEST(DirAccesSearch, OpensByNameOrAlongAList) {
    fs::create_directories("one");
    fs::create_directories("two");
    write("x", "here");
    write("two/x", "two");
    write("two/y", "y");
    setenv("LIST", "one:two", 1);

    FileIO file = DirAcces_PathLookup("LIST", "x", FileAccessMode::Read);
    EXPECT_EQ(DirAcces_LastFilePath(), "x");
    FileIO_Close(file);
    file = DirAcces_PathLookup("LIST", "y", FileAccessMode::Read);
    EXPECT_EQ(DirAcces_LastFilePath(), "two/y");
    FileIO_Close(file);
    BFileIO stream = DirAcces_BPathLookup1("LIST", "one", "x", FileAccessMode::Read);
    EXPECT_EQ(DirAcces_LastFilePath(), "two/x");
    BFileIO_Close(stream);

    ErrorLevel level;
    EXPECT_FALSE(DirAcces_PathLookup1("", "one", "x", FileAccessMode::Read));
    EXPECT_EQ(DirAcces_dirError, dirFailed);
    EXPECT_EQ(DirAcces_LastFilePath(), "");
    EXPECT_FALSE(DirAcces_BPathLookup("LIST", "z", FileAccessMode::Read));
    std::string reason;
    Messages_ErrorReason(reason);
    Messages_ErrorReason(reason);
    Messages_ErrorReason(reason);
    EXPECT_NE(reason.find("LIST, z"), npos) << reason;
    level.Catch();

    stream = DirAcces_BOpenRefFile("two/x", "y", FileAccessMode::Read);
    EXPECT_TRUE(stream);
    BFileIO_Close(stream);
    EXPECT_EQ(raised([] { DirAcces_BOpenRefFile("nowhere/x", "x", FileAccessMode::Read); }), dirFailed);
}

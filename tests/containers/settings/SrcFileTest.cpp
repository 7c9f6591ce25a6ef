#include "containers/settings/SrcFile.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/process/Utility.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <set>
#include <sys/resource.h>

namespace {

bool verbose = false;
std::uint8_t mode = 0;
std::uint32_t copies = 3;
std::int32_t offset = -2;
double width = 3.14159;
SrcFileText title;

std::set<std::string> Lines(const std::string& path) {
    std::ifstream file(path);
    std::set<std::string> lines;
    for (std::string line; std::getline(file, line);) lines.insert(line);
    return lines;
}

// The code of the error that the operation raised, or 0.
template <class Operation> int ErrorOf(Operation operation) {
    ErrorLevel level;
    operation();
    return level.Catch() ? SrcFile_error : 0;
}

TEST(SrcFile, WritesEveryType) {
    verbose = true;
    title.set("two\nlines = one");
    double small = 0.5, zero = 0, large = 12345.678;
    SrcFile_DefineBool("verbose", verbose);
    SrcFile_DefineEnum("mode", mode, 5);
    SrcFile_DefineCard("copies", copies);
    SrcFile_DefineInt("offset", offset);
    SrcFile_DefineReal("width", width);
    SrcFile_DefineReal("small", small);
    SrcFile_DefineReal("zero", zero);
    SrcFile_DefineReal("large", large);
    SrcFile_SDefineStringS("title", "", SrcFileTextKind::P, nullptr, nullptr, title);
    SrcFile_DefineInt("[global]shared", offset);
    SrcFile_SaveToLocation("test", SrcFileLocation::Current);
    const std::set<std::string> expected = {"B verbose= ON",
                                            "E mode= 0",
                                            "C copies= 3",
                                            "I offset= -2",
                                            "R width= 3.1415900000000",
                                            "R small=  5.00000000000E-01",
                                            "R zero=  0.00000000000E+00",
                                            "R large= 12345.678000000",
                                            "P title= two lines = one"};
    EXPECT_EQ(Lines(".testrc"), expected);
    EXPECT_EQ(ReadFile(".testrc.backup"), ReadFile(".testrc"));
    SrcFile_SaveGlobal(SrcFileLocation::Current);
    EXPECT_EQ(ReadFile(".quelorrc"), "I shared= -2\n");
}

TEST(SrcFile, LoadsWhatItUnderstands) {
    WriteFile(
        ".testrc",
        "# comment\n\nB verbose= on\nB quiet=TRUE\nE mode= 7\nI offset= -2147483648 and more\nBad prose\n"
        "X unknown= 1\nC other= 12\nS title=   a text = b \nR width= 1.5E+02\nC copies= many\n");
    SrcFile_DefineEnum("mode", mode, 5);
    mode = 4;
    SrcFile_DefineInt("offset", offset);
    SrcFile_Load("test");
    EXPECT_EQ(mode, 0);
    EXPECT_EQ(offset, INT32_MIN);
    SrcFile_DefineString("title", title);
    SrcFile_DefineReal("width", width);
    SrcFile_DefineCard("copies", copies);
    EXPECT_EQ(title, "a text = b ");
    EXPECT_EQ(width, 150);
    EXPECT_EQ(copies, 3u); // unreadable ones don't count
    EXPECT_EQ(SrcFile_QueryCardForeignProcess("other"), 12u);
    EXPECT_TRUE(SrcFile_QueryBoolForeignProcess("quiet"));

    EXPECT_EQ(ErrorOf([] { SrcFile_QueryCard("other"); }), srcUnknown);
    EXPECT_EQ(ErrorOf([] { SrcFile_DefineReal("other", width); }), srcOtherType);
    EXPECT_EQ(ErrorOf([] { SrcFile_DefineReal("width", width); }), srcDefinedAlready);
    EXPECT_EQ(ErrorOf([] { SrcFile_QueryInt("width"); }), srcOtherType);
    const auto strictly = [] { SrcFile_LoadFromLocationAndName("test", SrcFileLocation::Current); };
    EXPECT_EQ(ErrorOf(strictly), srcUnreadable);
    WriteFile(".testrc", "C copies= 8\nR offset= 1\n");
    EXPECT_EQ(ErrorOf(strictly), srcOtherType);
    EXPECT_EQ(copies, 8u);
    WriteFile(".testrc", "S title= last");
    EXPECT_EQ(ErrorOf(strictly), srcUnreadable); // the line may have been cut
    EXPECT_EQ(title, "last");
    EXPECT_EQ(ErrorOf([] { SrcFile_LoadFromLocationAndName("none", SrcFileLocation::Current); }), srcNoFile);

    Text<8> entry;
    SrcFile_GetEntryFromLocation("test", SrcFileLocation::Current, "title", entry);
    EXPECT_EQ(entry, "last");
}

TEST(SrcFile, AnotherProgramMayChangeTheTypeOfItsSetting) {
    SrcFile_DefineCard("copies", copies);
    WriteFile(".testrc", "C x= 3\n");
    SrcFile_LoadFromLocation("test", SrcFileLocation::Current);
    WriteFile(".testrc", "I x= 3\n");
    SrcFile_SaveToLocation("test", SrcFileLocation::Current);
    EXPECT_EQ(Lines(".testrc"), (std::set<std::string>{"C copies= 3", "I x= 3"}));
}

TEST(SrcFile, ReadsTheBackupOfAnEmptyFile) {
    WriteFile(".testrc", "");
    WriteFile(".testrc.backup", "C copies= 9\n");
    SrcFile_DefineCard("copies", copies);
    SrcFile_Load("test");
    EXPECT_EQ(copies, 9u);
}

TEST(SrcFile, AsksTheCheckAndTellsChanges) {
    static std::string told;
    SrcFile_SDefineCard(
        "copies", "<<Print>> number of copies",
        [](std::uint32_t value, void* limit) { return value <= *static_cast<std::uint32_t*>(limit); },
        &copies, copies);
    SrcFile_SDefineString("title", "title", nullptr, nullptr, title);
    SrcFile_SDefineBool("verbose", "expert only", verbose);
    SrcFile_DefineICB(
        "title", [](void*, std::string_view text) { told = text; }, nullptr);
    EXPECT_EQ(ErrorOf([] { SrcFile_SetCard("copies", 4); }), srcRefused);
    EXPECT_EQ(copies, 3u);
    SrcFile_SetCard("copies", 2);
    EXPECT_EQ(SrcFile_QueryCard("copies"), 2u);
    SrcFile_SetString("title", "new");
    EXPECT_EQ(told, "new");
    EXPECT_EQ(ErrorOf([] { SrcFile_SetStringS("title", SrcFileTextKind::F, title); }), 0);
    EXPECT_EQ(ErrorOf([] { SrcFile_SetString("title", "x"); }), srcOtherType);
    SrcFile_SetStringS("title", SrcFileTextKind::S, title);
    const auto list = SrcFile_GetDefaultsList("hidden expert");
    ASSERT_EQ(list.size(), 2u);
    EXPECT_EQ(list[0].description, "title");
    EXPECT_EQ(list[1].description, "number of copies");
}

TEST(SrcFile, KeepsTheOldFileWhenSavingFails) {
    SrcFile_DefineCard("copies", copies);
    DirAcces_MkDir(".testrc"); // nothing can be moved over it
    EXPECT_EQ(ErrorOf([] { SrcFile_SaveToLocation("test", SrcFileLocation::Current); }), srcRefused);
    DirEntry entry;
    for (bool more = DirAcces_GetFirstEntry(entry); more; more = DirAcces_GetNextEntry(entry))
        EXPECT_EQ(entry.name.find(".tmp"), npos) << entry.name;
}

TEST(SrcFile, DoesNotReplaceAFileThatItCannotRead) {
    SrcFile_DefineCard("copies", copies);
    for (const char* target : {".testrc", "/no/such/share/.testrc"}) {
        std::filesystem::remove(".testrc");
        std::filesystem::create_symlink(target, ".testrc");
        EXPECT_EQ(ErrorOf([] { SrcFile_SaveToLocation("test", SrcFileLocation::Current); }), srcRefused);
        EXPECT_TRUE(std::filesystem::is_symlink(".testrc"));
    }
}

TEST(SrcFile, SavesBehindALink) {
    SrcFile_DefineCard("copies", copies);
    std::filesystem::create_directory("share");
    WriteFile("share/settings", "C copies= 7\n");
    std::filesystem::create_symlink("share/settings", ".testrc");
    copies = 8;
    SrcFile_SaveToLocation("test", SrcFileLocation::Current);
    EXPECT_TRUE(std::filesystem::is_symlink(".testrc"));
    EXPECT_EQ(ReadFile("share/settings"), "C copies= 8\n");
}

TEST(SrcFile, KnowsTheSharedSettingsFromItsFirstUse) {
    const std::string shared = "C copies= 7\nB only= ON\n";
    WriteFile(".quelorrc", shared);
    SrcFile_Load("test"); // there is none yet
    SrcFile_DefineCard("[global]copies", copies);
    EXPECT_EQ(copies, 7u);
    SrcFile_DefineInt("offset", offset);
    SrcFile_Save(SrcFileLocation::Current);
    EXPECT_EQ(ReadFile(".testrc"), "I offset= -2\n");
    EXPECT_EQ(ReadFile(".quelorrc"), shared);
}

TEST(SrcFile, KeepsTheOldFileOnAFullDisk) {
    std::signal(SIGXFSZ, SIG_IGN);
    title.set(std::string(5000, 'a'));
    SrcFile_DefineString("title", title);
    SrcFile_SaveToLocation("test", SrcFileLocation::Current);
    const std::string before = ReadFile(".testrc");
    title.set(std::string(5000, 'b'));
    const rlimit little = {4500, RLIM_INFINITY};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &little), 0);
    EXPECT_EQ(ErrorOf([] { SrcFile_SaveToLocation("test", SrcFileLocation::Current); }), srcRefused);
    EXPECT_EQ(ReadFile(".testrc"), before);
}

TEST(SrcFile, CountsChangesFromTheLastGoodSave) {
    SrcFile_DefineCard("copies", copies);
    const double exact = width = 1.0 / 3;
    SrcFile_DefineReal("width", width);
    WriteFile(".testrc", "C copies= 3\n");
    copies = 4;
    const auto save = [] { SrcFile_SaveToLocation("test", SrcFileLocation::Current); };
    const std::string temporary =
        ".testrc." + DirAcces_GetMachineName() + "-" + std::to_string(getpid()) + ".tmp";
    DirAcces_MkDir(temporary);
    EXPECT_EQ(ErrorOf(save), srcRefused);
    DirAcces_RmDir(temporary);
    save();
    EXPECT_TRUE(Lines(".testrc").contains("C copies= 4"));
    WriteFile(".testrc", "C copies= 7\n"); // another program's change
    save();
    EXPECT_EQ(copies, 7u);
    save();
    EXPECT_EQ(width, exact);
}

void WaitFor(const std::string& path) {
    for (int i = 0; i < 500 && !DirAcces_Access(path, AccessMode::Exists); ++i) Utility_Delay(10);
}

PROGRAM(ChangesVerbose) {
    SrcFile_DefineBool("verbose", verbose);
    SrcFile_DefineCard("copies", copies);
    SrcFile_Load("test");
    WriteFile("first-loaded", "");
    WaitFor("second-loaded");
    verbose = true;
    SrcFile_DefineInt("added", offset);
    SrcFile_Save(SrcFileLocation::Current);
    WriteFile("first-saved", "");
}
PROGRAM(ChangesCopies) {
    SrcFile_DefineCard("copies", copies);
    SrcFile_Load("test");
    SrcFile_SUndefine("obsolete");
    WriteFile("second-loaded", "");
    WaitFor("first-saved");
    copies = 5;
    SrcFile_AutoSave(SrcFileLocation::Current);
}

TEST(SrcFile, JoinsTheChangesOfTwoPrograms) {
    WriteFile(".testrc", "B verbose= OFF\nC copies= 3\nS foreign= kept\nC obsolete= 1\n");
    Child first("ChangesVerbose"), second("ChangesCopies");
    EXPECT_EQ(first.status(), 0) << first.errors();
    EXPECT_EQ(second.status(), 0) << second.errors();
    const std::set<std::string> expected = {"B verbose= ON", "C copies= 5", "S foreign= kept", "I added= -2"};
    EXPECT_EQ(Lines(".testrc"), expected);
}

constexpr std::size_t manySettings = 500;
PROGRAM(SavesForever) {
    static std::uint32_t numbers[manySettings];
    for (std::size_t i = 0; i < manySettings; ++i)
        SrcFile_DefineCard("number" + std::to_string(i), numbers[i]);
    for (std::uint32_t round = 1;; ++round) {
        std::ranges::fill(numbers, round);
        SrcFile_SaveToLocation("test", SrcFileLocation::Current);
        if (round == 1) WriteFile("saving-" + std::to_string(getpid()), "");
    }
}

TEST(SrcFile, IsWholeWheneverAProgramIsKilled) {
    for (std::uint32_t i = 0; i < 25; ++i) {
        Child child("SavesForever");
        WaitFor("saving-" + std::to_string(child.pid()));
        Utility_Delay(i * 3 % 17);
        kill(child.pid(), SIGKILL);
        EXPECT_EQ(child.status(), -SIGKILL);
        const std::string text = ReadFile(".testrc");
        ASSERT_EQ(std::ranges::count(text, '\n'), static_cast<std::ptrdiff_t>(manySettings));
        const std::string round = text.substr(text.find("= "), text.find('\n') - text.find("= ") + 1);
        for (std::size_t at = 0; at < text.size(); at = text.find('\n', at) + 1)
            ASSERT_EQ(text.compare(text.find("= ", at), round.size(), round), 0); // all of one save
    }
}

} // namespace

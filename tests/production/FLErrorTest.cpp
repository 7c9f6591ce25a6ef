#include "production/FLError.h"

#include "production/Site.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

namespace {

FLError WithAllKindsOfValues() {
    FLError inner = FLError_CreateUnknownError("FLDirs", 1);
    FLError_AddInt(inner, 8);
    FLError error = FLError_CreateActionError(FLAction::Input, "FLServer", 3);
    FLError_AddReal(error, 1.5);
    FLError_AddString(error, "A %s\\");
    FLError_AddError(error, inner);
    error.logFilename = "/l";
    return error;
}

} // namespace

TEST(FLError, HasATextAndALine) {
    const FLError error = WithAllKindsOfValues();
    const std::string text = "Server A %s\\: the transfer failed: The name may have at most 8 characters.";
    EXPECT_EQ(FLError_GetText(error), text);
    EXPECT_EQ(FLError_GetTextI2N(error, Language::English), text);
    const std::string line = FLError_ToString(error);
    EXPECT_EQ(line,
              R"(KIND=actionError TEXT/SECTION=FLServer TEXT/MSGNUM=3 TEXT/ADDTEXT_REAL=1.50000000 )"
              R"(TEXT/ADDTEXT_STRING=A\ %s\\ TEXT/ADDTEXT_ERROR=KIND=unknownError\ TEXT/SECTION=FLDirs\ )"
              R"(TEXT/MSGNUM=1\ TEXT/ADDTEXT_INTEGER=8 LOGFILENAME=/l ACTION=input)");
    const FLError read = FLError_CreateFromString(line + " end ACTION=unknown").value();
    EXPECT_TRUE(FLError_Equal(read, error));
    EXPECT_EQ(FLError_GetText(read), text);
    // Today this message has a second value.
    const auto kept = FLError_CreateFromString(
        "KIND=unknownError TEXT/SECTION=FLEngCtrl TEXT/MSGNUM=6 TEXT/ADDTEXT_STRING=/a.lay");
    EXPECT_EQ(FLError_GetText(kept.value()), "The control file /a.lay can't be written.");
    for (const char* bad : {"", "KIND=other", "TEXT/MSGNUM=3 KIND=unknownError"})
        EXPECT_FALSE(FLError_CreateFromString(bad)) << bad;
    EXPECT_EQ(FLAction_ActionToString(FLAction{9}), "action-9");
}

TEST(FLError, ADatabaseKeepsOneErrorForEachImport) {
    std::filesystem::create_directory("db");
    std::ofstream("job.pdf") << "job";
    FLErrorDatabase database, read;
    std::optional<FLError> error;
    ASSERT_TRUE(FLError_LoadDatabase("db", database, error));
    FLError_AppendError(database, FLError_CreateImportError("FLError", 4, 1, "job.pdf"));
    FLError_AppendError(database, WithAllKindsOfValues());
    FLError_AppendError(database, FLError_CreateImportError("FLError", 5, 5'000'000'000, "db/job.pdf"));
    EXPECT_EQ(ReadFile("db/job.pdf"), "job");
    ASSERT_TRUE(FLError_SaveDatabase(database, error));

    ASSERT_TRUE(FLError_LoadDatabase("db", read, error));
    ASSERT_EQ(read.errors.size(), 2u);
    EXPECT_TRUE(std::ranges::equal(read.errors, database.errors, FLError_Equal));
    EXPECT_TRUE(FLError_GetText(read.errors[1]).starts_with("db/job.pdf: The list"));
    FLError_ResetImportErrors(read, "/in/job.pdf");
    EXPECT_TRUE(read.modified && read.errors.size() == 1);
    read.errors.clear();
    EXPECT_TRUE(FLError_SaveDatabase(read, error));
    EXPECT_FALSE(std::filesystem::exists("db/error.db"));
}

TEST(FLError, ADatabaseSurvivesDamageAndAFullDisk) {
    FLErrorDatabase database;
    std::optional<FLError> error;
    std::ofstream("error.db") << "ERROR = ?";
    EXPECT_FALSE(FLError_LoadDatabase(".", database, error));
    EXPECT_EQ(error.value().number, 5);
    EXPECT_FALSE(FLError_SaveDatabase(database, error));
    EXPECT_EQ(ReadFile("error.db"), "ERROR = ?");

    std::filesystem::create_directory("linked");
    std::filesystem::create_symlink("/no/such/share/error.db", "linked/error.db");
    EXPECT_FALSE(FLError_LoadDatabase("linked", database, error));
    EXPECT_EQ(error.value().number, 4);
    EXPECT_FALSE(FLError_SaveDatabase(database, error));
    EXPECT_TRUE(std::filesystem::is_symlink("linked/error.db"));

    if (!MountSmallDisk("disk", "size=4k")) GTEST_SKIP() << "no disk can be mounted here";
    std::ofstream("disk/error.db") << "ERROR = {};";
    ASSERT_TRUE(FLError_LoadDatabase("disk", database, error));
    EXPECT_FALSE(FLError_SaveDatabase(database, error));
    EXPECT_EQ(FLError_GetText(error.value()), "The list of errors disk/error.db can't be written.");
    EXPECT_EQ(ReadFile("disk/error.db"), "ERROR = {};");
}

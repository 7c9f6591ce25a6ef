#include "base/messages/Messages.h"

#include "base/files/DirAcces.h"
#include "base/files/FileIO.h"
#include "base/memory/BStorage.h"
#include "std/base/libbase/Msg.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

TEST(Messages, ReasonsStayUntilTheyAreForgotten) {
    Messages_IgnoreErrors(true);
    Messages_SupplyAdditionalInfo("x");
    Messages_Error("BStorage", 1);
    Messages_IgnoreErrors(false);
    EXPECT_EQ(Messages_ErrorCount(false), 2u);

    std::string reason;
    EXPECT_TRUE(Messages_ErrorReason(reason));
    EXPECT_EQ(reason, "A block of no bytes was asked for.");
    EXPECT_TRUE(Messages_ErrorReason(reason));
    EXPECT_EQ(reason, "    x");
    EXPECT_FALSE(Messages_ErrorReason(reason));
    EXPECT_EQ(reason, "");

    ErrorLevel level;
    Messages_SupplyAdditionalInfo(std::string(200, 'y'));
    EXPECT_TRUE(Messages_ErrorReason(reason));
    EXPECT_EQ(reason, std::string(200, 'y')); // long ones are not indented
    EXPECT_FALSE(level.Catch());              // explaining texts alone are no error
}

TEST(Messages, LevelsCountTheirOwnReasons) {
    ErrorLevel outer;
    Messages_Error("Outer", 1);
    {
        ErrorLevel inner;
        Messages_Error("Inner", 1);
        Messages_Error("Inner", 2);
        EXPECT_EQ(Messages_ErrorCount(true), 2u);
        EXPECT_EQ(Messages_ErrorCount(false), 3u);
        EXPECT_TRUE(inner.Catch());
    }
    EXPECT_EQ(Messages_ErrorCount(false), 1u);

    // Reading everything inside a level must leave its count right for what is raised next.
    ErrorLevel inner;
    std::string reason;
    while (Messages_ErrorReason(reason)) {
    }
    EXPECT_EQ(Messages_ErrorCount(true), 0u);
    Messages_Error("Inner", 3);
    EXPECT_EQ(Messages_ErrorCount(true), 1u);
    EXPECT_TRUE(inner.Catch());
    EXPECT_EQ(Messages_ErrorCount(false), 0u);
}

TEST(Messages, LeftoversGoWithTheNextOutermostLevel) {
    Messages_Try();
    Messages_Error("Old", 1);
    Messages_EndTry();
    ErrorLevel level;
    EXPECT_EQ(Messages_ErrorCount(true), 0u);
    EXPECT_EQ(Messages_ErrorCount(false), 1u); // nothing has failed since
    Messages_SupplyAdditionalInfo("new");
    EXPECT_EQ(Messages_ErrorCount(false), 1u);
    std::string reason;
    EXPECT_TRUE(Messages_ErrorReason(reason));
    EXPECT_EQ(reason, "    new");
}

TEST(Messages, FullStackKeepsTheLatestReasons) {
    ErrorLevel server; // which lives inside one level for days
    for (int i = 0; i < 10000; ++i) {
        ErrorLevel level;
        FileIO_Open("missing" + std::to_string(i), FileAccessMode::Read);
        level.End();
    }
    EXPECT_EQ(Messages_ErrorCount(false), 48u);
    std::string all, reason;
    while (Messages_ErrorReason(reason)) all += reason + "\n";
    EXPECT_NE(all.find("missing9999"), npos);
    EXPECT_EQ(all.find("missing0\n"), npos);

    for (int i = 0; i < 60; ++i) Messages_Error("Outer", 1);
    ErrorLevel inner;
    Messages_Error("Inner", 7);
    EXPECT_EQ(Messages_ErrorCount(true), 1u);
    EXPECT_TRUE(inner.Catch());
    EXPECT_EQ(Messages_ErrorCount(false), 47u);
}

PROGRAM(OpensTooManyLevels) {
    for (int i = 0; i < 63; ++i) Messages_Try();
    std::puts("63 levels");
    std::fflush(stdout);
    Messages_Try();
}

PROGRAM(ClosesALevelTooMany) {
    Messages_EndTry();
}

PROGRAM(CatchesAndLogs) {
    ErrorLevel outer;
    Messages_Error("Outer", 1);
    ErrorLevel level;
    Messages_Error("A", 2);
    level.CatchLogAndIgnore();
    if (Messages_ErrorCount(false) == 0) Messages_TerminateIf(true);
}

TEST(Messages, LevelsOutOfBalanceAreFatal) {
    Child many("OpensTooManyLevels"), few("ClosesALevelTooMany"), logs("CatchesAndLogs");
    EXPECT_EQ(many.status(), 2);
    EXPECT_EQ(many.output(), "63 levels\n");
    EXPECT_EQ(few.status(), 2);
    EXPECT_NE(few.errors().find("(Messages,   1) : An error level was closed"), npos);

    EXPECT_EQ(logs.status(), 1);
    EXPECT_EQ(logs.errors(), "\n"
                             "What went wrong, the latest first:\n"
                             "    (A,          2) : *** ERROR (A, 2) : message text not found ***\n"
                             "    (Outer,      1) : *** ERROR (Outer, 1) : message text not found ***\n"
                             "(reported by CatchesAndLogs)\n");
}

PROGRAM(HasNoCatalogues) {
    Messages_Assert(false, "1 == 2");
}

TEST(Messages, MissingCataloguesAreReportedAndDoNotStopTheProgram) {
    Child child("HasNoCatalogues", {"YOLTENV=/nowhere"});
    EXPECT_EQ(child.status(), 1);
    EXPECT_NE(child.errors().find("yoltmsg.srf'"), npos);
    EXPECT_NE(child.errors().find("LBASEmsg.srf'"), npos);
    EXPECT_TRUE(child.errors().ends_with("***Assertion FAILED:1 == 2\n"));
}

TEST(Messages, LowerLayerRaisesTheSameWay) {
    ErrorLevel level;
    MsgIgnoreErrors(true);
    MsgAddIInfo("inside");
    MsgError("BStorage", 0);
    EXPECT_EQ(MsgErrorCount(true), 2u);
    std::string reason;
    EXPECT_TRUE(MsgErrorReason(reason));
    EXPECT_EQ(reason, "The memory is exhausted.");
    EXPECT_TRUE(MsgErrorReason(reason));
    EXPECT_EQ(reason, "    ::inside");
    MsgIgnoreErrors(false);
    MsgGetMessage("BStorage", 0, reason);
    EXPECT_EQ(reason, "The memory is exhausted.");
}

BARE_PROGRAM(RaisesBeforeMessagesRuns) {
    MsgIgnoreErrors(true);
    for (int i = 1; i <= 33; ++i) MsgAddInfo(std::to_string(i));
    std::printf("%u %u\n", MsgErrorCount(true), MsgIgnoreLevel());
    std::string top;
    MsgErrorReason(top);
    std::printf("%s\n", top.c_str());
    MsgIgnoreErrors(false);
    MsgForgetErrorReasons();
    MsgTest();
    MsgAddInfo("why");
    MsgError("dynStr", 3);
}

TEST(Messages, LowerLayerManagesAloneAtFirst) {
    Child child("RaisesBeforeMessagesRuns");
    EXPECT_EQ(child.status(), 1);
    EXPECT_EQ(child.errors(), "(dynStr, 3) : A text is longer than it may be.\nwhy\n");
    const std::string test = "--- Start DumpErrors ---\n"
                             "0 : (dynStr, 3) : A text is longer than it may be.\n"
                             "1 : BLA\n"
                             "2 : (cfgFile, 8) : The settings can't be read.\n"
                             "--- End DumpErrors ---\n\n"
                             "--- Start DumpErrors ---\n"
                             "0 : 1.3\n1 : 1.2\n2 : 1.1\n"
                             "--- End DumpErrors ---\n\n"
                             "--- Start DumpErrors ---\n"
                             "0 : 3.3\n1 : 3.2\n2 : 3.1\n"
                             "3 : 2.3\n4 : 2.2\n5 : 2.1\n6 : 1.3\n7 : 1.2\n8 : 1.1\n"
                             "--- End DumpErrors ---\n\n";
    EXPECT_EQ(child.output(), "32 1\nerror stack overflow. sp=33/max=32\n" + test);

    Child lost("RaisesBeforeMessagesRuns", {"YOLTENV=/nowhere"});
    EXPECT_EQ(lost.status(), 1);
    EXPECT_EQ(lost.errors(), "Can't open message-catalogue 'LBASEmsg'\n");
}

BARE_PROGRAM(RaisesBeforeAndAfter) {
    std::string text;
    for (const auto run : {+[] {}, Messages_Body}) {
        run();
        MsgGetMessage("dynStr", 3, text);
        std::puts(text.c_str());
    }
}

TEST(Messages, LowerLayerKeepsItsTextsWhenMessagesTakesOver) {
    Child child("RaisesBeforeAndAfter");
    child.status();
    EXPECT_EQ(child.output(), "A text is longer than it may be.\nA text is longer than it may be.\n");
}

TEST(BStorage, CountsWhatIsInUse) {
    const std::uint64_t before = BStorage_usedMem;
    char* a = nullptr;
    char* b = nullptr;
    BStorage_ALLOCATE(a, 10);
    BStorage_ALLOCATE(b, 20);
    BStorage_DEALLOCATE(a, 10);
    EXPECT_EQ(a, nullptr);
    BStorage_DEALLOCATE(a, 10);
    EXPECT_EQ(BStorage_usedMem, before + 20);
    BStorage_DEALLOCATE(b, 20);

    ErrorLevel level;
    BStorage_ALLOCATE(a, 0);
    EXPECT_EQ(a, nullptr);
    BStorage_ALLOCATE(a, std::size_t{1} << 50); // computed in 64 bits, never cut to a small block
    EXPECT_EQ(a, nullptr);
    EXPECT_EQ(Messages_ErrorCount(true), 2u);
    EXPECT_EQ(BStorage_usedMem, before);
}

PROGRAM(ShowsAFreshBlock) {
    char* block = nullptr;
    BStorage_ALLOCATE(block, 3);
    std::printf("%.3s\n", block);
    BStorage_DEALLOCATE(block, 3);
}

TEST(BStorage, FreshBlocksCanBeFilled) {
    EXPECT_EQ(Child("ShowsAFreshBlock", {"MALLOC_CHECK_=1"}).output(), "UUU\n");
}

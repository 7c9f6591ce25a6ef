#include "production/FLExcept.h"

#include "base/messages/Messages.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

TEST(FLExcept, AFrameOfItsModuleKeepsTheFailure) {
    std::string text;
    FLExcept_Try("A");
    FLExcept_Try("B");
    FLExcept_Throw("A", 1, "first");
    FLExcept_Throw("A", 1, "second");
    EXPECT_TRUE(FLExcept_Catch("A", text));
    EXPECT_EQ(text, "Unbalanced Catch/Try");
    EXPECT_FALSE(FLExcept_Catch("B", text));
    EXPECT_TRUE(FLExcept_Catch("A", text));
    EXPECT_EQ(text, "second");
}

PROGRAM(ThrowsWithoutAFrame) {
    FLExcept_Try("FLError");
    FLExcept_Throw("FLServer", 1, "channel 9");
}

TEST(FLExcept, EndsTheProgramUnlessALevelIsOpen) {
    ErrorLevel level;
    FLExcept_Throw("FLServer", 1, "");
    EXPECT_TRUE(level.Catch());

    Child child("ThrowsWithoutAFrame");
    EXPECT_EQ(child.status(), 1);
    EXPECT_NE(child.errors().find("channel 9"), npos);
}

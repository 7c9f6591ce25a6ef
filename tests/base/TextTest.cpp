#include "base/Text.h"

#include <gtest/gtest.h>

TEST(Text, CutsAtItsCapacityAndLeavesZerosBehind) {
    Text<4> text;
    EXPECT_FALSE(text.set("abcde"));
    EXPECT_EQ(text, "abcd");
    EXPECT_TRUE(text.set(text.view().substr(2))); // part of itself
    EXPECT_EQ(std::memcmp(&text, "cd\0\0", 4), 0);
    EXPECT_TRUE(text.append(std::string_view("x\0y", 3)));
    EXPECT_EQ(text, "cdx");
    EXPECT_FALSE(text.append("yz"));
    EXPECT_EQ(text, "cdxy");
    EXPECT_TRUE(text.append({}));
    EXPECT_TRUE(text.set({}));
    EXPECT_EQ(text, "");
}

TEST(Text, OutWritesBothKindsAlike) {
    Text<6> field("abc");
    std::string grows = "abc";
    for (TextOut out : {TextOut(field), TextOut(grows)}) {
        EXPECT_TRUE(out.insert(1, "12"));
        EXPECT_EQ(out.view(), "a12bc");
        out.erase(1, 3);
        EXPECT_EQ(out.view(), "ac");
        EXPECT_TRUE(out.append(out.view()));
        EXPECT_EQ(out.view(), "acac");
        EXPECT_FALSE(out.insert(9, "x"));
    }
    TextOut out(field);
    EXPECT_FALSE(out.insert(0, "12")); // six bytes would leave no room for a NUL
    EXPECT_EQ(out.view(), "acac");

    char read[] = {'a', '\0', 'o', 'l', 'd'}; // a record of a file may hold anything behind a text
    TextOut(read, sizeof read).append("b");
    EXPECT_EQ(TextOut(read, sizeof read).view(), "ab");
}

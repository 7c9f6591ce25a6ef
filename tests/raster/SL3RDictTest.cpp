#include "raster/SL3RDict.h"

#include <gtest/gtest.h>

TEST(SL3RDict, WritesItsItemsInOrderOrNotAtAll) {
    const auto dictionary = SL3RDict_Create();
    SL3RDict_SetRawItem(*dictionary, "/A", "1");
    SL3RDict_SetRawItem(*dictionary, "/B", "{ 1 eq }");
    SL3RDict_SetStringItem(*dictionary, "A", "a)\\\n\xE4");
    EXPECT_FALSE(SL3RDict_SetStringItem(*dictionary, "C D", ""));
    std::string text;
    SL3RDict_DictToString(*dictionary, text);
    EXPECT_EQ(text, R"(<< /A (a\)\\\012\344) /B { 1 eq } >>)");
    Text<20> small = "old";
    SL3RDict_DictToString(*dictionary, small);
    EXPECT_TRUE(small.empty());
}

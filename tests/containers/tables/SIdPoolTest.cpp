#include "containers/tables/SIdPool.h"

#include "base/messages/Messages.h"
#include "base/numbers/BTypes.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <fstream>
#include <gtest/gtest.h>
#include <string>

using namespace std::string_literals;

namespace {

bool loadPortable(const std::string& bytes) {
    std::ofstream("pool", std::ios::binary) << bytes;
    BFileIO_Guard file(BFileIO_Open("pool", FileAccessMode::Read));
    return SIdPool_LoadPoolB(file);
}

std::string nameOf(SIdPoolId id) {
    std::string name;
    SIdPool_GetId(id, name);
    return name;
}

} // namespace

TEST(SIdPool, NumbersNamesByTheirFirst32Characters) {
    EXPECT_EQ(SIdPool_EnterId("alpha"), 0u);
    EXPECT_EQ(SIdPool_EnterId("beta"), 1u);
    EXPECT_EQ(SIdPool_EnterId("alpha"), 0u);
    EXPECT_EQ(SIdPool_EnterId("Alpha"), 2u);
    const std::string common(32, 'n');
    EXPECT_EQ(SIdPool_EnterId(common + "one"), SIdPool_EnterId(common + "two"));
    EXPECT_NE(SIdPool_EnterId("1234twelve chars"), SIdPool_EnterId("5678twelve chars")); // one bucket
    EXPECT_EQ(nameOf(3), common);
    EXPECT_EQ(nameOf(SIdPool_NoName), "???");
    EXPECT_EQ(SIdPool_EnterId(""), SIdPool_EnterId("\0x"s));
}

TEST(SIdPool, TranslatesTheNumbersOfALoadedPool) {
    ByteOrderScope order(ByteOrder::BigEndian, IEEEByteSex::BigEndian);
    SIdPool_EnterId("a");
    SIdPool_EnterId("bc");
    {
        BFileIO_Guard file(BFileIO_Create("pool", FileAccessMode::Write));
        SIdPool_SavePoolB(file);
        SIdPool_WriteIdentB(file, 1);
    }
    EXPECT_EQ(ReadFile("pool"), "\0\0\0\0\0\0\0\2\0\0\0\1a\0\0\0\2bc\0\0\0\1"s);
    EXPECT_TRUE(loadPortable("\0\0\0\0\0\0\0\2\0\0\0\2bc\0\0\0\2zz"s));
    EXPECT_EQ(SIdPool_TranslateId(0), 1u);
    EXPECT_EQ(SIdPool_TranslateId(1), 2u);
    EXPECT_EQ(SIdPool_TranslateId(5), SIdPool_NoName);
    EXPECT_EQ(nameOf(2), "zz");
}

TEST(SIdPool, RefusesDamagedPoolsWhole) {
    ByteOrderScope order(ByteOrder::BigEndian, IEEEByteSex::BigEndian);
    ErrorLevel level;
    EXPECT_FALSE(loadPortable(""));
    EXPECT_FALSE(loadPortable("\0\0\0\0\0\0\0\2\0\0\0\1x"s)); // one name is missing
    EXPECT_FALSE(loadPortable("\0\0\0\0\0\0\0\1\0\0\0\5x"s)); // one is cut
    EXPECT_FALSE(loadPortable("\0\0\0\0\xFF\xFF\xFF\xFF"s));  // a negative count
    EXPECT_FALSE(loadPortable("\0\0\0\0\x7F\xFF\xFF\xFF\0\0\0\1x"s));
    EXPECT_EQ(SIdPool_EnterId("first"), 0u); // nothing was entered
}

PROGRAM(SavesItsPool) {
    for (int i = 0; i < 200; ++i) SIdPool_EnterId("name " + std::to_string(i));
    SIdPool_SavePool(FileIO_Guard(FileIO_Create("raw", FileAccessMode::Write)));
}

TEST(SIdPool, SavesTheRawFormThatItLoads) {
    ASSERT_EQ(Child("SavesItsPool").status(), 0);
    SIdPool_EnterId("name 199");
    const std::string bytes = ReadFile("raw");
    ASSERT_EQ(bytes.size(), 1056u + 2 * 4608);
    EXPECT_EQ(bytes.substr(8, 8), "\xC8\0\0\0\xC8\0\0\0"s); // the number of names, twice
    EXPECT_EQ(bytes.substr(1056 + 36 * 199, 9), "name 199\0"s);
    FileIO_Guard file(FileIO_Open("raw", FileAccessMode::Read));
    EXPECT_TRUE(SIdPool_LoadPool(file));
    EXPECT_EQ(SIdPool_TranslateId(199), 0u);
    EXPECT_EQ(nameOf(SIdPool_TranslateId(7)), "name 7");
    EXPECT_FALSE(SIdPool_LoadPool(file)); // at its end
}

TEST(SIdPool, StaysWholeWhenItIsFull) {
    ErrorLevel level;
    for (int i = 0; i < 16384; ++i) ASSERT_EQ(SIdPool_EnterId(std::to_string(i)), static_cast<SIdPoolId>(i));
    EXPECT_EQ(SIdPool_EnterId("one more"), SIdPool_NoName);
    EXPECT_TRUE(level.Catch());
    for (int i = 0; i < 16384; ++i) ASSERT_EQ(SIdPool_EnterId(std::to_string(i)), static_cast<SIdPoolId>(i));
}

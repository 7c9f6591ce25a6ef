#include "base/texts/SDateOI.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>

namespace {

FileIO Holding(std::string_view text) {
    std::ofstream("dates", std::ios::binary) << text;
    return FileIO_Open("dates", FileAccessMode::Read);
}

std::string ReadDate(std::string_view text) {
    const FileIO_Guard file(Holding(text));
    DateRec date = {.day = 1, .month = 2, .year = 3};
    const bool done = SDateOI_ReadDate(file, date);
    return (done ? "" : "failed ") + std::to_string(date.day) + "." + std::to_string(date.month) + "." +
           std::to_string(date.year);
}

std::string ReadTime(std::string_view text) {
    const FileIO_Guard file(Holding(text));
    TimeRec time = {.hour = 1, .minute = 2, .second = 3, .millisecond = 4};
    const bool done = SDateOI_ReadTime(file, time);
    return (done ? "" : "failed ") + std::to_string(time.hour) + ":" + std::to_string(time.minute) + ":" +
           std::to_string(time.second);
}

} // namespace

TEST(SDateOI, Writes) {
    std::string text;
    SDateOI_WriteDateTW(text, {.day = 1, .month = 1, .year = 2025});
    SDateOI_WriteDateTW(text, {.day = 31, .month = 13, .year = 99});
    SDateOI_WriteTimeTW(text, {});
    SDateOI_WriteTimeTW(text, {.hour = 14, .minute = 3, .second = 7, .millisecond = 9});
    EXPECT_EQ(text, " 1-Jan-202531-?\?\?-99 0:00:0014:03:07");
    FileIO full = FileIO_Open("/dev/null", FileAccessMode::Write);
    EXPECT_TRUE(SDateOI_WriteDate(full, {}));
    FileIO_Close(full);
}

TEST(SDateOI, Reads) {
    EXPECT_EQ(ReadDate("7-nov-99"), "7.11.1999");
    EXPECT_EQ(ReadDate("31/12/2100"), "31.12.2100");
    EXPECT_EQ(ReadDate(" 5. MAR 2024\n"), "5.3.2024");
    EXPECT_EQ(ReadDate("15\n"), "15.2.3");
    EXPECT_EQ(ReadDate("15.4\n"), "15.4.3");
    for (const char* bad : {"1-Jan-2101", "32.1.2000", "1.13.2000", "1-Jax-2000", "1x", "5 ", ""}) {
        EXPECT_EQ(ReadDate(bad), "failed 1.2.3") << bad;
    }
    EXPECT_EQ(ReadTime("12\n"), "12:0:0");
    EXPECT_EQ(ReadTime("23:59:58"), "23:59:58");
    EXPECT_EQ(ReadTime("24:00:00"), "failed 1:0:0");
    EXPECT_EQ(ReadTime("12:60"), "failed 1:0:0");
}

#include "containers/print/CIO.h"

#include "containers/print/BMisc.h"
#include "containers/print/TStorage.h"
#include "std/base/libbase/DynStr.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

namespace {

template <class... T> std::string Printed(std::string_view format, const T&... values) {
    std::string text;
    CIO_SPr(text, format, values...);
    EXPECT_EQ(CIO_nParsPrinted, sizeof...(T)) << format;
    return text;
}

TEST(CIO, Prints) {
    EXPECT_EQ(Printed("%5d|%-5d|%1006d|%.4d", 42, 42, 42, -7), "   42|42   |  42  |-007");
    EXPECT_EQ(Printed("%X %x %t %o", 255, 255, 5, 8), "0FF FF 101 10");
    EXPECT_EQ(Printed("%C%B%c%S", '\a', false, 'x', 5u), ".FALSExIOI");
    EXPECT_EQ(Printed("%bd %bu %hd %ld", std::int8_t{-1}, std::uint8_t{255}, std::int16_t{-1}, INT64_MIN),
              "-1 255 65535 -9223372036854775808");
    EXPECT_EQ(Printed("%2.6f|%.0f|%f|%12f", 0.5, 2.4, 1.0, 1500.0),
              "0.500000|2|1.00000000000000E-000| 1.5000E+003");
    EXPECT_EQ(Printed("%s,%.2s,%6s\\n\\%\\41.", "text", std::string("cut"), Text<3>("abc")),
              "text,cu,   abc\n%A");
    EXPECT_EQ(Printed("[%s%2s]", std::string_view(), ""), "[  ]");
    EXPECT_EQ(Printed("\\r3.%d%*d", 1, 2, 3, 4), "123");
    const double real = 0.25;
    const auto string = DSCreateStr("dynamic");
    EXPECT_EQ(Printed("%p.2f %D", &real, string.get()), "0.25 dynamic");
    const std::uint32_t numbers[] = {6, 3};
    CIO_DefNValues(numbers);
    EXPECT_EQ(Printed("%#0.#1d", 5), "   005");
    CIO_UndefNValues();
}

TEST(CIO, TakesATextForItsAddress) {
    std::string text;
    const char* const name = "a text of some length";
    CIO_SPr(text, "%ps, %p.2s", name, "short");
    EXPECT_EQ(text, "a text of some length, sh");
}

TEST(CIO, PrintsWhatFits) {
    Text<5> narrow;
    CIO_SPr(narrow, "%d %d", 12, 345);
    EXPECT_EQ(narrow, "12 34");
    EXPECT_EQ(CIO_nParsPrinted, 1u);
    EXPECT_FALSE(BMisc_serviceDone);
}

struct Record {
    std::int32_t number = -5;
    std::uint16_t word = 600;
    char letter = 'q';
    std::int32_t last = 77;
};

TEST(CIO, TakesRecordsFieldByField) {
    Record record;
    std::string text;
    EXPECT_EQ(CIO_SPrRecord(text, "%d%hd%c\\o8.%d", {&record, sizeof record}), 12u);
    EXPECT_EQ(text, "-5600q77");
    std::string_view input = "9 z 1";
    EXPECT_EQ(CIO_SScRecord(input, "%d\\o+2.%c\\o+1.%d", {&record, sizeof record}), 12u);
    EXPECT_EQ(record.number, 9);
    EXPECT_EQ(record.letter, 'z');
    EXPECT_EQ(record.last, 1);
}

TEST(CIO, ScansTexts) {
    std::string_view text = "12,x TRUE 'two words' 2.5 rest of it";
    std::int64_t number = 0;
    char letter = 0;
    bool flag = false;
    Text<20> item, rest;
    double real = 0;
    CIO_SSc(text, "%ld,%c%B%i%f %s", number, letter, flag, item, real, rest);
    EXPECT_EQ(CIO_nParsScanned, 6u);
    EXPECT_EQ(number, 12);
    EXPECT_EQ(letter, 'x');
    EXPECT_TRUE(flag);
    EXPECT_EQ(item, "two words");
    EXPECT_EQ(real, 2.5);
    EXPECT_EQ(rest, "rest of it");
    EXPECT_EQ(text, "");

    text = "1 x";
    std::int32_t first = 0, second = 4;
    CIO_SSc(text, "%d%d", first, second);
    EXPECT_EQ(CIO_nParsScanned, 1u);
    EXPECT_EQ(second, 4);
    EXPECT_EQ(text, "x");
}

TEST(CIO, WritesAndReadsFiles) {
    BFileIO file = BFileIO_Create("values", FileAccessMode::Write);
    CIO_FPr(file, "%d;%s\\n", 3, "three");
    CIO_FMsg(file, "plain %d");
    BFileIO_Close(file);
    std::ifstream input("values");
    EXPECT_EQ(std::string(std::istreambuf_iterator(input), {}), "3;three\nplain %d\n");
    file = BFileIO_Open("values", FileAccessMode::Read);
    std::int32_t number = 0;
    CIO_FSc(file, "%d", number);
    EXPECT_EQ(number, 3);
    EXPECT_EQ(CIO_scanErrIndex, 1u);
    BFileIO_Close(file);
}

// What is wrong with a program's own formats ends it.
PROGRAM(PrintsWrongly) {
    std::string text;
    CIO_SPr(text, std::getenv("FORMAT"), 'c', 2);
}
PROGRAM(ScansWrongly) {
    std::string_view text = "12;";
    std::int32_t number;
    CIO_SSc(text, "%d,", number);
}
PROGRAM(AllocatesTooMuch) {
    void* block;
    TStorage_ALLOCATE(block, 60001);
}

TEST(CIO, EndsTheProgramOnMistakes) {
    const auto halts = [](const std::string& program, const std::string& format) {
        Child child(program, {"FORMAT=" + format});
        EXPECT_EQ(child.status(), 2) << program << format;
        EXPECT_NE(child.output().find("\n *** HALT called ***\n"), std::string::npos);
    };
    for (const char* format : {"%d", "%%", "%c%d%d", "%bhd", "%", "\\q", "%5.2c", "\\r0.%c", "\\o4.%c%c%c"})
        halts("PrintsWrongly", format);
    halts("ScansWrongly", "");
    halts("AllocatesTooMuch", "");
}

} // namespace

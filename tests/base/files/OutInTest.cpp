#include "base/files/OutIn.h"
#include "base/files/BOutIn.h"
#include "base/files/BPOutIn.h"
#include "base/files/POutIn.h"
#include "base/numbers/BTypes.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <limits>
#include <unistd.h>

namespace {

// Opens a file that holds the bytes.
FileIO Holding(std::string_view bytes, FileIO) {
    std::ofstream("input", std::ios::binary) << bytes;
    return FileIO_Open("input", FileAccessMode::Read);
}

BFileIO Holding(std::string_view bytes, BFileIO) {
    std::ofstream("input", std::ios::binary) << bytes;
    return BFileIO_Open("input", FileAccessMode::Read);
}

void Close(FileIO& file) {
    FileIO_Close(file);
}

void Close(BFileIO& file) {
    BFileIO_Close(file);
}

// "value|rest" after one read of the text, or "failed|rest"; "(eof)" marks a value that came with FALSE.
template <class File, class Value>
std::string Read(bool (*operation)(File, Value&), bool (*readLine)(File, TextOut), std::string_view text) {
    File file = Holding(text, File{});
    Value value = 77;
    const bool done = operation(file, value);
    char number[40];
    std::snprintf(number, sizeof number, "%.17g", static_cast<double>(value));
    std::string rest, result = done ? number : value == Value{77} ? "failed" : std::string(number) + "(eof)";
    readLine(file, rest);
    Close(file);
    return result + "|" + rest;
}

} // namespace

TEST(OutIn, BothModulesReadNumbersAlike) {
    const auto card = [](std::string_view text) {
        const std::string result = Read(OutIn_ReadCard, OutIn_ReadString, text);
        EXPECT_EQ(Read(BOutIn_ReadCard, BOutIn_ReadString, text), result);
        return result;
    };
    EXPECT_EQ(card("  42\nx"), "42|");
    EXPECT_EQ(card("42"), "42|");
    EXPECT_EQ(card("\n\x01 4294967295;"), "4294967295|;");
    EXPECT_EQ(card("4294967296;"), "failed|;");
    EXPECT_EQ(card("-1"), "failed|-1");
    EXPECT_EQ(card(" "), "failed|");

    const auto integer = [](std::string_view text) {
        const std::string result = Read(OutIn_ReadInt, OutIn_ReadString, text);
        EXPECT_EQ(Read(BOutIn_ReadInt, BOutIn_ReadString, text), result);
        return result;
    };
    EXPECT_EQ(integer("-2147483647 "), "-2147483647| ");
    EXPECT_EQ(integer("-2147483648 "), "failed| ");
    EXPECT_EQ(integer("- 5"), "failed| 5");
    EXPECT_EQ(integer("+5"), "failed|+5");
    EXPECT_EQ(Read(OutIn_ReadInt64, OutIn_ReadString, "-9223372036854775808 "), "-9.2233720368547758e+18| ");
    EXPECT_EQ(Read(OutIn_ReadCard64, OutIn_ReadString, "18446744073709551616 "), "failed| ");

    const auto real = [](std::string_view text) {
        const std::string result = Read(OutIn_ReadReal, OutIn_ReadString, text);
        EXPECT_EQ(Read(BOutIn_ReadReal, BOutIn_ReadString, text), result);
        return result;
    };
    EXPECT_EQ(real(" -1.5e3x"), "-1500|x");
    EXPECT_EQ(real("4.5"), "4.5(eof)|");
    EXPECT_EQ(real("+.25E+1 "), "2.5| ");
    EXPECT_EQ(real("-x"), "failed|x");
}

TEST(OutIn, WritesNumbersAndLines) {
    FileIO file = FileIO_Create("written", FileAccessMode::Write);
    OutIn_WriteInt(file, -7, 4);
    OutIn_WriteCardLn(file, 4294967295u, 0);
    OutIn_WriteInt64Ln(file, std::numeric_limits<std::int64_t>::min(), 0);
    OutIn_WriteRealLn(file, 8, 3, -3.14159);
    OutIn_WriteRealLn(file, 10, -1, 123456.789);
    OutIn_WriteRealLn(file, 0, -1, -0.000123);
    OutIn_WriteRealLn(file, 0, -1, 1e-300);
    EXPECT_TRUE(OutIn_WriteStringLn(file, ""));
    EXPECT_TRUE(OutIn_WriteStringLn(file, std::string_view("abc\0d", 5)));
    FileIO_Close(file);
    const std::string expected = "  -74294967295\n-9223372036854775808\n  -3.142\n 1.235E+05\n-1.2E-04\n"
                                 " 1.0E-300\n\nabc\n";
    EXPECT_EQ(ReadFile("written"), expected);

    BFileIO stream = BFileIO_Create("written", FileAccessMode::Write);
    BOutIn_WriteInt(stream, -7, 4);
    BOutIn_WriteCardLn(stream, 4294967295u, 0);
    BOutIn_WriteInt64Ln(stream, std::numeric_limits<std::int64_t>::min(), 0);
    BOutIn_WriteRealLn(stream, 8, 3, -3.14159);
    BOutIn_WriteRealLn(stream, 10, -1, 123456.789);
    BOutIn_WriteRealLn(stream, 0, -1, -0.000123);
    BOutIn_WriteRealLn(stream, 0, -1, 1e-300);
    EXPECT_TRUE(BOutIn_WriteStringLn(stream, ""));
    EXPECT_TRUE(BOutIn_WriteStringCBR(stream, "abc") && BOutIn_WriteLn(stream));
    BFileIO_Close(stream);
    EXPECT_EQ(ReadFile("written"), expected);
}

TEST(OutIn, LinesEndAtTheirEndOrWhenTheTextIsFull) {
    BFileIO file = Holding("abcdefg\n\nlast", BFileIO{});
    Text<4> four;
    std::string rest;
    EXPECT_TRUE(BOutIn_ReadString(file, four));
    EXPECT_EQ(four, "abcd");
    EXPECT_TRUE(BOutIn_ReadString(file, rest));
    EXPECT_EQ(rest, "efg");
    EXPECT_TRUE(BOutIn_ReadLn(file));
    EXPECT_FALSE(BOutIn_ReadString(file, rest));
    EXPECT_EQ(rest, "last");
    EXPECT_FALSE(BOutIn_ReadLn(file));
    BFileIO_Close(file);
}

TEST(POutIn, BothModulesStoreTheSameFields) {
    FileIO file = FileIO_Create("fields", FileAccessMode::ReadWrite);
    BFileIO stream = BFileIO_Create("same", FileAccessMode::ReadWrite);
    for (const ByteOrder order : {ByteOrder::BigEndian, ByteOrder::LittleEndian}) {
        const ByteOrderScope scope(order, IEEEByteSex::BigEndian);
        POutIn_Write32Card32(file, 0x12345678);
        BPOutIn_Write32Card32(stream, 0x12345678);
        POutIn_WriteInt32(file, -0.5);
        BPOutIn_WriteInt32(stream, -0.5);
        POutIn_WriteString(file, "abc");
        BPOutIn_WriteString(stream, "abc");
        POutIn_WriteCard64(file, 0x0102030405060708u);
        BPOutIn_WriteCard64(stream, 0x0102030405060708u);
    }
    POutIn_WriteReal(file, 1);
    BPOutIn_WriteReal(stream, 1);
    const std::string expected(
        "\x12\x34\x56\x78\xFF\xFF\xFF\xFF\0\0\0\3abc\1\2\3\4\5\6\7\x08"
        "\x78\x56\x34\x12\xFF\xFF\xFF\xFF\3\0\0\0abc\x08\7\6\5\4\3\2\1\0\0\0\0\0\0\xF0\x3F",
        54);
    BFileIO_Flush(stream);
    EXPECT_EQ(ReadFile("fields"), expected);
    EXPECT_EQ(ReadFile("same"), expected);

    const ByteOrderScope scope(ByteOrder::BigEndian, IEEEByteSex::BigEndian);
    BFileIO_Seek64(stream, 0, SeekOrigin::Start);
    std::uint32_t cardinal = 0;
    double real = 0;
    std::string text;
    std::uint64_t large = 0;
    BPOutIn_Read32Card32(stream, cardinal);
    BPOutIn_ReadInt32(stream, real);
    BPOutIn_ReadString(stream, text);
    BPOutIn_ReadCard64(stream, large);
    EXPECT_EQ(cardinal, 0x12345678u);
    EXPECT_EQ(real, -1);
    EXPECT_EQ(text, "abc");
    EXPECT_EQ(large, 0x0102030405060708u);
    FileIO_Close(file);
    BFileIO_Close(stream);
}

TEST(POutIn, DamagedTextsEndWithTheFile) {
    const ByteOrderScope scope(ByteOrder::BigEndian, IEEEByteSex::BigEndian);
    FileIO file = Holding(std::string_view("\0\0\0\5abcde\xFF\xFF\xFF\xFF"
                                           "fgh",
                                           16),
                          FileIO{});
    Text<3> text;
    POutIn_ReadString(file, text);
    EXPECT_EQ(text, "abc"); // "de" is passed over
    std::string rest;
    POutIn_ReadString(file, rest); // four billion bytes were promised
    EXPECT_EQ(rest, "fgh");
    std::int64_t value = 5;
    POutIn_ReadInt64(file, value);
    EXPECT_EQ(value, 5);
    EXPECT_EQ(FileIO_ioError, ioEndOfFile);
    FileIO_Close(file);
}

// A terminal that is gone gives what it still has, and then fails.
TEST(BOutIn, TakesNoLineThatAFailureHasCut) {
    const int end = posix_openpt(O_RDWR | O_NOCTTY);
    ASSERT_EQ(unlockpt(end), 0);
    const int terminal = open(ptsname(end), O_RDWR | O_NOCTTY);
    ASSERT_EQ(write(terminal, "whole\ncu", 8), 8);
    close(terminal);
    BFileIO file = BFileIO_FileDescOpen(end, FileAccessMode::Read);
    std::string line;
    EXPECT_TRUE(BOutIn_NextLine(file, line));
    EXPECT_EQ(line, "whole");
    EXPECT_FALSE(BOutIn_NextLine(file, line));
    EXPECT_EQ(BFileIO_ioError, ioFailed);
    BFileIO_Close(file);
}

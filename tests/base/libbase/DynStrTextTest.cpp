#include "base/messages/Messages.h"
#include "std/base/libbase/DynStrCv.h"
#include "std/base/libbase/DynStrIO.h"
#include "std/base/libbase/DynStrScan.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

namespace {

using Unary = void (*)(const DynStr&, Owned<DynStr>&);

std::string Of(Unary operation, std::string_view text) {
    Owned<DynStr> string = DSCreateStr(text), apart;
    operation(*string, apart);
    operation(*string, string);
    if (apart) {
        EXPECT_EQ(DSView(apart), DSView(string));
    }
    return std::string(DSView(string));
}

std::string Placed(std::string_view old, std::size_t position, std::string_view text, std::int32_t width) {
    Owned<DynStr> string = DSCreateStr(old);
    std::size_t next = 0;
    DSFmtStrStr(string, position, next, text, width);
    return std::string(DSView(string)) + "|" + std::to_string(next);
}

std::string Real(std::int32_t precision, double value) {
    Owned<DynStr> string;
    std::size_t next = 0;
    DSRealToStr(string, dsCleared, next, precision, 0, value);
    return std::string(DSView(string));
}

// "value|next", or "error N|next".
template <class Value>
std::string Read(bool (*operation)(const DynStr&, std::size_t, std::size_t&, Value&), std::string_view text) {
    const Owned<DynStr> string = DSCreateStr(text);
    ErrorLevel level;
    Value value{};
    std::size_t next = 0;
    const bool done = operation(*string, 0, next, value);
    EXPECT_EQ(level.Catch(), !done);
    char number[40];
    std::snprintf(number, sizeof number, "%.17g", static_cast<double>(value));
    return (done ? number : "error " + std::to_string(DcvError())) + "|" + std::to_string(next);
}

std::FILE* Holding(std::string_view bytes) {
    std::FILE* stream = std::tmpfile();
    std::fwrite(bytes.data(), 1, bytes.size(), stream);
    std::rewind(stream);
    return stream;
}

} // namespace

TEST(DynStrScan, Backslashes) {
    EXPECT_EQ(Of(DSEscapeSpaces, "a b\\c"), "a\\ b\\\\c");
    EXPECT_EQ(Of(DSUnescapeSpaces, "a\\ b\\\\c\\d"), "a b\\c\\d");
    EXPECT_EQ(Of(DSEscapeShMetaChars, "a;b%=~\n"), "a\\;b%=~\n");
    EXPECT_EQ(Of(DSShUnescape, "a'b c'\"d\\ne\"\\x41"), "ab cd\neA");
    EXPECT_EQ(Of(DSShUnescape, "'\\n'\\101\\q\\"), "\\nAq");
}

TEST(DynStrScan, PartsAtAPosition) {
    const Owned<DynStr> items = DSCreateStr(" 'a b' c"), tokens = DSCreateStr("a\\ b c"),
                        lines = DSCreateStr("ab\nc");
    Owned<DynStr> part;
    std::size_t next = 0;
    EXPECT_TRUE(DSGetItem(*items, true, 0, next, part));
    EXPECT_EQ(DSView(part), "a b");
    EXPECT_EQ(next, 6u);
    EXPECT_TRUE(DSSkipItem(*items, next, next));
    EXPECT_FALSE(DSSkipItem(*items, next, next));
    EXPECT_EQ(next, 8u);
    EXPECT_TRUE(DSGetToken(*tokens, 0, next, part));
    EXPECT_EQ(DSView(part), "a\\ b");
    EXPECT_TRUE(DSGetLine(*lines, 0, next, part));
    EXPECT_EQ(next, 3u);
    EXPECT_TRUE(DSGetLine(*lines, next, next, part));
    EXPECT_EQ(DSView(part), "c");
    EXPECT_FALSE(DSGetLine(*lines, next, next, part));

    Owned<DynStr> source = DSCreateStr(" a\\ b c");
    EXPECT_TRUE(DSFieldFromStr1(source, part));
    EXPECT_EQ(DSView(part), "a b");
    EXPECT_TRUE(DSFieldFromStr(source, part));
    EXPECT_EQ(DSView(part), "c");
    EXPECT_FALSE(DSFieldFromStr(source, part));
}

TEST(DynStrScan, PlacesFields) {
    EXPECT_EQ(Placed("old", dsCleared, "ab", 1005), "  ab |5");
    EXPECT_EQ(Placed("", dsAtEnd, "ab", 1), "ab|2");
    EXPECT_EQ(Placed("x", dsAtEnd, "ab", -4), "xab  |5");
    EXPECT_EQ(Placed("x", dsAtEnd, "ab", 4), "x  ab|5");
    EXPECT_EQ(Placed("ab", 3, "x", 0), "ab x|4");
    EXPECT_EQ(Placed("ab", 1, "x", 0), "ax|2");
    EXPECT_EQ(Placed("abcd", 1, "x", 0), "axcd|2");
}

TEST(DynStrScan, Paths) {
    const struct {
        std::string_view path, directory, name, suffix;
    } cases[] = {{"a/b/", "a", "b", ""},
                 {"/a", "/", "a", ""},
                 {"a", "", "a", ""},
                 {"//", "", "/", ""},
                 {"", "", ".", ""},
                 {"a//b.c", "a", "b.c", ".c"},
                 {".profile", "", ".profile", ""},
                 {"a/.x", "a", ".x", ""},
                 {"a.b/c", "a.b", "c", ""},
                 {"x.tar.gz", "", "x.tar.gz", ".gz"}};
    for (const auto& [path, directory, name, suffix] : cases) {
        const Owned<DynStr> string = DSCreateStr(path);
        Owned<DynStr> head, tail, found;
        DSExcludePath(*string, head, tail);
        EXPECT_EQ(DSView(head), directory) << path;
        EXPECT_EQ(DSView(tail), name) << path;
        DSSuffixOf(*string, found);
        EXPECT_EQ(DSView(found), suffix) << path;
        EXPECT_EQ(DSHasSuffix(*string), !suffix.empty()) << path;
    }
    Owned<DynStr> path = DSCreateStr("a//b.TIF"), head, result;
    DSCutPathHead(path, head);
    EXPECT_EQ(DSView(head), "a/");
    EXPECT_EQ(DSView(path), "b.TIF");
    DSRequireSuffix(*path, *DSCreateTmpStr(".tif"), result);
    EXPECT_EQ(DSView(result), "b.tif");
    DSRequireSuffix(*path, *DSCreateTmpStr(".qif"), result);
    EXPECT_EQ(DSView(result), "b.TIF.qif");
    DSStripSuffix(*path, *DSCreateTmpStr(".tif"), result);
    EXPECT_EQ(DSView(result), "b");
    const auto compare = [](std::string_view a, std::string_view b) {
        return DSPathHeadCmp(*DSCreateStr(a), *DSCreateStr(b));
    };
    EXPECT_EQ(compare("a/b", "a"), 0);
    EXPECT_EQ(compare("a", "a"), -1);
    EXPECT_EQ(compare("ab", "aa"), 1);
    EXPECT_EQ(compare("a", "a/b"), -1);
    EXPECT_TRUE(DSThisPathHead(*DSCreateStr("/a"), *DSCreateStr("/")));
    EXPECT_FALSE(DSThisPathHead(*DSCreateStr("ab/c"), *DSCreateStr("a")));
}

TEST(DynStrCv, WritesNumbers) {
    Owned<DynStr> text;
    std::size_t next = 0;
    DSIntToStr(text, dsCleared, next, -2147483647 - 1, 0);
    DSAddrToStr(text, next + 1, next, 0xFF, 4, 0);
    DSNumToStr(text, next + 1, next, 255, {.base = 16, .zeroBeforeLetter = true}, 0);
    DSNumToStr(text, next + 1, next, -5, {.isSigned = true, .leastCharacters = 4}, 0);
    DSBitsetToStr(text, next + 1, next, 5, 5, 0);
    DSBitsetToStr(text, next + 1, next, 0, 0, 0);
    DSBoolToStr(text, next + 1, next, true, 6);
    EXPECT_EQ(DSView(text), "-2147483648 00FF 0FF -005 OOIOI O   TRUE");

    EXPECT_EQ(Real(2, 3.14159), "3.14");
    EXPECT_EQ(Real(-2, 1234), "1.23E+003");
    EXPECT_EQ(Real(-2, 1234.5), "1.24E+003");
    EXPECT_EQ(Real(1, 0.445), "0.5");
    EXPECT_EQ(Real(3, 0.05), "0.050");
    EXPECT_EQ(Real(-3, 0.000123), "1.230E-004");
    EXPECT_EQ(Real(0, -7), "-7");
    EXPECT_EQ(Real(2, 1e20), "100000000000000000000.00");
    EXPECT_EQ(Real(-1, 0), "0.0E+000");
    EXPECT_EQ(Real(2, 1e300).size(), 304u);
    EXPECT_EQ(Real(2, -1.0 / 0.0), "-inf");
}

TEST(DynStrCv, ReadsValues) {
    EXPECT_EQ(Read(DSStrToCard, " 4294967295"), "4294967295|11");
    EXPECT_EQ(Read(DSStrToCard, "4294967296x"), "error 3|10");
    EXPECT_EQ(Read(DSStrToInt, "-2147483648"), "-2147483648|11");
    EXPECT_EQ(Read(DSStrToInt, "12ab"), "12|2");
    EXPECT_EQ(Read(DSStrToInt, "-"), "error 2|1");
    EXPECT_EQ(Read(DSStrToInt, "   "), "error 1|3");
    EXPECT_EQ(Read(DSStrToInt, "x"), "error 2|1");
    EXPECT_EQ(Read(DSStrToBool, "true"), "1|4");
    EXPECT_EQ(Read(DSStrToBool, "TRUEX"), "error 2|5");
    EXPECT_EQ(Read(DSStrToBool, "TRUE, x"), "1|5");
    EXPECT_EQ(Read(DSStrToBitset, "IIO"), "6|3");
    EXPECT_EQ(Read(DSStrToBitset, std::string(33, 'I')), "error 3|33");
    EXPECT_EQ(Read(DSStrToReal, "1.5e3 "), "1500|5");
    EXPECT_EQ(Read(DSStrToReal, "1e"), "error 2|2");
    EXPECT_EQ(Read(DSStrToReal, "-.25"), "-0.25|4");
}

TEST(DynStrIO, Lines) {
    std::FILE* stream = Holding(std::string_view("abcdef\nx\0y\n\nlast", 16));
    Owned<DynStr> line;
    std::string lines;
    const auto read = [&](std::size_t limit, bool nulSafe, bool keepNewline) {
        DSXReadString(stream, line, limit, nulSafe, keepNewline);
        lines.append(DSView(line)).append("|");
    };
    read(4, false, false);
    read(0, false, true);
    read(0, true, false);
    read(0, false, false);
    read(0, false, false);
    EXPECT_EQ(lines, "abc|def\n|x y||last|");
    EXPECT_NE(std::feof(stream), 0);
    std::fclose(stream);
}

TEST(DynStrIO, LogicalLines) {
    std::FILE* stream = Holding("# one\n\n  a \\\n b 'c\\\nd' e # two\nlast\n'open\n");
    Owned<DynStr> line, comments, trailing;
    std::int32_t start = 0, number = 1;
    DSXReadLine(stream, line, '#', &comments, &trailing, start, number);
    EXPECT_EQ(DSView(line), "a b 'cd' e");
    EXPECT_EQ(DSView(comments), "# one\n\n");
    EXPECT_EQ(DSView(trailing), "# two");
    EXPECT_EQ(start, 4);
    EXPECT_EQ(number, 6);
    DSReadLine(stream, line, start, number);
    EXPECT_EQ(DSView(line), "last");
    {
        ErrorLevel level;
        DSReadLine(stream, line, start, number);
        EXPECT_EQ(dysError, 3u);
        std::string reason;
        EXPECT_TRUE(Messages_ErrorReason(reason));
        EXPECT_TRUE(Messages_ErrorReason(reason));
        EXPECT_NE(reason.find("line 7"), npos) << reason;
    }
    dysError = 0;
    DSReadLine(stream, line, start, number);
    EXPECT_EQ(start, -1);
    std::fclose(stream);

    stream = std::tmpfile();
    DSWriteLine(stream, *DSCreateStr("abcde"), 2);
    std::rewind(stream);
    DSRead(stream, line, 100);
    EXPECT_EQ(std::string_view(DSStr(*line), DSUsed(*line)), "ab\n\\cd\n\\e\n");
    std::fclose(stream);
}

TEST(DynStrIO, Commands) {
    Owned<DynStr> output;
    EXPECT_EQ(DSRunCmd("", output), 0);
    EXPECT_FALSE(output);
    EXPECT_EQ(DSRunCmd("seq 100000; exit 3", output, 4), 3 << 8);
    EXPECT_EQ(DSView(output), "1\n2\n");
    DSRunCmd("seq 100000", output);
    EXPECT_EQ(DSLength(output), 588895u);
}

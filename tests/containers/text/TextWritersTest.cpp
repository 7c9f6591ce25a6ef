#include "base/files/OutIn.h"
#include "containers/text/SOutIn.h"
#include "containers/text/STokenizer.h"
#include "containers/text/SyntaxGe.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>
#include <vector>

namespace {

template <class Write> std::string written(Write write) {
    FileIO file = FileIO_Create("written", FileAccessMode::Write);
    write(file);
    FileIO_Close(file);
    std::ostringstream text;
    text << std::ifstream("written").rdbuf();
    return text.str();
}

std::vector<std::string> tokens(STokenizer* tokenizer, const STokenizerDelimiters& delimiters) {
    std::vector<std::string> list;
    for (std::string token; STokenizer_GetNextToken(tokenizer, delimiters, token);) list.push_back(token);
    return list;
}

} // namespace

TEST(SyntaxGe, AlignsAndBreaksLines) {
    const std::string text = written([](FileIO file) {
        SyntaxGe_WriteIdAndEqual(file, SIdPool_EnterId("ab"));
        SyntaxGe_WriteStringConst(file, "a\"\\");
        EXPECT_EQ(SyntaxGe_col, 19u);
        SyntaxGe_CheckSpace(file, 60, 2);
        EXPECT_EQ(SyntaxGe_col, 20u);
        SyntaxGe_CheckSpace(file, 61, 2);
        SyntaxGe_WriteIdAndLeftArrow(file, SIdPool_EnterId("longerName"));
        SyntaxGe_WriteInt(file, -5, 1);
        SyntaxGe_WriteInt64(file, -5, 6);
        EXPECT_EQ(SyntaxGe_RemainSpace(), 56);
    });
    EXPECT_EQ(text, "ab        = \"a\\\"\\\\\" \n  longerName <- -5    -5");
}

TEST(SOutIn, WritesAndReadsVectors) {
    const SVector vector{1, -0.5, 12.25};
    EXPECT_EQ(written([&](FileIO file) {
                  SOutIn_WriteVector(file, vector);
                  SOutIn_WriteVector2D(file, vector);
                  SOutIn_WriteColor(file, SOutInColor::FirstWhole1, {12.4, 0.333, 1});
                  SOutIn_WriteColor(file, SOutInColor::Whole, {1, 2, 100});
              }),
              "<<1, -0.5, 12.25>><<1, -0.5>><< 12, 0.33, 1.00>><<  1,   2, 100>>");

    for (const char* text : {"<<1, -0.5, 12.25>>x", "  <<\n1 -0.5\n,12.25 >>x", "1 -0.5 12.25 x"}) {
        std::ofstream("vector") << text;
        const FileIO_Guard file(FileIO_Open("vector", FileAccessMode::Read));
        SVector read;
        EXPECT_TRUE(SOutIn_ReadVector(file, read));
        EXPECT_EQ(read, vector);
        char c = ' ';
        FileIO_ReadChar(file, c);
        EXPECT_EQ(c, 'x') << text;
    }
    std::ofstream("vector") << "<1>";
    const FileIO_Guard file(FileIO_Open("vector", FileAccessMode::Read));
    SVector read;
    EXPECT_FALSE(SOutIn_ReadVector(file, read));
}

TEST(STokenizer, SplitsTextsAndFiles) {
    using Tokens = std::vector<std::string>;
    const STokenizerDelimiters blanks(" \n");
    const std::string text = "a  bc\nd";
    std::ofstream("tokens") << text;
    for (const bool fromFile : {false, true}) {
        const BFileIO_Guard file(BFileIO_Open("tokens", FileAccessMode::Read));
        const auto create = [&](STokenizerMode mode) {
            BFileIO_Seek(file, SeekOrigin::Start, 0);
            return fromFile ? STokenizer_CreateForFile(file, mode) : STokenizer_CreateForString(text, mode);
        };
        auto tokenizer = create(STokenizerMode::SkipDelimiters);
        EXPECT_EQ(tokens(tokenizer, blanks), (Tokens{"a", "bc", "d"}));
        EXPECT_EQ(STokenizer_LineNumber(tokenizer), 2u);
        tokenizer = create(STokenizerMode::ReturnDelimiters);
        EXPECT_EQ(tokens(tokenizer, blanks), (Tokens{"a", " ", " ", "bc", "\n", "d"}));
        tokenizer = create(STokenizerMode::SkipDelimiters);
        EXPECT_EQ(tokens(tokenizer, {""}), Tokens{text});
    }
    std::string token;
    EXPECT_FALSE(STokenizer_GetNextToken(STokenizer_CreateForFile({}, {}), blanks, token));
    EXPECT_FALSE(STokenizer_GetNextToken(STokenizer_CreateForString("", {}), blanks, token));
}

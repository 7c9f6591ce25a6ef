#include "std/base/libbase/Memory.h"

#include <gtest/gtest.h>

#include <string>

TEST(Memory, TracksOfInterleavedLines) {
    const std::string text = "A line that is longer than the vectors of any processor, and ends between them";
    const std::size_t count = text.size();
    for (const std::size_t k : {3u, 4u, 8u}) {
        std::string buffer(count * k, '.'), expected = buffer, line(count, ' ');
        for (std::size_t i = 0; i < count; ++i) expected[i * k + 1] = text[i];
        Composer(text.data(), buffer.data() + 1, count, k);
        EXPECT_EQ(buffer, expected);
        Decompose(buffer.data() + 1, line.data(), count, k);
        EXPECT_EQ(line, text);
        Composer("xyz", buffer.data(), 0, k);
        EXPECT_EQ(buffer, expected);
    }
}

TEST(Memory, CopiesMirrorsAndInverts) {
    std::string text = "abcde....";
    MemCopyDown(&text[4], &text[6], 5);
    EXPECT_EQ(text, "ababcde..");
    MemCopyUpB(&text[2], &text[0], 5);
    EXPECT_EQ(text, "abcdede..");
    for (const auto& [from, to] : {std::pair("abcde", "edcba"), {"abcd", "dcba"}, {"a", "a"}, {"", ""}}) {
        std::string here = from, there = from;
        Mirror(here.data(), here.data(), here.size());
        Mirror(from, there.data(), there.size());
        EXPECT_EQ(here, to);
        EXPECT_EQ(there, to);
    }
    std::string line(5001, ' ');
    for (std::size_t i = 0; i < line.size(); ++i) line[i] = static_cast<char>(i % 251);
    const std::string backwards(line.rbegin(), line.rend());
    Mirror(line.data(), line.data(), line.size());
    EXPECT_EQ(line, backwards);
    std::string bytes(15, 'a');
    Invert(bytes.data() + 1, 13);
    EXPECT_EQ(bytes, "a" + std::string(13, '\x9E') + "a");
    MemSetWords(bytes.data() + 1, 0x6261, 3);
    MemSetBytes(bytes.data() + 7, 0x163, 1);
    EXPECT_EQ(bytes.substr(0, 9), "aabababc\x9E");
    EXPECT_LT(MemCmp("a", "\xE4", 1), 0);
}

#include "std/base/libbase/Memory.h"

#include <gtest/gtest.h>

#include <string>

TEST(Memory, TracksOfInterleavedLines) {
    for (const std::size_t k : {4u, 8u}) {
        std::string buffer(3 * k, '.'), expected = buffer, line(3, ' ');
        for (std::size_t i = 0; i < 3; ++i) expected[i * k + 1] = "abc"[i];
        Composer("abc", buffer.data() + 1, 3, k);
        EXPECT_EQ(buffer, expected);
        Decompose(buffer.data() + 1, line.data(), 3, k);
        EXPECT_EQ(line, "abc");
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
    std::string bytes(15, 'a');
    Invert(bytes.data() + 1, 13);
    EXPECT_EQ(bytes, "a" + std::string(13, '\x9E') + "a");
    MemSetWords(bytes.data() + 1, 0x6261, 3);
    MemSetBytes(bytes.data() + 7, 0x163, 1);
    EXPECT_EQ(bytes.substr(0, 9), "aabababc\x9E");
    EXPECT_LT(MemCmp("a", "\xE4", 1), 0);
}

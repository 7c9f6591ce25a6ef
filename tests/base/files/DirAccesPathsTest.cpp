#include "base/files/DirAcces.h"

#include <gtest/gtest.h>

TEST(DirAccesPaths, JoinsAndSplits) {
    const struct {
        const char *directory, *name, *joined;
    } joins[] = {{"/a//", "b", "/a/b"}, {"/", "b", "/b"},  {"", "b", "b"},         {"/a", "/b", "/a/b"},
                 {"/", "/b", "/b"},     {"/a", "", "/a"},  {"//", "", "/"},        {"", "", ""},
                 {"a", "b/c", "a/b/c"}, {".", "b", "./b"}, {"/a/", "//b", "/a//b"}};
    for (const auto& [directory, name, joined] : joins)
        EXPECT_EQ(DirAcces_IncludePath(directory, name), joined) << directory << " + " << name;

    const struct {
        const char *path, *directory, *name;
    } splits[] = {{"/a//b", "/a", "b"}, {"/b", "/", "b"}, {"b", "", "b"},       {"/a/", "/a", ""},
                  {"//b", "/", "b"},    {"", "", ""},     {"a/b/c", "a/b", "c"}};
    for (const auto& [path, directory, name] : splits) {
        std::string head = path, tail;
        DirAcces_ExcludePath(head, head, tail); // into its own operand
        EXPECT_EQ(head, directory) << path;
        EXPECT_EQ(tail, name) << path;
    }
}

TEST(DirAccesPaths, TakesHeadsOff) {
    std::string_view path = "//a///b/c";
    EXPECT_EQ(DirAcces_CutPathHead(path), "/");
    EXPECT_EQ(DirAcces_CutPathHead(path), "a");
    EXPECT_EQ(path, "b/c");
    DirAcces_CutPathHead(path);
    EXPECT_EQ(DirAcces_CutPathHead(path), "c");
    EXPECT_EQ(DirAcces_CutPathHead(path), "");
    EXPECT_EQ(path, "");
}

TEST(DirAccesPaths, ComparesByWholeComponents) {
    EXPECT_TRUE(DirAcces_PathStartsWith("/a/b", "/a"));
    EXPECT_TRUE(DirAcces_PathStartsWith("/a/b", "/a/"));
    EXPECT_TRUE(DirAcces_PathStartsWith("/a", ""));
    EXPECT_TRUE(DirAcces_PathStartsWith("", ""));
    EXPECT_FALSE(DirAcces_PathStartsWith("/ab", "/a"));
    EXPECT_FALSE(DirAcces_PathStartsWith("/a", "/a/"));
    EXPECT_FALSE(DirAcces_PathStartsWith("a", ""));

    const struct {
        const char *path, *oldHead, *newHead, *result;
    } heads[] = {{"/a/b", "/a/", "/x/y", "/x/y/b"},
                 {"/a", "/a", "/x", "/x"},
                 {"/ab", "/a", "/x", "/ab"},
                 {"/ab", "/", "/x", "/ab"}};
    for (const auto& [path, oldHead, newHead, result] : heads) {
        std::string changed = path;
        DirAcces_ReplacePathHead(changed, oldHead, newHead);
        EXPECT_EQ(changed, result) << path;
    }

    const struct {
        const char *a, *b, *prefix, *restOfA, *restOfB;
    } pairs[] = {{"/x/y/z", "/x/w", "/x", "y/z", "w"}, {"/x", "/x", "/x", "", ""},
                 {"/x", "/xy", "/", "x", "xy"},        {"/x/y", "/x", "/x", "y", ""},
                 {"x/y", "/x", "/", "x/y", "/x"},      {"/", "/", "/", "", ""}};
    for (const auto& [a, b, prefix, restOfA, restOfB] : pairs) {
        std::string common, ownA = a, ownB = b;
        DirAcces_ExcludeCommonPathPrefix(ownA, ownB, common, ownB, ownA); // crosswise
        EXPECT_EQ(common, prefix) << a << ' ' << b;
        EXPECT_EQ(ownB, restOfA) << a << ' ' << b;
        EXPECT_EQ(ownA, restOfB) << a << ' ' << b;
    }
}

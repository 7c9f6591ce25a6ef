#include "containers/tables/StrHash.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace {

void* value(std::size_t n) {
    return reinterpret_cast<void*>(n);
}

std::string walk(StrHash* table) {
    std::string keys;
    std::string key;
    for (void* found = StrHash_GetFirst(table, key); found; found = StrHash_GetNext(table, key))
        keys += key + ' ';
    return keys;
}

std::string sorted(StrHashSortedIterator* iterator) {
    std::string keys, key;
    void* found = nullptr;
    for (bool restart = true; StrHash_SortedIterate(iterator, restart, key, found); restart = false)
        keys += key + std::to_string(reinterpret_cast<std::size_t>(found)) + ' ';
    return keys;
}

} // namespace

TEST(StrHash, AgreesWithAMapThroughGrowthAndRemovals) {
    auto table = StrHash_CreateTable(0);
    std::map<std::string, void*> expected;
    std::mt19937 random(1);
    for (std::size_t i = 1; i <= 20000; ++i) {
        const std::string key = "key " + std::to_string(random() % 5000);
        if (random() % 3 == 0) {
            StrHash_DestroyEntry(*table, key);
            expected.erase(key);
        } else {
            StrHash_PutEntry(*table, key, value(i));
            expected[key] = value(i);
        }
    }
    EXPECT_EQ(StrHash_Entries(table), expected.size());
    std::map<std::string, void*> found;
    std::string key;
    for (void* next = StrHash_GetFirst(table, key); !StrHash_AtEnd(table); next = StrHash_GetNext(table, key))
        EXPECT_TRUE(found.emplace(key, next).second);
    EXPECT_EQ(found, expected);
    for (const auto& [name, address] : expected) EXPECT_EQ(StrHash_GetEntry(table, name), address);
    EXPECT_EQ(StrHash_GetEntry(table, "absent"), nullptr);
}

TEST(StrHash, WalksInTheOrderOfItsBuckets) {
    // Lists that users see are in this order. Two buckets: the character's code modulo 2; eight after growth.
    auto table = StrHash_CreateTable(2);
    for (const char* key : {"b", "a", "d"}) StrHash_PutEntry(*table, key, value(1));
    EXPECT_EQ(walk(table), "b d a ");

    auto iterator = StrHash_CreateIterator(table);
    for (const char* key : {"c", "i"}) StrHash_PutEntry(*table, key, value(1)); // no growth below an iterator
    EXPECT_EQ(walk(table), "b d a c i ");
    StrHash_DestroyIterator(iterator); // now it is due: a and i share a bucket, as 97 and 105 differ by 8
    EXPECT_EQ(walk(table), "a i b c d ");

    // 31 * 97 + 98 = 3105, 3135, 3106 and 96354: buckets 33, 63, 34 and 34 of 64.
    table = StrHash_CreateTable(64);
    for (const char* key : {"ba", "abc", "ac", "ab"}) StrHash_PutEntry(*table, key, value(1));
    EXPECT_EQ(walk(table), "ab abc ac ba ");
}

TEST(StrHash, RemovingDuringWalksSkipsAndRepeatsNothing) {
    auto table = StrHash_CreateTable(2);
    for (const char* key : {"b", "d", "f", "h"}) StrHash_PutEntry(*table, key, value(1)); // one chain
    auto iterator = StrHash_CreateIterator(table);
    std::string key, own;
    void* found = nullptr;
    EXPECT_FALSE(StrHash_Iterate(iterator, false, key, found)); // nothing before its first restart
    ASSERT_TRUE(StrHash_Iterate(iterator, true, key, found));
    ASSERT_TRUE(StrHash_GetFirst(table, own));
    EXPECT_EQ(key + own, "bb");
    StrHash_DestroyEntry(*table, "d"); // the next one of both
    StrHash_DestroyEntry(*table, "b"); // the present one
    EXPECT_TRUE(StrHash_Iterate(iterator, false, key, found));
    EXPECT_TRUE(StrHash_GetNext(table, own));
    EXPECT_EQ(key + own, "ff");
    EXPECT_TRUE(StrHash_GetNextNoID(table));
    EXPECT_FALSE(StrHash_AtEnd(table));
    EXPECT_FALSE(StrHash_GetNext(table, own));
    EXPECT_TRUE(StrHash_AtEnd(table));
    EXPECT_EQ(own, "f"); // left as it was

    StrHash_DestroyTable(table);
    EXPECT_FALSE(StrHash_Iterate(iterator, true, key, found)); // outlives its table
}

TEST(StrHash, SortedIteratorsShowTheMomentWithoutWhatIsDestroyedLater) {
    auto table = StrHash_CreateTable(100);
    const char* const keys[] = {"pear", "", "fig", "apple"};
    for (std::size_t i = 0; i < 4; ++i) StrHash_PutEntry(*table, keys[i], value(i));
    auto iterator = StrHash_CreateSortedIterator(table, [](auto a, auto b, void*, void*) { return a <= b; });
    StrHash_PutEntry(*table, "zebra", value(9));
    StrHash_PutEntry(*table, "apple", value(9));
    EXPECT_EQ(sorted(iterator), "1 apple3 fig2 pear0 ");
    StrHash_DestroyEntry(*table, "fig");
    EXPECT_EQ(sorted(iterator), "1 apple3 pear0 ");

    StrHash_DestroyTable(table);
    EXPECT_EQ(sorted(iterator), "");
}

TEST(StrHash, TakesKeysUpToTheirNulAndNullTables) {
    auto table = StrHash_CreateTable(1);
    Text<4> full("abcd");
    StrHash_PutEntry(*table, full, value(7));
    EXPECT_EQ(StrHash_GetEntry(table, std::string_view("abcd\0ef", 7)), value(7));
    StrHash* none = nullptr;
    std::string key = "kept";
    EXPECT_EQ(StrHash_GetEntry(none, "x"), nullptr);
    EXPECT_EQ(StrHash_GetFirst(none, key), nullptr);
    EXPECT_TRUE(StrHash_AtEnd(none));
    EXPECT_EQ(StrHash_Entries(none), 0u);
    EXPECT_FALSE(StrHash_CreateIterator(none));
    EXPECT_FALSE(StrHash_CreateSortedIterator(none, StrHash_NoopSorter));
    EXPECT_EQ(key, "kept");
}

#include "base/memory/AdrHash.h"

#include "base/memory/StrHash2.h"
#include "base/numbers/SEqVec.h"

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <random>

namespace {

const void* key(std::uintptr_t number) {
    return reinterpret_cast<const void*>(number);
}

void* value(std::uintptr_t number) {
    return reinterpret_cast<void*>(number);
}

} // namespace

TEST(AdrHash, SpreadsAddresses) {
    EXPECT_EQ(AdrHash_HashCode(key(8), 8), 1u);
    EXPECT_EQ(AdrHash_HashCode(key(9), 8), 1u);
    EXPECT_EQ(AdrHash_HashCode(key(24), 8), 3u);
}

TEST(AdrHash, WalksWhileEntriesGoAndCome) {
    const void* at;
    void* found;
    EXPECT_FALSE(AdrHash_GetFirst(AdrHash_Nil(), at, found));
    Owned<AdrHash> table = AdrHash_CreateTable(16); // one bucket takes all these keys
    EXPECT_FALSE(AdrHash_GetFirst(table, at, found));
    EXPECT_EQ(found, nullptr);
    for (std::uintptr_t i = 1; i <= 4; ++i) AdrHash_PutEntry(*table, key(128 * i), value(i));

    std::string order;
    for (bool more = AdrHash_GetFirst(table, at, found); more; more = AdrHash_GetNext(table, at, found)) {
        order += std::to_string(reinterpret_cast<std::uintptr_t>(found));
        AdrHash_DestroyEntry(*table, at);
        if (order == "1") {
            AdrHash_DestroyEntry(*table, key(256)); // where the walk stands
            for (std::uintptr_t i = 5; i <= 9; ++i) AdrHash_PutEntry(*table, key(128 * i), value(i));
        }
    }
    EXPECT_EQ(order, "13456789");
    EXPECT_FALSE(AdrHash_GetFirst(table, at, found));
}

TEST(AdrHash, HoldsWhatAMapHolds) {
    std::mt19937 random(1);
    std::map<const void*, void*> map;
    Owned<AdrHash> table = AdrHash_CreateTable(3);
    for (int i = 0; i < 100'000; ++i) {
        const void* at = key(random() % 5000);
        if (random() % 3 == 0) {
            AdrHash_DestroyEntry(*table, at);
            map.erase(at);
        } else {
            void* number = value(random() + 1);
            AdrHash_PutEntry(*table, at, number);
            map[at] = number;
        }
    }
    std::size_t count = 0;
    const void* at;
    void* found;
    for (bool more = AdrHash_GetFirst(table, at, found); more; more = AdrHash_GetNext(table, at, found)) {
        EXPECT_EQ(map.at(at), found);
        EXPECT_EQ(AdrHash_GetEntry(table, at), found);
        ++count;
    }
    EXPECT_EQ(count, map.size());
    EXPECT_EQ(AdrHash_GetEntry(table, key(5001)), nullptr);
}

TEST(SEqVec, JoinsElementsLikeBytes) {
    const std::array a{1, 0, 3, 4}, b{0, 256, 3, 5};
    EXPECT_TRUE(SEqVec_IEqual2(a, b));
    EXPECT_TRUE(SEqVec_CEqual3(a, b));
    EXPECT_FALSE(SEqVec_IEqual4(a, b));
    EXPECT_FALSE(SEqVec_CEqual1(a, b));
    EXPECT_FALSE(SEqVec_IEqual(a, b, 1));
    EXPECT_TRUE(SEqVec_CEqual(a, b, 0));
}

TEST(StrHash2, ComparesTextsUpToTheirEnd) {
    EXPECT_EQ(StrHash2_StrHashCode(std::string("ab"), 100), 77u);
    EXPECT_EQ(StrHash2_StrHashCode(std::string("ab\0c", 4), 100), 77u);
    EXPECT_TRUE(StrHash2_StrkeysEqual(std::string("ab\0c", 4), std::string("ab")));

    const Owned<StrHash2> table = StrHash2_Create(32, 4, 8);
    StrHash2_StoreEntry(*table, "full", "12345678");
    StrHash2_StoreEntry(*table, "k", "first");
    StrHash2_StoreEntry(*table, "k", "second");
    std::string key, data, all;
    EXPECT_TRUE(StrHash2_GetEntry(*table, "full", data));
    EXPECT_EQ(data, "12345678");
    StrHash2_RemoveEntry(*table, "full");
    EXPECT_FALSE(StrHash2_LookupEntry(*table, "full"));
    for (bool restart = true; StrHash2_ReadEntry(*table, restart, key, data);) all += key + "=" + data;
    EXPECT_EQ(all, "k=second");
}

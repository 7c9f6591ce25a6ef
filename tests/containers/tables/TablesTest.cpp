#include "base/messages/Messages.h"
#include "containers/lists/Queues.h"
#include "containers/lists/SwitchBd.h"
#include "containers/tables/Hash.h"
#include "containers/tables/SHashTab.h"
#include "containers/tables/STables.h"

#include <gtest/gtest.h>
#include <map>
#include <string>

using namespace std::string_literals;

TEST(Hash, WalksInTheOrderOfItsBucketsAndGrowsByFour) {
    auto table = Hash_CreateTable(0);
    std::string order;
    std::uint32_t key = 0;
    const auto walk = [&] {
        order.clear();
        for (void* value = Hash_GetFirst(table, key); value; value = Hash_GetNext(table, key))
            order += std::to_string(key) + ' ';
        return order;
    };
    for (const std::uint32_t each : {3u, 9u, 2u}) Hash_PutEntry(*table, each, Hash_notNIL);
    EXPECT_EQ(walk(), "2 3 9 "); // modulo 2
    EXPECT_EQ(key, 4294967295u);
    for (const std::uint32_t each : {1u, 8u, 8u}) Hash_PutEntry(*table, each, Hash_notNIL);
    EXPECT_EQ(walk(), "8 9 1 2 3 "); // modulo 8
    EXPECT_EQ(Hash_Entries(table), 5u);
    Hash_GetFirst(table, key);
    Hash_DestroyEntry(*table, 9);
    EXPECT_EQ(Hash_GetNext(table, key), Hash_notNIL);
    EXPECT_EQ(key, 1u);
    EXPECT_EQ(Hash_GetEntry(table, 9), nullptr);
    EXPECT_EQ(Hash_GetEntry(nullptr, 9), nullptr);
}

TEST(SHashTab, CutsAndWidensSloppyKeysAndData) {
    auto table = SHashTab_Create(8, 4, 20000);
    SHashTab_SloppyTypeSize(*table);
    SHashTab_StoreEntry(*table, "key1"s, "ab"s); // both are widened
    EXPECT_TRUE(SHashTab_LookupEntry(*table, "key1\0\0\0\0"s));
    EXPECT_FALSE(SHashTab_LookupEntry(*table, "ab"s));
    std::string data = "????";
    EXPECT_TRUE(SHashTab_GetEntry(*table, "key1"s, data));
    EXPECT_EQ(data, "ab\0\0"s);
    std::string narrow = "?";
    EXPECT_TRUE(SHashTab_GetEntry(*table, "key1"s, narrow));
    EXPECT_EQ(narrow, "a");
}

TEST(SHashTab, ReportsWrongSizesAndWalks) {
    auto table = SHashTab_Create(1, 1, 4);
    ErrorLevel level;
    std::string key = "?", data = "?", walk;
    bool restart = false;
    EXPECT_FALSE(SHashTab_ReadEntry(*table, restart, key, data));
    for (const char* entry : {"d4", "a1", "b2", "e5"}) // buckets 0, 1, 2, 1
        SHashTab_StoreEntry(*table, {entry, 1}, {entry + 1, 1});
    SHashTab_RemoveEntry(*table, "b"s);
    EXPECT_EQ(Messages_ErrorCount(true), 0u);
    for (restart = true; SHashTab_ReadEntry(*table, restart, key, data);) walk += key + data;
    EXPECT_EQ(walk, "d4a1e5");
    EXPECT_EQ(SHashTab_NrOfElements(table), 3u);
    EXPECT_TRUE(SHashTab_LookupEntry(*table, "abc"s)); // raised, then cut
    EXPECT_EQ(SHashTab_shtError, SHashTabError::KeySize);
    EXPECT_EQ(Messages_ErrorCount(true), 1u);

    // Letters of either case are one key to these procedures.
    auto caseless = SHashTab_Create(1, 1, 4);
    const auto lower = [](BytesIn key) { return std::to_integer<std::size_t>(key[0]) | 0x20; };
    static const auto sameLetter = lower;
    SHashTab_OverloadHashCode(*caseless,
                              [](BytesIn k, std::size_t buckets) { return sameLetter(k) % buckets; });
    SHashTab_OverloadKeysEqual(*caseless,
                               [](BytesIn a, BytesIn b) { return sameLetter(a) == sameLetter(b); });
    SHashTab_StoreEntry(*caseless, "x"s, "1"s);
    SHashTab_StoreEntry(*caseless, "X"s, "2"s);
    EXPECT_EQ(SHashTab_NrOfElements(caseless), 1u);
}

TEST(STables, EraseWhatIsReplacedAndTheOldestFirst) {
    static std::string erased;
    char values[] = "abcd";
    auto table = STables_CreateTable([](void*& value) { erased += *static_cast<char*>(value); });
    for (std::size_t i = 0; i < 3; ++i) STables_EnterID(*table, static_cast<SIdPoolId>(i), &values[i]);
    STables_EnterID(*table, 0, &values[3]);
    EXPECT_EQ(erased, "a");
    void* found = nullptr;
    EXPECT_TRUE(STables_SearchID(*table, 0, found));
    EXPECT_EQ(found, &values[3]);
    EXPECT_EQ(STables_TraverseList(*table)->next->id, 2u);
    STables_DeleteID(*table, 2, false);
    EXPECT_FALSE(STables_SearchID(*table, 2, found));
    STables_KillTable(table);
    EXPECT_EQ(erased, "abd");
}

TEST(Queues, KeepBlocksInOrder) {
    auto queue = Queues_Create();
    for (const std::string& block : {"first"s, "2"s, "third"s}) Queues_Append(queue, block);
    EXPECT_TRUE(Queues_Contains(queue, "third"s));
    EXPECT_FALSE(Queues_Contains(queue, "thi"s));
    std::string block(2, '?');
    EXPECT_EQ(Queues_Fetch(queue, block), 2u);
    EXPECT_EQ(block, "fi");
    EXPECT_EQ(Queues_GetFirst(queue, block), 1u);
    EXPECT_EQ(Queues_GetNext(queue, block), 2u);
    EXPECT_EQ(block, "th");
    EXPECT_EQ(Queues_GetNext(queue, block), 0u);
    EXPECT_EQ(Queues_Fetch(queue, block) + Queues_Fetch(queue, block), 3u);
    EXPECT_TRUE(Queues_Empty(queue));
}

TEST(SwitchBd, DeliversToAllButTheSender) {
    static std::string heard;
    auto board = SwitchBd_Create();
    auto a = SwitchBd_CreateInlet(board,
                                  [](void* message) { heard += "a" + *static_cast<std::string*>(message); });
    auto b = SwitchBd_CreateInlet(board,
                                  [](void* message) { heard += "b" + *static_cast<std::string*>(message); });
    auto c = SwitchBd_CreateInlet(board, SwitchBd_NoMsg);
    std::string message = "1";
    SwitchBd_Message(a, &message);
    SwitchBd_Message(c, &message);
    SwitchBd_WallMessage(board, &message);
    EXPECT_EQ(heard, "b1b1a1b1a1");
    SwitchBd_Destroy(board);
    EXPECT_TRUE(board); // it has inlets
    for (auto* inlet : {&a, &b, &c}) SwitchBd_DestroyInlet(*inlet);
    SwitchBd_Destroy(board);
    EXPECT_FALSE(board);
}

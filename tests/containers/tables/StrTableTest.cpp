#include "containers/tables/StrTable.h"

#include <gtest/gtest.h>

TEST(StrTable, WalksLikeAStrHashAndCopiesItsValues) {
    StrTable<int> table(4);
    const auto hash = StrHash_CreateTable(4);
    const int* const kept = &table.put("kept", -1);
    StrHash_PutEntry(*hash, "kept", &table);
    for (int i = 0; i < 150; ++i) {
        const std::string key = "plate " + std::to_string(i * 37 % 140);
        table[key] = i;
        StrHash_PutEntry(*hash, key, &table);
        if (i % 9 == 8) {
            EXPECT_TRUE(table.erase(key));
            StrHash_DestroyEntry(*hash, key);
            continue;
        }
        std::vector<std::string> expected, walked, stepped;
        std::string name;
        for (void* at = StrHash_GetFirst(hash, name); at; at = StrHash_GetNext(hash, name))
            expected.push_back(name);
        for (const auto& entry : table) walked.push_back(entry.key);
        for (auto* entry = table.first(); entry; entry = table.after(entry->key))
            stepped.push_back(entry->key);
        ASSERT_EQ(walked, expected);
        ASSERT_EQ(stepped, expected);
    }
    EXPECT_EQ(table.find("kept"), kept);

    StrTable<int> copy = table;
    EXPECT_EQ(copy, table);
    copy["kept"] = 2;
    EXPECT_NE(copy, table);
    copy.eraseIf([](const auto& entry) { return entry.key != "kept"; });
    EXPECT_EQ(copy.size(), 1u);
}

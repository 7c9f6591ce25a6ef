#include "containers/lists/Vector.h"
#include "containers/lists/AdrVector.h"
#include "containers/lists/IntVector.h"
#include "containers/lists/StrVector.h"

#include <algorithm>
#include <cstdint>
#include <gtest/gtest.h>
#include <initializer_list>
#include <string>
#include <vector>

namespace {

Owned<IntVector> integers(std::initializer_list<std::int32_t> values) {
    auto vector = IntVector_Create(0);
    for (const std::int32_t value : values) IntVector_AddElement(vector, value);
    return vector;
}

std::vector<std::int32_t> contents(const IntVector* vector) {
    std::vector<std::int32_t> values;
    std::int32_t value = 0;
    for (std::size_t i = 0; IntVector_GetElement(vector, i, value); ++i) values.push_back(value);
    return values;
}

using Values = std::vector<std::int32_t>;

struct Item {
    int key;
    int* freed;
};

void Free(Item* item) noexcept {
    ++*item->freed;
    FreeRecord(item);
}

std::string keys(const AdrVector<Item>* vector) {
    std::string text;
    for (std::size_t i = 0; i < AdrVector_ElementCount(vector); ++i)
        text += AdrVector_ElementAt(vector, i) ? std::to_string(AdrVector_ElementAt(vector, i)->key) : "-";
    return text;
}

} // namespace

TEST(IntVector, DeletesSearchesAndSorts) {
    auto vector = integers({3, 1, 2, 3, 9, 8});
    IntVector_DeleteElementRange(vector, 4, npos);
    IntVector_DeleteElementRange(vector, 2, 1);
    IntVector_DeleteElement(vector, 4);
    EXPECT_EQ(contents(vector), (Values{3, 1, 2, 3}));
    EXPECT_EQ(IntVector_FindFirstIndex(vector, 2), 2u);
    EXPECT_EQ(IntVector_FindFirstIndex(vector, 7), npos);
    EXPECT_EQ(contents(IntVector_FindAllIndices(vector, 3)), (Values{0, 3}));
    EXPECT_FALSE(IntVector_FindAllIndices(vector, 7));
    IntVector_Sort(vector, SortOrder::Ascending);
    EXPECT_EQ(contents(vector), (Values{1, 2, 3, 3}));
    IntVector_Sort(vector, SortOrder::Descending);
    EXPECT_EQ(contents(vector), (Values{3, 3, 2, 1}));
    auto indices = integers({0, 2, -1, 9});
    IntVector_DeleteAllElements(vector, indices);
    EXPECT_EQ(contents(vector), (Values{3, 1}));
    EXPECT_TRUE(IntVector_HaveEqualElements(integers({1, 1}), integers({1, 2})));
    EXPECT_FALSE(IntVector_AreEqual(integers({1, 1}), integers({1, 2})));
    EXPECT_FALSE(IntVector_AreEqual(vector, nullptr));
}

TEST(Vector, InsertsUpToItsEnd) {
    auto vector = Vector_Create<double>(0);
    Vector_InsertElement(vector, 1, 9.0); // behind the end
    Vector_InsertElement(vector, 0, 2.0);
    Vector_InsertElement(vector, 0, 1.0);
    Vector_InsertElement(vector, 2, 3.0);
    EXPECT_EQ(vector->elements, (std::vector<double>{1, 2, 3}));
    Vector_DeleteElementRange(vector, 0, 1);
    EXPECT_EQ(vector->elements, (std::vector<double>{3}));
}

TEST(Vector, SortsSortedElementsWithoutADeepStack) {
    auto vector = Vector_Create<int>(0);
    constexpr int count = 3000;
    for (int i = 0; i < count; ++i) Vector_AddElement(vector, i);
    const auto frame = [] { return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)); };
    std::uintptr_t deepest = frame();
    const auto compare = [&](int a, int b) {
        deepest = std::min(deepest, frame());
        return a - b;
    };
    for (const SortOrder order : {SortOrder::Ascending, SortOrder::Descending, SortOrder::Ascending}) {
        Vector_Sort(vector, compare, order);
        for (int i = 0; i < count; ++i)
            ASSERT_EQ(vector->elements[static_cast<std::size_t>(i)],
                      order == SortOrder::Ascending ? i : count - 1 - i);
    }
    EXPECT_LT(frame() - deepest, 20000u);
}

TEST(Vector, LeavesEqualElementsWhereItsPartitionPutsThem) {
    auto vector = Vector_Create<std::string>(0);
    for (const char* element : {"2a", "1a", "2b", "1b", "2c"})
        Vector_AddElement(vector, std::string(element));
    Vector_Sort(
        vector, [](const std::string& a, const std::string& b) { return a[0] - b[0]; }, SortOrder::Ascending);
    EXPECT_EQ(vector->elements,
              (std::vector<std::string>{"1a", "1b", "2b", "2c", "2a"})); // worked out by hand
}

TEST(AdrVector, DestroysWhatIsDeletedReplacedOrGoesWithIt) {
    int freed = 0;
    const auto item = [&](int key) { return MakeOwned<Item>(key, &freed).release(); };
    auto vector = AdrVector_Create<Item>(2);
    for (int key = 0; key < 6; ++key) AdrVector_AddElement(vector, item(key));
    AdrVector_AddElement(vector, nullptr);
    AdrVector_ReplaceElement(vector, 0, item(7));
    AdrVector_ReplaceElement(vector, 99, nullptr);
    EXPECT_EQ(freed, 1);
    AdrVector_DeleteElementRange(vector, 1, 2);
    EXPECT_EQ(freed, 3);
    EXPECT_EQ(keys(vector), "7345-");

    auto copy = AdrVector_Copy(vector, [&](const Item* old) { return old ? item(old->key + 1) : nullptr; });
    EXPECT_EQ(keys(copy), "8456-");
    AdrVector_DeleteAllElements(copy, integers({4, 0}));
    AdrVector_Sort(
        copy, [](const Item* a, const Item* b) { return a->key - b->key; }, SortOrder::Descending);
    EXPECT_EQ(keys(copy), "654");
    EXPECT_EQ(AdrVector_FindFirstIndex(copy, 5, [](const Item* a, int key) { return a->key - key; }), 1u);
    AdrVector_Destroy(copy);
    EXPECT_EQ(freed, 7);
    vector = nullptr;
    EXPECT_EQ(freed, 11);
}

TEST(StrVector, SplitsAndJoinsLists) {
    auto vector = StrVector_SplitString(" a , b\\,c ,,", ',');
    ASSERT_EQ(StrVector_ElementCount(vector), 2u);
    EXPECT_EQ(StrVector_ElementAt(vector, 0), "a");
    EXPECT_EQ(StrVector_ElementAt(vector, 1), "b,c");
    std::string text;
    StrVector_ToString(vector, ',', text);
    EXPECT_EQ(text, "a, b\\,c");
    Text<5> cut;
    StrVector_ToCompactString(vector, ',', cut);
    EXPECT_EQ(cut, "a,b\\,");
}

TEST(StrVector, GivesOnlyWholeElements) {
    auto vector = StrVector_Create(1);
    StrVector_AddElement(vector, "0123456789");
    Text<10> small("old");
    Text<11> large;
    EXPECT_FALSE(StrVector_GetElement(vector, 0, small));
    EXPECT_TRUE(small.empty());
    EXPECT_TRUE(StrVector_GetElement(vector, 0, large));
    EXPECT_EQ(large, "0123456789");
    StrVector_AddVector(vector, vector, false);
    StrVector_AddVector(vector, vector, true);
    EXPECT_EQ(StrVector_ElementCount(vector), 2u);
    EXPECT_EQ(StrVector_FindFirstIndex(vector, "0123"), npos);
}

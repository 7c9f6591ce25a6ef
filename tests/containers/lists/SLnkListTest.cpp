#include "containers/lists/SLnkList.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

struct Node {
    Node* next = nullptr;
    int key = 0;
    char tag = ' ';
};

void Free(Node* node) noexcept {
    FreeRecord(node);
}

// A list over nodes of its own, and what a list holds.
struct List {
    explicit List(std::vector<std::pair<int, char>> items) {
        nodes.resize(items.size());
        for (std::size_t i = 0; i < items.size(); ++i) {
            nodes[i] = {nullptr, items[i].first, items[i].second};
            SLnkList_Append(first, &nodes[i]);
        }
    }
    std::vector<Node> nodes;
    Node* first = nullptr;
};

std::string text(const Node* list) {
    std::string result;
    for (; list; list = list->next) result += std::to_string(list->key) + list->tag;
    return result;
}

bool inOrder(const Node* a, const Node* b) {
    return a->key <= b->key;
}
int compare(const Node* a, const Node* b) {
    return a->key < b->key ? -1 : a->key > b->key;
}

} // namespace

TEST(SLnkList, SortsMergesAndRevertsStably) {
    List list({{2, 'a'}, {1, ' '}, {2, 'b'}, {0, ' '}});
    list.first = SLnkList_SortList(list.first, inOrder, false);
    EXPECT_EQ(text(list.first), "0 1 2a2b");
    EXPECT_EQ(text(SLnkList_SortList(
                  list.first, [](Node* a, Node* b) { return a->key > b->key; }, true)),
              "0 1 2a2b");
    List a({{1, 'a'}, {3, 'a'}}), b({{2, 'b'}, {3, 'b'}});
    Node* merged = SLnkList_MergeSortedLists(a.first, b.first, inOrder, false);
    EXPECT_EQ(text(merged), "1a2b3a3b");
    EXPECT_EQ(text(SLnkList_RevertList(merged)), "3b3a2b1a");
    EXPECT_EQ(SLnkList_SortList<Node>(nullptr, inOrder, false), nullptr);
}

TEST(SLnkList, InsertsReplacesAndRejects) {
    List list({{1, ' '}, {3, ' '}, {5, ' '}});
    Node four{nullptr, 4, ' '}, three{nullptr, 3, 'n'}, zero{nullptr, 0, ' '}, nine{nullptr, 9, ' '};
    EXPECT_EQ(SLnkList_InsertOrReplace(list.first, &four, compare, true), nullptr);
    EXPECT_EQ(SLnkList_InsertOrReject(list.first, &three, compare, true), &list.nodes[1]);
    EXPECT_EQ(text(list.first), "1 3 4 5 ");
    EXPECT_EQ(SLnkList_InsertOrReplace(list.first, &three, compare, true), &list.nodes[1]);
    EXPECT_EQ(list.nodes[1].next, nullptr);
    SLnkList_Insert(
        list.first, &nine, [](Node* a, Node* b) { return a->key > b->key; }, true);
    EXPECT_EQ(text(list.first), "1 3n4 5 9 ");
    // Any other result than -1 counts as "behind".
    EXPECT_EQ(SLnkList_InsertOrReplace(
                  list.first, &zero, [](Node*, Node*) { return -2; }, true),
              nullptr);
    EXPECT_EQ(text(list.first), "0 1 3n4 5 9 ");
    EXPECT_EQ(SLnkList_AppendOrReplace(list.first, &list.nodes[1], compare), &three);
    EXPECT_EQ(SLnkList_PrependOrReject(list.first, &three, compare), &list.nodes[1]);
    EXPECT_EQ(text(list.first), "0 1 3 4 5 9 ");
}

TEST(SLnkList, FindsAndTakesOut) {
    List list({{0, ' '}, {1, ' '}, {2, ' '}, {3, ' '}});
    Node* const nodes = list.nodes.data();
    EXPECT_EQ(SLnkList_GetPrevious(list.first, &nodes[0]), nullptr);
    EXPECT_EQ(SLnkList_GetPrevious(list.first, &nodes[2]), &nodes[1]);
    EXPECT_EQ(SLnkList_GetNthElement(list.first, 4), nullptr);
    EXPECT_EQ(SLnkList_FindAndGetIndex(list.first, &nodes[3]), 3u);
    const auto byKey = [](int key, const Node* node) { return node->key - key; };
    EXPECT_EQ(SLnkList_FindEqualInSorted(list.first, 2, byKey), &nodes[2]);
    Node* odd = SLnkList_SplitOutList(list.first, [](const Node* node) { return node->key % 2 == 1; });
    EXPECT_EQ(text(odd) + text(list.first), "1 3 0 2 ");
    SLnkList_Remove(list.first, &nodes[1]); // not in it
    SLnkList_Remove(list.first, &nodes[0]);
    SLnkList_Concat(odd, list.first);
    EXPECT_EQ(text(odd), "1 3 2 ");
    EXPECT_EQ(list.first, nullptr);
    Node* copy = SLnkList_SimpleCopy(odd);
    EXPECT_EQ(text(copy), "1 3 2 ");
    SLnkList_DestroySimpleList(copy);
    EXPECT_EQ(copy, nullptr);
}

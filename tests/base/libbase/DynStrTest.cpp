#include "std/base/libbase/DynStr.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace {

std::string Of(const Owned<DynStr>& string) {
    EXPECT_EQ(DSStr(*string)[DSLength(string)], '\0');
    return std::string(DSView(string));
}

} // namespace

TEST(DynStr, CreatesWithTheRoomAskedFor) {
    EXPECT_EQ(DSLength(nullptr), 0u);
    Owned<DynStr> string = DSCreateStr("abc");
    EXPECT_EQ(DSSize(*string), 4u);
    EXPECT_EQ(DSSize(*DSCreateStr("abc", 10)), 10u);
    string = DSCreateStrLen(std::string_view("ab\0cd", 5));
    EXPECT_EQ(DSUsed(*string), 6u);
    EXPECT_EQ(Of(string), std::string("ab\0\0\0", 5));

    Owned<DynStr> other = DSIncRef(*string);
    EXPECT_EQ(DSRefCount(*string), 2u);
    DSFree(string);
    EXPECT_FALSE(string);
    EXPECT_EQ(DSRefCount(*other), 1u);

    Owned<DynStrHeap> heap = DSCreateHeap(100, 100);
    Owned<DynStr> late = DSCreateHStr(*heap, "late");
    DSFreeHeap(heap);
    EXPECT_EQ(DSView(late), "");
}

TEST(DynStr, BuildsInPlaceAndApart) {
    Owned<DynStr> a = DSCreateStr("abcdef"), result;
    const auto in = [&](auto operation, auto... arguments) {
        Owned<DynStr> apart, same = DSCreate(a);
        operation(*a, arguments..., apart);
        operation(*same, arguments..., same);
        EXPECT_EQ(Of(apart), Of(same));
        return Of(same);
    };
    EXPECT_EQ(in(DSCopy, 6u, 5u), "");
    EXPECT_EQ(in(DSCopy, 2u, 2u), "cd");
    EXPECT_EQ(in(DSDelete, 2u, 100u), "ab");
    EXPECT_EQ(in(DSInsertStr, 6u, "xy"), "abcdefxy");
    EXPECT_EQ(in(DSReplaceStr, 1u, 2u, "12345"), "a12345def");
    EXPECT_EQ(in(DSRevert), "fedcba");
    EXPECT_EQ(in(DSToUpper), "ABCDEF");
    EXPECT_EQ(in(DSConcat3Str, "-", "="), "abcdef-=");
    EXPECT_EQ(in(DSPutLineStr, "-"), "abcdef-\n");
    DSConcat(*a, *a, a);
    EXPECT_EQ(Of(a), "abcdefabcdef");
    DSInsertStr(*a, 1, DSStr(*a) + 9, a); // a part of its own text
    EXPECT_EQ(Of(a), "adefbcdefabcdef");

    DSAssignStr(" \ta b\n", a);
    EXPECT_TRUE(DSChomp(*a, result));
    EXPECT_FALSE(DSChomp(*result, result));
    DSTrimWhite(*a, a);
    EXPECT_EQ(Of(a) + Of(result), "a b \ta b");
    EXPECT_EQ(DSPosStr(*a, "b", 1), 2u);
    EXPECT_EQ(DSCharPos(*a, 'a', 1), npos);
    EXPECT_LT(DSCmpStr(*a, "b"), 0);

    DynStrArray array;
    DSCreateArr(array, 3);
    DSAssignStr("x", array[1]);
    DSJoinStr(array, ", ", result);
    EXPECT_EQ(Of(result), ", x, ");
}

TEST(DynStr, ProgrammingErrorsEndTheProgram) {
    Owned<DynStr> a = DSCreateStr("abc"), result;
    const char* failure = "std/base/libbase/DynStr:86: Error: Assertion `FALSE' failed";
    EXPECT_DEATH(DSCopy(*a, 4, 1, result), failure);
    EXPECT_DEATH(DSInsert(*a, 1, *a, result), failure);
    EXPECT_DEATH(DSSetSize(*a, DSUsed(*a)), failure);
}

TEST(DynStr, LockedHeapsDontMoveTexts) {
    Owned<DynStrHeap> heap = DSCreateHeap(64, 64);
    Owned<DynStr> first = DSCreateHStr(*heap, "garbage"), kept = DSCreateHStr(*heap, "kept");
    const char* text = DSStr(*kept);
    DSFree(first);
    DSLockHeap(*heap);
    EXPECT_TRUE(DSRmGarbage(*heap, true, true));
    Owned<DynStr> more = DSCreateHStr(*heap, std::string(60, 'x'));
    EXPECT_EQ(DSStr(*kept), text);
    std::size_t size = 0, strings = 0;
    DSGetHeapSize(heap, size, strings);
    EXPECT_EQ(size, 128u);
    EXPECT_EQ(strings, 2u);
    DSUnlockHeap(*heap);
    EXPECT_FALSE(DSRmGarbage(*heap, true, true));
    EXPECT_LT(DSStr(*kept), text);
    EXPECT_EQ(Of(kept), "kept");
}

// A heap so small that it is compacted all the time, against std::string.
TEST(DynStr, AMillionChangesInATinyHeap) {
    Owned<DynStrHeap> heap = DSCreateHeap(300, 50);
    constexpr std::size_t count = 8;
    Owned<DynStr> strings[count];
    std::string mirrors[count];
    for (Owned<DynStr>& string : strings) string = DSCreateHStr(*heap, "");
    std::mt19937 random(1);
    const auto below = [&](std::size_t limit) { return random() % limit; };
    for (int step = 0; step < 1000000; ++step) {
        const std::size_t a = below(count), b = below(count), r = below(count);
        const std::size_t at = below(mirrors[a].size() + 1), length = below(20);
        const std::size_t inB = below(mirrors[b].size() + 1);
        const std::string &first = mirrors[a], &second = mirrors[b];
        std::string expected;
        switch (below(12)) {
        case 0:
            expected = first + second;
            DSConcat(*strings[a], *strings[b], strings[r]);
            break;
        case 1:
            expected = first + second.substr(inB);
            DSConcatStr(*strings[a], DSStr(*strings[b]) + inB, strings[r]);
            break;
        case 2:
            expected = second.substr(inB);
            DSAssignStr(DSStr(*strings[b]) + inB, strings[r]);
            break;
        case 3:
            expected = first.substr(at, length);
            DSCopy(*strings[a], at, length, strings[r]);
            break;
        case 4:
            expected = std::string(first).erase(at, length);
            DSDelete(*strings[a], at, length, strings[r]);
            break;
        case 5:
            expected = std::string(first).replace(at, length, second.substr(inB));
            DSReplaceStr(*strings[a], at, length, DSStr(*strings[b]) + inB, strings[r]);
            break;
        case 6:
            if (a == b) continue;
            expected = std::string(first).insert(at, second);
            DSInsert(*strings[a], at, *strings[b], strings[r]);
            break;
        case 7:
            expected = first + "-" + second;
            DSConcat3(*strings[a], "-", *strings[b], strings[r]);
            break;
        case 8:
            expected = first + 'x';
            DSConcatChar(*strings[a], 'x', strings[r]);
            break;
        case 9: // a new string in place of the old one
            expected = second.substr(inB);
            strings[r] = DSCreateHStr(*heap, DSStr(*strings[b]) + inB, length);
            break;
        case 10:
            expected = std::string(first.rbegin(), first.rend());
            DSRevert(*strings[a], strings[r]);
            break;
        default:
            DSRmGarbage(*heap, below(2) != 0, below(2) != 0);
            continue;
        }
        mirrors[r] = expected;
        for (std::size_t i = 0; i < count; ++i) {
            ASSERT_EQ(DSView(strings[i]), mirrors[i]) << "step " << step;
            if (mirrors[i].size() > 60) {
                mirrors[i].clear();
                DSAssignStr("", strings[i]);
            }
        }
    }
}

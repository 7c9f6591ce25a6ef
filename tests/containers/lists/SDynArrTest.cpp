#include "containers/lists/SDynArr.h"
#include "base/files/FileIO.h"
#include "base/messages/Messages.h"

#include <array>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <vector>

namespace {

std::vector<std::uint32_t> slots(SDynArr* array) {
    std::vector<std::uint32_t> used;
    std::uint32_t slot = 0;
    for (bool restart = true; SDynArr_Traverse(array, restart, slot); restart = false) used.push_back(slot);
    return used;
}

Owned<SDynArr> load(const std::string& bytes) {
    std::ofstream("array", std::ios::binary) << bytes;
    FileIO_Guard file(FileIO_Open("array", FileAccessMode::Read));
    return SDynArr_LoadDynArr(file);
}

} // namespace

TEST(SDynArr, UsesTheLowestFreedSlotAgain) {
    auto array = SDynArr_CreateArray(4);
    const std::array<char, 4> element{'a', 'b', 'c', 'd'};
    for (std::uint32_t i = 0; i < 10; ++i) EXPECT_EQ(SDynArr_InsertElement(array, element), i);
    SDynArr_PutMem(*array, 5);
    SDynArr_PutMem(*array, 2);
    EXPECT_EQ(slots(array), (std::vector<std::uint32_t>{0, 1, 3, 4, 6, 7, 8, 9}));
    EXPECT_EQ(SDynArr_GetMem(array), 2u);
    EXPECT_EQ(SDynArr_GetMem(array), 5u);
    EXPECT_EQ(SDynArr_GetMem(array), 10u);
    EXPECT_EQ(SDynArr_HighPlusOne(*array), 11u);
}

TEST(SDynArr, RaisesWhatItRefuses) {
    ErrorLevel level;
    EXPECT_TRUE(SDynArr_CreateArray(508));
    EXPECT_EQ(Messages_ErrorCount(true), 0u);
    EXPECT_FALSE(SDynArr_CreateArray(509));
    EXPECT_EQ(Messages_ErrorCount(true), 1u);
    auto array = SDynArr_CreateArray(1);
    std::string element = "x";
    for (std::size_t i = 0; i < SDynArr_maxSlots; ++i)
        ASSERT_NE(SDynArr_InsertElement(array, element), SDynArr_noSlot);
    EXPECT_EQ(SDynArr_InsertElement(array, element), SDynArr_noSlot);
    SDynArr_GetElement(*array, SDynArr_maxSlots, element);
    EXPECT_EQ(Messages_ErrorCount(true), 3u);
    EXPECT_EQ(element, "x");
}

TEST(SDynArr, IsStoredWithItsFreedSlotsAndRefusesOtherFiles) {
    auto array = SDynArr_CreateArray(36);
    for (int i = 0; i < 130; ++i)
        SDynArr_InsertElement(array, std::string(36, static_cast<char>('0' + i % 10)));
    SDynArr_PutMem(*array, 129);
    SDynArr_PutMem(*array, 7);
    {
        FileIO_Guard file(FileIO_Create("array", FileAccessMode::Write));
        SDynArr_SaveDynArr(file, *array);
    }
    std::ifstream file("array", std::ios::binary);
    const std::string stored{std::istreambuf_iterator<char>(file), {}};
    ASSERT_EQ(stored.size(), 1056u + 2 * 4608);
    const std::string header("\x24\0\0\0\0\x12\0\0\x82\0\0\0\x07\0\0\0", 16);
    EXPECT_EQ(stored.substr(0, 16), header);
    EXPECT_EQ(stored.substr(1056 + 7 * 36, 4), std::string("\x81\0\0\0", 4)); // the next freed one
    EXPECT_EQ(stored.substr(1056 + 129 * 36, 4), std::string("\x82\0\0\0", 4));

    auto loaded = load(stored);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(slots(loaded), slots(array));
    std::string element(36, '?');
    SDynArr_GetElement(*loaded, 128, element);
    EXPECT_EQ(element, std::string(36, '8'));

    const auto changed = [&](std::size_t at, char value) {
        std::string bytes = stored;
        bytes[at] = value;
        return bytes;
    };
    EXPECT_FALSE(load(""));
    EXPECT_FALSE(load(stored.substr(0, stored.size() - 1)));
    EXPECT_FALSE(load(changed(0, 0)));             // element size
    EXPECT_FALSE(load(changed(5, 1)));             // block size
    EXPECT_FALSE(load(changed(9, 0x41)));          // more slots than there can be
    EXPECT_FALSE(load(changed(1056 + 7 * 36, 7))); // a freed slot that points to itself
}

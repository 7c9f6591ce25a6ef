#include "image/storage/SACache.h"

#include "image/storage/MemManag.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <string>

namespace {

// Write calls of this process so far.
int Writes() {
    std::ifstream file("/proc/self/io");
    std::string name;
    int value = 0;
    while (file >> name >> value) {
        if (name == "syscw:") return value;
    }
    ADD_FAILURE() << "the kernel doesn't count them";
    return 0;
}

void Put(SACacheFile& file, std::size_t page, std::uint8_t value) {
    std::memset(SACache_AccessPage(file, page, SACacheUse::Write), value, 6144);
}
int Get(SACacheFile& file, std::size_t page) {
    return SACache_AccessPage(file, page, SACacheUse::Read)[6143];
}

} // namespace

TEST(PageCache, WritesNeighboursTogether) {
    FileIO file = FileIO_Create("pages", FileAccessMode::ReadWrite);
    SACache_CreateCache(6144, 50);
    auto pages = SACache_CacheFile(file, 100, SACachePages::Undefined, 1000);
    const auto writesFor = [&](std::initializer_list<std::size_t> changed) {
        for (const std::size_t page : changed) Put(*pages, page, static_cast<std::uint8_t>(page));
        const int before = Writes();
        SACache_FlushCache(*pages);
        return Writes() - before;
    };
    writesFor({1}); // the sanitizers write, too, when they see a place for the first time
    EXPECT_EQ(writesFor({7, 5, 6}), 1);
    EXPECT_EQ(writesFor({7, 5}), 2);
    EXPECT_EQ(writesFor({20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30}), 2);
    EXPECT_EQ(writesFor({}), 0);
    Put(*pages, 40, 40);
    Put(*pages, 50, 50);
    SACache_PartialFlush(*pages, 41, 50);
    EXPECT_EQ(std::filesystem::file_size("pages"), 1000u + 51 * 6144);
    pages = nullptr; // without page 40
    pages = SACache_CacheFile(file, 100, SACachePages::OnDisk, 1000);
    for (const std::size_t page : {5, 6, 7, 20, 30, 50}) EXPECT_EQ(Get(*pages, page), static_cast<int>(page));
    EXPECT_EQ(Get(*pages, 40), 0);
    EXPECT_EQ(SACache_Error(*pages), ioNone);
    EXPECT_EQ(Get(*pages, 51), 0); // behind the end
    EXPECT_EQ(SACache_Error(*pages), ioEndOfFile);
}

TEST(PageCache, GivesUpTheOldestPage) {
    FileIO first = FileIO_Create("first", FileAccessMode::ReadWrite),
           second = FileIO_Create("second", FileAccessMode::ReadWrite);
    SACache_CreateCache(6144, 3);
    auto a = SACache_CacheFile(first, 9, SACachePages::Undefined, 0),
         b = SACache_CacheFile(second, 9, SACachePages::Undefined, 0);
    EXPECT_TRUE(SACache_PageUndefined(*a, 0));
    for (const std::size_t page : {0, 1, 2}) Put(*a, page, 10);
    EXPECT_EQ(Get(*a, 0), 10);
    Put(*b, 0, 20); // in place of page 1
    EXPECT_TRUE(SACache_PageInMem(*a, 0));
    EXPECT_FALSE(SACache_PageInMem(*a, 1));
    EXPECT_FALSE(SACache_PageUndefined(*a, 1));
    EXPECT_TRUE(SACache_PageInMem(*a, 2));
    EXPECT_EQ(Get(*a, 1), 10);

    SACache_FlushPages(*a);
    EXPECT_FALSE(SACache_PageInMem(*a, 0));
    EXPECT_TRUE(SACache_PageUndefined(*a, 3));
    Put(*b, 1, 21);
    Put(*b, 2, 22);
    EXPECT_TRUE(SACache_PageInMem(*b, 0)); // free places came first
    for (const std::size_t page : {0, 1, 2}) EXPECT_EQ(Get(*a, page), 10);
    a = nullptr;
    for (const std::size_t page : {0, 1, 2}) EXPECT_EQ(Get(*b, page), static_cast<int>(20 + page));
}

// The failure belongs to the file that lost the page, not to the one that needed its place.
TEST(PageCache, RemembersLostPages) {
    FileIO full = FileIO_Open("/dev/full", FileAccessMode::ReadWrite),
           file = FileIO_Create("file", FileAccessMode::ReadWrite);
    SACache_CreateCache(6144, 1);
    auto lost = SACache_CacheFile(full, 9, SACachePages::Undefined, 0),
         kept = SACache_CacheFile(file, 9, SACachePages::Undefined, 0);
    Put(*lost, 0, 1);
    EXPECT_EQ(SACache_Error(*lost), ioNone);
    Put(*kept, 0, 2);
    EXPECT_EQ(SACache_Error(*lost), ioNoSpace);
    EXPECT_EQ(SACache_Error(*kept), ioNone);
}

TEST(MemoryBudget, IsShared) {
    const auto shares = [] {
        return std::to_string(MemManag_GetMemSize("SQIF")) + " " +
               std::to_string(MemManag_GetMemSize("SISCache")) + " " +
               std::to_string(MemManag_GetMemSize("nobody"));
    };
    MemManag_AnnounceMemDesire("SQIF", MemManagWeight::High);
    MemManag_AnnounceMemDesire("SISCache", MemManagWeight::Low);
    MemManag_AnnounceMemDesire("SISCache", MemManagWeight::High); // too late
    EXPECT_EQ(shares(), "300 100 1");
}

TEST(MemoryBudget, ComesFromTheEnvironment) {
    setenv("PHYSMEM", "  2048MB", 1);
    MemManag_AnnounceMemDesire("one", MemManagWeight::High);
    MemManag_AnnounceMemDesire("other", MemManagWeight::High);
    EXPECT_EQ(MemManag_GetMemSize("one"), 1024u);
}

#include "image/storage/SBlckFil.h"

#include "base/messages/Messages.h"
#include "support/Files.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <signal.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace {

std::string Read(SBlckFil& file, std::int32_t block) {
    std::string data(SBlckFil_GetBlockSize(file, block), '\0');
    data.resize(SBlckFil_ReadBlock(file, block, data));
    return data;
}

std::uint32_t Stored(const char* name, std::streamoff at) { // a number of the header
    unsigned char bytes[4] = {};
    std::ifstream file(name, std::ios::binary);
    file.seekg(at).read(reinterpret_cast<char*>(bytes), sizeof bytes);
    return LoadNumber<std::uint32_t>(bytes, ByteOrder::BigEndian);
}

} // namespace

// Blocks of all sizes written, emptied, exchanged and read again, with the file closed now and then.
TEST(SBlckFil, KeepsEveryBlock) {
    for (const auto offsets : {SBlckFilOffsets::Bits32, SBlckFilOffsets::Bits64}) {
        std::mt19937 random(5);
        std::map<std::int32_t, std::string> expected;
        auto file = SBlckFil_Create("blocks", 10, offsets);
        SBlckFil_WriteHeader(*file, std::string("header"));
        std::uintmax_t longest = 0;
        for (int step = 0; step < 3000; ++step) {
            const auto block = static_cast<std::int32_t>(random() % 200),
                       other = static_cast<std::int32_t>(random() % 200);
            std::string data(random() % 4 == 0 ? 0 : random() % 5000, static_cast<char>('a' + random() % 26));
            if (random() % 2) std::ranges::generate(data, [&] { return static_cast<char>(random()); });
            SBlckFil_WriteBlock(*file, block, data,
                                random() % 2 ? SBlckFilCoding::Raw : SBlckFilCoding::Compressed);
            expected[block] = data;
            if (random() % 5 == 0) {
                SBlckFil_SwapBlocks(*file, block, other);
                std::swap(expected[block], expected[other]);
            }
            ASSERT_EQ(Read(*file, other), expected[other]) << step;
            if (step % 500 != 499) continue;
            SBlckFil_Close(file);
            ASSERT_EQ(SBlckFil_error, SBlckFilError::None);
            longest = std::max(longest, std::filesystem::file_size("blocks"));
            file = SBlckFil_Open("blocks", FileAccessMode::ReadWrite);
            SBlckFil_SwapBlocks(*file, 0, 1);
            std::swap(expected[0], expected[1]);
            for (const auto& [number, bytes] : expected) ASSERT_EQ(Read(*file, number), bytes);
        }
        char header[20];
        EXPECT_EQ(SBlckFil_ReadHeader(*file, header), 10u);
        EXPECT_EQ(std::string(header, 10), std::string("header\0\0\0\0", 10));
        EXPECT_LT(longest, 2'000'000u); // freed space is used again
    }
}

// The file as it is at any moment is what a program that ends then leaves.
TEST(SBlckFil, KeepsItsOldBlocksUntilTheClose) {
    using Blocks = std::map<std::int32_t, std::string>;
    const auto check = [](const char* name, const Blocks& wanted, const std::string& wantedHeader) {
        const auto file = SBlckFil_Open(name, FileAccessMode::Read);
        for (const auto& [number, bytes] : wanted) ASSERT_EQ(Read(*file, number), bytes);
        std::string header(10, '\0');
        SBlckFil_ReadHeader(*file, header);
        ASSERT_EQ(header, wantedHeader);
    };
    for (const auto offsets : {SBlckFilOffsets::Bits32, SBlckFilOffsets::Bits64}) {
        std::mt19937 random(7);
        Blocks blocks, older;
        std::string header(10, 'a'), olderHeader = header;
        auto file = SBlckFil_Create("blocks", header.size(), offsets);
        SBlckFil_WriteHeader(*file, header);
        for (int step = 0; step < 300; ++step) {
            if (step % 100 == 0) {
                SBlckFil_Close(file);
                ASSERT_EQ(SBlckFil_error, SBlckFilError::None);
                ASSERT_NO_FATAL_FAILURE(check("blocks", blocks, header));
                older = blocks;
                olderHeader = header;
                file = SBlckFil_Open("blocks", FileAccessMode::ReadWrite);
            }
            const auto block = static_cast<std::int32_t>(random() % 20),
                       other = static_cast<std::int32_t>(random() % 20);
            std::string data(random() % 3 * 500, '\0'); // often as long as before
            std::ranges::generate(data, [&] { return static_cast<char>(random() % 16); });
            SBlckFil_WriteBlock(*file, block, data,
                                random() % 2 ? SBlckFilCoding::Raw : SBlckFilCoding::Compressed);
            blocks[block] = data;
            SBlckFil_SwapBlocks(*file, block, other);
            std::swap(blocks[block], blocks[other]);
            header[0] = static_cast<char>(step);
            SBlckFil_WriteHeader(*file, header);
            std::filesystem::copy_file("blocks", "left", std::filesystem::copy_options::overwrite_existing);
            ASSERT_NO_FATAL_FAILURE(check("left", older, olderHeader)) << step;
        }
        EXPECT_LT(std::filesystem::file_size("blocks"), 60'000u); // freed space is used again
    }
}

TEST(SBlckFil, KeepsWhatAFullDiskHasNoRoomFor) {
    if (!MountSmallDisk("disk", "size=1m")) GTEST_SKIP() << "no disk can be mounted";
    auto file = SBlckFil_Create("disk/blocks", 0, SBlckFilOffsets::Bits32);
    std::vector<std::string> blocks(8, std::string(70'000, 'a'));
    for (std::int32_t i = 0; i < 8; ++i) SBlckFil_WriteBlock(*file, i, blocks[i], SBlckFilCoding::Raw);
    SBlckFil_Close(file);
    file = SBlckFil_Open("disk/blocks", FileAccessMode::ReadWrite);
    int lost = 0;
    for (std::int32_t i = 0; i < 16; ++i) { // each twice: the second time it has moved
        const ErrorLevel level;
        const std::string data(70'000 + 8'000 * i, 'b');
        SBlckFil_WriteBlock(*file, i % 8, data, SBlckFilCoding::Raw);
        SBlckFil_error == SBlckFilError::None ? blocks[i % 8] = data : (++lost, "");
    }
    EXPECT_GT(lost, 8);
    EXPECT_LT(lost, 16);
    SBlckFil_Close(file);
    ASSERT_EQ(SBlckFil_error, SBlckFilError::None);
    file = SBlckFil_Open("disk/blocks", FileAccessMode::Read);
    for (std::int32_t i = 0; i < 8; ++i) EXPECT_EQ(Read(*file, i), blocks[i]);
}

TEST(SBlckFil, StoresWhatReadersExpect) {
    auto file = SBlckFil_Create("blocks", 64, SBlckFilOffsets::Bits32);
    SBlckFil_Close(file);
    EXPECT_EQ(std::filesystem::file_size("blocks"), 32u); // the caller's header isn't written
    EXPECT_EQ(Stored("blocks", 24), 96u);

    file = SBlckFil_Create("blocks", 64, SBlckFilOffsets::Bits32);
    const std::string zeros(4096, '\0');
    SBlckFil_WriteBlock(*file, 5, {zeros.data(), 31}, SBlckFilCoding::Compressed); // too small for it
    EXPECT_EQ(SBlckFil_GetBlockSize(*file, 2), 0u);
    EXPECT_EQ(SBlckFil_GetBlockSize(*file, -1), 0u);
    SBlckFil_Close(file);
    EXPECT_EQ(Stored("blocks", 4), 1u);
    EXPECT_EQ(Stored("blocks", 8), 96u + 31);
    EXPECT_EQ(Stored("blocks", 96 + 31), 6u); // blocks

    file = SBlckFil_Open("blocks", FileAccessMode::ReadWrite);
    SBlckFil_WriteBlock(*file, 0, zeros, SBlckFilCoding::Compressed);
    EXPECT_EQ(SBlckFil_GetBlockSize(*file, 0), 4096u);
    std::string part(10, 'x');
    EXPECT_EQ(SBlckFil_ReadBlock(*file, 0, part), 10u);
    EXPECT_EQ(part, std::string(10, '\0'));
    SBlckFil_Close(file);
    EXPECT_EQ(Stored("blocks", 4), 2u);

    const ErrorLevel level;
    file = SBlckFil_Open("blocks", FileAccessMode::Read);
    SBlckFil_WriteBlock(*file, 0, zeros, SBlckFilCoding::Raw);
    EXPECT_EQ(SBlckFil_error, SBlckFilError::ReadOnly);
    SBlckFil_Close(file);
    EXPECT_EQ(SBlckFil_error, SBlckFilError::None);
}

// Damaged packed data may unpack to as many bytes as were there: their checksum has to be reached.
TEST(SBlckFil, TakesNoDamagedBlockForAGoodOne) {
    const ErrorLevel level;
    std::mt19937 random(7);
    std::string row(3000, ' ');
    for (std::size_t i = 1; i < row.size(); ++i)
        row[i] = random() % 8 ? row[i - 1] : static_cast<char>(random());
    auto file = SBlckFil_Create("blocks", 0, SBlckFilOffsets::Bits32);
    SBlckFil_WriteBlock(*file, 0, row, SBlckFilCoding::Compressed);
    SBlckFil_Close(file);
    const std::string whole = ReadFile("blocks");
    constexpr std::size_t start = 32; // behind the header; the tables follow
    const std::size_t size = Stored("blocks", 8) - start;
    for (int i = 0; i < 300; ++i) {
        std::string damaged = whole;
        damaged[start + random() % size] ^= static_cast<char>(1 << random() % 8);
        WriteFile("blocks", damaged);
        file = SBlckFil_Open("blocks", FileAccessMode::Read);
        const std::string read = Read(*file, 0);
        EXPECT_TRUE(read.empty() || read == row) << i;
    }
}

// It can't keep its old blocks, too.
TEST(SBlckFil, ChangesAFileWithoutRoomBelowFourGigabytes) {
    auto file = SBlckFil_Create("blocks", 0, SBlckFilOffsets::Bits32);
    SBlckFil_WriteBlock(*file, 0, std::string(100, 'x'), SBlckFilCoding::Raw);
    SBlckFil_Close(file);
    std::filesystem::resize_file("blocks", 4294967294); // nearly all hole
    std::fstream("blocks", std::ios::in | std::ios::out | std::ios::binary)
        .seekp(24)
        .write("\xFF\xFF\xFF\xFE", 4);
    file = SBlckFil_Open("blocks", FileAccessMode::ReadWrite);
    SBlckFil_WriteBlock(*file, 0, std::string(100, 'y'), SBlckFilCoding::Raw);
    SBlckFil_Close(file);
    ASSERT_EQ(SBlckFil_error, SBlckFilError::None);
    file = SBlckFil_Open("blocks", FileAccessMode::Read);
    EXPECT_EQ(Read(*file, 0), std::string(100, 'y'));
}

// Free space of more than 2 GB can't be one entry of the table. The file is nearly all hole.
TEST(SBlckFil, FreesMoreThanTwoGigabytes) {
    auto file = SBlckFil_Create("blocks", 0, SBlckFilOffsets::Bits32);
    for (std::int32_t block = 0; block < 4; ++block)
        SBlckFil_WriteBlock(*file, block, std::string(100, 'x'), SBlckFilCoding::Raw);
    SBlckFil_Close(file);

    constexpr std::uint32_t gigabyte = 1 << 30, start = 32;
    std::fstream edit("blocks", std::ios::in | std::ios::out | std::ios::binary);
    const auto put = [&](std::streamoff at, std::uint32_t number) {
        char bytes[4];
        StoreNumber(bytes, number, ByteOrder::BigEndian);
        edit.seekp(at).write(bytes, sizeof bytes);
    };
    const std::uint32_t table = Stored("blocks", 8), end = start + 3 * gigabyte + 100;
    for (std::uint32_t block = 0; block < 4; ++block) {
        put(table + 4 + block * 8, start + block * gigabyte);
        put(table + 8 + block * 8, block < 3 ? gigabyte : 100);
    }
    // The tables move behind the blocks.
    std::string tables(Stored("blocks", 24) - table, '\0');
    edit.seekg(table).read(tables.data(), static_cast<std::streamsize>(tables.size()));
    edit.clear(); // the last entry is only reserved
    edit.seekp(end).write(tables.data(), static_cast<std::streamsize>(tables.size()));
    put(16, Stored("blocks", 16) - table + end);
    put(24, end + static_cast<std::uint32_t>(tables.size()));
    put(8, end);
    edit.close();

    file = SBlckFil_Open("blocks", FileAccessMode::ReadWrite);
    for (std::int32_t block = 0; block < 3; ++block) {
        SBlckFil_EmptyBlock(*file, block);
        ASSERT_EQ(SBlckFil_error, SBlckFilError::None);
    }
    SBlckFil_WriteBlock(*file, 0, std::string("again"), SBlckFilCoding::Raw);
    SBlckFil_Close(file);
    EXPECT_EQ(SBlckFil_error, SBlckFilError::None);
    EXPECT_EQ(Stored("blocks", 4), 3u); // more than 2 GB
    file = SBlckFil_Open("blocks", FileAccessMode::Read);
    EXPECT_EQ(Read(*file, 0), "again");
    EXPECT_EQ(SBlckFil_GetBlockSize(*file, 3), 100u);
}

TEST(SBlckFil, IsChangedByOneHandleAtATime) {
    auto file = SBlckFil_Create("blocks", 0, SBlckFilOffsets::Bits32);
    const std::string first(100, 'a'), second(200, 'b');
    const auto refuse = [](Owned<SBlckFil> other) {
        EXPECT_FALSE(other);
        std::string reason, reasons;
        while (Messages_ErrorReason(reason)) reasons += reason;
        EXPECT_NE(reasons.find("Somebody else is changing it."), std::string::npos) << reasons;
    };
    const ErrorLevel level;
    for (const std::string& data : {first, second}) {
        refuse(SBlckFil_Open("blocks", FileAccessMode::ReadWrite));
        refuse(SBlckFil_Create("blocks", 0, SBlckFilOffsets::Bits32));
        SBlckFil_WriteBlock(*file, 0, data, SBlckFilCoding::Raw);
        if (data == second) EXPECT_EQ(Read(*SBlckFil_Open("blocks", FileAccessMode::Read), 0), first);
        const int child = fork(); // has the file, too
        if (child == 0) pause();
        SBlckFil_Close(file);
        const FileIO_Guard own(FileIO_Open("blocks", FileAccessMode::ReadWrite));
        FileIO_Lock(own); // some programs do, before they change it
        file = SBlckFil_Open("blocks", FileAccessMode::ReadWrite);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        ASSERT_TRUE(file);
        EXPECT_EQ(Read(*file, 0), data);
    }
}

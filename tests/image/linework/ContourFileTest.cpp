#include "image/linework/SCNT.h"

#include "base/Bytes.h"
#include "base/messages/Messages.h"
#include "support/HighResolution.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

namespace {

constexpr int directory = 1024 + 8192 * 128;

std::string BytesAt(int position, std::size_t count) {
    std::string bytes(count, 0);
    std::ifstream("a.cnt").seekg(position).read(bytes.data(), std::ssize(bytes));
    return bytes;
}

std::vector<int> NumbersAt(int position, std::size_t count) {
    const std::string bytes = BytesAt(position, 4 * count);
    std::vector<int> numbers;
    for (std::size_t i = 0; i < count; ++i)
        numbers.push_back(LoadNumber<int>(&bytes[4 * i], ByteOrder::BigEndian));
    return numbers;
}

void Patch(int position, const std::string& bytes) {
    std::fstream("a.cnt").seekp(position) << bytes;
}

std::string Numbers(std::initializer_list<int> numbers) {
    std::string bytes;
    for (const int number : numbers)
        StoreNumber(&bytes.append(4, 0)[bytes.size() - 4], number, ByteOrder::BigEndian);
    return bytes;
}

HRLine Read(SCNT* file, int x, int y, int count) {
    const auto scan = ShrScan_Create(count, y % 2 == 0);
    SCNT_GetScan(file, x, y, count, *scan);
    return HRLineOf(*scan);
}

} // namespace

TEST(ContourFile, LinesRewrittenAtRandomEqualAnArray) {
    constexpr int width = 60000, lines = 4;
    std::mt19937 random(1);
    std::vector<HRLine> image(lines, HRLine(width, 0));
    auto file = SCNT_Create("a.qif", width, lines, 4, 100, 50.5);
    const auto lut = ShrScan_Create(1, false);
    lut->lut[19] = {1, 2, 3};
    SCNT_SetLUT(file, 20, lut->lut);
    for (int round = 1; round <= 48; ++round) {
        const int y = int(random() % lines), x = round % 5 ? int(random() % width) : 0;
        const int count = round % 5 ? 1 + int(random() % (width - x)) : width;
        const HRLine part = RandomHRLine(random, count, std::size_t{40} << round % 7);
        SCNT_PutScan(file, x, y, count, *HRScanOf(part, round % 2));
        std::ranges::copy(part, image[y].begin() + x);
        if (round % 16 != 0) continue;
        SCNT_Close(file);
        file = SCNT_Open("a.cnt");
        ASSERT_TRUE(file);
        for (int line = 0; line < lines; ++line) ASSERT_TRUE(Read(file, 0, line, width) == image[line]);
    }
    HRLine edge(image[2].end() - 4, image[2].end());
    edge.resize(7, 0);
    EXPECT_TRUE(Read(file, width - 4, 2, 7) == edge);
    EXPECT_TRUE(Read(file, -2, 3, 3) == (HRLine{0, 0, image[3][0]}));
    EXPECT_TRUE(Read(file, 0, lines, 3) == HRLine(3, 0));
    EXPECT_EQ(SCNT_LinesCMy(file), 50.5);
    const auto scan = ShrScan_Create(1, false);
    SCNT_GetScan(file, 0, 0, 1, *scan);
    EXPECT_EQ(scan->lut[19], lut->lut[19]);
}

TEST(ContourFile, ReusesTheSlotsOfLinesThatHaveGrown) {
    SCNT_Create("a", 60000, 2, 4, 120, 60); // a line takes 1196 bytes
    const int data = directory + 16;
    char header[209];
    std::snprintf(header, sizeof header, "%16d%16d%16d%16d%16d%32.16f%32.16f%16d%16d%16d%16d", 969429641, 3,
                  60000, 2, 4, 120.0, 60.0, 8, 1024, 1, data + 4096);
    EXPECT_EQ(BytesAt(0, 1024), header + std::string(816, ' '));
    EXPECT_EQ(NumbersAt(directory, 4), (std::vector{-(data + 2048), 2048, -data, 2048}));
    EXPECT_EQ(NumbersAt(data, 4), (std::vector{60000, 236, 0, 0}));
}

TEST(ContourFile, ReadsOldBitmapsAndRefusesDamage) {
    SCNT_Create("a", 3, 1, 1, 120, 120);
    const int data = directory + 8;
    Patch(directory, Numbers({data, 1024, 3, 2, 1, 0}) + "\2\1" + Numbers({7, 8192, 1, 2}) +
                         std::string("\0\5*", 3) + std::string(127, 0));
    auto file = SCNT_Open("a");
    EXPECT_TRUE(Read(file, 0, 0, 3) == (HRLine{7, 7, ShrScanBitmapPixel{0x200000001, 5, 0, {'*'}}}));

    ErrorLevel level;
    Patch(data + 22, Numbers({8193}));
    EXPECT_TRUE(Read(file, 0, 0, 3).empty());
    EXPECT_EQ(SCNT_error, SCNTError::LineTooShort);
    for (const int digit : {15, 31, 159}) { // magic, version, sub-pixels
        const std::string before = BytesAt(digit, 1);
        Patch(digit, "4");
        EXPECT_FALSE(SCNT_Open("a")) << digit;
        Patch(digit, before);
    }
}

TEST(ContourFile, IsReadWhereNobodyMayWrite) {
    if (!MountSmallDisk("files", "size=4m")) GTEST_SKIP() << "no disk can be mounted";
    SCNT_Create("files/a", 3, 1, 1, 120, 120);
    ASSERT_EQ(mount("none", "files", nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
    auto file = SCNT_Open("files/a");
    EXPECT_TRUE(Read(file, 0, 0, 3) == HRLine(3, 0));
    SCNT_Close(file);

    const ErrorLevel level;
    file = SCNT_Open("files/a");
    SCNT_PutScan(file, 0, 0, 3, *HRScanOf({1, 2, 3}));
    EXPECT_EQ(SCNT_error, SCNTError::CannotWrite);
    EXPECT_TRUE(Read(file, 0, 0, 3) == HRLine(3, 0));
    SCNT_Close(file);
    EXPECT_EQ(SCNT_error, SCNTError::CannotWrite);
}

TEST(ContourFile, TellsOfAFullDiskAndOfTwoGigabytes) {
    std::mt19937 random(1);
    const auto busy = HRScanOf(RandomHRLine(random, 30000));
    setenv("QL_CNT_NOFREELIST", "1", 1);
    SCNT_Create("a", 30000, 1, 1, 120, 120);
    Patch(192, "      2147480000"); // the end of the slots
    ErrorLevel level;
    auto file = SCNT_Open("a");
    SCNT_PutScan(file, 0, 0, 30000, *busy);
    EXPECT_EQ(SCNT_error, SCNTError::CannotWrite);
    EXPECT_TRUE(Read(file, 0, 0, 30000) == HRLine(30000, 0));
    EXPECT_FALSE(SCNT_Create("b", 10, 3000000, 1, 120, 120));
    EXPECT_EQ(SCNT_error, SCNTError::CannotWrite);

    if (!MountSmallDisk("disk", "size=1100k")) GTEST_SKIP() << "no disk can be mounted";
    file = SCNT_Create("disk/a", 30000, 1, 1, 120, 120);
    ASSERT_TRUE(file);
    SCNT_PutScan(file, 0, 0, 30000, *busy);
    EXPECT_EQ(SCNT_error, SCNTError::CannotWrite);
    SCNT_Close(file);
    EXPECT_EQ(SCNT_error, SCNTError::CannotWrite);
}

TEST(ContourFile, LinesThatCannotBeWrittenStayWhatTheyWere) {
    if (!MountSmallDisk("disk", "size=1200k")) GTEST_SKIP() << "no disk can be mounted";
    constexpr int width = 900, lines = 9;
    std::mt19937 random(1);
    std::vector<HRLine> image(lines, HRLine(width, 0));
    const ErrorLevel level;
    auto file = SCNT_Create("disk/a", width, lines, 1, 120, 120);
    ASSERT_TRUE(file);
    int failures = 0;
    for (int round = 1; round <= 120; ++round) {
        const int y = int(random() % lines);
        const HRLine line = RandomHRLine(random, width, std::size_t{1} << random() % 9);
        SCNT_PutScan(file, 0, y, width, *HRScanOf(line, true));
        if (SCNT_error == SCNTError::None)
            image[y] = line;
        else
            ++failures;
        ASSERT_TRUE(Read(file, 0, y, width) == image[y]) << round;
        if (round % 20 != 0) continue;
        SCNT_Close(file);
        file = SCNT_Open("disk/a");
        ASSERT_TRUE(file);
        for (int i = 0; i < lines; ++i) ASSERT_TRUE(Read(file, 0, i, width) == image[i]) << round << " " << i;
    }
    EXPECT_GT(failures, 10);
    EXPECT_LT(failures, 100);
}

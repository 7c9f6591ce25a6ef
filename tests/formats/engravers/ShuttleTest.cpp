#include "engravers/EngraverTest.h"
#include "formats/Contract.h"
#include "formats/foreign/prepress/SHeCNT.h"
#include "support/HellDisk.h"
#include "support/Pixels.h"

namespace {

Owned<SImage> CreateOnDisk(std::string_view name, std::int32_t width, std::int32_t height,
                           std::int32_t channels, SImageAccess access, SImageScanOrder order,
                           std::string_view options) {
    if (!std::filesystem::exists("disk")) MakeHellDisk();
    return SImage_Create(name, width, height, channels, access, order, options);
}

// The colour is 10, 20, 30, 40 in the order of the channels.
std::string Record(int line, int x, int weight, int flags = 0, int more = 0) {
    std::string bytes = {char(line >> 8), char(line), char(x >> 8), char(x)};
    for (int i = 0; i < 6; ++i) bytes += char(0xFF00 >> std::clamp(weight - 8 * i, 0, 8));
    return bytes + std::string{30, 20, char(10 + more), 40, char(flags >> 8), char(flags)};
}

Picture Plain(int width, int height, int channels, int value) {
    Picture picture{width, height, channels};
    std::ranges::fill(picture.bytes, value);
    return picture;
}

} // namespace

INSTANTIATE_TEST_SUITE_P(
    Shuttle, Contract,
    testing::Values(DriverCase{.name = "0/job/a.hct", .channels = 4, .create = CreateOnDisk},
                    DriverCase{.name = "0/job/a.hct", .channels = 1, .create = CreateOnDisk},
                    DriverCase{.name = "0/job/a.hlw", .channels = 4, .colours = 30, .create = CreateOnDisk}));

TEST(SIshut, ShowsAll300Contours) {
    ASSERT_TRUE(MakeHellDisk());
    Picture picture = Plain(20, 15, 4, 200);
    SavePicture("0/JOB/A.hct", picture);
    std::string records;
    for (int i = 0; i < 300; ++i) {
        records += Record(i / 20, i % 20, i % 2 ? 36 : 18);
        for (int c = 0; c < 4; ++c)
            picture.at(i % 20, 14 - i / 20, c) = std::uint8_t(i % 2 ? 10 + 10 * c : 105 + 5 * c);
    }
    PokeDisk(ClusterAt(1), records + Record(0, 0, 36));
    PokeDisk(EntryAt(0) + 22, DiskWords({3}));
    PokeDisk(EntryAt(0) + 60, DiskWords({1, 0x0800, 300}));
    EXPECT_TRUE(LoadPicture("0/JOB/A.hct") == picture);
    EXPECT_TRUE(std::filesystem::is_empty(DirAcces_GetSpecialPath(SpecialPath::Temporary)));
    setenv("NOCONTOUR", "1", 1);
    EXPECT_TRUE(LoadPicture("0/JOB/A.hct") == Plain(20, 15, 4, 200));
}

TEST(SIshut, RefusesWhatTheJobCannotHold) {
    ASSERT_TRUE(MakeHellDisk());
    SavePicture("0/JOB/A.hct", Plain(6, 6, 1, 9));
    Picture fine = SomePicture(60, 30, 4, 5);
    fine.linesCMx = fine.linesCMy = 360;
    SavePicture("0/JOB/TEXT.hlw", fine);
    EXPECT_TRUE(LoadPicture("0/JOB/TEXT.hlw") == fine);

    const ErrorLevel level;
    const std::string before = PeekDisk(0, ClusterAt(0));
    struct Case {
        const char* name;
        int size = 6, channels = 1, resolution = 120;
    };
    for (const Case& c : {Case{"0/JOB/B.hct", 6, 3},
                          {"0/JOB/B.hct", 6, 1, 100},
                          {"0/JOB/B.hlw", 7, 4, 240},
                          {"0/JOB/A.hlw"},
                          {"0/NEW/HUGE.hct", 60000},
                          {"0/JOB/ELEVENCHARS.hct"},
                          {"0/JOB/1.hct"},
                          {"1/JOB/B.hct"},
                          {"JOB/B.hct"},
                          {"B.hct"}}) {
        SImage_SetLineRes(c.resolution, c.resolution);
        EXPECT_FALSE(SImage_Create(c.name, c.size, c.size, c.channels, SImageAccess::Write,
                                   SImageScanOrder::TopBottom, ""))
            << c.name;
    }
    EXPECT_TRUE(PeekDisk(0, ClusterAt(0)) == before);
    EXPECT_FALSE(SImage_Open("0/JOB/A.hlw", true, SImageAccess::Read, SImageScanOrder::TopBottom));
    PokeDisk(EntryAt(0) + 34, DiskWords({0}));
    EXPECT_FALSE(SImage_Open("0/JOB/A.hct", true, SImageAccess::Read, SImageScanOrder::TopBottom));
}

TEST(SIshut, AFailedWriteLeavesTheOldElementAlone) {
    if (!MountSmallDisk("small", "size=400k")) GTEST_SKIP() << "no disk can be mounted";
    MakeHellDevice("PLSK", "small/disk", 40000);
    ASSERT_EQ(hell::InitDsk("PLSK", "", 0, 0), 0);
    const Picture old = SomePicture(20, 10, 4);
    SavePicture("0/JOB/A.hct", old);
    const ErrorLevel level;
    auto image =
        SImage_Create("0/JOB/A.hct", 1000, 1000, 4, SImageAccess::Write, SImageScanOrder::TopBottom, "");
    ASSERT_TRUE(image);
    SImage_Close(image);
    EXPECT_EQ(SImage_imgError, imgWriteFailed);
    EXPECT_TRUE(LoadPicture("0/JOB/A.hct") == old);
    EXPECT_EQ(PeekDisk(JobAt(0) + 36, 2, "small/disk"), DiskWords({1}));
}

TEST(SHeCNT, BlendsTheRecordsOfASpan) {
    Put("c.dta", Record(1, 100, 48) + Record(1, 101, 36) + Record(1, 101, 36, 0, 5) + Record(1, 99, 36) +
                     Record(1, 104, 36) + Record(2, 102, 36) + Record(1, 102, 36, 0x4000) +
                     Record(1, 103, 9));
    for (const auto& [count, wanted] : {std::pair(8, Pixels{10, 10, 200, 152, 200}),
                                        {-1, {10, 10, 200, 200, 200}},
                                        {1, {10, 200, 200, 200, 200}},
                                        {0, Pixels(5, 200)}}) {
        const auto scan = ScanOf({Pixels(5, 200)});
        SHeCNT_PatchScan(SHeCNT_Create(2, count, "c.dta"), 100, 1, 4, *scan);
        EXPECT_EQ(PixelsOf(scan), wanted) << count;
    }
    EXPECT_FALSE(SHeCNT_Create(2, 1, "missing"));
}

TEST(SHeCNT, ChangesAnImageInPlace) {
    Put("c.dta", Record(1, 2, 36) + Record(1, 4, 36) + Record(3, 0, 36) + Record(9, 9, 36));
    for (const bool exchange : {false, true}) {
        Picture picture = Plain(6, 5, 1, 200);
        SavePicture("a.qtf", picture);
        ASSERT_TRUE(SHeCNT_ProcessContourData("a.qtf", "c.dta", -1, exchange, false));
        for (const auto& [line, x] : {std::pair(1, 2), {1, 4}, {3, 0}})
            (exchange ? picture.at(line, 4 - x, 0) : picture.at(x, line, 0)) = 10;
        EXPECT_EQ(LoadPicture("a.qtf").bytes, picture.bytes) << exchange;
    }
}

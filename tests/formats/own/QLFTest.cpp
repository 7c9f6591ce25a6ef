#include "formats/own/SQLFOps.h"

#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/own/SQuadT.h"
#include "formats/own/SRunRLC.h"
#include "formats/own/SRunRLD.h"
#include "support/Pixels.h"

#include <filesystem>
#include <fstream>

using enum SImageScanOrder;

namespace {

using Runs = std::vector<SQLFRun>;
using Bytes = std::vector<std::uint8_t>;

// 300 pixels wide, of three lines with so many written.
void MakeFile(std::size_t written = 3) {
    auto file = SQLF_Create("a.qlf", 300, 3, 2);
    SQLF_PutLineRes(*file, 100, 0.5);
    SQLF_DefineColor(*file, 1, {11, 12});
    SQLF_DefineColor(*file, 2, {21, 22});
    const Runs lines[] = {{{1, 255}, {2, 45}}, {{0, 100}, {1, 200}}, {{2, 150}, {0, 150}}};
    for (const Runs& line : std::span(lines).first(written)) SQLF_PutRuns(*file, line);
    SQLF_Close(file);
}

Bytes BytesAt(int position, std::size_t count) {
    Bytes bytes(count);
    std::ifstream("a.qlf").seekg(position).read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes));
    return bytes;
}

void Patch(int position, int byte) {
    std::fstream("a.qlf").seekp(position).put(char(byte));
}

Runs Line(const char* name, int y) {
    SQLFInfo info;
    const auto file = SQLF_Open(name, info);
    const auto runs = SQLF_GetRuns(*file, y);
    return {runs.begin(), runs.end()};
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Qlf, Contract,
                         testing::Values(DriverCase{.name = "a.qlf", .channels = 4, .colours = 254},
                                         DriverCase{.name = "b.qlf", .channels = 1, .colours = 3}));

TEST(QLF, StoresTheseBytes) {
    MakeFile();
    EXPECT_EQ(BytesAt(0, 33),
              (Bytes{0x25, 0x65, 1, 0,    44, 1, 3, 0,    3,    0,    2, 0,    0,    4, 0, 0, 0,
                     20,   0,    0, 0x12, 20, 0, 0, 0x80, 0x96, 0x98, 0, 0x50, 0xC3, 0, 0, 0}));
    EXPECT_EQ(BytesAt(1024 + 16, 3), (Bytes{11, 12, 0}));
    EXPECT_EQ(BytesAt(5120 + 12, 10), (Bytes{0x1A, 20, 0, 0, 2, 0, 1, 255, 2, 45}));

    Patch(2, 0); // the first version has no resolution
    SQLFInfo info;
    auto file = SQLF_Open("a.qlf", info);
    double x = 0, y = 0;
    SQLF_GetLineRes(*file, x, y);
    EXPECT_EQ(y, 720);
    Bytes pixels(4);
    SQLF_GetScan(*file, 254, 2, 2, pixels);
    EXPECT_EQ(pixels, (Bytes{11, 12, 21, 22}));
    SQLF_GetScans(*file, 253, 2, 4, {1}, std::array{pixels.data()});
    EXPECT_EQ(pixels, (Bytes{12, 12, 22, 22}));
    SQLF_DefineColor(*file, 3, {31, 32});
    SQLF_Close(file);
    EXPECT_EQ(BytesAt(8, 1), Bytes{4});
    EXPECT_EQ(BytesAt(1024 + 48, 2), (Bytes{31, 32}));
    EXPECT_EQ(Line("a.qlf", 0), (Runs{{2, 150}, {0, 150}}));
}

TEST(QLF, RepairsMissingLinesAndRefusesDamage) {
    ErrorLevel level;
    MakeFile(2);
    EXPECT_EQ(SQLF_qlfError, SQLFError::LinesMissing);
    EXPECT_EQ(Line("a.qlf", 0), (Runs{{0, 100}, {1, 200}}));
    Patch(5120 + 18 + 3, 46);
    EXPECT_EQ(Line("a.qlf", 2), Runs());
    EXPECT_EQ(SQLF_qlfError, SQLFError::Inconsistent);

    SQLFInfo info;
    for (const auto& [position, byte] : {std::pair{0, 0}, {2, 3}, {9, 1}, {10, 17}, {20, 0x13}, {7, 200}}) {
        MakeFile();
        Patch(position, byte);
        EXPECT_FALSE(SQLF_Open("a.qlf", info)) << position;
        EXPECT_EQ(SQLF_qlfError, SQLFError::CannotAccess);
    }
    EXPECT_FALSE(SQLF_Create("nowhere/a.qlf", 1, 1, 1));

    Picture stripes{65536, 1, 1};
    for (int x = 0; x < stripes.width; x += 2) stripes.at(x, 0, 0) = 1;
    auto image = SImage_Create("b.qlf", stripes.width, 1, 1, SImageAccess::Write, TopBottom, "");
    image->writeScan(*image, ScanOf({Pixels(stripes.bytes.begin(), stripes.bytes.end())}));
    EXPECT_EQ(SImage_imgError, imgWriteFailed); // one run too many
    SImage_Close(image);
    EXPECT_FALSE(std::filesystem::exists("b.qlf"));
}

TEST(QLF, RefusesLinesBeyondFourGigabytes) {
    std::filesystem::create_symlink("/dev/null", "a.qlf");
    const auto file = SQLF_Create("a.qlf", 65535, 40000, 1);
    const Runs line(65535, {1, 1});
    ErrorLevel level;
    int lines = 0;
    for (; lines < 40000 && SQLF_qlfError == SQLFError::None; ++lines) SQLF_PutRuns(*file, line);
    EXPECT_EQ(SQLF_qlfError, SQLFError::Inconsistent);
    EXPECT_EQ(lines - 1, (0xFFFFFFFF - 5120 - 6 * 40000) / (2 * 65535));
}

TEST(QLF, CopiesUpsideDown) {
    MakeFile();
    EXPECT_TRUE(SQLFOps_CopyQLF("a.qlf", "b.qlf", true));
    EXPECT_EQ(Line("b.qlf", 0), (Runs{{2, 45}, {1, 255}}));
    EXPECT_EQ(LoadPicture("b.qlf").at(0, 0, 1), 22);
    ErrorLevel level;
    EXPECT_FALSE(SQLFOps_CopyQLF("a.qlf", "./a.qlf", false));
    EXPECT_EQ(Line("a.qlf", 2), (Runs{{1, 255}, {2, 45}}));
}

TEST(QLF, ReadsAVeryHighImageAlikeInFourOrders) {
    constexpr int width = 5, height = 130000;
    Picture picture = SomePicture(width, height, 1, 20);
    for (int y = 0; y < height; ++y) picture.at(2, y, 0) = std::uint8_t(1 + y % 2); // as many runs as rows
    SavePicture("a.qlf", picture);
    EXPECT_EQ(BytesAt(2, 1), Bytes{2});
    for (const SImageScanOrder order : {TopBottom, BottomTop, LeftRight, RightLeft}) {
        const bool columns = order >= LeftRight, falling = order == TopBottom || order == RightLeft;
        const int lines = columns ? width : height, length = columns ? height : width;
        for (const bool runs : {false, true}) {
            const auto image = SImage_Open("a.qlf", true, SImageAccess::Read, order);
            const auto scan = SScan_Create(1, length, runs);
            Picture got{width, height, 1};
            for (int i = 0; i < lines; ++i) {
                image->readScan(*image, scan);
                const int line = falling ? lines - 1 - i : i;
                for (int entry = 0, at = 0; entry < int(scan->entries); ++entry) {
                    for (int left = runs ? scan->rChannel[entry] : 1; left > 0; --left, ++at)
                        got.at(columns ? line : at, columns ? at : line, 0) = scan->channels[0][entry];
                }
            }
            EXPECT_TRUE(got == picture) << int(order) << runs;
        }
    }
}

TEST(QLF, ClipsCollectsAndThresholds) {
    Pixels ramp(256);
    for (int i = 0; i < 256; ++i) ramp[i] = 255 - i;
    const auto write = [&](const char* options) {
        auto image = SImage_Create("a.qlf", 256, 1, 4, SImageAccess::Write, TopBottom, options);
        image->writeScan(*image, ScanOf({ramp, ramp, ramp, Pixels(256, *options ? 0 : 7)}));
        const bool overflow = image->lutOverflow && SImage_imgError == imgTooManyColours;
        SImage_Close(image);
        return overflow;
    };
    EXPECT_TRUE(write(""));
    Picture got = LoadPicture("a.qlf");
    EXPECT_EQ((Pixels{got.at(0, 0, 0), got.at(254, 0, 0), got.at(255, 0, 0)}), (Pixels{254, 1, 254}));
    EXPECT_FALSE(write("b"));
    got = LoadPicture("a.qlf");
    EXPECT_EQ((Pixels{got.at(127, 0, 3), got.at(128, 0, 3), got.at(128, 0, 0)}), (Pixels{254, 1, 254}));

    auto image = SImage_Open("a.qlf", false, SImageAccess::Read, TopBottom);
    image->setLUT(*image, 1, 4, {{{9, 9, 9, 9}}});
    SImage_Close(image);
    got = LoadPicture("a.qlf");
    EXPECT_EQ((Pixels{got.at(127, 0, 3), got.at(128, 0, 3)}), (Pixels{9, 1}));

    SavePicture("a.qlf", {1, 1, 5}, "b");
    EXPECT_EQ(LoadPicture("a.qlf").bytes, (Bytes{254, 254, 254, 1, 254}));
    for (const int channels : {1, 3}) { // without black ink
        SavePicture("a.qlf", {1, 1, channels}, "b");
        EXPECT_EQ(LoadPicture("a.qlf").bytes, Bytes(std::size_t(channels), 1));
    }
    for (const bool ownTable : {false, true}) {
        image = SImage_Create("a.qlf", 1, 3, 4, SImageAccess::Write, TopBottom, "b");
        if (ownTable) image->setLUT(*image, 2, 4, {{{254, 254, 254, 254}, {254, 254, 254, 1}}});
        image->writeScan(*image, ScanOf({{0}}));
        SImage_Close(image);
        got = LoadPicture("a.qlf");
        EXPECT_EQ((Pixels{got.at(0, 0, 3), got.at(0, 1, 3), got.at(0, 2, 3)}), (Pixels{254, 254, 1}));
    }

    setenv("NOQLFCLIP", "yes", 1);
    write("");
    EXPECT_EQ(LoadPicture("a.qlf").at(0, 0, 0), 255);
}

TEST(LineworkQuadtree, TurnsAnImageAndCanBeCancelled) {
    SavePicture("a.qlf", SomePicture(37, 21, 1, 9));
    const auto open = [](const char* name) {
        return SImage_Open(name, false, SImageAccess::Read, TopBottom);
    };
    const Picture indices = ReadPicture(*open("a.qlf"));
    const auto tree = SQuadT_RasterToQuadtree(*open("a.qlf"));
    for (const bool columns : {false, true}) {
        auto image = SImage_Create("b.qlf", columns ? 21 : 37, columns ? 37 : 21, 1, SImageAccess::Write,
                                   TopBottom, "");
        image->setLUT(*image, 10, 1, {});
        SQuadT_QuadtreeToRaster(tree, *image, columns);
        EXPECT_EQ(SQuadT_error, SQuadTError::None);
        SImage_Close(image);
        const Picture got = ReadPicture(*open("b.qlf"));
        for (int i = 0; i < 37 * 21; ++i) {
            const int x = i % 37, y = i / 37;
            ASSERT_EQ(columns ? got.at(y, 36 - x, 0) : got.at(x, y, 0), indices.at(x, y, 0));
        }
    }
    SQuadT_ExtractCol(tree, 37, {});
    EXPECT_EQ(SQuadT_error, SQuadTError::OutsideImage);

    static int stops = 0;
    SQuadT_SetTimeNotify(
        nullptr, [](std::uint32_t row) { return row < 3; }, [] { ++stops; });
    EXPECT_FALSE(SQuadT_RasterToQuadtree(*open("a.qlf")));
    EXPECT_EQ(SQuadT_error, SQuadTError::Cancelled);
    EXPECT_TRUE(SQuadT_RasterToQuadtree(*open("a.qlf")));
    EXPECT_EQ(stops, 1);
}

TEST(ColourRuns, CodesAndDecodesLines) {
    Bytes code, indices(1000), lengths(1000);
    SRunRLC_Compress(Bytes(600, 4), nullptr, true, code);
    EXPECT_EQ(code, (Bytes{0, 0, 4, 255, 4, 255, 4, 90, 0, 0}));
    EXPECT_EQ(SRunRLD_Expand(code, true, 0, nullptr, indices), 600u);
    EXPECT_EQ(SRunRLD_Expand(code, true, 500, nullptr, indices), 500u);
    EXPECT_EQ(SRunRLD_Expand(code, true, 0, nullptr, std::span(indices).first(7)), 7u);

    indices.resize(
        SRunRLD_Expand(Bytes{5, 0, 1, 0x2C, 9, 0, 0, 0, 7, 7}, false, 600, lengths.data(), indices));
    SRunRLC_Compress(indices, lengths.data(), false, code);
    EXPECT_EQ(code, (Bytes{5, 255, 5, 45, 0, 255, 0, 45}));
}

TEST(ColourRuns, CollectsColoursUntilTheTableIsFull) {
    Pixels ramp(256);
    for (int i = 0; i < 256; ++i) ramp[i] = 255 - i;
    const auto scan = ScanOf({ramp, Pixels(256, 7)});
    const auto collector = SRunRLC_CreateLUT(2);
    Bytes indices(256);
    SRunRLC_GetIndex(*scan, collector, indices);
    EXPECT_EQ((Bytes{indices[0], indices[254], indices[255]}), (Bytes{1, 255, 0}));

    SImageLUT lut;
    std::size_t colours = 0, channels = 0;
    bool overflow = false;
    SRunRLC_GetLUT(collector, lut, colours, channels, overflow);
    EXPECT_TRUE(overflow && colours == 256);
    SRunRLD_GetColors(indices, lut, 4, *scan);
    ramp[255] = 254;
    EXPECT_EQ(PixelsOf(scan), ramp);
}

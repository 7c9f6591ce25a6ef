#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/own/SQHF.h"
#include "formats/own/SQLF.h"
#include "image/linework/SCNT.h"
#include "support/HighResolution.h"

#include <algorithm>
#include <filesystem>

namespace {

std::string Beside(const std::string& name, const std::string& ending) {
    return name.substr(0, name.rfind('.')) + ending;
}

// A picture as a base of its cells' first pixels and as lines that make up for the rest, in every way.
struct Refined {
    Refined(const Picture& picture, bool white)
        : base{picture.width / 8, picture.height / 8, picture.channels, picture.linesCMx / 8,
               picture.linesCMy / 8} {
        for (int y = 0; y < base.height; ++y) {
            HRLine& row = rows.emplace_back();
            for (int x = 0; x < base.width; ++x) {
                const auto colourAt = [&](int i) {
                    SHypColPixel colour = {};
                    for (int c = 0; c < base.channels; ++c)
                        colour[c] = picture.at(8 * x + i / 8, 8 * y + i % 8, c);
                    return colour;
                };
                ShrScanComplexPixel cell{.colour = colourAt(0)};
                ShrScanBitmapPixel bitmap{.colour = cell.colour};
                for (int c = 0; c < base.channels; ++c) base.at(x, y, c) = cell.colour[c];
                bool twoColours = true;
                for (int i = 0; i < 64; ++i) {
                    if (colourAt(i) == cell.colour) continue;
                    cell.indices[i] = IndexOf(colourAt(i));
                    twoColours = twoColours && (bitmap.mask == 0 || bitmap.index1 == cell.indices[i]);
                    bitmap.index1 = cell.indices[i];
                    bitmap.mask |= std::uint64_t{1} << (i / 8 + i % 8 * 8);
                }
                row.push_back(!twoColours      ? HRPixel(cell)
                              : bitmap.mask    ? HRPixel(bitmap)
                              : white || x % 2 ? HRPixel(std::int32_t{IndexOf(cell.colour)})
                                               : HRPixel(0));
            }
        }
    }

    std::uint16_t IndexOf(const SHypColPixel& colour) {
        std::uint16_t map[2];
        ShrScan_LutMerge(colours->lut, colours->lutCount, std::array{colour, colour}, 128, map);
        return map[1];
    }

    Picture base;
    std::vector<HRLine> rows;
    Owned<ShrScan> colours = ShrScan_Create(1, false);
};

void MakeContours(const std::string& name, const Picture& picture) {
    const Refined refined(picture, false);
    const Picture& base = refined.base;
    SavePicture(Beside(name, ".qif"), base);
    const auto file = SCNT_Create(name, base.width, base.height, base.channels, base.linesCMx, base.linesCMy);
    SCNT_SetLUT(file, refined.colours->lutCount, refined.colours->lut);
    for (int y = 0; y < base.height; ++y) SCNT_PutScan(file, 0, y, base.width, *HRScanOf(refined.rows[y]));
}

void MakeQuadtree(const std::string& name, const Picture& picture) {
    const bool alone = name.ends_with(".qhf");
    const Refined refined(picture, alone);
    const Picture& base = refined.base;
    const std::string baseName = alone ? name : Beside(name, name.ends_with("l") ? ".qlf" : ".qif");
    if (!alone) SavePicture(baseName, base);
    const auto file = SQHF_Create(baseName, base.width, base.height, base.channels, SQHFDirection::BottomTop,
                                  base.linesCMx, base.linesCMy);
    SQHF_SetLUT(file, refined.colours->lutCount, refined.colours->lut);
    for (const HRLine& row : refined.rows) SQHF_WriteScan(file, *HRScanOf(row));
}

void MakeSeparations(const std::string& name, const Picture& picture) {
    const Picture base = Refined(picture, false).base;
    SavePicture(Beside(name, ".qif"), base);
    for (int c = 0; c < picture.channels; ++c) {
        const auto file = SQLF_Create(Beside(name, std::string("_") + "CMYK0"[c] + ".qlf"), picture.width,
                                      picture.height, 1);
        for (int y = picture.height - 1; y >= 0; --y) {
            std::vector<SQLFRun> runs;
            for (int x = 0; x < picture.width; ++x) {
                const std::uint8_t value = picture.at(x, y, c);
                const std::uint8_t index = value == base.at(x / 8, y / 8, c) ? y % 2 : value;
                if (runs.empty() || runs.back().index != index || runs.back().length == 255)
                    runs.push_back({index, 0});
                ++runs.back().length;
            }
            SQLF_PutRuns(*file, runs);
        }
    }
}

} // namespace

INSTANTIATE_TEST_SUITE_P(
    Refined, Contract,
    testing::Values(DriverCase{.name = "a.cnt", .colours = 4, .make = MakeContours, .grid = 16},
                    DriverCase{.name = "a.qhf", .colours = 2, .make = MakeQuadtree, .grid = 16},
                    DriverCase{.name = "a.QHf", .colours = 9, .make = MakeQuadtree, .grid = 16},
                    DriverCase{.name = "a.QHl", .colours = 3, .make = MakeQuadtree, .grid = 16},
                    DriverCase{
                        .name = "a.qilf", .channels = 5, .colours = 3, .make = MakeSeparations, .grid = 16}));

TEST(RefinedImage, ShowsItsBaseThroughTransparentChannels) {
    SavePicture("a.qif", {2, 1, 2, 100, 100, {10, 11, 20, 21}});
    {
        const auto file = SCNT_Create("a.cnt", 2, 1, 2, 100, 100);
        const auto line = HRScanOf({1, 0});
        line->lut[1] = {255, 99};
        SCNT_SetLUT(file, 2, line->lut);
        SCNT_PutScan(file, 0, 0, 2, *line);
    }
    const Picture got = LoadPicture("a.cnt");
    EXPECT_EQ(got.linesCMx, 800);
    EXPECT_EQ((std::vector<int>{got.at(7, 3, 0), got.at(7, 3, 1), got.at(8, 3, 0), got.at(8, 3, 1)}),
              (std::vector{10, 99, 11, 21}));

    ErrorLevel level;
    EXPECT_FALSE(SImage_Open("a.qilf", true, SImageAccess::Read, SImageScanOrder::TopBottom));
    std::filesystem::remove("a.qif");
    EXPECT_FALSE(SImage_Open("a.cnt", true, SImageAccess::Read, SImageScanOrder::TopBottom));
    EXPECT_EQ(SImage_imgError, imgOpenFailed);
}

#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/foreign/prepress/SNGSlw.h"
#include "support/DebugLog.h"
#include "support/Files.h"
#include "support/Pixels.h"

#include <bit>
#include <filesystem>
#include <map>
#include <set>

namespace fs = std::filesystem;
using namespace std::string_literals;

namespace {

using Bytes = std::vector<std::uint8_t>;
using Fields = std::map<std::size_t, std::uint32_t>;

std::uint32_t Real(float value) {
    return std::bit_cast<std::uint32_t>(value);
}

// The first value for an offset holds.
std::string Header(Fields fields, float width, float height, std::size_t shift = 0) {
    fields.insert({{0, 0xC3C9C6B1},
                   {4, 3},
                   {8, 348},
                   {88, Real(width)},
                   {92, Real(height)},
                   {112, Real(width)},
                   {116, Real(height)},
                   {124, 1},
                   {128, 4},
                   {256, 30010},
                   {260, 1024}});
    std::string bytes(2048, '\0');
    for (const auto& [at, value] : fields) StoreNumber(&bytes[shift + at], value, ByteOrder::BigEndian);
    return bytes.substr(0, 1024);
}

void ExpectFields(const std::string& bytes, const Fields& fields) {
    for (const auto& [at, value] : fields)
        EXPECT_EQ(LoadNumber<std::uint32_t>(&bytes.at(at), ByteOrder::BigEndian), value) << "at " << at;
}

std::set<std::string> FilesIn(const char* directory) {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(directory)) names.insert(entry.path().filename());
    return names;
}

Owned<SImage> Create(const std::string& name, int width, int height) {
    return SImage_Create(name, width, height, 4, SImageAccess::Write, SImageScanOrder::TopBottom, "");
}

DriverCase Case(const char* name, int channels, int colours, int tolerance) {
    return {.name = name,
            .channels = channels,
            .colours = colours,
            .tolerance = tolerance,
            .without = {Trial::TemporaryName, Trial::EarlyClose}};
}

} // namespace

// An ink has 200 steps and is cut off both ways, and linework makes that trip twice. The noise of previews
// moves even white and black by one of yellow's 4 steps.
INSTANTIATE_TEST_SUITE_P(NGS, Contract,
                         testing::Values(Case("a.rc", 4, 0, 3), Case("a.rp", 3, -1, 85),
                                         Case("a.lc", 4, 30, 5)));

TEST(NGS, NamesFilesByTheirSize) {
    const std::pair<int, char> letters[] = {{2, 'A'},    {96, 'W'},     {960, 'X'},
                                            {1000, 'J'}, {1024, 'Y'},   {2048, 'K'},
                                            {2049, 'L'}, {131072, 'Q'}, {9000000, 'R'}};
    for (const auto& [side, letter] : letters)
        EXPECT_EQ(SNGSct_CreateName("/a.b/pictures1.x.tif", "-RC", 1, side).fullName,
                  "/a.b/pictures-RC"s + letter);
}

TEST(NGS, ReopensAndRemovesWhatItHasNamed) {
    for (const char* directory : {"Jobs", "My-Jobs"}) {
        for (const auto& [suffix, kind] : {std::pair{".rc", "-RCH"}, {".lc", "-LCH"}}) {
            fs::create_directory(directory);
            Picture picture{200, 100, 4}; // white, with cyan at the top left
            std::ranges::fill(picture.bytes, 255);
            for (int y = 50; y < 100; ++y) std::fill_n(&picture.at(0, y, 0), 100, 0);
            const std::string stem = directory + "/Picture"s;
            auto image = Create(stem + suffix, 200, 100);
            const std::string name = image->name;
            EXPECT_EQ(name, stem + kind);
            WritePicture(*image, picture);
            SImage_Close(image);
            EXPECT_EQ(LoadPicture(name).at(0, 99, 0), 1);

            for (const auto& [ending, side] : {std::pair{"-RPW", 96}, {"-RPX", 960}}) {
                const Picture preview = LoadPicture(stem + ending);
                ASSERT_EQ(preview.width, side);
                ASSERT_EQ(preview.height, side / 2);
                EXPECT_LT(preview.at(0, side / 2 - 1, 0), 50);
                EXPECT_GT(std::min(preview.at(0, 0, 0), preview.at(side - 1, side / 2 - 1, 0)), 200);
            }
            EXPECT_EQ(fs::file_size(stem + "-RPW"), 1024u + 96 * 48);
            EXPECT_EQ(fs::file_size(stem + "-RPX"), 1024u + 1024 * 480);
            SImage_Remove(name, "");
            EXPECT_TRUE(fs::is_empty(directory));
        }
    }
}

TEST(NGS, MakesPreviewsOfAnyShape) {
    for (const auto& [width, height] : {std::pair{1, 1}, {1, 5000}, {5000, 1}, {96, 96}, {961, 7}}) {
        for (const char* name : {"a.rc", "a.lc"}) {
            Picture picture{width, height, 4}; // black
            SavePicture(name, picture);
            for (const auto& [own, side] : {std::pair{"a-RPW", 96}, {"a-RPX", 960}}) {
                const Picture preview = LoadPicture(own);
                ASSERT_EQ(std::max(preview.width, preview.height), side) << name << width << "x" << height;
                EXPECT_LE(std::ranges::max(preview.bytes), 85) << name << width << "x" << height;
                fs::remove(own);
            }
        }
    }
}

TEST(NGS, ListsHeadersForDebugging) {
    const std::string log = DebugLogOf([] {
        for (const std::size_t shift : {0, 100}) {
            WriteFile("a", Header({{96, Real(0.25f)}, {120, 32}, {164, 225}}, 3, 2, shift));
            NGSImage image;
            std::size_t colours = 0;
            SNGSlw_Open("a", image, colours);
        }
    });
    EXPECT_EQ(log, "a\n"
                   "img_numpixels    =    3.000\n"
                   "img_numlines     =    2.000\n"
                   "img_length       =    0.250\n"
                   "img_breadth      =    0.000\n"
                   "img_pixelresn    =    0.000\n"
                   "img_lineresn     =    0.000\n"
                   "img_numpixpad    =    3.000\n"
                   "img_numlinespad  =    2.000\n"
                   "img_pixdepth     = 32\n"
                   "img_orientation  = 1\n"
                   "img_value0       = 0\n"
                   "img_value100     = 225\n\n"
                   "a\n--> bad magic number !\n");
}

TEST(NGS, LeavesNothingOfAnUnfinishedImage) {
    fs::create_directory("new");
    for (const char* name : {"new/a.rc", "new/a.rp", "new/a.lc"}) {
        auto image = Create(name, 2, 2000);
        for (int y = 0; y < 1999; ++y) image->writeScan(*image, ScanOf({{1, 2}}));
        SImage_Close(image);
        EXPECT_EQ(SImage_imgError, imgWriteFailed);
        EXPECT_EQ(FilesIn("new"), std::set<std::string>{}) << name;
    }
}

TEST(NGS, WritesAPicture) {
    SavePicture("pic.rc", {2, 1, 4, 100, 100, {0, 255, 255, 255, 128, 0, 255, 0}});
    const std::string bytes = ReadFile("pic-RCA");
    ExpectFields(bytes, {{0, 0xC3C9C6B1},
                         {4, 3},
                         {8, 348},
                         {80, 701524308},
                         {88, Real(2)},
                         {92, Real(1)},
                         {96, Real(0.2f)},
                         {104, Real(10)},
                         {112, Real(128)},
                         {120, 32},
                         {124, 1},
                         {128, 4},
                         {160, 25},
                         {164, 225},
                         {256, 30010},
                         {260, 1024},
                         {264, 512}});
    EXPECT_EQ(bytes.substr(40, 20) + bytes.substr(132, 4), "ConvPinp\0\0\0\0\0\0\0\0pic\0CMYK"s);
    EXPECT_EQ(bytes.substr(1024), "\x19\x19\xE1\xE1\xE1\x19\x7C\x19" + std::string(504, '\0'));
}

TEST(NGS, ReadsPicturesAndPreviewsOfOtherSystems) {
    fs::create_directory("Jobs");
    const Fields picture{{120, 32}, {112, Real(3)}, {160, 10}, {164, 110}};
    const std::string line = "\0\x0A\x3C\x6E\xFF\x0B\x0A\x0A...."s;
    WriteFile("Jobs/picture.rcl", Header(picture, 2, 1, 100) + line);
    EXPECT_EQ(LoadPicture("Jobs/PICTURE-RCL").bytes, (Bytes{1, 254, 252, 254, 254, 128, 254, 1}));

    const std::pair<std::uint32_t, Bytes> orientations[] = {// the reds, from the bottom left
                                                            {1, {75, 111, 147, 183, 219, 255}},
                                                            {2, {255, 219, 183, 147, 111, 75}},
                                                            {0, {111, 75, 183, 147, 255, 219}}};
    for (const auto& [orientation, reds] : orientations) {
        WriteFile("a.rpa",
                  Header({{120, 8}, {128, 1}, {124, orientation}}, 3, 2) + "\0\x20\x40\x60\x80\xAE"s);
        const Picture preview = LoadPicture("a.rpa");
        ASSERT_EQ(preview.width, orientation == 0 ? 2 : 3);
        for (int i = 0; i < 6; ++i) {
            const int x = i % preview.width, y = i / preview.width;
            EXPECT_EQ(preview.at(x, y, 0), reds[i]) << orientation;
            EXPECT_EQ(preview.at(x, y, 1), reds[i] == 75 ? 147 : 255);
            EXPECT_EQ(preview.at(x, y, 2), reds[i] == 75 ? 85 : 255);
        }
    }

    const ErrorLevel level;
    for (Fields wrong : std::vector<Fields>{{{4, 2}},
                                            {{112, Real(1)}},
                                            {{88, 0}},
                                            {{92, Real(NAN)}},
                                            {{112, Real(1e7)}},
                                            {{120, 8}},
                                            {{256, 30040}}}) {
        wrong.insert(picture.begin(), picture.end());
        WriteFile("a.rca", Header(wrong, 2, 1) + line);
        EXPECT_FALSE(SImage_Open("a.rca", true, SImageAccess::Read, SImageScanOrder::TopBottom));
    }
}

TEST(NGS, WritesLinework) {
    std::string name = "a.tif";
    auto file = SNGSlw_Create(name, 300, 2, 100);
    const std::vector<SQLFRun> runs{{1, 255}, {2, 0}, {0, 45}};
    for (int y = 0; y < 3; ++y) EXPECT_EQ(SNGSlw_PutScan(*file, runs), y < 2);
    SNGSlw_DefineColor(*file, 1, {255, 255, 255, 0});
    ASSERT_TRUE(SNGSlw_Close(file));
    EXPECT_EQ(name, "a-LCI");
    const std::string bytes = ReadFile(name), line = "\0\x2D\1\xFF\0\0\0\0"s;
    ExpectFields(bytes, {{168, 11},
                         {172, 8192},
                         {176, 12},
                         {212, 10},
                         {216, 16384},
                         {220, 5120},
                         {224, 2},
                         {256, 30040},
                         {260, 24576},
                         {264, 16},
                         {276, 16},
                         {8192, 0},
                         {8196, 8},
                         {8200, 16},
                         {16384, 0xFFFF},
                         {16404, 0x0001FFF7},
                         {16408, 228},
                         {16424, 0}});
    EXPECT_EQ(bytes.substr(24576), line + line);
}

TEST(NGS, ReadsLineworkOfOtherSystems) {
    std::string table(5120, '\0');
    table.replace(24, 4, "\0\x1B\x80\xE5"s).replace(44, 4, "\1\1\1\1");
    using Runs = std::vector<SQLFRun>;
    const std::tuple<std::uint32_t, std::string, Runs> cases[] = {
        {30049, "\7\0\2\x58\1\5????"s, {{1, 5}, {7, 90}, {7, 255}, {7, 255}}},
        {30037, "\x85\0\2\x58???"s, {{0, 90}, {0, 255}, {0, 255}, {1, 5}}},
        {30040, "\7\0\2\x58\1\6????"s, {}},  // too long
        {30040, std::string(100, '\0'), {}}, // never ends
        {30040, "\7\0\2\x58"s, {}},
        {30039, "\7\0\2\x58\1\5????"s, {}}};
    for (const auto& [kind, line, wanted] : cases) {
        WriteFile("a", Header({{256, kind}, {212, 10}, {216, 1024}, {224, 3}, {260, 6144}}, 605, 1) + table +
                           line);
        NGSImage image;
        std::size_t colours = 0;
        const auto file = SNGSlw_Open("a", image, colours);
        ASSERT_TRUE(file);
        Runs runs;
        EXPECT_EQ(SNGSlw_GetScan(*file, runs), !wanted.empty());
        EXPECT_TRUE(runs == wanted) << kind;

        const auto colour = [&](std::size_t index) {
            SHypColPixel inks = {};
            SNGSlw_MatchColor(*file, index, inks);
            return Pixels(inks.begin(), inks.begin() + 4);
        };
        EXPECT_EQ(colours, kind == 30037 ? 2u : kind == 30039 ? 256u : 3u);
        if (kind == 30037) EXPECT_EQ(colour(1), (Pixels{255, 255, 255, 0}));
        if (colours != 3) continue;
        EXPECT_EQ(colour(1), (Pixels{255, 254, 128, 1}));
        EXPECT_EQ(colour(2), (Pixels{254, 254, 253, 254}));
    }
}

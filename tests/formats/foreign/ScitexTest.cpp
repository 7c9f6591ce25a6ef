#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/drivers/foreign/SIsciCT.h"
#include "formats/foreign/scitex/SSciFP.h"
#include "formats/foreign/scitex/SSciLW.h"
#include "formats/foreign/scitex/SciUFS.h"
#include "image/SISOpt.h"
#include "image/linework/ShrScan.h"
#include "support/DebugLog.h"
#include "support/Files.h"
#include "support/Pixels.h"

#include <filesystem>
#include <map>

namespace fs = std::filesystem;
using namespace std::string_literals;

namespace {

// ---- Files made by hand, at 10 lines per cm: a pixel is a millimetre ------------------------------------

void Set(std::string& bytes, std::size_t at, const std::string& text) {
    bytes.replace(at, text.size(), text);
}

std::string Real(double value) {
    char text[20];
    std::snprintf(text, sizeof text, "%c.%08.0fE+05", value < 0 ? '-' : '+', std::abs(value) * 1000);
    return text;
}

std::string Header(const char* type, int width, int height, int channels, int colours = 0, int fineness = 1) {
    std::string bytes(2048, '\0');
    char sizes[25];
    std::snprintf(sizes, sizeof sizes, "+%011d+%011d", height, width);
    Set(bytes, 80, type);
    Set(bytes, 1025, {char(channels)});
    Set(bytes, 1028, Real(1.0 * height / fineness) + Real(1.0 * width / fineness) + sizes + char(colours));
    return bytes;
}

std::string Lines(const Picture& picture) {
    std::string bytes;
    for (int y = picture.height; y-- > 0;) {
        for (int c = 0; c < picture.channels; ++c) {
            bytes.append(&picture.at(0, y, c), &picture.at(0, y, c) + picture.width);
            bytes.append(picture.width % 2, '?');
        }
    }
    return bytes;
}

std::string CT(const Picture& picture) {
    return Header("CT", picture.width, picture.height, picture.channels) + Lines(picture);
}

std::string Entry(int number, int flags, const Pixels& values) {
    std::string bytes{char(number), char(flags)};
    bytes.append(values.begin(), values.end()).resize(18);
    return bytes;
}

std::string Line(const Pixels& pairs) {
    return "\0\0"s + std::string(pairs.begin(), pairs.end()) + "\0\0"s;
}

std::string ClearLW(int width, int height) {
    std::string bytes = Header("LW", width, height, 4, 1) + Entry(1, 0xF0, {});
    for (int y = 0; y < height; ++y) bytes += Line({1, 1});
    return bytes;
}

std::string Page(double width, double height, double x, double y, const std::string& lw = "lw",
                 const std::string& ct = "ct") {
    std::string bytes(4096, '\0');
    Set(bytes, 1025, "\4\0\0"s + Real(height) + Real(width));
    Set(bytes, 2048, "\5\0 "s + lw + "  ");
    Set(bytes, 2304, "\2\0"s + ct);
    Set(bytes, 2386, Real(y) + Real(x));
    return bytes;
}

std::string Little(std::size_t number, int bytes = 2) {
    return bytes == 0 ? "" : char(number) + Little(number >> 8, bytes - 1);
}

// The files lie in the directory "MY JOB", in runs of two units with a gap behind each.
constexpr std::size_t unit = 61440, mapAt = 512, unitsAt = 2048;
void MakeDisk(const std::string& path, const std::map<std::string, std::string>& files) {
    std::string disk(unitsAt + 2 * unit, '\0');
    Set(disk, 0, "UNIFORM SCITEX DISK");
    Set(disk, 60, Little(mapAt, 4) + Little(unitsAt, 4) + Little(unit));
    Set(disk, 126, Little(1));
    Set(disk, mapAt, Little(65535) + Little(1) + Little(65535) + Little(32768 + 1));
    Set(disk, unitsAt + 128, "MY JOB"); // behind a free entry
    Set(disk, unitsAt + 128 + 60, Little(files.size(), 4));
    Set(disk, unitsAt + 128 + 98, Little(1));
    std::size_t entry = unitsAt + unit, next = 2;
    for (const auto& [name, bytes] : files) {
        Set(disk, entry, name);
        Set(disk, entry + 88, Little(1));
        Set(disk, entry + 98, Little(next));
        entry += 128;
        for (std::size_t done = 0; done < bytes.size(); done += 2 * unit, next += 3) {
            const std::size_t rest = bytes.size() - done;
            Set(disk, mapAt + 4 * next,
                Little(rest > 2 * unit ? next + 3 : 65535) + Little(rest > unit ? 2 : 1));
            disk.resize(unitsAt + next * unit, 'x');
            disk += bytes.substr(done, 2 * unit);
        }
    }
    WriteFile(path, disk);
    WriteFile(std::getenv("QL_CUSTOMER") + "/devices.Quelor"s, "mod270::" + path + "\n");
}

// The pictures as they should be read.
Picture AtTen(Picture picture) {
    picture.linesCMx = picture.linesCMy = 10;
    return picture;
}

Picture OnPage(const Picture& picture, int width, int height, int left, int top) {
    Picture page{width, height, picture.channels, 10, 10};
    for (std::size_t i = 0; i < page.bytes.size(); ++i) {
        const int x = int(i % width) - left, line = height - 1 - int(i / width / page.channels) - top;
        const bool inside = x >= 0 && x < picture.width && line >= 0 && line < picture.height;
        page.bytes[i] =
            inside ? picture.at(x, picture.height - 1 - line, int(i / width % page.channels)) : 255;
    }
    return page;
}

Owned<SImage> Open(const std::string& name, const std::string& options = "", bool expand = true) {
    SISOpt_SetSpecialOpt(options);
    return SImage_Open(name, expand, SImageAccess::Read, SImageScanOrder::TopBottom);
}

Picture Load(const std::string& name, const std::string& options = "") {
    SISOpt_SetSpecialOpt(options);
    return LoadPicture(name);
}

std::string Native(const Picture& picture) {
    std::string header(12288, '\0');
    Set(header, 20, Little(picture.height, 3) + "?" + Little(picture.width, 3) + "?");
    return header + Lines(picture);
}

// ---- The contract ---------------------------------------------------------------------------------------

void MakePage(const std::string& name, const Picture& picture) {
    WriteFile(name, Page(picture.width, picture.height, 0, 0));
    WriteFile("files/lw.Slw", ClearLW(picture.width, picture.height));
    WriteFile("files/ct.Sct", CT(picture));
}

void MakeOnDisk(const std::string& name, const Picture& picture) {
    if (name.ends_with("ct")) return MakeDisk("files/disk", {{"A", CT(picture)}});
    if (name.ends_with("pg")) {
        return MakeDisk("files/disk", {{"A", Page(picture.width, picture.height, 0, 0)},
                                       {"LW", ClearLW(picture.width, picture.height)},
                                       {"CT", CT(picture)}});
    }
    SavePicture("plain.Slw", picture);
    MakeDisk("files/disk", {{"A", ReadFile("plain.Slw")}});
}

DriverCase Made(const char* name, void (*make)(const std::string&, const Picture&), int colours = 0) {
    return {.name = name, .channels = 4, .colours = colours, .keepsResolution = false, .make = make};
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Scitex, Contract,
                         testing::Values(DriverCase{.name = "a.sct", .channels = 4},
                                         DriverCase{.name = "a.Slw", .colours = 30}, Made("a.Spg", MakePage),
                                         Made("disk/MY_JOB/A.xct", MakeOnDisk),
                                         Made("disk/MY_JOB/A.Xlw", MakeOnDisk, 30),
                                         Made("disk/MY_JOB/A.Xpg", MakeOnDisk),
                                         Made("0.nct", [](const std::string& name, const Picture& picture) {
                                             WriteFile(name, Native(picture));
                                         })));

// ---- Records --------------------------------------------------------------------------------------------

TEST(Scitex, CodesFields) {
    const std::pair<double, const char*> reals[] = {{0, "+.00000000E+00"},
                                                    {1.5, "+.15000000E+01"},
                                                    {-0.025, "-.25000000E-01"},
                                                    {254, "+.25400000E+03"},
                                                    {999.9999999, "+.10000000E+04"}};
    SciRecord record{};
    for (const auto& [value, text] : reals) {
        std::size_t pos = 3;
        ASSERT_TRUE(SciSUPP_PutReal(record, pos, value));
        EXPECT_EQ(SciSUPP_GetString(record, 3, 20), text);
        EXPECT_NEAR(SciSUPP_GetReal(record, 3), value, 1e-6);
    }
    std::size_t pos = 0;
    SciSUPP_PutString(record, pos, 12, "my_file-1.ct-and more");
    SciSUPP_PutInt(record, pos, -5);
    SciSUPP_PutInt(record, pos, 1234567);
    SciSUPP_PutLongInt(record, pos, 2048);
    EXPECT_EQ(SciSUPP_GetString(record, 0, pos), "MYFILE1CT   -00005+34567+00000002048");
    EXPECT_EQ(SciSUPP_GetInt(record, 12), -5);
    EXPECT_EQ(SciSUPP_GetLongInt(record, 11), 0u);

    SciSUPP_CreateFCR(record, "abcdefghijklmnopqrst", SciFileType::Bitmap, 7);
    EXPECT_EQ(SciSUPP_DecodeFCR(record).name, "ABCDEFGHIJKLMNOP");
    EXPECT_EQ(SciSUPP_DecodeFCR(record).length, 7u);
    record[80] = 'L';
    EXPECT_EQ(SciSUPP_DecodeFCR(record).type, SciFileType::Other);
    record[81] = 'V';
    EXPECT_EQ(SciSUPP_DecodeFCR(record).type, SciFileType::LW);
}

TEST(Scitex, CodesParameterBlocks) {
    SciRecord record;
    std::uint8_t byte56 = 0;
    EXPECT_FALSE(SciSUPP_CreateParamBlockCT2(record, {1000, 500, 2, 0, 120}));
    ASSERT_TRUE(SciSUPP_CreateParamBlockCT2(record, {1000, 500, 2, 120, 120, "1c"}));
    EXPECT_EQ(std::string(&record[0], &record[57]),
              "\0\2\0\x21+.41666667E+02+.83333333E+02+00000000500+00000001000\0"s);
    record[0] = 1;   // inches
    record[4] = ' '; // no height
    const SciImage image = SciSUPP_DecodeParamBlockCT2(record, byte56);
    EXPECT_NEAR(image.resX, 120 / 25.4, 1e-6);
    EXPECT_EQ(image.resY, 120);
    EXPECT_EQ(image.colourNames, "C1");

    ASSERT_TRUE(SciSUPP_CreateParamBlock(record, 9, 8, {.magenta = true, .black = true}, 10));
    EXPECT_EQ(std::string(&record[0], &record[4]), "\0\2\0\x0A"s);
    ASSERT_TRUE(SciSUPP_CreateParamBlockLW(record, 9, 8, 77, 10));
    EXPECT_EQ(SciSUPP_DecodeParamBlockLW(record).byte56, 77);
}

// ---- Pictures -------------------------------------------------------------------------------------------

TEST(Scitex, PicturesPleaseGraphicsMagick) {
    const Picture picture = SomePicture(37, 11, 4);
    SavePicture("my pic.sct", picture);
    EXPECT_EQ(ReadFile("my pic.sct").substr(0, 21), "MYPIC               \0"s);
    ASSERT_EQ(std::system("gm convert 'sct:my pic.sct' -depth 8 -interlace line cmyk:inks"), 0);
    std::string inks;
    for (int y = picture.height; y-- > 0;) {
        for (int i = 0; i < 4 * picture.width; ++i) inks += char(255 - (&picture.at(0, y, 0))[i]);
    }
    EXPECT_TRUE(ReadFile("inks") == inks);
}

TEST(Scitex, FindsHeadersAndRefusesWrongOnes) {
    const Picture picture = SomePicture(7, 5, 4);
    WriteFile("a.sct", std::string(512, 'x') + CT(picture));
    EXPECT_TRUE(Load("a.sct", "-512") == AtTen(picture));
    WriteFile("volume", std::string(7 * 512, 'x') + Native(picture));
    WriteFile("7.nct", Native(picture));
    EXPECT_TRUE(Load("volume/7.nct") == picture);
    EXPECT_TRUE(Load("./7.nct") == picture);

    const ErrorLevel level;
    for (const std::string& header : {Header("LW", 7, 5, 4), Header("CT", 140001, 5, 4, 0, 10),
                                      Header("CT", 7, 0, 4), Header("CT", 7, 5, 17), Header("CT", 7, 5, 0)}) {
        WriteFile("a.sct", header + Lines(picture));
        EXPECT_FALSE(Open("a.sct"));
        EXPECT_EQ(SImage_imgError, imgOpenFailed);
    }
    for (const auto& [name, code] :
         {std::pair{"b.xct", 7}, {"b.Xlw", 7}, {"b.Xpg", 7}, {"b.Spg", 8}, {"0.nct", 8}}) {
        EXPECT_FALSE(SImage_Create(name, 1, 1, 4, SImageAccess::Write, SImageScanOrder::TopBottom, ""));
        EXPECT_EQ(SImage_imgError, code) << name;
    }
}

TEST(Scitex, WritesAFileForEachSeparation) {
    const Picture picture = SomePicture(7, 1, 4);
    for (const std::string options : {"f", ":s=ja"}) {
        SavePicture("page.Sct", picture, options);
        EXPECT_FALSE(fs::exists("page.Sct"));
        for (int c = 0; c < 4; ++c) {
            const std::string name = "page_"s + "CMYK"[c] + ".Sct", bytes = ReadFile(name);
            ASSERT_EQ(bytes.size(), 2048u + 8) << name;
            EXPECT_EQ(bytes[1027], 1 << c);
            EXPECT_EQ(bytes.substr(2048, 7), Lines(picture).substr(8 * c, 7));
            fs::remove(name);
        }
    }
    SavePicture("black.sct", SomePicture(2, 2, 1), "Kc");
    EXPECT_EQ(ReadFile("black.sct")[1027], 8);
}

TEST(Scitex, PlacesAPictureOnItsPage) {
    const Picture picture = AtTen(SomePicture(81, 40, 4));
    WriteFile("job_I.Sct", CT(picture));
    for (const auto& [width, x, y] : {std::tuple{100, 5, 2}, {70, -3, -6}, {70, 200, 30}, {70, -90, 0}}) {
        WriteFile("job_F.Spg", Page(width, 50, x, y));
        EXPECT_TRUE(Load("job_I.Sct") == OnPage(picture, width, 50, x, y)) << x << ", " << y;
    }
    SIsciCT_SetNoFLYT();
    EXPECT_TRUE(Load("job_I.Sct") == picture);
    EXPECT_EQ(Load("job_I.Sct").width, 70);
    EXPECT_TRUE(Load("job_I.Sct", ":n") == picture);

    std::string inches = Page(5, 2, 1, 0), huge = Page(1, 1, 0, 0);
    inches[1024] = 1;
    Set(huge, 1042, "+.10000000E+99");
    WriteFile("inches.Spg", inches);
    WriteFile("huge.Spg", huge);
    EXPECT_TRUE(Load("job_I.Sct", ":f=inches.Spg") == OnPage(picture, 127, 51, 25, 0));
    EXPECT_TRUE(Load("job_I.Sct", ":f=huge.Spg") == picture);
}

TEST(Scitex, APictureThatWasSavedAsItIsShownStaysWhereItIs) {
    for (const auto& [width, height, x, y] :
         {std::tuple{80, 40, 5, 2}, {99, 49, 1, 1}, {80, 40, 90, -3}, {120, 60, -10, -5}}) {
        const Picture picture = AtTen(SomePicture(width, height, 4)), page = OnPage(picture, 100, 50, x, y);
        WriteFile("a.Spg", Page(100, 50, x, y, "lw", "a"));
        WriteFile("lw.Slw", ClearLW(100, 50));
        WriteFile("a.Sct", CT(picture));
        EXPECT_TRUE(Load("a.Sct") == page) << x;
        SavePicture("a.Sct", page);
        EXPECT_TRUE(Load("a.Sct") == page) << x;
        EXPECT_TRUE(Load("a.Spg") == page) << x;
    }
}

// ---- Linework -------------------------------------------------------------------------------------------

TEST(Scitex, MendsLinesOfLinework) {
    using Runs = std::vector<SQLFRun>;
    const std::tuple<int, std::string, Runs, bool> cases[] = {
        {30, "\0\0\0"s + Line({2, 10, 1, 0, 1, 20}), {{2, 10}, {1, 20}}, true},
        {15, Line({2, 10, 1, 10, 2, 5}), {{2, 10}, {1, 5}}, true},
        {300, Line({2, 10}), {{2, 255}, {2, 45}}, true},
        {9, Line({3, 9}), {{0, 9}}, true}, // not in the table
        {30, "\0\0\2\x0A\1"s, {{2, 10}, {0, 20}}, false},
        {30, "", {{0, 30}}, false}};
    for (const auto& [width, line, wanted, whole] : cases) {
        WriteFile("a", Header("LW", width, 1, 4, 2) + Entry(1, 0, {1}) + Entry(2, 0, {2}) + line);
        SciImage image;
        std::size_t colours = 0;
        const auto file = SSciLW_Open("a", 0, SSciLWFlags::Used, image, colours);
        ASSERT_TRUE(file);
        Runs runs;
        EXPECT_EQ(SSciLW_Read(*file, runs), whole);
        EXPECT_TRUE(runs == wanted) << width;
    }
}

TEST(Scitex, ReadsColoursWithAndWithoutFlags) {
    const std::string bytes = Header("LW", 6, 1, 4, 6) + Entry(1, 0, {8, 5, 3, 0}) +
                              Entry(2, 144, {1, 255, 3, 4}) + Entry(3, 0, {40, 40, 40, 40}) +
                              Entry(4, 0, {40, 40, 40, 255}) + Entry(5, 0, {254, 254, 254, 171}) +
                              Entry(6, 0, {40, 40, 41, 40}) + Line({1, 1, 2, 1, 3, 1, 4, 1, 5, 1, 6, 1});
    WriteFile("a.Slw", bytes);
    WriteFile("a.slw", bytes);
    using Bytes = std::vector<std::uint8_t>; // ink after ink
    EXPECT_EQ(Load("a.Slw").bytes, (Bytes{8, 255, 40, 40, 254, 40, 5, 254, 40, 40,  254, 40,
                                          3, 3,   40, 40, 254, 41, 0, 255, 40, 254, 171, 40}));
    EXPECT_EQ(Load("a.slw").bytes, (Bytes{255, 1, 255, 255, 255, 40, 255, 254, 255, 255, 255, 40,
                                          255, 3, 255, 255, 255, 41, 0,   4,   255, 255, 255, 40}));
}

TEST(Scitex, ListsColoursForDebugging) {
    WriteFile("a.Slw", Header("LW", 1, 1, 4, 1) + Entry(7, 144, {1, 255, 3, 4}) + Line({7, 1}));
    SciImage image;
    std::size_t colours = 0;
    EXPECT_EQ(DebugLogOf([&] { SSciLW_Open("a.Slw", 0, SSciLWFlags::Used, image, colours); }),
              "  7   10010000    255 254   3 255   0   0   0   0   0   0   0   0   0   0   0   0\n\n");
}

TEST(Scitex, WritesLinework) {
    Picture picture{601, 1, 2};
    std::fill_n(&picture.at(0, 0, 0), 601, 9);
    std::fill_n(&picture.at(0, 0, 1), 601, 255);
    picture.at(600, 0, 0) = picture.at(600, 0, 1) = 254;
    const std::string unused(14, 127);
    for (const auto& [name, options, flags] :
         {std::tuple{"a.Slw", "", 64}, {"a.Slw", "t", 0}, {"a.slw", "", 0}}) {
        SavePicture(name, picture, options);
        const std::string bytes = ReadFile(name);
        EXPECT_EQ(bytes.substr(2048, 40),
                  "\1\xFF\xFE\xFE" + unused + '\2' + char(flags) + "\x09\xFF" + unused + "\3\0\x7F\x7F"s);
        EXPECT_EQ(bytes.substr(6638), Line({2, 255, 2, 255, 2, 90, 1, 1}));
    }

    Picture noise{130000, 1, 1}; // a run for each pixel
    for (int x = 0; x < noise.width; ++x) noise.at(x, 0, 0) = std::uint8_t(x % 254);
    SavePicture("noise.Slw", noise);
    EXPECT_TRUE(Load("noise.Slw").bytes == noise.bytes);
    noise.at(999, 0, 0) = 255; // one colour too many
    auto image =
        SImage_Create("b.Slw", noise.width, 1, 1, SImageAccess::Write, SImageScanOrder::TopBottom, "");
    image->writeScan(*image, ScanOf({Pixels(noise.bytes.begin(), noise.bytes.end())}));
    EXPECT_EQ(SImage_imgError, imgTooManyColours);
    EXPECT_TRUE(image->lutOverflow);
}

// Files without flags show greys as transparent, so those get a little more or less yellow.
TEST(Scitex, KeepsGreysInLinework) {
    const std::pair<Pixels, Pixels> cases[] = {
        {{0, 0, 0, 0}, {0, 0, 1, 0}},
        {{40, 40, 40, 254}, {40, 40, 41, 254}},
        {{200, 200, 200, 255}, {200, 200, 199, 254}},
        {{255, 254, 255, 171}, {254, 254, 253, 171}},
        {{40, 41, 40, 40}, {40, 41, 40, 40}},
        {{127, 127, 127}, {127, 127, 126}},
        {{127}, {127}},
    };
    for (const auto& [colour, wanted] : cases) {
        const Picture picture{1, 1, int(colour.size()), 120, 120, {colour.begin(), colour.end()}};
        SavePicture("a.slw", picture);
        const Picture got = Load("a.slw");
        EXPECT_EQ(Pixels(got.bytes.begin(), got.bytes.end()), wanted);
        if (std::ranges::count(colour, 255) > 0) continue;
        for (const char* options : {"", "t"}) { // its readers look at the flags
            SavePicture("a.Slw", picture, options);
            EXPECT_EQ(Load("a.Slw").bytes, picture.bytes);
        }
    }
}

// ---- Pages ----------------------------------------------------------------------------------------------

TEST(Scitex, CombinesAPage) {
    // Linework of twice the resolution covers the two left pixels.
    fs::create_directory("Jobs");
    const Picture picture = SomePicture(5, 3, 4);
    std::string linework = Header("LW", 16, 12, 4, 2, 2) + Entry(1, 0xF0, {}) + Entry(2, 0, {10, 20, 30, 40});
    for (int y = 0; y < 12; ++y) linework += Line({2, 4, 1, 12});
    WriteFile("Jobs/text.Slw", linework);
    WriteFile("Jobs/CT1.Sct", CT(picture));
    WriteFile("Jobs/CT1.Spg", Page(20, 20, 9, 9)); // has no say
    WriteFile("Jobs/a.Spg", Page(8, 6, 1, 2, "TEXT.old", "ct1"));

    const auto covered = [](Picture page) {
        for (int line = 0; line < 6 * 4; ++line) std::fill_n(&page.bytes[line * 8], 2, 10 + line % 4 * 10);
        return page;
    };
    const Picture placed = OnPage(picture, 8, 6, 1, 2);
    for (const char* options : {"", ":q", ":k=150", ":n"})
        EXPECT_TRUE(Load("Jobs/a.Spg", options) == covered(placed)) << options;
    EXPECT_TRUE(Load("Jobs/a.Spg", ":l:o") == placed);
    EXPECT_TRUE(Load("Jobs/a.Spg", ":h:a") == placed);
    EXPECT_TRUE(Load("Jobs/a.Spg", ":l") == covered(OnPage(picture, 8, 6, 99, 0)));

    auto image = Open("Jobs/a.Spg", ":h");
    image->skipScan(*image);
    const ShrScan* exact = image->readHRScan(*image);
    ASSERT_TRUE(exact);
    EXPECT_EQ(exact->entries[0], 2);

    image = Open("Jobs/a.Spg", ":L");
    ASSERT_TRUE(image && image->indexed);
    const auto runs = SScan_Create(1, 16, true);
    image->readScan(*image, runs);
    EXPECT_EQ(PixelsOf(runs), (Pixels{2, 1}));
    EXPECT_EQ(RunsOf(runs), (Pixels{4, 12}));
    SImageLUT lut;
    std::size_t colours = 0, channels = 0;
    image->getLUT(*image, colours, channels, lut);
    EXPECT_EQ(lut[2][3], 40);

    std::string ct, lw;
    EXPECT_TRUE(SSciFP_GetSubImages("Jobs/a.Spg", false, ct, lw));
    EXPECT_EQ(ct + " " + lw, "ct1 TEXT.old");
    EXPECT_TRUE(SSciFP_GetSubImages("Jobs/a.Spg", true, ct, lw));
    EXPECT_EQ(ct + " " + lw, "CT1.Sct text.Slw");
    WriteFile("Jobs/b.Spg", Page(8, 6, 1, 2, "text", "/proc/self/cwd/Jobs/CT1")); // absolute, and short
    EXPECT_TRUE(Load("Jobs/b.Spg", ":o") == placed);
}

TEST(Scitex, EnlargesTheColoursThatAPageIsAskedFor) {
    // A pixel is a tenth of a millimetre. The left half is nearly white, the right one dark.
    WriteFile("ct.Sct", Header("CT", 8, 6, 4, 0, 10) + Lines(SomePicture(8, 6, 4)));
    WriteFile("a.Spg", Page(0.8, 0.6, 0, 0));
    const std::tuple<std::uint8_t, const char*, std::string> cases[] = {
        {254, "", ""},      {254, ":m=10,0,0,0", "C"},  {254, ":m=0 10 0 10", "MK"}, {254, ":m=10:v=3", ""},
        {248, ":m=10", ""}, {248, ":m=10:v=3, 0", "C"}, {248, ":m=10:v=0,3", ""}};
    for (const auto& [cyan, options, wanted] : cases) {
        std::string linework = Header("LW", 16, 12, 4, 2, 20) + Entry(1, 0, {cyan, 254, 254, 254}) +
                               Entry(2, 0, {10, 10, 10, 10});
        for (int y = 0; y < 12; ++y) linework += Line({1, 8, 2, 8});
        WriteFile("lw.Slw", linework);
        const Picture page = Load("a.Spg", options);
        std::string retreated;
        for (int c = 0; c < 4; ++c) retreated.append(page.at(4, 3, c) > 10, "CMYK"[c]);
        EXPECT_EQ(retreated, wanted) << int{cyan} << options;
    }
}

TEST(Scitex, RefusesPagesThatCannotBeCombined) {
    WriteFile("lw.Slw", ClearLW(8, 6));
    WriteFile("ct.Sct", CT(SomePicture(5, 3, 4)));
    WriteFile("three.Sct", CT(SomePicture(5, 3, 3)));
    WriteFile("three.Spg", Page(9, 9, 1, 1));
    std::string noPicture = Page(8, 6, 0, 0);
    noPicture[2304] = 3;
    const std::tuple<std::string, const char*, bool> cases[] = {
        {Page(8, 6, 0, 0), "", true},
        {Page(8, 6, 0, 0), ":h:n", false},
        {Page(9, 6, 0, 0), "", false}, // the linework is too narrow
        {Page(9, 6, 0, 0), ":q", true},
        {Page(0, 6, 0, 0), ":o", false},
        {Page(8, 6, 0, 0, "lw", "three"), "", false},
        {Page(8, 6, 0, 0, "lw", "three"), ":L", true},
        {Page(8, 6, 0, 0, "touch ran pipe.dev"), "", false},
        {Page(8, 6, 0, 0, "lw", "a.Spg"), "", false},
        {Page(8, 6, 0, 0, "lw", "missing"), "", false},
        {noPicture, "", false}};
    for (int number = 0; const auto& [page, options, opens] : cases) {
        const ErrorLevel level;
        WriteFile("a.Spg", page);
        EXPECT_EQ(bool(Open("a.Spg", options)), opens) << "case " << number;
        EXPECT_EQ(Load("three.Sct").width, 9) << "not placed after case " << number;
        ++number;
    }
    EXPECT_FALSE(fs::exists("ran"));
}

// ---- Disks ----------------------------------------------------------------------------------------------

TEST(Scitex, ReadsFilesOnADisk) {
    const Picture picture = AtTen(SomePicture(501, 150, 4));
    MakeDisk("disk", {{"PIC.CT", CT(picture)}, {"PIC.PG", Page(600, 160, 7, 3)}});
    WriteFile("plain.sct", CT(picture));
    EXPECT_TRUE(Load("disk/MY_JOB/PIC.CT.xct") == Load("plain.sct"));
    EXPECT_TRUE(Load("disk/MY JOB/PIC.C*.Xct") == OnPage(picture, 600, 160, 7, 3));

    const auto file = SciUFS_Open("disk/MY_JOB/PIC.PG.x");
    ASSERT_TRUE(file);
    std::string blocks(unit, '?');
    EXPECT_TRUE(SciUFS_ReadBlocks(*file, blocks, 4));
    EXPECT_FALSE(SciUFS_ReadBlocks(*file, blocks, 120));
    EXPECT_EQ(blocks.front(), 5);
    EXPECT_EQ(blocks.back(), 0);

    for (const char* name : {"disk/MY_JOB", "disk/MY*/PIC.CT.x", "disk/MY_JOB/PIC.CT/A", "disk/MY_JOB/PIC.x",
                             "disk1/MY_JOB/PIC.CT.x", "disk1MY_JOB/PIC.CT.x"}) {
        EXPECT_FALSE(SciUFS_Open(name)) << name;
    }
    const std::string disk = ReadFile("disk");
    const std::pair<std::size_t, std::string> damages[] = {{mapAt, std::string(unitsAt - mapAt, '\0')},
                                                           {mapAt + 8, std::string(4, '\0')},
                                                           {60, Little(disk.size() - 2, 4)},
                                                           {68, Little(60000)},
                                                           {unitsAt + 128 + 60, Little(0)}};
    for (const auto& [at, bytes] : damages) {
        std::string damaged = disk;
        Set(damaged, at, bytes);
        WriteFile("disk", damaged);
        EXPECT_FALSE(SciUFS_Open("disk/MY_JOB/PIC.CT.x")) << at;
    }
}

TEST(Scitex, TellsTheChannelsOfAFile) {
    const std::string picture = CT(SomePicture(3, 3, 2)), linework = ClearLW(3, 3);
    WriteFile("a.sct", picture);
    WriteFile("a.slw", linework);
    MakeDisk("disk", {{"CT", picture}, {"LW", linework}});
    using enum SImageAccess;
    const std::tuple<const char*, SImageAccess, unsigned> cases[] = {// a bit for each count, from 1
                                                                     {"a.sct", Read, 0b10},
                                                                     {"b.sct", Read, 0},
                                                                     {"b.sct", Write, 0xFFFF},
                                                                     {"a.sct", Update, 0},
                                                                     {"a.slw", Read, 0b1001},
                                                                     {"b.slw", Read, 0},
                                                                     {"b.slw", Write, 0xFFFF},
                                                                     {"disk/MY_JOB/CT.xct", Read, 0b1000},
                                                                     {"disk/MY_JOB/B.xct", Read, 0},
                                                                     {"disk/MY_JOB/CT.xct", Write, 0},
                                                                     {"disk/MY_JOB/LW.xlw", Read, 0b1001},
                                                                     {"disk/MY_JOB/LW.xlw", Write, 0},
                                                                     {"b.Spg", Read, 0xFFFF},
                                                                     {"b.Xpg", Write, 0xFFFF},
                                                                     {"0.nct", Read, 0b1000},
                                                                     {"0.nct", Write, 0}};
    for (const auto& [name, access, wanted] : cases) {
        SImageCaps caps;
        SImage_InquireCapabilities(name, access, "", 4, caps);
        unsigned counts = 0;
        for (std::size_t bit = 0; bit < 32; ++bit) counts |= unsigned{caps.channelCounts.has(bit)} << bit;
        EXPECT_EQ(counts, wanted) << name << ", access " << int(access);
    }
}

TEST(Scitex, KnowsNoDiskWithoutAListOfDevices) {
    EXPECT_FALSE(SciUFS_Open("/dev/null/A.xct")); // an error would end the program
}

TEST(Scitex, IsFoundByTheTrialOfFormats) {
    WriteFile("picture.xyz", CT(SomePicture(3, 3, 4)));
    WriteFile("linework.xyz", ClearLW(3, 3));
    EXPECT_EQ(Open("picture.xyz")->format, SImageFormatCode::SciCT);
    EXPECT_EQ(Open("linework.xyz")->format, SImageFormatCode::SciExtendedLW);

    std::mt19937 random(5);
    const ErrorLevel level;
    for (const std::size_t size : {1, 1024, 2048, 4096, 3000000}) {
        std::string noise(size, '\0');
        std::ranges::generate(noise, [&] { return char(random()); });
        WriteFile("noise.xyz", noise);
        EXPECT_FALSE(Open("noise.xyz"));
        EXPECT_EQ(SImage_imgError, imgUnknownFormat);
    }
}

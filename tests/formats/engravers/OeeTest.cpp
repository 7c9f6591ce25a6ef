#include "engravers/EngraverTest.h"
#include "engravers/ohio/SMDCelo.h"
#include "engravers/ohio/SOeeComp.h"
#include "formats/Contract.h"
#include "image/ScanOps.h"
#include "image/overviews/SFImage.h"
#include "support/Pixels.h"
#include "support/Programs.h"

#include <numeric>
#include <set>

INSTANTIATE_TEST_SUITE_P(
    Oee, Contract,
    testing::Values(DriverCase{.name = "a.oct", .channels = 4},
                    DriverCase{.name = "a.oct", .options = "v", .channels = 1},
                    DriverCase{.name = "a.olw", .colours = 30, .without = {Trial::EarlyClose}},
                    DriverCase{.name = "a.olw", .channels = 1, .without = {Trial::EarlyClose}}));

namespace {

using Bytes = std::vector<std::uint8_t>;
using Names = std::set<std::string>;

Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

Bytes Ramp(std::size_t count) {
    Bytes bytes(count);
    std::iota(bytes.begin(), bytes.end(), 0);
    return bytes;
}

Bytes Compressed(const Bytes& pixels) {
    Bytes bytes(SOeeComp_RoomFor(pixels.size()));
    bytes.resize(SOeeComp_CompressRev(pixels, bytes.data()));
    return bytes;
}

Names Files(const char* directory = ".") {
    Names names;
    for (const auto& entry : std::filesystem::directory_iterator(directory))
        names.insert(entry.path().filename());
    return names;
}

Owned<SImage> Create(const std::string& name, int width, int height, int channels, const char* options = "") {
    return SImage_Create(name, width, height, channels, SImageAccess::Write, SImageScanOrder::TopBottom,
                         options);
}

Owned<SImage> Open(const std::string& name, bool colours = true) {
    return SImage_Open(name, colours, SImageAccess::Read, SImageScanOrder::TopBottom);
}

long BytesRead() {
    return std::stol(Contents("/proc/self/io").substr(sizeof "rchar:"));
}

// Knows the format's table and nothing of the program. Prints the rows from the top.
const char* const decoder = R"(
import struct, sys
data = open(sys.argv[1], 'rb').read()
assert data[:4] == bytes.fromhex('FFF52D19') and sum(data[:510]) % 65536 == int.from_bytes(data[510:512], 'little')
assert struct.unpack_from('>7i', data, 4) == (1, 512, 0, 40001, 1, 0, 0) and data[236:244].hex() == '0000000300000003'
height, width, depth, across, along = struct.unpack_from('>3i2f', data, 32)
packed, start = struct.unpack_from('>2i', data, 284)
assert (depth, across, along, start, packed, data[307]) == (8, 0.125, 0.25, 516 + 4 * width, len(data) - 512, 1)
table = struct.unpack_from('>%di' % (width + 1), data, 512)
for first, end in zip(table, table[1:]):
    at, ink = start + first, b''
    while at < start + end:
        word = int.from_bytes(data[at:at + 2], 'big')
        size = word - 32768 if word >= 32768 else 1
        ink += data[at + 2:at + 2 + size] * (1 if word >= 32768 else word)
        at += 2 + size
    assert len(ink) == height
    sys.stdout.buffer.write(bytes(255 - value for value in reversed(ink)))
)";

} // namespace

TEST(SOeeComp, MakesSegmentsOfFiveEqualBytes) {
    const Bytes longest = Bytes{0xFF, 0xFF} + Ramp(32767);
    const std::pair<Bytes, Bytes> cases[] = {
        {{9}, {0x80, 1, 9}},
        {Bytes(1000, 7), {0x03, 0xE8, 7}},
        {{1, 2, 2, 2, 2, 3}, {0x80, 6, 1, 2, 2, 2, 2, 3}},
        {{1, 2, 2, 2, 2, 2, 3}, {0x80, 1, 1, 0, 5, 2, 0x80, 1, 3}},
        {Ramp(63) + Bytes(200, 7) + Ramp(99),
         Bytes{0x80, 63} + Ramp(63) + Bytes{0, 200, 7, 0x80, 99} + Ramp(99)},
        {Bytes(40000, 7), {0x7F, 0xFF, 7, 0x1C, 0x41, 7}},
        {Ramp(32767) + Bytes(5, 7) + Bytes{1}, longest + Bytes{0, 5, 7, 0x80, 1, 1}},
        {Ramp(32764) + Bytes(5, 7), Bytes{0xFF, 0xFF} + Ramp(32764) + Bytes{7, 7, 7, 0x80, 2, 7, 7}}};
    for (const auto& [pixels, bytes] : cases) {
        EXPECT_TRUE(Compressed(pixels) == bytes) << pixels.size();
        Bytes back(pixels.size());
        EXPECT_EQ(SOeeComp_DecompressRev(bytes, back.size(), back), bytes.size());
        EXPECT_TRUE(back == pixels);
        EXPECT_EQ(SOeeComp_DecompressRev(std::span(bytes).first(bytes.size() - 1), back.size(), back), 0u);
        EXPECT_EQ(SOeeComp_DecompressRev(bytes, back.size(), std::span(back).subspan(1)), 0u);
    }
}

TEST(SOeeComp, ReadsOnlyTheBytesOfOneRevolution) {
    const Bytes pixels = Ramp(300) + Bytes(100, 200) + Ramp(600);
    auto file = SOeeComp_CreateCompressed("a", 1000, 2000, 0.1, 0.1);
    for (int i = 0; i < 1999; ++i) ASSERT_EQ(SOeeComp_CompressAndWriteRev(*file, pixels.data()), 0);
    ASSERT_TRUE(SOeeComp_CloseCompressed(file));
    file = SOeeComp_LoadCompressed("a");
    ASSERT_TRUE(file);
    Bytes window(200);
    const long before = BytesRead();
    ASSERT_TRUE(SOeeComp_DecompressRevClip(*file, 1000, window.data(), 250, 450));
    EXPECT_LT(BytesRead() - before, std::ssize(Compressed(pixels)) + 200); // the counter's own text
    EXPECT_EQ(window, Bytes(&pixels[250], &pixels[450]));
    EXPECT_FALSE(SOeeComp_DecompressRevClip(*file, 1999, window.data(), 0, 1)) << "it was never written";

    const std::string whole = Contents("a");
    for (const std::size_t at : {0, 32, 36, 517, 518}) { // identification, sizes, a revolution too long
        std::string changed = whole;
        changed[at] = char(0x90);
        Put("a", changed);
        EXPECT_FALSE(SOeeComp_LoadCompressed("a")) << at;
    }
    Put("a", whole.substr(0, 32) + '\x70' + whole.substr(33));
    EXPECT_FALSE(SOeeComp_LoadCompressed("a")) << "so few bytes hold no such height";
}

TEST(SOeeComp, RefusesMoreThanItsOffsetsReach) {
    std::filesystem::create_symlink("/dev/null", "a");
    const Bytes revolution(1 << 20);
    auto file = SOeeComp_CreateCompressed("a", 1 << 20, 3000, 0.1, 0.1);
    ASSERT_TRUE(file);
    int written = 0;
    while (SOeeComp_WriteRev(*file, revolution) == 0) ++written;
    EXPECT_EQ(written, 2047);
    EXPECT_EQ(SOeeComp_WriteRev(*file, Bytes(3)), -1);
    EXPECT_FALSE(SOeeComp_CloseCompressed(file));
}

PROGRAM(WritesOee) {
    SavePicture("a.oct", {7, 1, 1, 10, 10});
}

TEST(SOeeComp, TellsADebuggerWhatItWrites) {
    Child child("WritesOee", {"DEBUG=stdout"});
    ASSERT_EQ(child.status(), 0);
    for (const char* part :
         {"outRevSize = 3\nFlush = 3\nHeader dump beim Wegschreiben :\n", "hdr^.oee.height = 7\n",
          "hdr^.oee.mmPerPixelVertically = 1.0", "hdr^.publ.orientation = 1\nhdr^.checkSum = ",
          "rev array :\n     0         0\n     1         3\n"}) {
        EXPECT_TRUE(Holds(child.output(), part));
    }
}

TEST(SIoeeCT, AnIndependentDecoderSeesEveryPixel) {
    Picture picture = SomePicture(40000, 9, 1);
    picture.linesCMx = 40;
    picture.linesCMy = 80;
    SavePicture("a.oct", picture);
    Put("decode.py", decoder);
    ASSERT_EQ(std::system("python3 decode.py a.oct > pixels"), 0);
    std::string wanted;
    for (int y = picture.height - 1; y >= 0; --y)
        wanted.append(&picture.at(0, y, 0), &picture.at(0, y, 0) + 40000);
    EXPECT_TRUE(Contents("pixels") == wanted);
}

TEST(SIoeeCT, ALayoutLeadsToTheImage) {
    std::filesystem::create_directories("data");
    std::filesystem::create_directories("layouts");
    const Picture picture = SomePicture(30, 20, 1);
    SavePicture("data/a.oct", picture);
    SMDCelo job;
    job.engravingImage = Here("data/a.oct");
    SMDCelo_SetJobinfos(job, "Job", "Cylinder", "Cyan", 10, 10);
    ASSERT_TRUE(SMDCelo_Save(job, Here("layouts/1.elo")));
    const std::string text = Contents("layouts/1.elo");
    const std::size_t start = text.find("\nname ") + sizeof "name ";
    EXPECT_EQ(LoadPicture("layouts/" + text.substr(start, text.find('\n', start) - start)).bytes,
              picture.bytes);
}

TEST(SIoee, NamesItsSeparationsAndLeavesScansAlone) {
    for (const std::string suffix : {".oct", ".olw"}) {
        SavePicture("a" + suffix, SomePicture(9, 5, 5));
        SavePicture("b" + suffix, SomePicture(9, 6, 1), ":f=3");
        EXPECT_EQ(Files(), (Names{"aC" + suffix, "aM" + suffix, "aY" + suffix, "aK" + suffix, "a0" + suffix,
                                  "bK" + suffix}));
        const ErrorLevel level;
        std::filesystem::rename("bK" + suffix, "aK" + suffix);
        EXPECT_FALSE(Open("a" + suffix));
        EXPECT_TRUE(Holds(Reasons(), "a size that it can't have"));

        auto image = Create("a" + suffix, 3, 3, 1);
        const auto scan = ScanOf({{1, 2, 3}});
        image->writeScan(*image, scan);
        image->writeScan(*image, ScanOps_WhiteScan());
        image->writeScan(*image, scan);
        SImage_Close(image);
        EXPECT_EQ(PixelsOf(scan), (Pixels{1, 2, 3}));
        EXPECT_EQ(ScanOps_whiteBuffer[0], 255);
        EXPECT_EQ(LoadPicture("a" + suffix).bytes, (Bytes{1, 2, 3, 255, 255, 255, 1, 2, 3}));
        SImage_Remove("a" + suffix, "");
        EXPECT_EQ(Files(), Names{});
    }
}

TEST(SIoeeCT, ListsBlankRows) {
    Picture picture{4, 100, 1, 10, 10}; // more than 5 rows are worth an advance
    std::ranges::fill(picture.bytes, 254);
    for (const int fromTop : {10, 16, 23, 59}) picture.at(2, 99 - fromTop, 0) = 253;
    SavePicture("a.oct", picture, "v");
    EXPECT_EQ(Contents("a.fastAdvance"), "0 9\n17 22\n24 58\n60 99\n0 0\n");
    SavePicture("a.oct", picture, ":V=200");
    EXPECT_EQ(Contents("a.fa"), "0 17\n35 43\n49 115\n121 197\n0 0\n");
    SavePicture("a.oct", {4, 100, 1}, ":V=200");
    EXPECT_EQ(Files(), Names{"a.oct"}) << "an older list would leave ink out";
    for (const char* flags : {"v", "zv"}) {
        SavePicture("a.oct", picture, flags);
        EXPECT_EQ(Files(), (Names{"a.oct", "a.fastAdvance"}));
    }

    SImage_SetLineRes(2, 2);
    auto image = Create("p.oct", 6, 3, 1, "pv");
    for (const int ink : {0, 0, 55}) image->writeScan(*image, ScanOf({{0, 6, ink}}));
    SImage_Close(image);
    EXPECT_EQ(LoadPicture("p.oct").bytes, Bytes(6, 200) + Bytes(12, 255));
    EXPECT_EQ(Contents("p.fastAdvance"), "0 1\n0 0\n");
}

TEST(SIoeeCT, ListsGoWithTheirFile) {
    const Names lists = {"a.fa", "a.fastAdvance", "aC.fa", "aK.fa", "aK.fastAdvance", "a0.fa", "a5.fa"};
    const auto written = [&](int channels, const char* options) {
        for (const std::string& name : lists) Put(name, "old");
        SavePicture("a.oct", {4, 50, channels, 1, 1}, options);
        return Files();
    };
    EXPECT_EQ(written(1, ""), (Names{"a.oct", "aC.fa", "aK.fa", "aK.fastAdvance", "a0.fa", "a5.fa"}));
    EXPECT_EQ(written(4, ""), (Names{"aC.oct", "aM.oct", "aY.oct", "aK.oct", "a0.fa", "a5.fa"}))
        << "the single file would go on being the image";
    Put("a0.oct", "surplus");
    EXPECT_EQ(written(4, ""), (Names{"aC.oct", "aM.oct", "aY.oct", "aK.oct", "a0.oct", "a.fa",
                                     "a.fastAdvance", "a0.fa", "a5.fa"}));
    SImage_Remove("a.oct", "");
    EXPECT_EQ(Files(), Names{"a5.fa"}) << "another job may be called that";

    SavePicture("a.oct", {4, 50, 1, 1, 1});
    for (const std::string& name : lists) Put(name, "old");
    Picture picture{4, 50, 1, 1, 1};
    std::ranges::fill(picture.bytes, 255);
    SavePicture("a.oct", picture, ":f=3:V=50");
    EXPECT_EQ(Files(),
              (Names{"a.oct", "aK.oct", "a.fa", "a.fastAdvance", "aC.fa", "aK.fa", "a0.fa", "a5.fa"}));
    EXPECT_EQ(Contents("a.fa") + Contents("aK.fa"), "old0 49\n0 0\n");
}

TEST(SIoee, SeparationsReplaceASingleFile) {
    for (const std::string suffix : {".oct", ".olw"}) {
        SavePicture("a" + suffix, SomePicture(9, 5, 1));
        Put("a.fa", "of an image with another suffix");
        const Picture picture = SomePicture(9, 5, 4);
        SavePicture("a" + suffix, picture);
        EXPECT_EQ(LoadPicture("a" + suffix).bytes, picture.bytes);
        EXPECT_EQ(std::filesystem::exists("a.fa"), suffix == ".olw");

        auto image = Open("a" + suffix);
        Put("a" + suffix, "new");
        SImage_Close(image);
        EXPECT_EQ(Contents("a" + suffix), "new") << "that image was only read";
    }
}

// "a10" is the fifth separation of "a1", or another image.
TEST(SIoee, RemovesSeparationsButNoOtherImage) {
    const struct {
        Names files, others; // these have another size
        Names left;
    } cases[] = {
        {{"a1", "a1C", "a1M", "a1Y", "a1K", "a10", "a11", "a1B"}, {}, {}},
        {{"a1K", "a10", "a13"}, {}, {}}, // the colours that were used
        {{"a1C", "a1M", "a1Y", "a1K", "a11"}, {"a10"}, {"a10"}},
        {{"a1M", "a1Y", "a1K", "a10"}, {"a1C"}, {}}, // one was made anew
        {{"a1", "a10", "a11", "a1A", "a1B", "a1C"}, {}, {"a10", "a11", "a1A", "a1B", "a1C"}},
        {{"a1C", "a1A", "a1B"}, {}, {"a1A", "a1B"}},
        {{"a1", "a1S", "a1M", "a1L"}, {}, {"a1S", "a1M", "a1L"}},
        {{"a10"}, {}, {"a10"}},
    };
    for (const std::string suffix : {".oct", ".olw", ".tif", ".qif"}) {
        const std::string options = suffix.starts_with(".o") ? "" : "f";
        for (const auto& [files, others, left] : cases) {
            for (const std::string& file : Files()) std::filesystem::remove(file);
            for (Picture picture = SomePicture(9, 5, 1); const std::string& file : files) {
                picture.linesCMy += 1; // some cylinders stretch
                SavePicture(file + suffix, picture);
            }
            for (const std::string& file : others) SavePicture(file + suffix, SomePicture(9, 6, 1));
            Names wanted;
            for (const std::string& file : left) wanted.insert(file + suffix);
            SFImage_Remove("a1" + suffix, options);
            EXPECT_EQ(Files(), wanted) << suffix;
        }
        if (options.empty()) continue;
        SavePicture("a1" + suffix, SomePicture(9, 5, 4), options);
        SavePicture("a10" + suffix, SomePicture(9, 5, 3));
        Put("a11" + suffix, "of a kind that only other programs read");
        SFImage_Remove("a1" + suffix, options);
        EXPECT_EQ(Files(), (Names{"a10" + suffix, "a11" + suffix}));
        for (const std::string file : {"a1C", "a1M", "a10"}) Put(file + suffix, "also of that kind");
        SFImage_Remove("a1" + suffix, options);
        EXPECT_EQ(Files(), Names{});
    }
}

TEST(SIoee, AFailureKeepsTheOldImage) {
    const ErrorLevel level;
    Put("a.olw", "old");
    auto image = Create("a.olw", 3, 2, 1);
    image->writeScan(*image, ScanOf({{1, 2, 3}}));
    SImage_Close(image);
    EXPECT_EQ(SImage_imgError, imgWriteFailed) << "a row is missing";
    EXPECT_EQ(Contents("a.olw"), "old");

    std::filesystem::create_directory("aM.olw");
    image = Create("a.olw", 1, 1, 2);
    image->writeScan(*image, ScanOf({{1}, {2}}));
    SImage_Close(image);
    EXPECT_EQ(SImage_imgError, imgWriteFailed) << "a separation can't get its name";
    EXPECT_EQ(Contents("a.olw"), "old");

    if (!FullDisk({"a.oct", "a.olw", "a.fa"})) GTEST_SKIP() << "no disk can be mounted";
    for (const char* name : {"full/a.oct", "full/a.olw"}) {
        image = Create(name, 3, 1, 1, ":V=5");
        image->writeScan(*image, ScanOf({{1, 2, 3}}));
        SImage_Close(image);
        EXPECT_EQ(SImage_imgError, imgWriteFailed);
        EXPECT_EQ(Contents(name), "old");
    }
    EXPECT_EQ(Files("full"), (Names{"a.oct", "a.olw", "a.fa", "ballast"}));
}

TEST(SIoeeLW, NumbersColoursAsTheFilesHoldThem) {
    Picture picture{300, 1, 2};
    picture.at(0, 0, 0) = 7;
    SavePicture("a.olw", picture);
    std::size_t colours = 0, channels = 0;
    SImageLUT lut{};
    auto image = Open("a.olw", false);
    image->getLUT(*image, colours, channels, lut);
    EXPECT_EQ(colours, 3u);
    EXPECT_EQ((Bytes{lut[0][0], lut[1][0], lut[2][0], lut[2][1], lut[2][2]}), (Bytes{255, 0, 7, 0, 255}));
    EXPECT_EQ(ReadPicture(*Open("aC.olw", false)).bytes, Bytes{248} + Bytes(299, 255));

    for (int x = 0; x < 300; ++x) picture.at(x, 0, x / 256) = std::uint8_t(x);
    SavePicture("a.olw", picture);
    const ErrorLevel level;
    image = Open("a.olw", false);
    image->getLUT(*image, colours, channels, lut);
    EXPECT_EQ(SImage_imgError, imgTooManyColours);
}

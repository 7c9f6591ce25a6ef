#include "formats/ByHand.h"

#include "formats/foreign/graphics/S6RN.h"
#include "formats/foreign/graphics/SDither.h"
#include "formats/foreign/graphics/STGA.h"
#include "formats/foreign/graphics/STexBase.h"
#include "formats/foreign/graphics/ScanNois.h"
#include "image/SISOpt.h"
#include "support/Files.h"
#include "support/Pixels.h"

using enum SImageScanOrder;

INSTANTIATE_TEST_SUITE_P(
    Graphics, Contract,
    testing::Values(DriverCase{.name = "a.tga", .keepsResolution = false},
                    DriverCase{.name = "a.tga", .options = "c", .keepsResolution = false},
                    DriverCase{.name = "a.iri", .options = "wr", .keepsResolution = false},
                    DriverCase{.name = "a.tga", .options = "cwr", .keepsResolution = false},
                    DriverCase{.name = "a.pcx", .colours = -1}, // black, white and the primaries stay
                    DriverCase{.name = "a.rla", .keepsResolution = false},
                    DriverCase{.name = "a.6rn", .keepsResolution = false},
                    DriverCase{.name = "a.tf", .channels = 1, .keepsResolution = false}));

namespace {

void Convert(const std::string& words) {
    ASSERT_EQ(std::system(("gm convert " + words).c_str()), 0) << words;
}

std::vector<std::uint8_t> Judged(const std::string& name) {
    Convert(name + " +matte -depth 8 judged.ppm");
    return LoadPicture("judged.ppm").bytes;
}

} // namespace

TEST(Graphics, AnotherProgramReadsOurFiles) {
    const Picture picture = SomePicture(5001, 7, 3);
    for (const char* options : {"", "c", "w", "cw"}) {
        for (const SImageScanOrder order : {TopBottom, BottomTop}) {
            WritePicture(*SImage_Create("a.tga", 5001, 7, 3, SImageAccess::Write, order, options), picture);
            EXPECT_TRUE(Judged("a.tga") == picture.bytes) << options << int(order);
        }
    }
    SavePicture("a.rla", picture);
    EXPECT_TRUE(Judged("'a.rla[0]'") == picture.bytes);
    SavePicture("a.pcx", picture);
    const Picture dithered = LoadPicture("a.pcx");
    EXPECT_TRUE(Judged("a.pcx") == dithered.bytes);
    for (std::size_t i = 0; i < picture.bytes.size(); ++i) // at most two levels of blue, or of the others
        ASSERT_LT(std::abs(dithered.bytes[i] - picture.bytes[i]), i / 5001 % 3 == 2 ? 128 : 64);
}

TEST(Graphics, ReadsTheFilesOfAnotherProgram) {
    const Picture picture = SomePicture(401, 30, 3, 200);
    SavePicture("a.ppm", picture);
    for (const char* coding : {"None", "RLE"}) {
        Convert(std::string("a.ppm -type TrueColor -compress ") + coding + " a.tga");
        for (const SImageScanOrder order : {TopBottom, BottomTop})
            EXPECT_TRUE(ReadPicture(*SImage_Open("a.tga", true, SImageAccess::Read, order)) == picture);
    }
    Convert("a.ppm -type Palette a.pcx");
    EXPECT_TRUE(LoadPicture("a.pcx").bytes == picture.bytes);
    Convert("a.ppm -type TrueColor b.pcx"); // three planes
    EXPECT_TRUE(IsRefused("b.pcx"));
}

TEST(TGA, ReadsEveryOriginInBothOrders) {
    const std::string header = Spelled({1, 0, 2, 0, 0, 9, 0, 24, 0, 0, 0, 0, 3, 0, 2, 0, 24, 0, '!'});
    const std::string plain = header + "cbacbacbacbacbazyx";
    const std::string packets = Changed(header, 2, {10}) + "\x83"
                                                           "cba\1cbazyx"
                                                           "footer";
    const std::string mapped = Changed(header, 1, {1, 130, 0, 0, 0, 1}).replace(16, 1, " ") +
                               std::string(768, 0) + "abc1abc2abc2abc2abc2xyz3";
    const std::pair<int, const char*> origins[] = {{0, "abcabcxyzabcabcabc"},
                                                   {16, "xyzabcabcabcabcabc"},
                                                   {32, "abcabcabcabcabcxyz"},
                                                   {48, "abcabcabcxyzabcabc"}};
    for (const std::string& bytes : {plain, packets, mapped}) {
        for (const auto& [descriptor, pixels] : origins) {
            WriteFile("a.tga", Changed(bytes, 17, {descriptor}));
            for (const SImageScanOrder order : {TopBottom, BottomTop}) {
                EXPECT_TRUE(ReadPicture(*SImage_Open("a.tga", true, SImageAccess::Read, order)) ==
                            PictureOf(3, 3, pixels))
                    << bytes.size() << " " << descriptor << " " << int(order);
            }
        }
    }
    for (const auto& [at, value] : {std::pair{1, 2}, {1, 1}, {2, 3}, {12, 0}, {16, 16}}) {
        WriteFile("a.tga", Changed(plain, at, {value}) + std::string(100, 0));
        EXPECT_TRUE(IsRefused("a.tga")) << at;
    }
}

TEST(TGA, CutsPacketsAndSkipsTheLookAhead) {
    auto tga = STGA_TGAcreate("a.tga", {.width = 300, .height = 2, .runLength = true, .iri = true});
    STGA_TGAwrite(*tga, {301, {1, 2, 3}});
    STGA_TGAclose(tga);
    EXPECT_EQ(ReadFile("a.tga"), Spelled({248, 0, 10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 44, 1, 2, 0, 24, 32}) +
                                     std::string(248, ' ') +
                                     Spelled({255, 3, 2, 1, 255, 3, 2, 1, 171, 3, 2, 1, 129, 3, 2, 1}));

    SavePicture("a.tga", PictureOf(5, 3, "aaaaaabbbcccddd"));
    STGALayout layout;
    tga = STGA_TGAopen("a.tga", false, layout);
    STGARun run;
    EXPECT_TRUE(STGA_TGAreadRunFWD(*tga, run) && run.count == 1);
    EXPECT_TRUE(STGA_TGASkip(*tga, 2, STGADirection::Forward));
    EXPECT_TRUE(STGA_TGAreadRunFWD(*tga, run) && run.pixel[0] == 'd');
    EXPECT_FALSE(STGA_TGAreadRunFWD(*tga, run));
}

TEST(RLA, StoresLinesAndItsOwnName) {
    SavePicture("a.rla", PictureOf(4, 3,
                                   "abcabcabcxyz"
                                   "abcabcxyzxyz"));
    const std::string bytes = ReadFile("a.rla");
    EXPECT_STREQ(&bytes[144], "a.rla");
    EXPECT_EQ(bytes.substr(738, 16), Spelled({'X', 'X', 0, 0, 2, 254, 0, 0, 2, 236, 0, 4, 2, 'a', 255, 'x'}));
    EXPECT_EQ(bytes.substr(766, 8), Spelled({0, 6, 254, 'a', 'a', 254, 'x', 'x'}));
    for (const auto& [at, value] : {std::pair{15, 0}, {19, 4}, {21, 1}, {659, 16}, {749, 3}}) {
        WriteFile("a.rla", Changed(bytes, at, {value}));
        EXPECT_TRUE(IsRefused("a.rla")) << at;
    }
}

TEST(RN6, StoresAndCopiesRuns) {
    SavePicture("a.6rn", PictureOf(40000, 3, std::string(240000, 'a')));
    const std::string bytes = ReadFile("a.6rn"), line = "aaa\xFF\xFD\x7F"
                                                        "aaa\xFF\x43\x1C";
    EXPECT_EQ(bytes.substr(0, 18), Spelled({0x80, 0xE8, 0, 0, 1, 0}) + "Quelor Yolt" + '\0');
    EXPECT_EQ(bytes.substr(160, 18), Spelled({2, 0, 0x40, 0x9C, 0, 0, 0, 0, 11, 0, 0, 0, 0, 0, 0, 0, 0, 4}));
    EXPECT_EQ(bytes.substr(1024), line + line);

    WriteFile("a.6rn", bytes.substr(0, 1024) +
                           Spelled({1, 2, 3, 4, 2, 0, 5, 6, 7, 8, 10, 0, 9, 9, 9, 9, 0, 0}) + line);
    std::int32_t width, height;
    auto source = S6RN_RN6openFile("a.6rn", width, height), copy = S6RN_RN6createFile("b.6rn", 7, 1);
    EXPECT_TRUE(S6RN_RN6Skip(*source, 5) && S6RN_RN6write(*source, *copy, 7) && S6RN_RN6finishRun(copy));
    EXPECT_EQ(ReadFile("b.6rn").substr(1024), Spelled({5, 6, 7, 8, 7, 0}));
    EXPECT_FALSE(S6RN_RN6Skip(*source, 1)) << "an empty run";
}

TEST(Texture, ScalesAndPacksEveryDepth) {
    const struct {
        int bits;
        std::string rows, pixels; // from the bottom, from the top
    } cases[] = {{1, Spelled({1, 6}), Spelled({0, 255, 255, 255, 0, 0})},
                 {2, Spelled({0x39, 2}), Spelled({170, 0, 0, 85, 170, 255})},
                 {4, Spelled({0x50, 15, 1, 2}), Spelled({17, 0, 34, 0, 85, 255})},
                 {16, Spelled({0, 0, 255, 255, 1, 1, 0, 128, 0, 0, 0, 0}), Spelled({128, 0, 0, 0, 255, 1})}};
    for (const auto& [bits, rows, pixels] : cases) {
        const std::string bytes = Spelled({0, 0, 12, 0, 3, 0, 2, 0, bits, 0, 0, 0}) + rows;
        WriteFile("a.tf", bytes);
        const Picture picture = PictureOf(3, 1, pixels);
        EXPECT_TRUE(LoadPicture("a.tf") == picture) << bits;

        const auto map = STexBase_CreateTextureMap({.width = 3, .height = 2, .bits = std::uint32_t(bits)});
        for (int i = 0; i < 6; ++i) STexBase_PutAccess(*map, i % 3, i / 3, picture.bytes[i]); // too wide
        for (int i = 0; i < 6; ++i)
            EXPECT_EQ(STexBase_GetAccess(*map, i % 3, i / 3), picture.bytes[i] & STexBase_MaxValue(bits));

        for (const auto& [at, value] : {std::pair{2, 11}, {7, 255}, {8, 3}}) {
            WriteFile("a.tf", Changed(bytes, at, {value}));
            EXPECT_TRUE(IsRefused("a.tf")) << at;
        }
    }
}

TEST(Dither, MixesTwoLevelsAndKeepsWhite) {
    int sum = 0;
    for (int i = -16; i < 0; ++i) {
        EXPECT_EQ(SDither_DitherRGB64I256C(i / 4, i % 4, {255, 252, 255}), 255);
        EXPECT_EQ(SDither_DitherRGB64I016C(i / 4, i % 4, {255, 255, 255}), 15);
        sum += SDither_DitherRGB64I256C(i >> 2, i, {0, 0, 128 + 7 * 4});
    }
    EXPECT_EQ(sum, 8 * 2 + 8 * 1);
    EXPECT_EQ(SDither_DitherRGB64I256C(0, 0, {128, 128, 128}), 146);
    EXPECT_EQ(SDither_DitherRGB64I256C(1, 0, {128 + 5 * 4, 128 + 6 * 4, 0}), 3 * 32 + 4 * 4); // threshold 12
    EXPECT_EQ(SDither_DitherRGB64I016C(1, 0, {128 + 12 * 4, 128 + 23 * 4, 128 + 24 * 4}), 2 * 4 + 1);
}

TEST(Noise, StaysInItsRangeAndRepeats) {
    const auto scan = ScanOf({Pixels(70000, 100), Pixels(70000, 100), Pixels(70000, 250)});
    scan->uniChannels = {0, 1, 2};
    ScanNois_AddNoise(ScanNois_Create(ScanNoisKind::Uniform, 10), scan, {0, 2});
    const Pixels noisy = PixelsOf(scan);
    EXPECT_EQ(std::ranges::min(noisy), 88);
    EXPECT_EQ(std::ranges::max(noisy), 113);
    EXPECT_TRUE(std::equal(noisy.begin() + 65536, noisy.end(), noisy.begin()));
    EXPECT_EQ(PixelsOf(scan, 1), Pixels(70000, 100));
    EXPECT_EQ(std::ranges::min(PixelsOf(scan, 2)), 238);
    EXPECT_EQ(scan->uniChannels, ChannelSet{1});
}

TEST(Noise, ComesIntoTiffOnlyWhenAskedFor) {
    SavePicture("a.tif", PictureOf(200, 1, std::string(40000, 100)));
    for (const auto& [options, deviation] : {std::pair{"", 0.0}, {":U=20", 14.7}, {":G=20", 8.5}}) {
        for (const SImageScanOrder order : {TopBottom, Random}) {
            SISOpt_SetSpecialOpt(options);
            double squares = 0;
            for (const int byte : ReadPicture(*SImage_Open("a.tif", true, SImageAccess::Read, order)).bytes)
                squares += (byte - 100) * (byte - 100);
            EXPECT_NEAR(std::sqrt(squares / 40000), deviation, deviation / 20) << options;
        }
    }
}

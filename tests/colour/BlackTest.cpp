#include "colour/SKey.h"

#include "base/messages/Messages.h"
#include "colour/SKeySmoo.h"
#include "colour/SNoisDit.h"
#include "image/Smuxchan.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <numeric>
#include <sstream>

namespace {

Pixels ValuesOf(SGrads* gradation, const Pixels& places) {
    Pixels values;
    for (const int x : places) values.push_back(SGrads_Value(gradation, SGradsNoise::None, x));
    return values;
}

std::string PointsOf(SGrads* gradation) {
    std::string all;
    std::int32_t x = 0, y = 0;
    for (bool more = SGrads_FirstPoint(gradation, x, y); more; more = SGrads_NextPoint(gradation, x, y))
        all += std::to_string(x) + "," + std::to_string(y) + " ";
    return all;
}

Owned<SGrads> Load(const std::string& text) {
    std::ofstream("gradation") << text;
    const FileIO_Guard file(FileIO_Open("gradation", FileAccessMode::Read));
    return SGrads_Load(file);
}

// The site's table.
void WriteBlack(const SKeySmooRaw& table) {
    setenv("YOLTENV", ".", 1);
    std::ofstream("sprnBLCK.SET", std::ios::binary).write(reinterpret_cast<const char*>(table.data()), 256);
}

} // namespace

TEST(NoiseDitherer, ScalesWithNoise) {
    auto first = SNoisDit_Create(65280, 255, SNoisDitNoise::Symmetric),
         second = SNoisDit_Create(65280, 255, SNoisDitNoise::Symmetric);
    double sum = 0;
    for (int i = 0; i < 100'000; ++i) {
        const std::int32_t value = SNoisDit_ScaleAndDither(*first, 100 * 256 + 64);
        EXPECT_EQ(value, SNoisDit_ScaleAndDither(*second, 100 * 256 + 64));
        sum += value;
        ASSERT_LE(SNoisDit_ScaleAndDither(*second, 0), 1);
        ASSERT_GE(SNoisDit_ScaleAndDither(*second, 65280), 254);
        SNoisDit_ScaleAndDither(*first, 0);
        SNoisDit_ScaleAndDither(*first, 0);
    }
    EXPECT_NEAR(sum / 100'000, 99.9, 0.2);

    auto exact = SNoisDit_CreateExact(4, 1);
    int ones = 0;
    for (int i = 0; i < 1000; ++i) {
        EXPECT_EQ(SNoisDit_ScaleAndDitherExact(*exact, 4), 1u);
        ones += static_cast<int>(SNoisDit_ScaleAndDitherExact(*exact, 2));
    }
    EXPECT_NEAR(ones, 500, 60);
}

TEST(ByteGradation, FollowsItsPoints) {
    auto gradation = SGrads_Create("test");
    EXPECT_EQ(ValuesOf(gradation, {-5, 0, 1, 50, 100, 128, 200, 255, 300}),
              (Pixels{0, 0, 1, 50, 100, 127, 199, 254, 254}));
    EXPECT_EQ(PointsOf(gradation), "");
    SGrads_NewPoint(gradation, 0, 40); // moves the end
    SGrads_NewPoint(gradation, 128, 200);
    SGrads_NewPoint(gradation, 64, 100);
    SGrads_NewPoint(gradation, 64, 7);
    for (const auto& [x, y] : {std::pair{10, 256}, {256, 10}, {-1, 0}, {0, -1}})
        SGrads_NewPoint(gradation, x, y);
    EXPECT_EQ(PointsOf(gradation), "0,40 64,100 128,200 ");
    const Pixels values = ValuesOf(gradation, {0, 64, 128});
    EXPECT_NEAR(values[0], 40, 1);
    EXPECT_NEAR(values[1], 100, 2);
    EXPECT_NEAR(values[2], 200, 2);
    EXPECT_EQ(PointsOf(SGrads_Invert(gradation, "")), "40,0 100,64 200,128 ");
    EXPECT_EQ(PointsOf(SGrads_Mirror(gradation, "")), "127,55 191,155 255,215 ");

    EXPECT_FALSE(SGrads_GetPoint(gradation, 61, 96, 4.9));
    SGrads_DestroyPoint(gradation); // none is current
    EXPECT_TRUE(SGrads_GetPoint(gradation, 61, 96, 5));
    SGrads_DestroyPoint(gradation);
    EXPECT_TRUE(SGrads_GetPoint(gradation, 0, 0, 300));
    SGrads_DestroyPoint(gradation);
    EXPECT_EQ(PointsOf(gradation), "128,200 ");
    EXPECT_EQ(ValuesOf(gradation, {0}), Pixels{0});
    EXPECT_EQ(SGrads_Value(nullptr, SGradsNoise::None, 9), 0);
}

TEST(ByteGradation, Files) {
    auto gradation = SGrads_Create("two words");
    SGrads_NewPoint(gradation, 255, 7);
    SGrads_NewPoint(gradation, 3, 4);
    FileIO file = FileIO_Create("saved", FileAccessMode::Write);
    EXPECT_TRUE(SGrads_Save(gradation, file));
    FileIO_Close(file);
    std::ostringstream saved;
    saved << std::ifstream("saved").rdbuf();
    EXPECT_EQ(saved.str(), "GRADATION\n1\ntwo words\n2\n               3               4\n"
                           "             255               7\n");
    auto loaded = Load(saved.str());
    std::string name;
    SGrads_Info(loaded, name);
    EXPECT_EQ(name + PointsOf(loaded), "two words3,4 255,7 ");
    for (const char* bad : {"", "GRADATION \n1\na\n0\n", "GRADATION\n1\na\n257\n", "GRADATION\n1\na\n-1\n",
                            "GRADATION\n1\na\n2\n1 2\n"}) {
        EXPECT_FALSE(Load(bad)) << bad;
    }
}

TEST(Black, ComesFromTheSitesTable) {
    SKeySmooRaw raw;
    std::iota(raw.begin(), raw.end(), std::uint8_t{0});
    SKeySmooTable smoothed;
    SKeySmoo_SmoothLUT(raw, smoothed);
    EXPECT_EQ(smoothed[0], 688);
    EXPECT_EQ(smoothed[255], 32194);
    EXPECT_TRUE(std::ranges::is_sorted(smoothed));

    raw.fill(254); // no black but where there is all ink
    std::fill(raw.begin(), raw.begin() + 60, std::uint8_t{0});
    WriteBlack(raw);
    auto generator = SKey_Create();
    auto input = ScanOf({{0, 10, 255, 0}, {0, 0, 255, 0}, {0, 0, 255, 128}}),
         output = ScanOf({{9, 9, 9, 9}, {9, 9, 9, 9}});
    SKey_Key(generator, *input, *output, 1);
    EXPECT_EQ(PixelsOf(output, 0), (Pixels{9, 9, 9, 9}));
    for (const auto& [pixel, black] : {std::pair{0, 0}, {1, 0}, {2, 255}, {3, 255}})
        EXPECT_NEAR(PixelsOf(output, 1)[static_cast<std::size_t>(pixel)], black, 1);
    SKey_Key(generator, *input, *output, 2);
    SKey_Key(generator, *output, *output, 0);
    SKey_Key(generator, *input, *ScanOf({{9, 9, 9}}), 0);
    EXPECT_EQ(PixelsOf(output, 0), (Pixels{9, 9, 9, 9}));

    auto standard = SKey_GetGradation(SKeyGradation::Standard);
    EXPECT_EQ(PointsOf(standard), "0,1 63,1 127,1 191,1 255,255 ");
    SKey_PutGradation(generator, SKey_GetGradation(SKeyGradation::Neutral));
    SKey_Key(generator, *input, *output, 1);
    EXPECT_NEAR(PixelsOf(output, 1)[3], 128, 2); // the weakest ink itself
    std::int32_t least = 0;
    EXPECT_EQ(SKey_Sample(SGrads_Create(""), 200, 50, 120, least), 50);
    EXPECT_EQ(least, 50);
}

TEST(Black, WithoutATable) {
    setenv("YOLTENV", ".", 1);
    ErrorLevel level;
    auto generator = SKey_Create();
    EXPECT_TRUE(level.Catch());
    auto input = ScanOf({{100}, {50}, {0}}), output = ScanOf({{9}});
    SKey_Key(generator, *input, *output, 0);
    EXPECT_NEAR(PixelsOf(output)[0], 100, 2);
}

TEST(ChannelMultiplexer, SharesOrdersAndMakesChannels) {
    SKeySmooRaw raw;
    raw.fill(0);
    WriteBlack(raw);
    SmuxchanMap map = {2, 300, Smuxchan_key, Smuxchan_white, 0, 4};
    for (const SmuxchanInputs selection : {SmuxchanInputs::All, SmuxchanInputs::Needed}) {
        auto multiplexer = Smuxchan_Create(map, 300'000, 5, 6, selection);
        const ChannelSet all{0, 1, 2, 3, 4}, needed{0, 1, 2, 4};
        const bool whole = selection == SmuxchanInputs::All;
        EXPECT_EQ(Smuxchan_InputChannels(*multiplexer), whole ? all : needed);
        SScan* input = Smuxchan_Input(*multiplexer);
        ASSERT_EQ(input->channelCount, whole ? 5 : 4);
        for (std::size_t c = 0; c < static_cast<std::size_t>(input->channelCount); ++c)
            std::memset(input->channels[c], static_cast<int>(!whole && c == 3 ? 14 : 10 + c), 300'000);
        Smuxchan_Mux(*multiplexer);
        const SScan* output = Smuxchan_Output(*multiplexer);
        ASSERT_EQ(output->channelCount, 6);
        Pixels last;
        for (std::size_t c = 0; c < 6; ++c) last.push_back(output->channels[c][299'999]);
        EXPECT_LE(last[2], 1); // black, with noise
        last[2] = 0;
        EXPECT_EQ(last, (Pixels{12, 255, 0, 255, 10, 14}));
    }

    // Two inputs make no black, and without a black channel no table is needed.
    map = {Smuxchan_key, 0};
    auto two = Smuxchan_Create(map, 3, 2, 2, SmuxchanInputs::All);
    Smuxchan_Mux(*two);
    EXPECT_EQ(Smuxchan_Output(*two)->channels[0][0], 255);
}

TEST(ChannelMultiplexer, Maps) {
    SmuxchanMap first = {3, 2, 1, 0}, second = {1, 255, 256};
    second[127] = 0;
    SmuxchanMap both = Smuxchan_Cascade(first, second);
    EXPECT_EQ(both[0], 2u);
    EXPECT_EQ(both[1], 255u);
    EXPECT_EQ(both[2], 256u);
    EXPECT_EQ(both[127], 3u);
    EXPECT_TRUE(Smuxchan_Equal(both, both));
    both[127] = 4;
    EXPECT_FALSE(Smuxchan_Equal(both, Smuxchan_Cascade(first, second)));
}

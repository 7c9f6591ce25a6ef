#include "image/linework/SCombine.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "image/linework/SClassif.h"
#include "image/linework/ShrScan.h"
#include "support/HighResolution.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <functional>

using enum SCombineFlag;

namespace {

enum : int { clear, ink, second, white, alsoClear, noFirstInk };
constexpr SImageLUT colours = {{{254, 254, 254, 254},
                                {10, 60, 0, 20},
                                {200, 0, 100, 240},
                                {254, 253, 254, 254},
                                {255, 255, 255, 255},
                                {255, 0, 0, 0}}};

// The linework's y counts from the top.
struct Page {
    Page(int lwWidth, int lwHeight, int width, int height, std::function<int(int, int)> pattern,
         SCombineFlags flags = {}, std::vector<double> enlarged = {})
        : params{lwWidth, lwHeight, 100, width, height, 4, 6, 4, flags}, linework(std::move(pattern)) {
        params.flags |= {BackgroundTransparent, WhiteTransparent};
        combiner = SCombine_CreateEnl(params, colours, enlarged, work);
    }

    Owned<SScan> Next(const std::vector<Pixels>& contone) {
        for (; !SCombine_DataReady(*combiner) && pushed < 10000; ++pushed) {
            work->length = work->entries = std::size_t(params.lwWidth);
            for (int x = 0; x < params.lwWidth; ++x) work->channels[0][x] = std::uint8_t(linework(x, pushed));
            SCombine_PutScan(combiner, *work);
        }
        auto line = ScanOf(contone);
        SCombine_GetScan(combiner, *line);
        EXPECT_EQ(SCombine_error, SCombineError::None);
        return line;
    }
    Owned<SScan> Next(int value) { return Next(std::vector(4, Pixels(params.ctWidth, value))); }

    SCombineParams params;
    std::function<int(int, int)> linework;
    SScan* work = nullptr;
    Owned<SCombine> combiner;
    int pushed = 0;
};

} // namespace

TEST(Combiner, MixesACircleByCoverageAndKeepsItsShape) {
    const auto circle = [](int x, int y) {
        return std::hypot(x - 390.3, y - 420.1) > 333 ? clear : x + 2 * y < 1000 ? ink : second;
    };
    Page page(800, 800, 100, 100, circle, {HighResolution});
    std::mt19937 random(1);
    for (int row = 0; row < 100; ++row) {
        std::vector contone(4, Pixels(100));
        for (Pixels& channel : contone) std::ranges::generate(channel, [&] { return random() % 255; });
        const auto line = page.Next(contone);
        const ShrScan* shapes = SCombine_GetHRScanRef(page.combiner);
        ASSERT_TRUE(ShrScan_BigSanityCheck(shapes));
        ASSERT_EQ(shapes->pixelCount, 100u);
        for (int x = 0; x < 100; ++x) {
            std::array<double, 4> average = {};
            for (int i = 0; i < 64; ++i) {
                const int index = circle(8 * x + i % 8, 8 * row + i / 8);
                SHypColPixel shown;
                ShrScan_GetColor(shapes, x, i % 8, 7 - i / 8, 4, shown);
                for (int c = 0; c < 4; ++c) {
                    const int value = index == clear ? contone[c][x] : colours[index][c];
                    average[c] += value / 64.0;
                    ASSERT_EQ(shown[c], shapes->entries[x] == 0 ? (index == clear ? 255 : -1) : value);
                }
            }
            for (int c = 0; c < 4; ++c) ASSERT_NEAR(line->channels[c][x], average[c], 2) << x << ", " << row;
        }
    }
    EXPECT_FALSE(SCombine_GetHRScanRef(page.combiner));
    EXPECT_EQ(SCombine_error, SCombineError::NoHRScan);
}

TEST(Combiner, FollowsItsSettings) {
    // Blocks of 4 x 4: full, half, one pixel, all but one, two kinds of clear, a colour without its first
    // ink.
    const auto blocks = [](int x, int y) {
        const int i = x % 4 + y % 4 * 4;
        return Pixels{ink, i < 8, i < 1, i < 15, i % 2 * alsoClear, noFirstInk}[x / 4];
    };
    const std::vector<std::uint32_t> dark(256, 0);
    const struct {
        SCombineFlags flags;
        std::function<void(SCombine&)> set;
        Pixels first, fourth;
    } cases[] = {
        {{}, [](auto&) {}, {10, 105, 188, 21, 200, 200}, {20, 110, 189, 31, 200, 0}},
        {{KeepFourthChannel}, [](auto&) {}, {10, 105, 188, 21, 200, 200}, {20, 200, 200, 200, 200, 0}},
        {{HighResolution, KeepContone}, [](auto&) {}, Pixels(6, 200), Pixels(6, 200)},
        {{},
         [](auto& c) { SCombine_SetTransparency(c, 128); },
         {105, 152, 194, 110, 200, 200},
         {110, 155, 194, 115, 200, 100}},
        {{},
         [](auto& c) { SCombine_SetAANumClip(c, 25); },
         {10, 105, 200, 10, 200, 200},
         {20, 110, 200, 20, 200, 0}},
        {{},
         [&](auto& c) { SCombine_SetAAClipGrada(c, dark); },
         {10, 10, 10, 10, 200, 200},
         {20, 20, 20, 20, 200, 0}},
    };
    for (const auto& test : cases) {
        Page page(24, 4, 6, 1, blocks, test.flags);
        test.set(*page.combiner);
        const auto line = page.Next(200);
        EXPECT_EQ(PixelsOf(line, 0), test.first);
        EXPECT_EQ(PixelsOf(line, 3), test.fourth);
    }
    Page page(24, 4, 6, 1, blocks);
    SCombine_SetAAClip(*page.combiner, 50);
    const auto line = page.Next(200);
    EXPECT_EQ(line->channels[0][1], 105);
    EXPECT_LT(line->channels[3][1], 60);
    EXPECT_GE(line->channels[3][1], 20);
}

TEST(Combiner, PadsOrScalesLineworkOfOtherSizes) {
    std::int32_t dx = 0, dy = 0;
    Page narrow(10, 4, 3, 1, [](int, int) { return ink; }); // a factor of 3
    EXPECT_FALSE(SCombine_Scales(*narrow.combiner, dx, dy));
    EXPECT_EQ(PixelsOf(narrow.Next(200)), (Pixels{10, 10, 10}));
    Page padded(14, 4, 4, 1, [](int, int) { return ink; });
    EXPECT_EQ(PixelsOf(padded.Next(200)), (Pixels{10, 10, 10, 105}));

    for (const int size : {240, 160}) {
        for (const SCombineFlags flags : {SCombineFlags{}, SCombineFlags{Enlarge}}) {
            Page page(
                size, size, 100, 100, [&](int x, int y) { return x < size / 2 && y >= size / 2; }, flags);
            EXPECT_TRUE(SCombine_Scales(*page.combiner, dx, dy));
            EXPECT_EQ(dx, size - 200);
            for (int y = 0; y < 100; ++y) {
                const Pixels line = PixelsOf(page.Next(200));
                if (y != 49 && y != 50) ASSERT_EQ(line[48], y < 50 ? 200 : 10) << size << ", " << y;
                ASSERT_EQ(line[51], 200);
            }
        }
    }
}

TEST(Combiner, SpreadsWhiteByTheDistanceOfEachInk) {
    // 80 lines per mm: 1.5, 4, 7.5 and 10 hundredths are 5, 13, 24 and 32 quarters of a pixel.
    const auto square = [](int x, int y) { return x >= 24 && x < 48 && y >= 24 && y < 48 ? white : clear; };
    const auto beside = [&](const char* distances, std::vector<Pixels> contone) {
        Page page(72, 72, 9, 9, square, {Enlarge});
        if (distances) SCombine_DefineEnlargements(*page.combiner, distances);
        for (Pixels& channel : contone) channel.resize(9, channel[0]);
        EXPECT_EQ(PixelsOf(page.Next(contone)), contone[0]);
        EXPECT_EQ(page.pushed, 25);
        for (int y = 1; y < 4; ++y) page.Next(contone);
        const auto line = page.Next(contone);
        EXPECT_EQ(line->channels[0][4], 254);
        Pixels values;
        for (std::size_t c = 0; c < contone.size(); ++c) values.push_back(line->channels[c][6]);
        return values;
    };
    EXPECT_EQ(beside("1.5,4, 20", {{0}, {0}, {0}, {0}}), (Pixels{31, 95, 255, 0}));
    EXPECT_EQ(beside(nullptr, {{0}, {0}, {0}, {0}}), (Pixels{95, 191, 255, 31}));
    EXPECT_EQ(beside(nullptr, {{0}, {0}}), (Pixels{31, 95})); // no black ink

    Page none(72, 72, 9, 9, square, {Enlarge}, {4, 4, 4, 4}); // no colour is near this one
    none.Next(0);
    EXPECT_EQ(none.pushed, 8);
    Page chosen(72, 72, 9, 9, square, {}, {0, 2});
    chosen.Next(0);
    EXPECT_EQ(chosen.pushed, 25);
}

TEST(Combiner, LeavesWhatIsSpreadOverOutOfItsShapes) {
    const auto square = [](int x, int y) {
        return x >= 24 && x < 48 && y >= 24 && y < 48 ? white : noFirstInk;
    };
    Page page(72, 72, 9, 9, square, {HighResolution}, {0});
    SCombine_DefineEnlargements(*page.combiner, "4"); // three pixels
    for (int y = 0; y < 5; ++y) page.Next(0);
    const HRLine shapes = HRLineOf(*SCombine_GetHRScanRef(page.combiner));
    EXPECT_EQ(IndexAt(shapes[4], 0, 0), white);
    for (int x = 0; x < 8; ++x) EXPECT_EQ(IndexAt(shapes[6], x, 2), x < 3 ? clear : noFirstInk) << x;
}

TEST(Combiner, MarksPixelsOfManyColoursWhenAskedTo) {
    setenv("CNTPIXMODE", "1", 1);
    Page page(3, 3, 1, 1, [](int x, int) { return x; }, {HighResolution});
    page.Next(0);
    const ShrScanComplexPixel& pixel = SCombine_GetHRScanRef(page.combiner)->complexes.at(0);
    EXPECT_EQ(Pixels(&pixel.colour[0], &pixel.colour[4]), (Pixels{255, 0, 0, 255}));
    EXPECT_EQ(std::ranges::max(pixel.indices), 0);
}

TEST(Combiner, RefusesWhatItCannotDo) {
    ErrorLevel level;
    const auto error = [](int lwWidth, SCombineFlags flags) {
        EXPECT_FALSE(Page(lwWidth, lwWidth, 10, 10, nullptr, flags).combiner);
        return SCombine_error;
    };
    EXPECT_EQ(error(9, {}), SCombineError::LineworkTooSmall);
    EXPECT_EQ(error(80, {Enlarge, HighResolution}), SCombineError::EnlargementWithHR);
    EXPECT_EQ(error(650, {}), SCombineError::WindowTooLarge);
    EXPECT_EQ(error(330, {HighResolution}), SCombineError::WindowTooLarge);
    EXPECT_EQ(error(400, {Enlarge}), SCombineError::WindowTooLarge);

    Page page(10, 10, 10, 10, nullptr);
    SCombine_GetScan(page.combiner, *ScanOf({Pixels(10)}));
    EXPECT_EQ(SCombine_error, SCombineError::NotReady);
    for (int i = 0; i < 2; ++i) SCombine_PutScan(page.combiner, *page.work);
    EXPECT_EQ(SCombine_error, SCombineError::LinePending);
}

TEST(Combiner, SmoothsTheFourthChannelWhenAskedTo) {
    setenv("QL_COMBINESMOOTH", "100", 1);
    Page page(6, 1, 6, 1, [](int, int) { return clear; });
    const auto line = page.Next(std::vector(4, Pixels{0, 0, 200, 0, 0, 0}));
    EXPECT_EQ(PixelsOf(line, 3), (Pixels{0, 0, 100, 50, 0, 0}));
    EXPECT_EQ(PixelsOf(line, 2), (Pixels{0, 0, 200, 0, 0, 0}));
}

TEST(Classifier, MarksRareColoursAmongFineDetail) {
    std::ofstream(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "ENLCLASSIF")) << "4 2 2\n";
    SImageLUT table = colours;
    std::size_t count = 6;
    auto classifier = SClassif_Create(11, 2, table, 4, count);
    EXPECT_EQ(count, 7u);
    EXPECT_EQ(table[white][2], 246);
    const Pixels pixels = {2, 3, 2, 2, 2, 2, 2, 2, 2, 3, 3};
    for (const Pixels& wanted : {pixels, Pixels{0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0}}) {
        const auto line = ScanOf({pixels});
        SClassif_Classify(classifier, *line);
        EXPECT_EQ(PixelsOf(line), wanted);
    }
    SClassif_Destroy(classifier);
    EXPECT_TRUE(DirAcces_Access("classif.qlf", AccessMode::Read));
}

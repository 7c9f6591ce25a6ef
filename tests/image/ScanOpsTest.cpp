#include "image/ScanOps.h"

#include "base/messages/Messages.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

// A 1-bit scan; the first pixel is the highest bit.
Owned<SScan> BitsOf(const Pixels& bits, std::size_t room = 0) {
    auto scan = SScan_Create1Bit(1, std::max(room, bits.size()));
    std::memset(scan->channels[0], 0, scan->allocLength);
    for (std::size_t i = 0; i < bits.size(); ++i) {
        scan->channels[0][i / 8] |= static_cast<std::uint8_t>(bits[i] << (7 - i % 8));
    }
    scan->bitPixels = bits.size();
    scan->length = scan->entries = (bits.size() + 7) / 8;
    return scan;
}

Pixels BitsOf(const SScan* scan) {
    std::vector<std::uint8_t> pixels(scan->bitPixels);
    ScanOps_Expand1to8(BytesIn(static_cast<std::uint8_t*>(scan->channels[0]), scan->length), pixels);
    Pixels bits;
    for (const int pixel : pixels) bits.push_back(pixel / 255);
    return bits;
}

Pixels RandomBits(std::mt19937& random, std::size_t count) {
    Pixels bits(count);
    for (int& bit : bits) bit = static_cast<int>(random() % 2);
    return bits;
}

std::vector<std::uint8_t> Values(std::initializer_list<std::uint8_t> values) {
    return values;
}

} // namespace

TEST(ScanOps, MirrorsAndInverts) {
    auto scan = ScanOf({{0, 10, 20}});
    scan->uniChannels.add(0);
    ScanOps_InvertAndMirror(scan);
    EXPECT_EQ(PixelsOf(scan), Pixels({235, 245, 255}));
    EXPECT_TRUE(scan->uniChannels.empty()); // else a later reader takes the line for uniform

    // A buffer that stands in two channels is turned once.
    auto twice = ScanOf({{1, 2, 3}});
    SScan_Join(twice, twice, {0});
    ScanOps_Mirror(twice, twice);
    EXPECT_EQ(PixelsOf(twice, 1), Pixels({3, 2, 1}));

    std::mt19937 random(2);
    for (const std::size_t count : {1, 7, 8, 10, 33, 64}) {
        const Pixels bits = RandomBits(random, count);
        auto source = BitsOf(bits), target = BitsOf(RandomBits(random, count));
        ScanOps_Mirror(source, target);
        const Pixels mirrored(bits.rbegin(), bits.rend());
        EXPECT_EQ(BitsOf(target), mirrored) << count;
        ScanOps_Mirror(source, source);
        EXPECT_EQ(BitsOf(source), mirrored) << count;
    }
}

TEST(ScanOps, ShrinksAndEnlarges) {
    auto scan = ScanOf({{1, 2, 3, 4, 5}}, 20);
    ScanOps_FastShrink(scan, scan, 2);
    EXPECT_EQ(PixelsOf(scan), Pixels({1, 3, 5}));
    ScanOps_FastEnlarge(scan, scan, 3);
    EXPECT_EQ(PixelsOf(scan), Pixels({1, 1, 1, 3, 3, 3, 5, 5, 5}));

    auto runs = SScan_Create(1, 10, true);
    ScanOps_AppendRun(runs, 100, Values({9}));
    ScanOps_AppendRun(runs, 2, Values({8}));
    runs->length = 102;
    ScanOps_FastEnlarge(runs, runs, 3);
    EXPECT_EQ(RunsOf(runs), Pixels({255, 45, 6}));
    EXPECT_EQ(PixelsOf(runs), Pixels({9, 9, 8}));
    EXPECT_EQ(runs->length, 306u);
}

TEST(ScanOps, MergesAndClips) {
    auto target = SScan_Create(1, 100, false);
    target->length = 0;
    const auto source = ScanOf({Pixels(200, 5)});
    ScanOps_Merge(source, target, 0, 0, 150);
    EXPECT_EQ(target->length, 100u);

    ErrorLevel level;
    ScanOps_Merge(source, target, 0, 100, 1);
    EXPECT_EQ(ScanOps_error, ScanOpsError::OutsideTarget);
    ScanOps_Merge(source, target, 200, 0, 1);
    EXPECT_EQ(ScanOps_error, ScanOpsError::OutsideSource);
    ScanOps_Merge(source, target, 0, 0, 0);
    EXPECT_EQ(ScanOps_error, ScanOpsError::IllegalRange);
    ScanOps_Merge(nullptr, target, 0, 0, 1);
    EXPECT_EQ(ScanOps_error, ScanOpsError::NullScan);
    level.Catch();
}

TEST(ScanOps, SplicesRuns) {
    auto target = SScan_Create(1, 100, true), source = SScan_Create(1, 100, true);
    ScanOps_AppendRun(target, 10, Values({'A'}));
    ScanOps_AppendRun(target, 10, Values({'B'}));
    ScanOps_AppendRun(source, 5, Values({'C'}));
    target->length = 20;
    source->length = 5;
    ScanOps_Merge(source, target, 1, 5, 3);
    EXPECT_EQ(RunsOf(target), Pixels({5, 3, 2, 10}));
    EXPECT_EQ(PixelsOf(target), Pixels({'A', 'C', 'A', 'B'}));
}

// Whatever is done to runs must give the pixels that the same operation gives without them.
TEST(ScanOps, RunsAndPlainPixelsAgree) {
    std::mt19937 random(3);
    constexpr std::size_t length = 2000;
    for (int round = 0; round < 300; ++round) {
        const std::vector<Pixels> a = {RandomPixels(random, length), RandomPixels(random, length)};
        const std::vector<Pixels> b = {RandomPixels(random, length), RandomPixels(random, length)};
        const auto sourceX = static_cast<std::int64_t>(random() % length);
        const auto targetX = static_cast<std::int64_t>(random() % length);
        const auto count = static_cast<std::int64_t>(
            random() % (length - static_cast<std::size_t>(std::max(sourceX, targetX))) + 1);
        const auto values = Values({static_cast<std::uint8_t>(random()), 100});
        const std::function<void(const SScan*, SScan*)> operations[] = {
            [&](const SScan* s, SScan* t) { ScanOps_Merge(s, t, sourceX, targetX, count); },
            [&](const SScan* s, SScan* t) { ScanOps_CopyScanPart(s, t, 2, sourceX, targetX, count); },
            [&](const SScan*, SScan* t) { ScanOps_CopyScanPart(t, t, 2, sourceX, targetX, count); },
            [&](const SScan*, SScan* t) { ScanOps_FillScanPart(t, 2, targetX, count, values); },
        };
        for (const auto& operation : operations) {
            auto source = ScanOf(a), target = ScanOf(b);
            auto sourceRuns = ScanOf(a), targetRuns = ScanOf(b);
            operation(source, target);
            SScan_Compress(sourceRuns, sourceRuns);
            SScan_Compress(targetRuns, targetRuns);
            operation(sourceRuns, targetRuns);
            SScan_Uncompress(targetRuns, targetRuns);
            ASSERT_EQ(PixelsOf(targetRuns, 0), PixelsOf(target, 0))
                << sourceX << " " << targetX << " " << count;
            ASSERT_EQ(PixelsOf(targetRuns, 1), PixelsOf(target, 1))
                << sourceX << " " << targetX << " " << count;
        }
    }
}

TEST(ScanOps, MovesBitsAndNothingElse) {
    std::mt19937 random(4);
    for (int round = 0; round < 2000; ++round) {
        const Pixels from = RandomBits(random, 60), to = RandomBits(random, 60);
        const std::size_t sourceX = random() % 60, targetX = random() % 60;
        const std::size_t count = random() % (60 - std::max(sourceX, targetX)) + 1;
        Pixels expected = to, moved = from;
        for (std::size_t i = 0; i < count; ++i) {
            expected[targetX + i] = from[sourceX + i];
            moved[targetX + i] = from[sourceX + i];
        }
        auto source = BitsOf(from), target = BitsOf(to);
        const auto sx = static_cast<std::int64_t>(sourceX), tx = static_cast<std::int64_t>(targetX);
        ScanOps_Merge(source, target, sx, tx, static_cast<std::int64_t>(count));
        ASSERT_EQ(BitsOf(target), expected) << sourceX << " " << targetX << " " << count;
        ScanOps_CopyScanPart(source, source, 1, sx, tx, static_cast<std::int64_t>(count));
        ASSERT_EQ(BitsOf(source), moved) << sourceX << " " << targetX << " " << count;
        ScanOps_FillScanPart(target, 1, tx, static_cast<std::int64_t>(count), Values({200}));
        std::fill_n(expected.begin() + tx, count, 1);
        ASSERT_EQ(BitsOf(target), expected);
    }
}

TEST(ScanOps, BlendsByTransparencyMaskAndWindow) {
    auto source = ScanOf({{200, 200, 200}, {100, 100, 100}});
    auto target = ScanOf({{100, 100, 100}, {0, 0, 0}});
    ScanOps_TranspMerge(source, target, 0, 0, 3, Values({51, 255}));
    EXPECT_EQ(PixelsOf(target, 0), Pixels({180, 180, 180}));
    EXPECT_EQ(PixelsOf(target, 1), Pixels({0, 0, 0}));

    SScan_AddMask(source);
    const std::uint8_t mask[] = {0, 51, 255};
    std::memcpy(source->channels[2], mask, 3);
    target = ScanOf({{100, 100, 100}, {0, 0, 0}});
    ScanOps_TranspMerge(source, target, 0, 0, 3, Values({0, 0}));
    EXPECT_EQ(PixelsOf(target, 0), Pixels({100, 120, 200}));

    auto picture = ScanOf({{10, 20, 30}}), below = ScanOf({{110, 110, 110}});
    ScanOps_CutMerge(picture, below, 0, 0, 3, Values({128}), Values({20}), Values({20}));
    EXPECT_EQ(PixelsOf(below), Pixels({110, 65, 110}));

    ScanOps_SeparationIntoMask(picture, source, Values({30}), Values({25}));
    EXPECT_EQ(PixelsOf(source, 2), Pixels({0, 51, 0}));
}

TEST(ScanOps, FindsWhatIsNotWhite) {
    const auto pixels = ScanOf({{255, 0, 255, 255}});
    EXPECT_EQ(ScanOps_First0Bit(pixels, 0, true), 1);
    EXPECT_EQ(ScanOps_First0Bit(pixels, 0, false), 2);
    EXPECT_TRUE(ScanOps_IsWhite(ScanOf({Pixels(3000, 250)}), 0, 250));
    Pixels spot(3000, 250);
    spot[2999] = 249;
    EXPECT_FALSE(ScanOps_IsWhite(ScanOf({spot}), 0, 250));

    const struct {
        Pixels bits;
        bool white;
    } cases[] = {
        {{1, 1, 1, 1, 1}, true}, {Pixels(16, 1), true}, {Pixels(21, 1), true}, {{1, 1, 1, 1, 0}, false}};
    for (const auto& c : cases) EXPECT_EQ(ScanOps_IsWhite(BitsOf(c.bits), 0, 0), c.white);
}

TEST(ScanOps, TheFirstWhiteScanLeavesTheScratchBufferToItsUser) {
    ScanOps_SetNeededTmpBufferSize(1000000);
    ScanOps_tmpBuffer[999999] = 7;
    EXPECT_TRUE(ScanOps_WhiteScan());
    ASSERT_GE(ScanOps_tmpBufferSize, 1000000u);
    EXPECT_EQ(ScanOps_tmpBuffer[999999], 7);
}

TEST(ScanOps, SharedBuffers) {
    ScanOps_Body();
    EXPECT_EQ(ScanOps_WhiteScan()->channels[0][ScanOps_plainSize - 1], 255);
    EXPECT_EQ(ScanOps_blackBuffer[ScanOps_plainSize - 1], 0);
    EXPECT_EQ(ScanOps_tmpBufferSize, 262144u);
    ScanOps_SetNeededTmpBufferSize(300000);
    ScanOps_SetNeededTmpBufferSize(290000);
    EXPECT_EQ(ScanOps_tmpBufferSize, 330001u);
    ScanOps_tmpBuffer[330000] = 1;
}

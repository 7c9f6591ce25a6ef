#include "image/SScan.h"

#include "base/memory/BStorage.h"
#include "base/messages/Messages.h"
#include "image/SHypCol.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

TEST(SScan, SharesBuffersUntilTheLastUserHasGone) {
    const std::uint64_t before = BStorage_usedMem;
    auto source = ScanOf({{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}, {13, 14, 15, 16}});
    auto fork = SScan_Fork(source, {0, 2});
    auto window = SScan_SubsectionFork(source, {3}, 1, 3);
    source->channels[2][0] = 90;
    window->channels[0][0] = 140;
    EXPECT_EQ(PixelsOf(source, 3), Pixels({13, 140, 15, 16}));
    SScan_Destroy(source);

    ASSERT_EQ(fork->channelCount, 2);
    EXPECT_EQ(PixelsOf(fork, 1), Pixels({90, 10, 11, 12}));
    EXPECT_EQ(PixelsOf(window), Pixels({140, 15, 16}));
    SScan_Destroy(fork);
    SScan_UnforkSubsection(window);
    EXPECT_EQ(BStorage_usedMem, before);
}

TEST(SScan, KeepsItsLimits) {
    ErrorLevel level;
    EXPECT_FALSE(SScan_Create(129, 1, false));
    EXPECT_EQ(SScan_error, SScanError::TooManyChannels);
    auto scan = SScan_Create(128, 4, false);
    SScan_AddMask(scan);
    EXPECT_EQ(scan->maskChannel, 128);
    SScan_AddMask(scan);
    EXPECT_EQ(SScan_error, SScanError::CannotAddMask);
    SScan_AddChannels(scan, 1);
    EXPECT_EQ(SScan_error, SScanError::ScanHasMask);

    EXPECT_TRUE(SScan_SubsectionFork(scan, {0}, 1, 3));
    EXPECT_FALSE(SScan_SubsectionFork(scan, {0}, 1, 4));
    EXPECT_FALSE(SScan_SubsectionFork(scan, {0}, 2, static_cast<std::size_t>(-1)));
    EXPECT_EQ(SScan_error, SScanError::OutsideScan);

    const auto bits = SScan_Create1Bit(3, 17);
    EXPECT_EQ(bits->entries, 3u);
    EXPECT_FALSE(bits->eightBit);
    level.Catch();
}

TEST(SScan, JoinsAMaskAsTheLastChannel) {
    auto source = ScanOf({{1}, {2}, {3}});
    SScan_AddMask(source);
    auto target = SScan_Create(0, 1, false);
    SScan_Join(target, source, SScan_maxChannelSet);
    EXPECT_EQ(target->channelCount, 4);
    EXPECT_TRUE(target->hasMask);
    EXPECT_EQ(target->maskChannel, 3);

    ErrorLevel level;
    SScan_Join(target, source, {0});
    EXPECT_EQ(SScan_error, SScanError::TargetHasMask);
    EXPECT_EQ(target->channelCount, 4);
    level.Catch();
    SScan_RemoveChannels(target, 2);
    EXPECT_EQ(target->maskChannel, 2);
    EXPECT_FALSE(target->hasMask);
}

TEST(SScan, RunsGiveTheSamePixelsBack) {
    auto plain = ScanOf({Pixels(600, 7), Pixels(600, 8)});
    SScan_Compress(plain, plain);
    EXPECT_EQ(RunsOf(plain), Pixels({255, 255, 90}));

    std::mt19937 random(1);
    for (const std::size_t length : {0, 1, 255, 256, 5000}) {
        const Pixels a = RandomPixels(random, length), b = RandomPixels(random, length);
        auto scan = ScanOf({a, b});
        SScan_Compress(scan, scan);
        EXPECT_EQ(scan->length, length);
        SScan_Uncompress(scan, scan);
        EXPECT_FALSE(scan->rChannel);
        EXPECT_EQ(PixelsOf(scan, 0), a);
        EXPECT_EQ(PixelsOf(scan, 1), b);
    }
}

TEST(SScan, RefusesRunsThatDoNotAddUp) {
    const struct {
        Pixels runs;
        std::size_t length;
    } cases[] = {{{2, 1, 1, 1}, 4}, {{255, 255}, 100}, {{0, 4}, 4}, {{1, 1}, 4}};
    ErrorLevel level;
    for (const auto& c : cases) {
        auto scan = SScan_Create(1, 1000, true);
        scan->length = c.length;
        scan->entries = c.runs.size();
        std::copy(c.runs.begin(), c.runs.end(), static_cast<std::uint8_t*>(scan->rChannel));
        SScan_Uncompress(scan, scan);
        EXPECT_EQ(SScan_error, SScanError::CannotUncompress);
        EXPECT_TRUE(scan->rChannel);
    }
    level.Catch();
}

TEST(SScan, InterleavesChannels) {
    auto scan = ScanOf({{1, 2}, {3, 4}, {5, 6}});
    std::vector<std::uint8_t> buffer(6);
    SScan_AddRChannel(scan);
    scan->rChannel[0] = 70;
    scan->rChannel[1] = 71;
    SScan_ComposeInterleaved(scan, {0, 2}, true, buffer);
    EXPECT_EQ(buffer, std::vector<std::uint8_t>({1, 5, 70, 2, 6, 71}));

    auto back = SScan_Create(2, 2, false);
    SScan_AddRChannel(back);
    back->uniChannels.add(0);
    SScan_DecomposeInterleaved(buffer, 2, 2, SScan_maxChannelSet, true, back);
    EXPECT_EQ(PixelsOf(back, 0), Pixels({1, 2}));
    EXPECT_EQ(PixelsOf(back, 1), Pixels({5, 6}));
    EXPECT_EQ(RunsOf(back), Pixels({70, 71}));
    EXPECT_TRUE(back->uniChannels.empty());

    ErrorLevel level;
    SScan_ComposeInterleaved(scan, SScan_maxChannelSet, false, buffer); // 128 bytes for each pixel
    EXPECT_EQ(SScan_error, SScanError::OutsideScan);
    level.Catch();
}

TEST(ChannelSet, TextAndWord) {
    const auto text = [](const ChannelSet& set) {
        std::string result;
        ChannelSet_ToString(set, result);
        return result;
    };
    EXPECT_EQ(text({}), "");
    EXPECT_EQ(text({0, 1, 2, 5}), "0-2,5");
    EXPECT_EQ(text(SScan_maxChannelSet), "0-128");
    EXPECT_EQ(ChannelSet_NumberOfSetBits(SScan_maxChannelSet), 129u);
    ChannelSet set;
    ChannelSet_FromBitset(ChannelSet_ToBitset({0, 31, 32}), set);
    EXPECT_EQ(set, ChannelSet({0, 31}));
}

TEST(SHypCol, ConvertsInkToBytes) {
    SHypCol colour = {0, 25, 50, 100};
    SHypColPixel pixel;
    SHypCol_HypColtoScan(colour, pixel);
    EXPECT_EQ(std::vector<int>(pixel.begin(), pixel.begin() + 4), std::vector<int>({255, 191, 128, 0}));
    SHypCol_ScantoHypCol(pixel, colour);
    EXPECT_EQ(colour[0], 0.0);
    EXPECT_EQ(colour[3], 100.0);
}

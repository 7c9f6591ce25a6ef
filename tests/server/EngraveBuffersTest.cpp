// The rings of buffers below an area. What they do to whole jobs is tested with the areas.

#include "server/engrave/TarvBuffer.h"
#include "server/engrave/TarvLineBuffer.h"

#include "EmulatedBoard.h"
#include "base/process/Utility.h"
#include "image/SScan.h"
#include "machine/Record.h"
#include "server/board/TarvBox.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <sys/resource.h>
#include <vector>

namespace {

using Bytes = std::vector<std::uint8_t>;

std::string TextOf(const FVmessage* message) {
    std::string text;
    FVmessage_GetText(message, false, text);
    return text;
}

// A board that records, on a machine whose beams weaken each other.
Owned<TarvBox> PrepareCompensatedEngraving(std::uint32_t pixels) {
    TarvBox_Body();
    setenv("EMULATED_BOARD_SPEED", "1000", 1);
    setenv("EMULATED_BOARD_RECORD", "board.record", 1);
    emulated_board_restart();
    FVconfiguration_config.multiBeamIntensityFacSingle1 = 0.9;
    FVconfiguration_config.multiBeamIntensityFacSingle2 = 0.8;
    FVconfiguration_config.multiBeamIntensityFacBoth1 = 0.5;
    FVconfiguration_config.multiBeamIntensityFacBoth2 = 0.25;
    Owned<FVmessage> message;
    Owned<TarvBox> box = TarvBox_Open(false, "", "", message);
    TarvEngraveParameters engraving;
    TarvBox_InitTarvEngraveParameters(engraving);
    engraving.numDrumPixels = pixels;
    EXPECT_TRUE(TarvBox_PrepareEngraving(box, engraving));
    return box;
}

std::vector<Bytes> Engrave(TarvBox* box) {
    std::vector<Bytes> rotations;
    if (!TarvBox_StartEngraving(box)) return rotations;
    TarvBox_SignalEndOfDownloads(box);
    while (!TarvBox_AllBuffersPlotted(box)) Utility_Delay(1);
    for (const RecordedEvent& event : ReadRecord("board.record"))
        if (event.kind == Event::Rotation) rotations.push_back(event.data);
    return rotations;
}

TEST(TarvBuffer, WeakensBeamsThatBurnSideBySide) {
    const Owned<TarvBox> box = PrepareCompensatedEngraving(4);
    Owned<FVmessage> message;
    for (const bool bilevel : {true, false}) {
        TarvBufferParameters parameters;
        parameters.size = 32;
        parameters.beamCount = 5;
        parameters.bilevel = bilevel;
        parameters.beamMapping = {4, 3, 2, 1, 0, -1, -1, -1};
        const Owned<TarvBuffer> ring = TarvBuffer_Create(parameters, message);
        ASSERT_TRUE(ring) << TextOf(message);
        const Bytes lines[] = {
            {200, 0, 200, 0}, {0, 200, 200, 0}, {200, 0, 200, 0}, {200, 200, 0, 0}, {200, 0, 0, 100}};
        for (std::size_t track = 0; track < 5; ++track) TarvBuffer_Fill(ring, track, lines[track]);
        TarvBuffer_CompensateBeamIntensities(ring);
        EXPECT_TRUE(TarvBuffer_FillTarvBoxBuffer(box, ring, true));
        EXPECT_TRUE(TarvBuffer_FillTarvBoxBuffer(box, ring, true)); // weakened only once
    }
    const std::vector<Bytes> rotations = Engrave(box);
    ASSERT_EQ(rotations.size(), 4U);
    EXPECT_EQ(rotations[0], (Bytes{100, 50, 180, 0,  200, 0, 0, 0, 0,  160, 0, 160, 0, 0, 0, 0,
                                   0,   0,  100, 50, 200, 0, 0, 0, 90, 0,   0, 0,   0, 0, 0, 0}));
    EXPECT_EQ(rotations[1], rotations[0]);
    EXPECT_EQ(rotations[2], (Bytes{200, 200, 200, 0,   200, 0, 0, 0, 0,   200, 0, 200, 0, 0, 0, 0,
                                   0,   0,   200, 200, 200, 0, 0, 0, 100, 0,   0, 0,   0, 0, 0, 0}));
}

TEST(TarvBuffer, WeakensLongLinesWhosePowersChange) {
    constexpr std::size_t pixels = 30'001, beams = 7;
    const Owned<TarvBox> box = PrepareCompensatedEngraving(pixels);
    Owned<FVmessage> message;
    const Owned<TarvBuffer> ring = TarvBuffer_Create(
        {.size = pixels * 8, .beamCount = beams, .bilevel = true, .beamMapping = {0, 1, 2, 3, 4, 5, 6, -1}},
        message);
    ASSERT_TRUE(ring) << TextOf(message);

    using Power = int (*)(std::size_t beam, std::size_t x);
    const Power powers[] = {
        [](std::size_t beam, std::size_t) { return 250 - 20 * static_cast<int>(beam); },
        [](std::size_t beam, std::size_t x) { return x == beam * 5000 ? 77 : 250; }, // one stray pixel
        [](std::size_t beam, std::size_t x) { return x < beam * 4000 ? 0 : 101; },   // blank at first
        [](std::size_t beam, std::size_t x) {
            return beam == 6 && x > 20'000 ? 9 : 101;
        }, // without a partner
        [](std::size_t, std::size_t x) { return static_cast<int>(x % 256); },
    };
    constexpr double factors[2][2] = {{0.9, 0.5}, {0.8, 0.25}}; // first and second; alone and side by side
    std::mt19937 random(1);
    std::vector<Bytes> expected;
    for (const Power power : powers) {
        std::vector<Bytes> lines(8, Bytes(pixels));
        for (std::size_t beam = 0; beam < beams; ++beam) {
            for (std::size_t x = 0; x < pixels; ++x)
                if (x % 5000 == 0 || random() % 2) lines[beam][x] = static_cast<std::uint8_t>(power(beam, x));
            TarvBuffer_Fill(ring, beam, lines[beam]);
        }
        TarvBuffer_CompensateBeamIntensities(ring);
        ASSERT_TRUE(TarvBuffer_FillTarvBoxBuffer(box, ring, true));

        Bytes& rotation = expected.emplace_back();
        for (std::size_t x = 0; x < pixels; ++x) {
            for (std::size_t slot = 0; slot < 8; ++slot) {
                const double factor = slot < 6 ? factors[slot % 2][lines[slot ^ 1][x] != 0] : 1;
                rotation.push_back(static_cast<std::uint8_t>(lines[slot][x] * factor + 0.5));
            }
        }
    }
    const std::vector<Bytes> rotations = Engrave(box);
    ASSERT_EQ(rotations.size(), expected.size());
    for (std::size_t i = 0; i < expected.size(); ++i)
        EXPECT_TRUE(rotations[i] == expected[i]) << "rotation " << i;
}

class LineBuffer : public testing::TestWithParam<std::size_t> {
protected:
    static constexpr std::size_t width = 65536;

    static Owned<SScan> Line(std::uint8_t first, bool uniform) {
        auto scan = SScan_Create(1, width, false);
        std::uint8_t* pixels = scan->channels[0];
        for (std::size_t i = 0; i < width; ++i)
            pixels[i] = static_cast<std::uint8_t>(first + (uniform ? 0 : i % 7));
        if (uniform) scan->uniChannels.add(0);
        return scan;
    }
    static bool Holds(TarvLineBuffer* buffer, std::size_t index, const SScan* line) {
        const auto found = Line(77, false);
        Owned<FVmessage> message;
        return TarvLineBuffer_GetLine(buffer, index, found, message) &&
               found->uniChannels == line->uniChannels &&
               std::memcmp(found->channels[0], line->channels[0], width) == 0;
    }
};

TEST_P(LineBuffer, KeepsLinesWhileTheyGetOlder) {
    Owned<FVmessage> message;
    const auto buffer = TarvLineBuffer_Create(width, GetParam(), message);
    ASSERT_TRUE(buffer) << TextOf(message);
    EXPECT_TRUE(std::filesystem::is_empty(std::getenv("TMP"))); // nobody finds the file
    EXPECT_EQ(TarvLineBuffer_Lines(buffer), GetParam());
    std::uint8_t value = 0;
    EXPECT_TRUE(TarvLineBuffer_IsUniColor(buffer, value));
    EXPECT_EQ(value, 255);

    const auto mixed = Line(3, false), uniform = Line(9, true);
    ASSERT_TRUE(TarvLineBuffer_PutLine(buffer, 0, mixed, message));
    ASSERT_TRUE(TarvLineBuffer_PutLine(buffer, 1, uniform, message));
    TarvLineBuffer_ShiftLines(buffer, 2);
    EXPECT_TRUE(Holds(buffer, 2, mixed));
    EXPECT_TRUE(Holds(buffer, 3, uniform));
    EXPECT_FALSE(Holds(buffer, 0, mixed));
    EXPECT_TRUE(TarvLineBuffer_IsUniColorLine(buffer, 0, 5));
    EXPECT_FALSE(TarvLineBuffer_IsUniColorLine(buffer, 2, 3));
    EXPECT_FALSE(TarvLineBuffer_IsUniColorLine(buffer, 3, 5));
    EXPECT_TRUE(TarvLineBuffer_IsUniColorLine(buffer, 3, 9));
    EXPECT_FALSE(TarvLineBuffer_IsUniColor(buffer, value));
    TarvLineBuffer_ShiftLines(buffer, GetParam() - 2); // all the way round
    EXPECT_TRUE(Holds(buffer, 0, mixed));
}
// The second one is larger than any memory.
INSTANTIATE_TEST_SUITE_P(Engrave, LineBuffer, testing::Values(4, 20'000'000));

TEST_F(LineBuffer, ReportsAFullDisk) {
    std::signal(SIGXFSZ, SIG_IGN);
    Owned<FVmessage> message;
    const auto buffer = TarvLineBuffer_Create(width, 20'000'000, message);
    ASSERT_TRUE(buffer) << TextOf(message);
    const rlimit limit{width * 3 / 2, RLIM_INFINITY};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    const auto line = Line(3, false);
    EXPECT_TRUE(TarvLineBuffer_PutLine(buffer, 0, line, message));
    EXPECT_FALSE(TarvLineBuffer_PutLine(buffer, 1, line, message));
    EXPECT_EQ(TextOf(message), "Cannot write to the line buffer file. Is the disk full?");
}

} // namespace

// Whole engravings, judged by what the machine burnt.
#include "BoardTest.h"

namespace {

TEST_F(BoardTest, EngravesEachRotationOnceAndInOrder) {
    ASSERT_TRUE(ok) << tarv_lastError();
    for (const std::uint32_t pixels :
         {101u, 64u}) { // buffers that are no multiple of 16 bytes, and ones that are
        parameters.numDrumPixels = pixels;
        EXPECT_EQ(engrave(300), "");
        EXPECT_EQ(burnt(), numbersTo(300));
        std::uint32_t plotted = tarv_getPlottedBuffers(board, &ok);
        EXPECT_EQ(plotted, 300u);
    }
}

TEST_F(BoardTest, StartsWithTheFirstBufferAndSkips) {
    tarv_prepareEngraving(board, &parameters, &ok);
    EXPECT_EQ(tarv_getBufferSize(board, &ok), 808u);
    EXPECT_EQ(tarv_getTotalBuffers(board, &ok), 16u);
    tarv_startEngraving(board, &ok);
    EXPECT_TRUE(events(Event::Start).empty());
    for (unsigned i = 0; i < 4; ++i) {
        if (i == 2) tarv_skipToEngravingPosition(board, 5000, &ok);
        tarv_fillNextBuffer(board, rotation(i).data(), false, &ok);
        ASSERT_TRUE(ok) << tarv_lastError();
    }
    EXPECT_EQ(events(Event::Start).size(), 1u);
    EXPECT_TRUE(tarv_engravingSystemIsArmed(board, &ok));
    tarv_signalEndOfDownloads(board, &ok);
    while (!tarv_allBuffersPlotted(board, &ok)) ASSERT_TRUE(ok) << tarv_lastError();
    const auto rotations = events(Event::Rotation);
    ASSERT_EQ(rotations.size(), 4u);
    EXPECT_EQ(rotations[1].values[0], rotations[0].values[0] + 4);
    EXPECT_EQ(rotations[2].values[0], 5000);
    EXPECT_EQ(rotations[3].values[0], 5004);
}

TEST_F(BoardTest, StartsAfterTheLastBuffer) {
    tarv_prepareEngraving(board, &parameters, &ok);
    for (unsigned i = 0; i < 16; ++i) tarv_fillNextBuffer(board, rotation(i).data(), i % 5 == 4, &ok);
    ASSERT_TRUE(ok) << tarv_lastError();
    EXPECT_EQ(tarv_getFreeBuffers(board, &ok), 0u);
    tarv_fillNextBuffer(board, rotation(16).data(), false, &ok);
    EXPECT_STREQ(tarv_lastError(),
                 "TarvBox 0: Attempt to call TarvDevice::fillNextBuffer() when all buffers are used!");
    tarv_signalEndOfDownloads(board, &ok);
    tarv_startEngraving(board, &ok);
    while (!tarv_allBuffersPlotted(board, &ok)) ASSERT_TRUE(ok) << tarv_lastError();
    EXPECT_EQ(burnt(), numbersTo(16));
}

TEST_F(BoardTest, PausesResumesAndStops) {
    powerOn({{"SPEED", "10"}}); // 10 ms for each rotation
    tarv_prepareEngraving(board, &parameters, &ok);
    for (unsigned i = 0; i < 16; ++i) tarv_fillNextBuffer(board, rotation(i).data(), i % 5 == 4, &ok);
    tarv_signalEndOfDownloads(board, &ok);
    tarv_startEngraving(board, &ok);
    const auto waitFor = [&](std::uint32_t count) {
        while (tarv_getPlottedBuffers(board, &ok) < count) ASSERT_TRUE(ok) << tarv_lastError();
    };
    waitFor(2);
    tarv_pauseEngraving(board, &ok);
    TarvPlotState state{};
    while (state.state != 5 || state.stopState != 1) {
        tarv_getPlotState(board, true, &state, &ok);
        ASSERT_TRUE(ok) << tarv_lastError();
    }
    const std::uint32_t plotted = tarv_getPlottedBuffers(board, &ok);
    EXPECT_LT(plotted, 16u);
    tarv_resumeEngraving(board, &ok);
    waitFor(plotted + 2);
    tarv_stopEngraving(board, &ok);
    EXPECT_TRUE(ok) << tarv_lastError();
    EXPECT_EQ(events(Event::Stop).back().values[0], 1); // cut off
    powerOn();
    EXPECT_EQ(engrave(20), "");
}

// The board is slow to refuse a pause. What it tells of the one before must not pass for this one, neither
// from memory nor by an answer that was still to come.
TEST_F(BoardTest, APauseIsKnownFromNoEarlierState) {
    tarv_prepareEngraving(board, &parameters, &ok);
    for (unsigned i = 0; i < 16; ++i) tarv_fillNextBuffer(board, rotation(i).data(), false, &ok);
    tarv_startEngraving(board, &ok);
    tarv_pauseEngraving(board, &ok);
    TarvPlotState state{};
    tarv_getPlotState(board, true, &state, &ok);
    ASSERT_EQ(state.state, TarvPlotPaused) << tarv_lastError();

    for (const char* name : {"delay:0x311:1:700", "delay:0x30F:1:1000", "refuse:0x30F:1:0x9000"}) fault(name);
    tarv_getPlotState(board, false, &state, &ok);
    tarv_resumeEngraving(board, &ok);
    EXPECT_TRUE(ok) << tarv_lastError();
    tarv_pauseEngraving(board, &ok);
    EXPECT_TRUE(ok) << tarv_lastError();
    do tarv_getPlotState(board, false, &state, &ok);
    while (!ok); // the time-outs are reported first
    EXPECT_EQ(state.state, TarvPlotIdle);
    tarv_stopEngraving(board, &ok);
}

// One transfer for the data, and about 40 of the registers' size for the commands around it.
TEST_F(BoardTest, FillsABufferWithFewTransfers) {
    parameters.numDrumPixels = 1000;
    constexpr unsigned count = 300;
    tarv_prepareEngraving(board, &parameters, &ok);
    tarv_startEngraving(board, &ok);
    std::uint64_t small = 0;
    for (unsigned i = 0; i < count; ++i) {
        while (tarv_getFreeBuffers(board, &ok) == 0) {
        }
        const std::uint64_t before = emulated_board_transfers(16);
        tarv_fillNextBuffer(board, rotation(i).data(), false, &ok);
        ASSERT_TRUE(ok) << tarv_lastError();
        small += emulated_board_transfers(16) - before;
    }
    EXPECT_EQ(emulated_board_transfers(8000), count);
    EXPECT_LE(small, count * 42);
}

} // namespace

// What the C interface answers, and what it sends to the board.
#include "BoardTest.h"

#include <cstring>

namespace {

TEST_F(BoardTest, TellsWhatTheBoardIs) {
    ASSERT_TRUE(ok) << tarv_lastError();
    EXPECT_EQ(tarv_countDevices(), 1u);
    EXPECT_EQ(tarv_firmwareVersion(board, &ok), 2u << 20 | 1u << 10);
    EXPECT_EQ(tarv_hdlVersion(board, &ok), 1u << 20 | 4u << 10 | 2u);
    EXPECT_EQ(tarv_serialNumber(board, &ok), 4711u);
    std::uint32_t year, month, day;
    tarv_firmwareCompilationDate(board, &year, &month, &day, &ok);
    EXPECT_EQ(year * 10000 + month * 100 + day, 20240315u);

    TarvStatus status;
    tarv_getStatus(board, &status, &ok);
    EXPECT_TRUE(ok);
    EXPECT_EQ(status.encoderTicks, 0u); // nothing asked for yet
    tarv_prepareEngraving(board, &parameters, &ok);
    tarv_getStatus(board, &status, &ok);
    EXPECT_NEAR(status.fpgaTemperature, 45, 0.1);
    EXPECT_NEAR(status.vccAux, 1.8, 0.001);
    EXPECT_EQ(status.encoderTicks, 9000u);
    EXPECT_EQ(status.minTickPeriod, 2222u);
    EXPECT_EQ(status.numDrumPixelsRequested, 101u);
}

TEST_F(BoardTest, RefusesBoardsThatCannotServe) {
    EXPECT_EQ(tarv_open(1, &ok), nullptr);
    EXPECT_STREQ(tarv_lastError(), "More than one TarvBox is not yet supported!");
    EXPECT_EQ(tarv_serialNumber(board, &ok), 4711u); // the open one stays as it is

    const struct {
        const char *setting, *value, *error;
    } cases[] = {
        {"DEVICES", "c2h_0 c2h_1 h2c_1", "Selected TarvBox device not found on PCI bus!"},
        {"DEVICES", "c2h_0 h2c_0!", "Failed to open OUT device. [PciEDevice.cpp:"},
        {"FAULTS", "answer:0x101:1:0x200003",
         "TarvBox 0: TarvBox firmware version 2.0.3 does not match required version 2.1.0!"},
        {"FAULTS", "answer:0x100:1:0x300000002", "TarvBox 0: TarvBox FPGA is in fallback status!"},
        {"FAULTS", "refuse:0x10B:1:0x8001",
         "TarvBox 0: TarvBox command InfoGetLcdUpdateBufferAddress failed (not yet implemented)!"},
        {"FAULTS", "delay:0x10A:1:700",
         "TarvBox 0: Timeout waiting for TarvBox to finish priority host command InfoGetCmdNumber!"},
    };
    for (const auto& [setting, value, error] : cases) {
        SCOPED_TRACE(value);
        powerOn({{setting, value}});
        EXPECT_EQ(board, nullptr);
        EXPECT_FALSE(ok);
        EXPECT_EQ(std::string(tarv_lastError()).substr(0, std::strlen(error)), error);
    }

    powerOn({{"FAULTS", "refuse:0x10A:1:0x8000 refuse:0x10A:2:0x8000 refuse:0x10B:1:0x8000"}});
    EXPECT_TRUE(ok) << "older firmware does not know these commands: " << tarv_lastError();
    const std::uint8_t image[4] = {};
    tarv_updateLcdEeprom(board, image, sizeof image, &ok);
    EXPECT_STREQ(tarv_lastError(),
                 "TarvBox 0: TarvBox command ProductionUpdateLcdEeprom failed (unsupported feature)!");
}

TEST_F(BoardTest, RefusesWhatTheStateDoesNotAllow) {
    const std::uint8_t data[8] = {};
    const struct {
        const char* error;
        std::function<void()> call;
    } cases[] = {
        {"fillNextBuffer() before engraving preparation!",
         [&] { tarv_fillNextBuffer(board, data, false, &ok); }},
        {"pauseEngraving() while not engraving!", [&] { tarv_pauseEngraving(board, &ok); }},
        {"setBeamToLevel() for device with direct access disabled!",
         [&] { tarv_setBeamToLevel(board, 0, 0.5, &ok); }},
        {"enableDirectAccess(false) for device with direct access disabled!",
         [&] { tarv_enableDirectAccess(board, false, &ok); }},
        {"", [&] { tarv_enableDirectAccess(board, true, &ok); }},
        {"enableDirectAccess(true) for device with direct access enabled!",
         [&] { tarv_enableDirectAccess(board, true, &ok); }},
        {"setBeamToLevel() with invalid parameters!", [&] { tarv_setBeamToLevel(board, 8, 0.5, &ok); }},
        {"setBeamToLevel() with invalid parameters!", [&] { tarv_setBeamToLevel(board, 0, 1.5, &ok); }},
        {"prepareEngraving() during non-engraving operation!",
         [&] { tarv_prepareEngraving(board, &parameters, &ok); }},
        {"", [&] { tarv_stopEngraving(board, &ok); }},
        {"", [&] { tarv_prepareEngraving(board, &parameters, &ok); }},
        {"prepareEngraving() on prepared device!", [&] { tarv_prepareEngraving(board, &parameters, &ok); }},
        {"enableDirectAccess() for busy device!", [&] { tarv_enableDirectAccess(board, true, &ok); }},
        {"signalEndOfDownloads() without any buffer downloads!",
         [&] { tarv_signalEndOfDownloads(board, &ok); }},
        {"updateLcdEeprom() on busy device!", [&] { tarv_updateLcdEeprom(board, data, 8, &ok); }},
        {"", [&] { tarv_close(board, TarvKeepRunning, &ok); }},
        {"close() on closed device!", [&] { tarv_close(board, TarvKeepRunning, &ok); }},
        {"getFreeBuffers() on closed device!", [&] { tarv_allBuffersPlotted(board, &ok); }},
    };
    for (const auto& [error, call] : cases) {
        call();
        EXPECT_EQ(ok, *error == '\0') << error;
        if (!ok) {
            EXPECT_EQ(tarv_lastError(), "TarvBox 0: Attempt to call TarvDevice::" + std::string(error));
        }
    }
    tarv_axialStop(board, true, &ok);
    EXPECT_FALSE(ok);

    TarvStatus status{};
    status.encoderTicks = 7;
    tarv_getStatus(nullptr, &status, &ok);
    EXPECT_FALSE(ok);
    EXPECT_EQ(status.encoderTicks, 7u);
    EXPECT_STREQ(tarv_lastError(), "tarv_getStatus() called without calling tarv_open() before!");
}

using Sent = std::vector<std::uint32_t>; // code and arguments without the zeros behind them

Sent sent(const EmulatedBoardCommand& command) {
    Sent words{command.code};
    words.insert(words.end(), command.arguments, command.arguments + 6);
    while (words.back() == 0) words.pop_back();
    return words;
}

TEST_F(BoardTest, SendsEachCommandWithItsArguments) {
    parameters.isBilevel = true;
    parameters.advanceTicksPerRotation = -12.25;
    parameters.headSettleTime = 77;
    parameters.fullPixelBeamDelays[1] = 3;
    parameters.subPixelBeamDelays[1] = 0x1234;
    parameters.neighborIntensityOff[0] = 1.0;
    parameters.neighborIntensitySingle[0] = 0.5;
    const char* line = "A line that is longer than the panel";
    const struct {
        std::function<void()> call;
        std::vector<Sent> commands;
        bool priority = false;
    } cases[] = {
        {[&] { tarv_setNumEncoderTicks(board, 9000, &ok); }, {{0x300, 9000}}},
        {[&] { tarv_setFocusSignalPolarities(board, 5, &ok); }, {{0x500, 5}}},
        {[&] { tarv_setAxialConfig(board, 1, 2, 3, 4, 5000, 6, &ok); }, {{0x601, 1, 2, 3, 4, 5000, 6}}},
        {[&] { tarv_focusMove(board, -3, true, &ok); }, {{0x505, 0xFFFFFFFD, 1}}},
        {[&] { tarv_axialMoveAbsolute(board, 70, false, &ok); }, {{0x606, 70}}},
        {[&] { tarv_axialStop(board, false, &ok); }, {{0x607}}},
        {[&] { tarv_focusStop(board, true, &ok); }, {{0x507, 1}}, true},
        {[&] { tarv_setLcdStatusLine(board, "", 0, false, &ok); }, {{0x400, 0x80}}},
        {[&] { tarv_setLcdStatusLine(board, line, 0, true, &ok); },
         {{0x400, 0x6C2041D7, 0x20656E69, 0x74616874, 0x20736920, 0x676E6F6C, 0x74207265}}},
        {[&] { tarv_enableDirectAccess(board, true, &ok); }, {{0x309}, {0x30C}}},
        {[&] { tarv_setBeamToLevel(board, 3, 1.0, &ok); }, {{0x30C, 0, 4095u << 16}}},
        {[&] { tarv_setBlockDone(board, true, &ok); }, {{0x30C, 0, 4095u << 16, 0, 0, 1}}},
        {[&] { tarv_enableDirectAccess(board, false, &ok); }, {{0x30A}}},
        {[&] { tarv_prepareEngraving(board, &parameters, &ok); },
         {{0x302, 0xFF, 101, 7, 12, 1u << 30, 77},
          {0x301, 0, 0, 3u << 26 | 0x1234},
          {0x301, 4},
          {0x30D, 0, 4095, 2048}}},
        {[&] { tarv_skipToEngravingPosition(board, 400, &ok); }, {{0x30E, 400}}},
    };
    for (const auto& [call, expected, priority] : cases) {
        commands();
        call();
        ASSERT_TRUE(ok) << tarv_lastError();
        const auto all = commands();
        ASSERT_GE(all.size(), expected.size());
        for (std::size_t i = 0; i < expected.size(); ++i) {
            EXPECT_EQ(sent(all[i]), expected[i]);
            EXPECT_EQ(all[i].priority, priority);
        }
    }
    char text[10];
    EXPECT_TRUE(tarv_getLcdStatusLine(board, text, sizeof text, &ok));
    EXPECT_STREQ(text, "A line th");
}

TEST_F(BoardTest, FollowsTheDrives) {
    tarv_axialReference(board, &ok);
    AxialStatus axial{};
    while (axial.axialState != 0 || !axial.referenceComplete) {
        tarv_getAxialStatus(board, true, &axial, &ok);
        ASSERT_TRUE(ok) << tarv_lastError();
    }
    tarv_axialMove(board, 500, false, &ok);
    while (axial.currentPos != 500) tarv_getAxialStatus(board, false, &axial, &ok);
    FocusStatus focus;
    tarv_getFocusStatus(board, false, &focus, &ok);
    EXPECT_FALSE(focus.referenceComplete);
}

} // namespace

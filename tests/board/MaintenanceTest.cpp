// What service technicians do with an idle board.
#include "BoardTest.h"

#include "board/TarvDevice.h"

#include <fstream>

namespace {

class MaintenanceTest : public BoardTest {
protected:
    MaintenanceTest() : devices(TarvDevice::enumerate()) { devices.at(0)->open(true); }
    std::vector<std::unique_ptr<TarvDevice>> devices;
    TarvDevice& device = *devices.at(0);
};

TEST_F(MaintenanceTest, KeepsSystemInformation) {
    TarvSysInfoMap map;
    device.getSysInfoMap(map);
    ASSERT_EQ(map.size(), 1u);
    EXPECT_EQ(map.at("TYP").value(), "Emulated board");
    EXPECT_EQ(map.at("TYP").date(), "20240315");

    map.insert_or_assign("AB", TarvSysInfoEntry("WXYZ", std::string(50, 'v'), "2025010199"));
    map.insert_or_assign("LONG", TarvSysInfoEntry("", "x", ""));
    device.setSysInfoMap(map);
    device.getSysInfoMap(map);
    ASSERT_EQ(map.size(), 3u);
    EXPECT_EQ(map.at("AB").author(), "WXY");
    EXPECT_EQ(map.at("AB").date(), "20250101");
    EXPECT_EQ(map.at("AB").value(), std::string(46, 'v'));
    EXPECT_EQ(map.at("LON").date().size(), 8u); // today

    for (int i = 0; i < 64; ++i) map.insert_or_assign(std::to_string(100 + i), TarvSysInfoEntry("", "", ""));
    EXPECT_THROW(device.setSysInfoMap(map), std::runtime_error);
    device.setSysInfoMap({});
    device.getSysInfoMap(map);
    EXPECT_TRUE(map.empty());
}

TEST_F(MaintenanceTest, UpdatesFirmware) {
    const Bytes image(100, 0x5A);
    const std::array<std::uint32_t, 5> signature{1, 2, 3, 4, 5};
    bool confirmed = false;
    const TarvProgress progress = [&](auto, auto, auto, auto, auto, auto, bool flag) { confirmed = flag; };
    commands();
    device.updateFirmware(image, false, progress, &signature);
    EXPECT_FALSE(confirmed);
    auto sent = commands();
    EXPECT_EQ(sent.back().code, 0xE001u);
    EXPECT_EQ(sent.back().arguments[1], 100u);
    EXPECT_EQ(sent.back().arguments[2], 0u);
    device.updateFirmware(image, true, progress, &signature);
    EXPECT_TRUE(confirmed);
    sent = commands();
    EXPECT_EQ(sent.back().code, 0xE006u); // the panel is free again
    EXPECT_EQ(sent[sent.size() - 2].arguments[2], 1u);

    fault("refuse:0xE001:1:0xA002");
    EXPECT_THROW(device.updateFirmware(image, false, {}, nullptr), std::runtime_error);
}

TEST_F(MaintenanceTest, ReadsTheHcpiRegisters) {
    TarvHcpi record{};
    device.hcpi(record);
    EXPECT_EQ(record.value2, 9000); // the emulated board puts its encoder ticks there
}

TEST_F(BoardTest, MeasuresTheLink) {
    EXPECT_GT(tarv_measurePcieTransferSpeed(board, 1, 3, true, &ok), 0.0);
    EXPECT_TRUE(ok) << tarv_lastError();
    EXPECT_EQ(tarv_measurePcieTransferSpeed(board, 1, 0, true, &ok), 0.0);
    EXPECT_TRUE(ok);
    tarv_measurePcieTransferSpeed(board, 129, 1, true, &ok);
    EXPECT_FALSE(ok);
}

// A time-out leaves the last changes of the FIFOs in the log, and what the board did last, newest first, in a
// file.
TEST_F(MaintenanceTest, ATimeOutDumpsTheDebugBuffer) {
    for (int i = 0; i < 5000; ++i) device.focusStop(false); // more than the ring of the board holds
    static int states;                                      // the log outlives this test
    states = 0;
    logging_prepare("log", 1, 1, [](int, const std::string& text) {
        states += text.find("[TarvDev2] CmdFifo") != std::string::npos;
    });
    device.setCmdFifoDebugBufferSize(3);
    fault("delay:0x500:1:600");
    device.setFocusSignalPolarities(1);
    EXPECT_THROW(device.getAxialStatus(true), std::runtime_error);
    EXPECT_EQ(states, 3);
    std::ifstream file("debug-dump.txt");
    std::string line;
    std::vector<unsigned> numbers;
    while (std::getline(file, line)) {
        unsigned number, seconds, ticks, data0, data1;
        ASSERT_EQ(std::sscanf(line.c_str(), "%10u. time=%4u.%8u s, data0=0x%8X, data1=0x%8X", &number,
                              &seconds, &ticks, &data0, &data1),
                  5)
            << line;
        if (!numbers.empty()) {
            ASSERT_EQ(number + 1, numbers.back());
        }
        numbers.push_back(number);
    }
    EXPECT_EQ(numbers.size(), 4095u);
}

} // namespace

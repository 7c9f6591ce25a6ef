#include "BoardTest.h"

#include "board/DriverLog.h"
#include "board/Timing.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <regex>
#include <thread>
#include <unistd.h>

namespace {

TEST_F(BoardTest, ALogThatCannotBeWrittenStopsNothing) {
    for (const char* path : {"no/such/directory/log", "/dev/full"}) {
        SCOPED_TRACE(path);
        tarv_prepareLogging(path);
        powerOn();
        ASSERT_TRUE(ok) << tarv_lastError();
        tarv_setBeamToLevel(board, 0, 1, &ok); // logs within the handler of an exception
        EXPECT_EQ(engrave(50), "");
        EXPECT_EQ(burnt(), numbersTo(50));
    }
    // It goes on as soon as it can be written again.
    std::filesystem::create_directories("no/such/directory");
    tarv_prepareLogging("no/such/directory/log");
    tarv_close(board, TarvKeepRunning, &ok);
    EXPECT_GT(std::filesystem::file_size("no/such/directory/log"), 0u);
}

TEST(DriverLog, WritesEachLineToTheFileAndTheCallback) {
    int priority = 0;
    std::string line;
    logging_prepare("first", 1, 1, [&](int p, const std::string& l) {
        priority = p;
        line = l;
    });
    logging_dbg("xdma", "details");
    EXPECT_EQ(priority, 7);
    const std::string details = line;
    logging_wrn("xdma", "%s, %u bytes", "text", 5);
    EXPECT_EQ(priority, 4);
    const std::regex form(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d:\d{3} \[W:[0-9a-f]{8,}\]\[xdma\] text, 5 bytes)");
    EXPECT_TRUE(std::regex_match(line, form)) << line;
    logging_prepare("second", 1, 1, {});
    logging_dbg("xdma", "100%");
    std::string first, second;
    std::getline(std::ifstream("first"), first, '\0');
    std::getline(std::ifstream("second"), second);
    EXPECT_EQ(first, details + "\n" + line + "\n");
    EXPECT_TRUE(second.ends_with("[xdma] 100%")) << second;
}

TEST(DriverLog, RotatesAndKeepsTenArchives) {
    const auto archives = [] {
        int packed = 0, others = 0;
        for (const auto& entry : std::filesystem::directory_iterator("logs"))
            ++(entry.path().extension() == ".gz" ? packed : others);
        return std::pair(packed, others);
    };
    std::filesystem::create_directory("logs");
    logging_prepare("logs/log", 1, 10, {});
    const std::string text(100000, 'x');
    // They are packed in the background, and by that one may outlive its removal until the next.
    for (int i = 0; i < 150 || (i < 300 && archives().first > 10); ++i) {
        logging_inf("xdma", text.c_str());
        for (int j = 0; j < 500 && archives().second > 1; ++j)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    const auto [packed, others] = archives();
    EXPECT_EQ(others, 1);
    EXPECT_GE(packed, 8); // one that is still being packed counts twice
    EXPECT_LE(packed, 10);
    EXPECT_LT(std::filesystem::file_size("logs/log"), 1200000u);
}

// The switch is read once in a process, so this needs one of its own.
TEST(DriverLog, TracesTransfersOnRequest) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto trace = [] {
        logging_prepare("trace", 1, 1,
                        [](int, const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); });
        bool ok;
        tarv_open(0, &ok);
        _exit(ok ? 0 : 1);
    };
    setenv("LOGDMA", "", 1);
    EXPECT_EXIT(trace(), testing::ExitedWithCode(0),
                ">>> DMA xfer, addr: 0x44a90110, size: 16 bytes --> CFPI_INPUT_CTRL_BASE_ADDRESS\n"
                ".* 01 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 \n");
    unsetenv("LOGDMA");
}

TEST(Timing, RatesCoverTheWindow) {
    RateCalc rate(100);
    rate.add(1000000);
    EXPECT_EQ(rate.ratePerSec(), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(120));
    rate.add(100);
    EXPECT_EQ(rate.ratePerSec(), 0); // the first has left
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    rate.add(100);
    EXPECT_GT(rate.ratePerSec(), 1000);
    EXPECT_LE(rate.ratePerMSec(), 10);
}

} // namespace

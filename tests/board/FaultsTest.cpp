// What a board can answer or fail to do in the middle of an engraving.
#include "BoardTest.h"

#include <csignal>
#include <utility>

namespace {

constexpr unsigned rotations = 12;

TEST_F(BoardTest, EachFaultIsReportedAndTheNextEngravingWorks) {
    constexpr struct {
        const char* fault;
        const char* failure;
    } cases[] = {
        {"refuse:0x302:1:0x8002", "TarvBox 0: TarvBox command PlotPrepare failed (illegal argument)!"},
        {"refuse:0x305:4:0x9001",
         "TarvBox 0: TarvBox command PlotRegisterBufferEntry failed (plot data state inconsistent)!"},
        {"refuse:0x305:12:0x9007", // the last one
         "TarvBox 0: TarvBox command PlotRegisterBufferEntry failed (plot buffer underrun)!"},
        {"answer:0x303:1:0x400000000",
         "TarvBox 0: TarvBox command PlotGetNumUsedEntries failed (internal error)!"},
        {"delay:0x303:1:900",
         "TarvBox 0: Timeout waiting for TarvBox to finish normal host command PlotGetNumUsedEntries!"},
        {"delay:0x304:17:900", ""}, // late, but nobody needs the answer yet
        {"full:0x305:3:1500",
         "TarvBox 0: Timeout waiting for TarvBox to finish processing of normal host command!"},
        {"full:0x305:12:1700", ""}, // behind the last one
        {"clock:0x305:3:-3600", ""},
        {"clock:0x303:1:-3600", ""},
        {"short:data:3:16", ""}, // the second attempt succeeds
    };
    for (const auto& [name, failure] : cases) {
        SCOPED_TRACE(name);
        fault(name);
        EXPECT_EQ(engrave(rotations), failure);
        const std::vector<int> numbers = burnt();
        EXPECT_EQ(numbers, numbersTo(*failure ? numbers.size() : rotations));
        tarv_stopEngraving(board, &ok);
        EXPECT_EQ(engrave(rotations), "");
        EXPECT_EQ(burnt(), numbersTo(rotations));
    }
}

TEST_F(BoardTest, ABoardThatRunsDryBehindTheLastRotationHasPlottedAll) {
    powerOn({{"SPEED", "1"}, {"PATIENT", "0"}});
    fault("full:0x306:1:1300"); // the rotations take less
    tarv_prepareEngraving(board, &parameters, &ok);
    for (unsigned i = 0; i < 8; ++i) tarv_fillNextBuffer(board, rotation(i).data(), i % 5 == 4, &ok);
    tarv_signalEndOfDownloads(board, &ok);
    tarv_startEngraving(board, &ok);
    do ASSERT_TRUE(ok) << tarv_lastError();
    while (!tarv_allBuffersPlotted(board, &ok));
    EXPECT_EQ(events(Event::Underrun).size(), 1u);
    EXPECT_EQ(burnt(), numbersTo(8));
    tarv_enableDirectAccess(board, true, &ok);
    EXPECT_EQ(events(Event::Direct).size(), 1u);
}

TEST_F(BoardTest, AnEngravingThatHasAllItsDataOutlivesTheClosing) {
    tarv_prepareEngraving(board, &parameters, &ok);
    for (unsigned i = 0; i < 8; ++i) tarv_fillNextBuffer(board, rotation(i).data(), false, &ok);
    tarv_signalEndOfDownloads(board, &ok);
    fault("full:0x306:1:5000");
    tarv_startEngraving(board, &ok);
    tarv_close(board, TarvKeepRunning, &ok);
    EXPECT_EQ(commands().back().code, 0x306u);
}

TEST_F(BoardTest, TheClockIsSetWhileTheBoardIsAtWork) {
    powerOn({{"LATE", "1"}});
    fault("clock:any:*5:3600");
    EXPECT_EQ(engrave(rotations), "");
    EXPECT_EQ(burnt(), numbersTo(rotations));
}

// Whichever single transfer fails: no rotation comes twice, none is missing from an engraving that is
// reported as whole, and the next engraving works.
TEST_F(BoardTest, AnySingleTransferMayFail) {
    for (const std::string transfer :
         {"interrupt:read:", "interrupt:write:", "short:read:", "short:write:"}) {
        for (int count = 1; count < 70; ++count) {
            const std::string name = transfer + std::to_string(count) + ":8";
            SCOPED_TRACE(name);
            bool injected = false;
            const std::string failure = engrave(rotations, [&](unsigned i) {
                if (i == 3 && !std::exchange(injected, true)) fault(name);
            });
            const std::vector<int> numbers = burnt();
            ASSERT_EQ(numbers, numbersTo(failure.empty() ? rotations : numbers.size())) << failure;
            tarv_stopEngraving(board, &ok);
        }
    }
}

// What the board refused before must not keep the engraving, the beams or a drive from stopping.
TEST_F(BoardTest, StopsAreCarriedOutInSpiteOfEarlierFailures) {
    const auto refuseSetting = [&] {
        fault("refuse:0x601:1:0x8002");
        tarv_setAxialConfig(board, 1, 2, 3, 4, 5000, 6, &ok);
        ASSERT_TRUE(ok) << tarv_lastError();
    };
    tarv_axialMove(board, 100000, false, &ok);
    refuseSetting();
    tarv_axialStop(board, false, &ok);
    EXPECT_FALSE(ok);
    EXPECT_STREQ(tarv_lastError(), "TarvBox 0: TarvBox command AxialSetConfig failed (illegal argument)!");
    EXPECT_EQ(events(Event::Halt).size(), 1u);

    tarv_focusReference(board, &ok);
    refuseSetting();
    tarv_focusReset(board, &ok);
    EXPECT_FALSE(ok);
    EXPECT_EQ(events(Event::Reset).size(), 1u);

    tarv_enableDirectAccess(board, true, &ok);
    refuseSetting();
    tarv_enableDirectAccess(board, false, &ok);
    EXPECT_FALSE(ok);
    EXPECT_EQ(events(Event::Direct).back().values[0], 0);

    tarv_prepareEngraving(board, &parameters, &ok);
    refuseSetting();
    tarv_stopEngraving(board, &ok);
    EXPECT_FALSE(ok);
    EXPECT_EQ(engrave(rotations), "");
}

TEST_F(BoardTest, WhatADriveRefusesFailsNoOtherCall) {
    tarv_axialMove(board, 1000000000, false, &ok); // takes a minute
    tarv_axialMove(board, 100, false, &ok);
    tarv_axialStop(board, false, &ok);
    fault("refuse:0x504:1:0xC000");
    tarv_focusReference(board, &ok);
    EXPECT_EQ(engrave(rotations), "");
    for (const char* reason : {"AxialMove failed (axial busy)!", "FocusReference failed (focus busy)!"}) {
        EXPECT_TRUE(tarv_takeDriveRefusal(board, &ok));
        EXPECT_EQ(tarv_lastError(), std::string("TarvBox 0: TarvBox command ") + reason);
    }
    EXPECT_FALSE(tarv_takeDriveRefusal(board, &ok));
    EXPECT_TRUE(ok);
}

using Codes = std::vector<std::uint32_t>;

// An emergency stop overtakes the moves that wait for the board, so another one has to follow them.
TEST_F(BoardTest, NoMoveRunsBehindAnEmergencyStop) {
    powerOn({{"SPEED", "1"}});
    for (const bool full : {false, true}) {
        SCOPED_TRACE(full);
        fault("delay:0x605:1:600000");
        tarv_axialMove(board, 100000, false, &ok);
        for (int i = 0; full && i < 63; ++i) tarv_setFocusSignalPolarities(board, 0, &ok);
        commands();
        tarv_axialStop(board, true, &ok);
        EXPECT_TRUE(ok) << tarv_lastError();
        EXPECT_EQ(commands().size(), 1u); // it did not wait for the move
        emulated_board_release(false);
        AxialStatus status{};
        tarv_getAxialStatus(board, true, &status, &ok);
        EXPECT_TRUE(ok) << tarv_lastError();
        EXPECT_EQ(status.axialState, 0);
        Codes codes;
        for (const auto& command : commands())
            if (command.code != 0x500) codes.push_back(command.code);
        EXPECT_EQ(codes, (Codes{0x605, 0x607, 0x602}));
    }
    fault("delay:0x605:1:5000");
    tarv_axialMove(board, 100000, false, &ok);
    for (int i = 0; i < 63; ++i) tarv_setFocusSignalPolarities(board, 0, &ok);
    tarv_axialStop(board, true, &ok);
    tarv_close(board, TarvKeepRunning, &ok); // there is no next command that the stop could precede
    EXPECT_EQ(commands().back().code, 0x607u);

    powerOn();
    fault("full:0x605:1:3000");
    tarv_axialMove(board, 1000000000, false, &ok);
    tarv_axialStop(board, false, &ok);
    tarv_close(board, TarvKeepRunning, &ok);
    EXPECT_EQ(commands().back().code, 0x607u);
}

// The board gives up what waits when the plot is reset.
TEST_F(BoardTest, AResetOfThePlotKeepsNoDriveFromStopping) {
    tarv_prepareEngraving(board, &parameters, &ok);
    fault("delay:0x607:1:5000");
    tarv_axialStop(board, false, &ok);
    tarv_focusReset(board, &ok);
    tarv_focusReference(board, &ok);
    tarv_axialMove(board, 100, false, &ok);
    commands();
    tarv_stopEngraving(board, &ok);
    EXPECT_TRUE(ok) << tarv_lastError();
    Codes codes;
    for (const auto& command : commands()) codes.push_back(command.code);
    EXPECT_EQ(codes, (Codes{0x308, 0x503, 0x607}));
}

// Until the reset has reached the board the beams burn, and nobody else repeats it.
class OwedReset : public BoardTest {
protected:
    // Stops a running engraving while the priority FIFO has no room.
    void stopInVain(const std::map<std::string, std::string>& settings = {}, const char* room = "600000") {
        powerOn(settings);
        tarv_prepareEngraving(board, &parameters, &ok);
        for (unsigned i = 0; i < 16; ++i) tarv_fillNextBuffer(board, rotation(i).data(), false, &ok);
        tarv_startEngraving(board, &ok);
        ASSERT_TRUE(ok) << tarv_lastError();
        fault(std::string("full:0x507:1:") + room);
        tarv_focusStop(board, true, &ok);
        while (events(Event::Halt).empty()) tarv_getAxialStatus(board, true, &status, &ok);
        tarv_stopEngraving(board, &ok);
        EXPECT_FALSE(ok);
        commands();
    }
    Codes codes() {
        Codes codes;
        for (const auto& command : commands()) codes.push_back(command.code);
        return codes;
    }
    AxialStatus status{};
};

TEST_F(OwedReset, OnlyThePlotWaitsForIt) {
    stopInVain();
    tarv_axialMove(board, 10, false, &ok);
    tarv_axialStop(board, false, &ok);
    tarv_getAxialStatus(board, true, &status, &ok);
    EXPECT_TRUE(ok) << tarv_lastError();
    EXPECT_EQ(codes(), (Codes{0x605, 0x607, 0x602}));

    tarv_setNumEncoderTicks(board, 9000, &ok);
    EXPECT_FALSE(ok);
    TarvPlotState plot{};
    tarv_getPlotState(board, true, &plot, &ok);
    EXPECT_FALSE(ok);
    tarv_prepareEngraving(board, &parameters, &ok);
    EXPECT_FALSE(ok);
    EXPECT_EQ(codes(), Codes{});

    fault("delay:0x308:1:600000"); // the board takes it, but doesn't answer yet
    emulated_board_release(true);
    tarv_prepareEngraving(board, &parameters, &ok);
    EXPECT_FALSE(ok);
    tarv_enableDirectAccess(board, true, &ok);
    EXPECT_FALSE(ok);
    EXPECT_EQ(codes(), Codes{});
    emulated_board_release(true);
    EXPECT_EQ(engrave(rotations), "");
    EXPECT_EQ(codes().front(), 0x308u);
    EXPECT_EQ(events(Event::Stop).back().values[0], 1); // the engraving before was running
}

// The board gives up what it finds waiting when it comes to the reset.
TEST_F(OwedReset, TakesNothingWithItUnseen) {
    stopInVain({{"LATE", "1"}});
    emulated_board_release(true);
    tarv_axialMove(board, 10, false, &ok);
    tarv_focusMove(board, 10, false, &ok);
    EXPECT_EQ(engrave(rotations), "");
    EXPECT_EQ(events(Event::Move).size(), 2u);
    EXPECT_FALSE(tarv_takeDriveRefusal(board, &ok));

    stopInVain({{"LATE", ""}});
    fault("delay:0x605:1:600000");
    tarv_axialMove(board, 10, false, &ok);
    tarv_focusStop(board, false, &ok);
    emulated_board_release(true);
    tarv_getAxialStatus(board, true, &status, &ok);
    EXPECT_TRUE(ok) << tarv_lastError();
    EXPECT_EQ(codes(), (Codes{0x308, 0x507, 0x602}));
    EXPECT_TRUE(tarv_takeDriveRefusal(board, &ok));
    EXPECT_STREQ(tarv_lastError(), "TarvBox 0: TarvBox command AxialMove failed (aborted)!");
}

TEST_F(OwedReset, GoesOutBeforeTheProgramEnds) {
    stopInVain();
    tarv_cutBeams(board, &ok);
    EXPECT_EQ(codes(), Codes{0x308});
    stopInVain({}, "3000");
    tarv_close(board, TarvKeepRunning, &ok);
    EXPECT_EQ(codes(), Codes{0x308});
}

TEST_F(OwedReset, IsRepeatedUntilTheBoardTakesItsNumber) {
    stopInVain();
    emulated_board_release(true);
    fault("refuse:0x308:1:0x8008");
    for (int i = 0; i < 3; ++i) tarv_getAxialStatus(board, true, &status, &ok);
    EXPECT_EQ(events(Event::Stop).back().values[0], 1);

    tarv_enableDirectAccess(board, true, &ok);
    fault("refuse:0x308:1:0x8008");
    tarv_stopEngraving(board, &ok);
    tarv_getAxialStatus(board, true, &status, &ok);
    EXPECT_EQ(events(Event::Direct).back().values[0], 0);

    // Also when its refusal comes while the driver goes back into step.
    tarv_enableDirectAccess(board, true, &ok);
    for (const char* name : {"delay:0x308:1:600000", "refuse:0x308:1:0x8008", "refuse:0x602:1:0x8008"})
        fault(name);
    tarv_stopEngraving(board, &ok);
    tarv_getAxialStatus(board, true, &status, &ok);
    emulated_board_release(true);
    tarv_getAxialStatus(board, true, &status, &ok);
    EXPECT_EQ(events(Event::Direct).back().values[0], 0);
}

// The board gives up the commands that wait behind a slow one; that is no failure.
TEST_F(BoardTest, AStopDoesNotWaitForASlowCommand) {
    tarv_prepareEngraving(board, &parameters, &ok);
    tarv_startEngraving(board, &ok);
    fault("delay:0x303:2:5000");
    for (unsigned i = 0; i < 5; ++i) tarv_fillNextBuffer(board, rotation(i).data(), false, &ok);
    tarv_stopEngraving(board, &ok);
    EXPECT_TRUE(ok) << tarv_lastError();
    burnt();
    EXPECT_EQ(engrave(rotations), "");
    EXPECT_EQ(burnt(), numbersTo(rotations));
}

// Also when the board has to come back into step, which would wait for that command.
TEST_F(BoardTest, BeamsOfABoardOutOfStepGoOutBehindASlowCommand) {
    for (const char* name : {"delay:0x504:1:100", "refuse:0x504:1:0x8008", "delay:0x505:1:60000"})
        fault(name);
    tarv_enableDirectAccess(board, true, &ok);
    tarv_focusReference(board, &ok);
    tarv_focusMove(board, 10, false, &ok);
    while (ok) tarv_setBeamToLevel(board, 0, 1.0, &ok);
    tarv_stopEngraving(board, &ok);
    EXPECT_TRUE(ok) << tarv_lastError();
    EXPECT_EQ(events(Event::Direct).back().values[0], 0);
}

// Failures that arrive when a rotation has just been handed over must not make the server hand it over again.
TEST_F(BoardTest, FailuresAfterARotationDoNotDoubleIt) {
    const auto refuse = [](unsigned i) {
        if (i == 20) fault("refuse:0x303:*7:0x8006");
    };
    EXPECT_EQ(engrave(300, refuse), "");
    EXPECT_EQ(burnt(), numbersTo(300));
}

// A board that has lost count refuses every command until both agree again.
TEST_F(BoardTest, AnIdleBoardComesBackIntoStep) {
    for (const bool stopRefused : {false, true}) {
        fault("refuse:0x604:1:0x8008");
        if (stopRefused) fault("refuse:0x607:1:0x8008");
        tarv_axialReference(board, &ok);
        tarv_axialStop(board, false, &ok);
        EXPECT_STREQ(tarv_lastError(),
                     "TarvBox 0: TarvBox command AxialReference failed (inconsistent command number)!");
        commands();
        tarv_axialMove(board, 10, false, &ok);
        EXPECT_TRUE(ok);
        Codes codes;
        for (const auto& command : commands()) {
            codes.push_back(command.code);
            EXPECT_EQ(command.result, 3u);
        }
        EXPECT_EQ(codes, stopRefused ? (Codes{0x10A, 0x10A, 0x607, 0x605}) : (Codes{0x10A, 0x10A, 0x605}));
    }
    // What it has refused meanwhile must not get lost unseen.
    for (const char* name : {"delay:0x604:1:600000", "refuse:0x604:1:0x8008", "refuse:0x505:1:0x8008"})
        fault(name);
    tarv_axialReference(board, &ok);
    tarv_focusMove(board, 10, false, &ok);
    emulated_board_release(false);
    AxialStatus status{};
    do tarv_getAxialStatus(board, true, &status, &ok);
    while (!ok);
    EXPECT_TRUE(tarv_takeDriveRefusal(board, &ok));
    EXPECT_STREQ(tarv_lastError(), "TarvBox 0: TarvBox command FocusMove failed (aborted)!");
}

volatile int handled = 0, failedInHandler = 0;

// Their handlers may call the board themselves.
TEST_F(BoardTest, SignalsChangeNothing) {
    static TarvDeviceHandle handle;
    struct sigaction action {};
    action.sa_handler = [](int) {
        bool done;
        TarvStatus status;
        tarv_getStatus(handle, &status, &done);
        handled = handled + 1;
        failedInHandler = failedInHandler + !done;
    };
    for (const int signal : {SIGUSR1, SIGALRM}) {
        SCOPED_TRACE(signal);
        handle = board;
        handled = 0;
        sigaction(signal, &action, nullptr);
        fault("signal:write:*7:" + std::to_string(signal));
        fault("signal:read:*11:" + std::to_string(signal));
        EXPECT_EQ(engrave(200), "");
        EXPECT_EQ(burnt(), numbersTo(200));
        EXPECT_GT(handled, 200);
        EXPECT_EQ(failedInHandler, 0);
        powerOn(); // without the signals
    }
}

} // namespace

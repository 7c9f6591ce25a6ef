// The board facade over the real driver on the emulated board, and over the simulator program.

#include "server/board/TarvBox.h"

#include "EmulatedBoard.h"
#include "base/process/Utility.h"
#include "machine/Record.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <functional>
#include <limits>
#include <string>
#include <sys/wait.h>
#include <tuple>
#include <unistd.h>
#include <vector>

namespace {

using Texts = std::vector<std::string>;
Texts logged;

std::string TextOf(const FVmessage* message) {
    std::string text;
    FVmessage_GetText(message, false, text);
    return text;
}

std::string LastError(const TarvBox* box) {
    return TextOf(TarvBox_GetLastError(box));
}

class SimulatorProgram {
public:
    explicit SimulatorProgram(const char* record) {
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        pid_ = fork();
        if (pid_ == 0) {
            dup2(ends[1], 1);
            execl(BOARD_SIMULATOR, BOARD_SIMULATOR, "--speed", "100", "--patient", "--record", record,
                  nullptr);
            _exit(127);
        }
        close(ends[1]);
        char letter = 0; // it says when it is ready
        EXPECT_EQ(read(ends[0], &letter, 1), 1);
        close(ends[0]);
    }
    ~SimulatorProgram() {
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
    }
    SimulatorProgram(const SimulatorProgram&) = delete;
    SimulatorProgram& operator=(const SimulatorProgram&) = delete;

private:
    pid_t pid_;
};

class Box : public testing::Test {
protected:
    void SetUp() override {
        TarvBox_Body();
        FVlog_log = log_ = FVlog_Create();
        FVlog_SetMessageLoggedCB(log_, [](const FVmessage& message) { logged.push_back(TextOf(&message)); });
        setenv("EMULATED_BOARD_SPEED", "100", 1);
        setenv("EMULATED_BOARD_PATIENT", "1", 1);
        setenv("EMULATED_BOARD_RECORD", "board.record", 1);
        emulated_board_restart();
    }

    static Owned<TarvBox> Open(bool simulate = false) {
        Owned<FVmessage> message;
        Owned<TarvBox> box = TarvBox_Open(simulate, "", "", message);
        EXPECT_TRUE(box) << TextOf(message);
        return box;
    }

    static bool WaitFor(const std::function<bool()>& condition) {
        for (int i = 0; i < 1000; ++i) {
            if (condition()) return true;
            Utility_Delay(10);
        }
        return false;
    }

    static void Calibrate(TarvBox* box) {
        EXPECT_TRUE(TarvBox_AxialReset(box));
        EXPECT_TRUE(TarvBox_AxialReference(box));
        EXPECT_TRUE(TarvBox_FocusReset(box));
        EXPECT_TRUE(TarvBox_FocusReference(box));
        EXPECT_TRUE(
            WaitFor([&] { return Stands(box) && advance.referenceComplete && focus.referenceComplete; }));
    }
    static bool Stands(TarvBox* box) {
        TarvBox_GetAxialStatus(box, StatusReading::Fresh, advance);
        TarvBox_GetFocusStatus(box, StatusReading::Fresh, focus);
        return advance.axialState == driveIdle && focus.focusState == driveIdle;
    }

    static inline AxialStatus advance{};
    static inline FocusStatus focus{};
    Owned<FVlog> log_;
};

// ---- Both faces ----------------------------------------------------------------------------------

using Step = std::tuple<Event, std::array<std::int64_t, 6>, std::vector<std::uint8_t>>;

std::vector<Step> Recorded(const char* file) {
    std::vector<Step> steps;
    for (const RecordedEvent& event : ReadRecord(file)) {
        // The board itself sets all beams to 0 at first.
        if (event.kind == Event::Levels && std::ranges::count(event.data, 0) == 16) continue;
        const bool compared = event.kind == Event::Ticks || event.kind == Event::Prepare ||
                              event.kind == Event::Jump || event.kind == Event::Rotation ||
                              event.kind == Event::Move || event.kind == Event::Reference ||
                              event.kind == Event::Levels || event.kind == Event::Finished;
        if (compared) steps.emplace_back(event.kind, event.values, event.data);
    }
    return steps;
}

class BothFaces : public Box {
protected:
    static void Work(TarvBox* box) {
        std::string text;
        TarvBox_GetFirmwareVersion(box, text);
        EXPECT_EQ(text, "2.1.0");
        EXPECT_EQ(TarvBox_SerialNumber(box), 4711U);
        EXPECT_FALSE(TarvBox_AxialMoveAbsolute(box, DriveSpeed::Normal, 100.0));
        EXPECT_EQ(LastError(box), "axialMoveAbsolute() failed: Advance not calibrated");

        Calibrate(box);
        EXPECT_TRUE(TarvBox_AxialMove(box, DriveSpeed::Normal, 100.0));
        EXPECT_TRUE(TarvBox_FocusMove(box, DriveSpeed::Slow, 12.5)); // two and a half steps
        TarvBox_SetAxialOffset(box, 100);
        TarvBox_SetFocusOffset(box, 4);
        EXPECT_TRUE(WaitFor([&] { return Stands(box); }));
        EXPECT_EQ(advance.currentPos, 0U);
        EXPECT_EQ(focus.currentPos, 0U); // 3 steps, before the origin
        EXPECT_TRUE(TarvBox_AxialMoveAbsolute(box, DriveSpeed::Normal, 400.0));
        EXPECT_TRUE(TarvBox_FocusMoveAbsolute(box, DriveSpeed::Normal, 50.0));
        EXPECT_TRUE(WaitFor([&] { return Stands(box); }));
        EXPECT_EQ(advance.currentPos, 400U);
        EXPECT_EQ(focus.currentPos, 10U);

        TarvEngraveParameters parameters;
        TarvBox_InitTarvEngraveParameters(parameters);
        parameters.numDrumPixels = 100;
        parameters.advanceTicksPerRotation = 2.5;
        ASSERT_TRUE(TarvBox_PrepareEngraving(box, parameters)) << LastError(box);
        TarvBox_PrepareImageStoring(box, ImageParameters());
        TarvStatus status; // the board's first one is empty
        EXPECT_TRUE(WaitFor([&] {
            TarvBox_GetStatus(box, status);
            return status.encoderTicks == 9000U;
        }));
        EXPECT_NEAR(status.fpgaTemperature, 45.0, 0.1);
        ASSERT_EQ(TarvBox_GetBufferSize(box), 800U);
        const std::uint32_t total = TarvBox_GetTotalBuffers(box);
        EXPECT_GE(total, 100U);
        EXPECT_EQ(TarvBox_GetFreeBuffers(box), total);
        EXPECT_TRUE(TarvBox_SkipToEngravingPosition(box, 500.0));
        std::vector<std::uint8_t> buffer(800);
        for (int i = 0; i < 30; ++i) {
            for (std::size_t k = 0; k < buffer.size(); ++k) buffer[k] = static_cast<std::uint8_t>(i + k * 3);
            ASSERT_TRUE(TarvBox_FillNextBuffer(box, buffer, i == 29)) << LastError(box);
        }
        EXPECT_TRUE(TarvBox_StartEngraving(box)) << LastError(box);
        TarvBox_SignalEndOfDownloads(box);
        EXPECT_TRUE(WaitFor([&] { return TarvBox_AllBuffersPlotted(box); }));
        EXPECT_EQ(TarvBox_GetPlottedBuffers(box), 30U);
        EXPECT_TRUE(TarvBox_StopEngraving(box)) << LastError(box);

        EXPECT_TRUE(TarvBox_EnableDirectAccess(box, true)) << LastError(box);
        TarvBox_SetBeamToLevel(box, 2, 0.5);
        TarvBox_SetBeamToLevel(box, 2, 0.0);
        EXPECT_TRUE(TarvBox_EnableDirectAccess(box, false)) << LastError(box);
        EXPECT_EQ(TarvBox_SerialNumber(box), 4711U); // everything before it has been done
        EXPECT_EQ(logged, Texts{});
    }
};

TEST_F(BothFaces, DoTheSame) {
    Owned<TarvBox> box = Open();
    Work(box);
    TarvBox_Close(box, false);

    const SimulatorProgram simulator("simulator.record");
    box = Open(true);
    Work(box);
    TarvBox_Close(box, false);

    const std::vector<Step> onBoard = Recorded("board.record"), simulated = Recorded("simulator.record");
    EXPECT_EQ(
        std::ranges::count(onBoard, Event::Rotation, [](const Step& step) { return std::get<0>(step); }), 30);
    ASSERT_EQ(onBoard.size(), simulated.size());
    for (std::size_t i = 0; i < onBoard.size(); ++i) EXPECT_TRUE(onBoard[i] == simulated[i]) << i;
}

// ---- The board -----------------------------------------------------------------------------------

TEST_F(Box, RefusesTargetsThatTheDriveCannotReach) {
    FVconfiguration_config.advanceStepper.max_steps = 5000;
    const Owned<TarvBox> box = Open();
    Calibrate(box);
    TarvBox_SetAxialOffset(box, 100);
    constexpr double infinity = std::numeric_limits<double>::infinity();
    const std::pair<double, std::string> refused[] = {
        {4900.0, "axial position 5000 steps is too big (max 5000 steps)"},
        {1e12, "axial position 1000000000100 steps is too big (max 5000 steps)"},
        {infinity, "axial position 1000000000000000 steps is too big (max 5000 steps)"},
        {-200.0, "axial position -99 steps is too small (min 0 steps)"},
    };
    for (const auto& [position, reason] : refused) {
        EXPECT_FALSE(TarvBox_AxialMoveAbsolute(box, DriveSpeed::Normal, position));
        EXPECT_EQ(LastError(box), "axialMoveAbsolute() failed: " + reason);
    }
    EXPECT_FALSE(TarvBox_SkipToEngravingPosition(box, -200.0));
    EXPECT_EQ(LastError(box),
              "skipToEngravingPosition() failed: axial position -99 steps is too small (min 0 steps)");
    EXPECT_FALSE(TarvBox_AxialMove(box, DriveSpeed::Normal, 1e12));
    EXPECT_EQ(LastError(box), "axialMove() failed: 1000000000000 steps are too many");
    EXPECT_FALSE(TarvBox_AxialMove(box, DriveSpeed::Normal, std::numeric_limits<double>::quiet_NaN()));
    FVconfiguration_config.advanceStepSize = 0;
    EXPECT_FALSE(TarvBox_AxialMove(box, DriveSpeed::Normal, 5.0));
    FVconfiguration_config.advanceStepSize = 1;
    EXPECT_TRUE(TarvBox_AxialMoveAbsolute(box, DriveSpeed::Normal, 4899.0)) << LastError(box);
}

// The board's answers come late: a refused setting fails the next status read, which must not make a
// calibrated drive look uncalibrated.
TEST_F(Box, ReadsAStatusAgainWhenAnEarlierCommandFailed) {
    const Owned<TarvBox> box = Open();
    Calibrate(box);
    EXPECT_EQ(logged, Texts{});
    emulated_board_fault("refuse:0x600:1:0x8002");
    TarvBox_SetAxialSignalPolarities(box, 0);
    Stands(box);
    EXPECT_TRUE(advance.referenceComplete);
    EXPECT_EQ(logged.size(), 1U);
}

TEST_F(Box, FillsABufferAtTheSecondAttempt) {
    const Owned<TarvBox> box = Open();
    TarvEngraveParameters parameters;
    TarvBox_InitTarvEngraveParameters(parameters);
    parameters.numDrumPixels = 100;
    ASSERT_TRUE(TarvBox_PrepareEngraving(box, parameters));
    const std::vector<std::uint8_t> buffer(800);
    EXPECT_FALSE(TarvBox_FillNextBuffer(box, std::span(buffer).first(799), false));
    EXPECT_EQ(LastError(box), "fillNextBuffer() failed: The buffer is too short.");
    emulated_board_fault("short:data:1:16");
    EXPECT_TRUE(TarvBox_FillNextBuffer(box, buffer, false));
    EXPECT_EQ(logged, Texts{"TarvBox.FillNextBuffer() failed once but retry was successful"});
    emulated_board_fault("short:data:1:16");
    emulated_board_fault("short:data:2:16");
    EXPECT_FALSE(TarvBox_FillNextBuffer(box, buffer, false));
    EXPECT_TRUE(LastError(box).starts_with("fillNextBuffer() failed: ")) << LastError(box);
}

// The next stop of an engraving would put them out, without the server's knowledge.
TEST_F(Box, NoStopIsStillOwedWhenDirectBeamsGoOn) {
    const Owned<TarvBox> box = Open();
    emulated_board_fault("delay:0x308:1:700");
    EXPECT_FALSE(TarvBox_StopEngraving(box)); // the answer comes late
    Utility_Delay(300);
    emulated_board_fault("delay:0x605:1:100");
    EXPECT_TRUE(TarvBox_AxialMove(box, DriveSpeed::Normal, 10));
    EXPECT_TRUE(TarvBox_EnableDirectAccess(box, true)) << LastError(box);
    EXPECT_FALSE(TarvBox_HasStopFailed(box));
    TarvBox_LogDriveRefusals(box);
    EXPECT_EQ(logged, Texts{}) << "the move is made all the same";

    for (const char* fault : {"refuse:0x308:1:0x8004", "refuse:0x308:2:0x8004"}) emulated_board_fault(fault);
    EXPECT_FALSE(TarvBox_StopEngraving(box));
    EXPECT_FALSE(TarvBox_EnableDirectAccess(box, true));
    EXPECT_TRUE(TarvBox_HasStopFailed(box));
}

TEST_F(Box, OpensOnlyWhatIsThereAndWellConfigured) {
    Owned<FVmessage> message;
    EXPECT_FALSE(TarvBox_Open(true, "", "", message));
    EXPECT_FALSE(message);

    setenv("EMULATED_BOARD_DEVICES", "c2h_1", 1);
    emulated_board_restart();
    EXPECT_FALSE(TarvBox_Open(false, "", "", message));
    EXPECT_EQ(TextOf(message), "Cannot open TarvBox: Selected TarvBox device not found on PCI bus!");
    unsetenv("EMULATED_BOARD_DEVICES");
    emulated_board_restart();

    const std::pair<std::uint32_t FVstepperConfig::*, std::string> cases[] = {
        {&FVstepperConfig::max_steps, "maxSteps has to be greater than zero"},
        {&FVstepperConfig::active_time, "activeTime has to be greater than zero"},
        {&FVstepperConfig::max_inactive_time, "maxInactiveTime has to be greater than zero"},
        {&FVstepperConfig::max_steps_to_INI0, ""}};
    FVstepperConfig& stepper = FVconfiguration_config.focusStepper;
    for (const auto& [field, reason] : cases) {
        const std::uint32_t old = std::exchange(stepper.*field, 0);
        EXPECT_EQ(bool(TarvBox_Open(false, "", "", message)), reason.empty());
        EXPECT_EQ(TextOf(message), reason.empty() ? "" : "setFocusConfig() failed: " + reason);
        stepper.*field = old;
    }
    stepper.min_inactive_time = 1001;
    EXPECT_FALSE(TarvBox_Open(false, "", "", message));
    EXPECT_EQ(TextOf(message), "setFocusConfig() failed: minInactiveTime must not be greater than "
                               "maxInactiveTime (minInactiveTime=1001, maxInactiveTime=1000)");
}

TEST_F(Box, JudgesTheDrives) {
    TarvBoxStatus status;
    TarvBox_InitTarvBoxStatus(status);
    const auto judge = [&](bool advanceKnown, std::uint8_t advanceState, bool focusKnown,
                           std::uint8_t focusState) {
        status.advance.referenceComplete = advanceKnown;
        status.advance.axialState = advanceState;
        status.focus.referenceComplete = focusKnown;
        status.focus.focusState = focusState;
        Owned<FVmessage> message;
        const bool error = TarvBox_HasError(status, message);
        EXPECT_EQ(error, bool(message));
        return TextOf(message);
    };
    EXPECT_EQ(judge(false, 0, false, 0), "Advance error: not calibrated");
    EXPECT_EQ(judge(true, 13, true, 9),
              "Advance error: collision occurred (VINI0). New calibration required.");
    EXPECT_EQ(judge(true, 15, true, 0), "Advance error: error_illegal_mode");
    EXPECT_EQ(judge(true, 16, false, 0), "Focus error: not calibrated");
    EXPECT_EQ(judge(true, 10, true, 11),
              "Focus error: collision occurred (FINIMAX). New calibration required.");
    EXPECT_EQ(judge(true, 10, true, 7), "Focus error: error_bad_parameters");
    EXPECT_EQ(judge(true, 10, true, 13), "");
}

TEST_F(Box, ANullBoxAnswersNeutrally) {
    EXPECT_FALSE(TarvBox_StopEngraving(nullptr));
    EXPECT_FALSE(TarvBox_AxialMove(nullptr, DriveSpeed::Normal, 1));
    EXPECT_FALSE(TarvBox_AxialMoveAbsolute(nullptr, DriveSpeed::Normal, 1));
    EXPECT_FALSE(TarvBox_FillNextBuffer(nullptr, BytesIn(nullptr, 0), true));
    EXPECT_FALSE(TarvBox_SkipToEngravingPosition(nullptr, 1));
    EXPECT_FALSE(TarvBox_SetAxialConfig(nullptr, {}));
    EXPECT_TRUE(TarvBox_AllBuffersPlotted(nullptr));
    EXPECT_EQ(TarvBox_GetFreeBuffers(nullptr), 0U);
    TarvBox_SetBeamToLevel(nullptr, 0, 1);
    TarvBox_SignalEndOfDownloads(nullptr);
    TarvBox_LogError(nullptr, "x");
    EXPECT_FALSE(TarvBox_GetLastError(nullptr));
}

} // namespace

// The machine model itself, at times that the test chooses.

#include "machine/Machine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>

namespace {

constexpr Time revolution = 100'000'000; // at 600 rpm
constexpr std::uint32_t pixels = 10;
constexpr std::int64_t step = std::int64_t{1} << 32;

class MachineTest : public testing::Test {
protected:
    void switchOn(const MachineSettings& settings = {}) {
        std::filesystem::remove("record");
        MachineSettings recorded = settings;
        recorded.record = "record";
        machine_ = std::make_unique<Machine>(recorded);
        number_ = 0;
    }
    Result fill(bool blockDone = false) {
        if (machine_->usedEntries() < machine_->entries())
            std::fill_n(machine_->memory().data() + machine_->entryOffset(0), pixels * 8, ++number_);
        return machine_->registerEntry(blockDone);
    }
    std::vector<RecordedEvent> recorded(Event kind) {
        std::vector<RecordedEvent> events = ReadRecord("record");
        std::erase_if(events, [&](const RecordedEvent& event) { return event.kind != kind; });
        return events;
    }
    // Positions of the rotations burnt so far, each of which must hold what was filled in its place.
    std::vector<std::int64_t> positions() {
        std::vector<std::int64_t> positions;
        for (const RecordedEvent& rotation : recorded(Event::Rotation)) {
            const auto number = static_cast<std::uint8_t>(positions.size() + 1);
            EXPECT_EQ(rotation.data, std::vector<std::uint8_t>(pixels * 8, number));
            positions.push_back(rotation.values[0]);
        }
        return positions;
    }

    std::unique_ptr<Machine> machine_;
    std::uint8_t number_ = 0;
};

using Positions = std::vector<std::int64_t>;

TEST_F(MachineTest, SpiralFollowsTheAdvanceAndItsJumps) {
    MachineSettings settings;
    settings.buffers = 4;
    switchOn(settings);
    ASSERT_EQ(machine_->prepare({pixels, false, true, -(step * 5 / 2), 0}), Result::Success);
    machine_->skipTo(7000);
    machine_->skipTo(1000); // the later jump holds when nothing lies between
    for (int i = 0; i < 4; ++i) ASSERT_EQ(fill(), Result::Success);
    EXPECT_EQ(fill(), Result::BufferFull);
    machine_->start();
    machine_->advanceTo(4 * revolution); // the drive has to get there first, then the drum to its zero
    EXPECT_EQ(positions(), (Positions{1000, 998, 995}));
    machine_->skipTo(500);
    ASSERT_EQ(fill(), Result::Success);
    ASSERT_EQ(machine_->closeDownloads(), Result::Success);
    EXPECT_EQ(fill(), Result::IllegalPlotState);
    EXPECT_EQ(machine_->driveStatus(advanceDrive).state, 9); // spiral to 0
    machine_->advanceTo(100 * revolution);
    EXPECT_EQ(positions(), (Positions{1000, 998, 995, 993, 500}));
    EXPECT_EQ(machine_->plotState(), PlotState::Finished);
    EXPECT_EQ(machine_->plottedEntries(), 5U);
}

TEST_F(MachineTest, BlocksMoveOnlyWhenTheyAreDone) {
    switchOn();
    machine_->prepare({pixels, false, false, 8 * step, 0});
    machine_->skipTo(2000);
    for (const bool done : {false, true, false, true, true}) fill(done);
    machine_->start();
    machine_->closeDownloads();
    machine_->advanceTo(10 * revolution);
    EXPECT_EQ(positions(), (Positions{2000, 2000, 2008, 2008, 2016}));
    // The advance shows the mode until it is stopped, moved or prepared anew.
    EXPECT_EQ(machine_->driveStatus(advanceDrive).state, static_cast<int>(DriveState::BlockFromZero));
    machine_->prepare({pixels, false, false, 8 * step, 0});
    EXPECT_EQ(machine_->driveStatus(advanceDrive).state, static_cast<int>(DriveState::Idle));
}

TEST_F(MachineTest, RunsOutOfDataAtTheNextRevolution) {
    switchOn();
    machine_->prepare({pixels, false, true, step, 0});
    EXPECT_EQ(machine_->start(), Result::InsufficientData);
    fill();
    fill();
    machine_->start();
    machine_->advanceTo(2 * revolution - 1);
    EXPECT_EQ(machine_->plotState(), PlotState::Plotting);
    machine_->advanceTo(2 * revolution);
    EXPECT_EQ(machine_->plotState(), PlotState::Underrun);
    EXPECT_EQ(fill(), Result::Underrun);
    EXPECT_EQ(machine_->prepare({pixels, false, true, step, 0}), Result::IllegalPlotState);
    machine_->stop();
    EXPECT_EQ(machine_->prepare({pixels, false, true, step, 0}), Result::Success);
    EXPECT_EQ(positions().size(), 2);

    MachineSettings patient;
    patient.patient = true;
    patient.buffers = 4;
    switchOn(patient);
    machine_->prepare({pixels, false, true, step, 0});
    for (int i = 0; i < 4; ++i) fill();
    machine_->start();
    machine_->advanceTo(50 * revolution);
    EXPECT_EQ(machine_->usedEntries(), 2U);
    machine_->closeDownloads();
    machine_->advanceTo(60 * revolution);
    EXPECT_EQ(machine_->plotState(), PlotState::Finished);
}

TEST_F(MachineTest, PauseEndsTheRevolutionAndStopDoesNot) {
    switchOn();
    machine_->prepare({pixels, false, true, step, 0});
    for (int i = 0; i < 10; ++i) fill();
    machine_->start();
    machine_->advanceTo(revolution * 3 / 2);
    machine_->pause();
    EXPECT_FALSE(machine_->standsStill());
    machine_->advanceTo(revolution * 20);
    EXPECT_TRUE(machine_->standsStill());
    EXPECT_EQ(positions(), (Positions{2000, 2001}));
    // The operator moves the advance away; the engraving finds its place again.
    EXPECT_EQ(machine_->move(advanceDrive, -100, false), Result::Success);
    machine_->advanceTo(revolution * 21);
    machine_->resume();
    machine_->advanceTo(revolution * 23);
    EXPECT_EQ(positions(), (Positions{2000, 2001, 2002}));

    machine_->advanceTo(revolution * 47 / 2);
    machine_->stop();
    machine_->advanceTo(revolution * 50);
    const auto rotations = recorded(Event::Rotation);
    ASSERT_EQ(rotations.size(), 4);
    EXPECT_EQ(rotations[3].values[1], 2);
    EXPECT_EQ(rotations[3].data, std::vector<std::uint8_t>(pixels / 2 * 8, 4));
    EXPECT_EQ(recorded(Event::Stop).back().values[0], 1);
    EXPECT_EQ(machine_->driveStatus(advanceDrive).state, 0);
}

TEST_F(MachineTest, DrivesMoveStopAndCollide) {
    switchOn();
    for (const std::int64_t drive : {advanceDrive, focusDrive}) {
        machine_->configureDrive(drive, {100, 900, 400, 1, 5000, 50}); // 5 µs a step, 10 when slow
        const Time start = Time{1'000'000'000} * (1 + 10 * drive);
        machine_->advanceTo(start);
        ASSERT_EQ(machine_->reference(drive), Result::Success);
        EXPECT_EQ(machine_->driveStatus(drive).state, 1);
        EXPECT_EQ(machine_->move(drive, 1, false),
                  drive == focusDrive ? Result::FocusBusy : Result::AxialBusy);
        machine_->advanceTo(start + 10'500'000);
        EXPECT_TRUE(machine_->driveStatus(drive).referenced);
        EXPECT_EQ(machine_->driveStatus(drive).position, 0U);

        machine_->moveTo(drive, 1000, true);
        machine_->advanceTo(start + 12'500'000);
        machine_->halt(drive, true);
        machine_->advanceTo(start + 20'000'000);
        EXPECT_EQ(machine_->driveStatus(drive).position, 200U);
        machine_->move(drive, -201, false);
        machine_->advanceTo(start + 30'000'000);
        const DriveStatus status = machine_->driveStatus(drive);
        EXPECT_EQ(status.state, drive == focusDrive ? 9 : 13);
        EXPECT_TRUE(status.zeroSwitch);
        EXPECT_FALSE(status.referenced);
    }
    EXPECT_EQ(recorded(Event::Collision).size(), 2);
    EXPECT_EQ(recorded(Event::Halt)[0].values, (std::array<std::int64_t, 6>{advanceDrive, 200, 1}));
}

TEST_F(MachineTest, RecordGoesOnBehindItsLastWholeEvent) {
    switchOn();
    machine_->enterDirectAccess();
    EXPECT_EQ(machine_->setLevels({4095, 0, 0, 0, 0, 0, 0, 7}, false), Result::Success);
    machine_.reset();
    const auto whole = std::filesystem::file_size("record");
    std::ofstream("record", std::ios::app) << "LEVL\x10 torn";
    EXPECT_EQ(ReadRecord("record").size(), 3);
    MachineSettings settings;
    settings.record = "record";
    Machine next(settings);
    EXPECT_EQ(std::filesystem::file_size("record"), whole + sizeof(EventHeader));
    const auto events = ReadRecord("record");
    ASSERT_EQ(events.size(), 4);
    EXPECT_EQ(events[2].kind, Event::Levels);
    EXPECT_EQ(events[2].data,
              (std::vector<std::uint8_t>{0xFF, 0x0F, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7, 0}));
    EXPECT_EQ(events[3].kind, Event::Power);
    settings.record = "missing/record";
    EXPECT_THROW(Machine{settings}, std::runtime_error);
}

} // namespace

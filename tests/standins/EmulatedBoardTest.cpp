// The emulated board, spoken to as a driver does it: through the device files, register by register.

#include "EmulatedBoard.h"
#include "machine/Record.h"

#include <gtest/gtest.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

using Words = std::array<std::uint32_t, 4>;

struct Answer {
    std::uint32_t code, result, number;
    std::array<std::uint32_t, 6> data;
};

class Host {
public:
    Host()
        : in_(open("/dev/xdma0_c2h_0", O_RDWR | O_NONBLOCK)),
          out_(open("/dev/xdma0_h2c_0", O_RDWR | O_NONBLOCK)) {
        numbers_ = {send(false, 0x10A).data[0], send(true, 0x10A).data[0]};
    }
    ~Host() {
        close(in_);
        close(out_);
    }
    Host(const Host&) = delete;
    Host& operator=(const Host&) = delete;

    bool put(std::uint32_t address, const void* data, std::size_t size) {
        return lseek(out_, address, SEEK_SET) == address &&
               write(out_, data, size) == static_cast<ssize_t>(size);
    }
    Words get(std::uint32_t address) {
        Words words{};
        EXPECT_EQ(lseek(in_, address, SEEK_SET), address);
        EXPECT_EQ(read(in_, words.data(), sizeof words), static_cast<ssize_t>(sizeof words));
        return words;
    }

    void post(bool priority, std::uint32_t code, std::array<std::uint32_t, 6> arguments = {}) {
        const std::uint32_t base = priority ? 0x44A900E0 : 0x44A90000;
        const std::array<std::uint32_t, 8> command{code,         ++numbers_[priority], arguments[0],
                                                   arguments[1], arguments[2],         arguments[3],
                                                   arguments[4], arguments[5]};
        put(base + 0x10, &command[0], 16);
        put(base + 0x20, &command[4], 16);
        strobe(base + 0x30);
    }
    std::uint32_t waitingAnswers(bool priority) { return get(priority ? 0x44A90150 : 0x44A90070)[1]; }
    Answer take(bool priority) {
        const std::uint32_t base = priority ? 0x44A90150 : 0x44A90070;
        strobe(base + 0x60);
        const Words first = get(base + 0x40), second = get(base + 0x50);
        return {first[0] & 0xFFFF,
                first[0] >> 16,
                first[1],
                {first[2], first[3], second[0], second[1], second[2], second[3]}};
    }
    Answer send(bool priority, std::uint32_t code, std::array<std::uint32_t, 6> arguments = {}) {
        post(priority, code, arguments);
        while (waitingAnswers(priority) == 0) {
        }
        return take(priority);
    }
    std::uint32_t ask(std::uint32_t code, std::array<std::uint32_t, 6> arguments = {}) {
        const Answer answer = send(false, code, arguments);
        EXPECT_EQ(answer.code, code);
        EXPECT_EQ(answer.number, numbers_[0]);
        return answer.result;
    }
    void skipNumber() { ++numbers_[0]; }
    // Writes one revolution into the next entry and registers it.
    std::uint32_t fill(const std::vector<std::uint8_t>& data, bool blockDone = false) {
        const std::uint32_t address = send(false, 0x304).data[0];
        EXPECT_GE(address, 0x80000000U);
        EXPECT_TRUE(put(address, data.data(), data.size()));
        return ask(0x305, {address, 1, blockDone});
    }

private:
    void strobe(std::uint32_t address) {
        put(address, Words{1}.data(), 16);
        put(address, Words{0}.data(), 16);
    }

    int in_, out_;
    std::array<std::uint32_t, 2> numbers_{};
};

constexpr std::uint32_t success = 3;

std::vector<std::uint8_t> Revolution(int number, std::size_t pixels = 100) {
    std::vector<std::uint8_t> data(pixels * 8);
    for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<std::uint8_t>(i * 7 + number);
    return data;
}

void SwitchOn(const char* speed, const char* faults = "") {
    setenv("EMULATED_BOARD_RECORD", "record", 1);
    setenv("EMULATED_BOARD_SPEED", speed, 1);
    setenv("EMULATED_BOARD_FAULTS", faults, 1);
    unlink("record");
    emulated_board_restart();
}

std::vector<RecordedEvent> Recorded(Event kind) {
    std::vector<RecordedEvent> events = ReadRecord("record");
    std::erase_if(events, [&](const RecordedEvent& event) { return event.kind != kind; });
    return events;
}

TEST(EmulatedBoard, OnlyItsOwnFilesAreTakenOver) {
    struct stat status;
    EXPECT_EQ(stat("/dev/xdma0_c2h_0", &status), 0);
    EXPECT_EQ(stat("/dev/xdma0_c2h_1", &status), -1);
    EXPECT_EQ(errno, ENOENT);
    SwitchOn("fast"); // no speed, so no board
    EXPECT_EQ(stat("/dev/xdma0_c2h_0", &status), -1);
    SwitchOn("1");
    EXPECT_EQ(stat("/dev/xdma0_c2h_0", &status), 0);

    const int file = open("plain", O_RDWR | O_CREAT | O_TRUNC, 0600);
    ASSERT_GE(file, 0);
    EXPECT_EQ(write(file, "abc", 3), 3);
    EXPECT_EQ(lseek(file, 1, SEEK_SET), 1);
    char text[8];
    EXPECT_EQ(read(file, text, sizeof text), 2);
    EXPECT_EQ(text[0], 'b');
    close(file);
    EXPECT_EQ(stat("plain", &status), 0);
    EXPECT_EQ(status.st_size, 3);
}

TEST(EmulatedBoard, RecordsWhatWasFilled) {
    SwitchOn("100");
    Host host;
    ASSERT_EQ(host.ask(0x302, {0xFF, 100, 2, 3, 0x80000000}), success); // spiral, 3.5 steps
    ASSERT_EQ(host.ask(0x30E, {5000}), success);
    for (int i = 0; i < 10; ++i) ASSERT_EQ(host.fill(Revolution(i)), success);
    ASSERT_EQ(host.ask(0x306), success);
    ASSERT_EQ(host.ask(0x307), success);
    while (host.send(false, 0x303).data[0] > 0) {
    }
    const auto jumps = Recorded(Event::Jump);
    ASSERT_EQ(jumps.size(), 1);
    EXPECT_EQ(jumps[0].values[1], 5000);
    const auto rotations = Recorded(Event::Rotation);
    ASSERT_EQ(rotations.size(), 10);
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(rotations[i].values[0], 5000 + (7 * i + 1) / 2);
        EXPECT_EQ(rotations[i].data, Revolution(i)) << i;
    }
}

TEST(EmulatedBoard, KeepsTheOrderOfItsCommands) {
    SwitchOn("1", "delay:0x303:1:200");
    Host host;
    host.skipNumber();
    EXPECT_EQ(host.ask(0x102), 0x8008U);
    EXPECT_EQ(host.ask(0x102), success);
    EXPECT_EQ(host.ask(0x7777), 0x8000U);
    ASSERT_EQ(host.ask(0x302, {0xFF, 100}), success);
    EXPECT_EQ(host.ask(0x305, {0x80000000, 1}), 0x9001U);

    // A stop overtakes what waits, and what waits is not carried out any more.
    host.post(false, 0x303);
    host.post(false, 0x506, {123});
    EXPECT_EQ(host.waitingAnswers(false), 0U);
    EXPECT_EQ(host.send(true, 0x308).result, success);
    EXPECT_EQ(host.take(false).result, 0x8005U);
    EXPECT_EQ(host.take(false).result, 0x8005U);
    EXPECT_EQ(host.ask(0x102), success);
    EXPECT_TRUE(Recorded(Event::Move).empty());

    std::array<EmulatedBoardCommand, 20> commands;
    const std::size_t count = emulated_board_commands(commands.data(), commands.size());
    ASSERT_GT(count, 4U);
    EXPECT_EQ(commands[5].code, 0x302U);
    EXPECT_EQ(commands[5].arguments[1], 100U);
    EXPECT_EQ(commands[6].result, 0x9001U);
}

TEST(EmulatedBoard, IsLateWithAllCommandsAtOnce) {
    setenv("EMULATED_BOARD_LATE", "1", 1);
    SwitchOn("1");
    Host host;
    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < 60; ++i) host.post(false, 0x102);
    while (host.waitingAnswers(false) < 60) {
    }
    const std::chrono::duration<double, std::milli> passed = std::chrono::steady_clock::now() - begin;
    EXPECT_GT(passed.count(), 10);
    EXPECT_LT(passed.count(), 300); // one after the other they would take twice as long
}

volatile std::sig_atomic_t signals = 0;

TEST(EmulatedBoard, ShowsTheFaultsItIsAskedFor) {
    SwitchOn("1");
    Host host;
    EXPECT_FALSE(emulated_board_fault("refuse:0x102:0:1"));
    EXPECT_FALSE(emulated_board_fault("refuse:0x102:1"));
    EXPECT_FALSE(emulated_board_fault("short:0x102:1:1"));

    ASSERT_TRUE(emulated_board_fault("refuse:0x102:*2:0x8006"));
    for (const std::uint32_t result : {3U, 0x8006U, 3U, 0x8006U}) EXPECT_EQ(host.ask(0x102), result);
    ASSERT_TRUE(emulated_board_fault("answer:0x109:1:0x200000007"));
    EXPECT_EQ(host.send(false, 0x109).data[2], 7U);
    ASSERT_TRUE(emulated_board_fault("full:0x109:1:50"));
    host.send(false, 0x109);
    EXPECT_EQ(host.get(0x44A90000)[2], 0U);
    std::this_thread::sleep_for(std::chrono::milliseconds(51));
    EXPECT_GT(host.get(0x44A90000)[2], 0U);

    const std::array<std::uint8_t, 64> data{};
    ASSERT_TRUE(emulated_board_fault("short:data:2:32"));
    EXPECT_TRUE(host.put(0xA0000000, data.data(), data.size()));
    EXPECT_FALSE(host.put(0xA0000000, data.data(), data.size()));
    EXPECT_TRUE(host.put(0xA0000000, data.data(), data.size()));
    EXPECT_FALSE(host.put(0xA0000000, data.data(), 63)) << "the bus moves blocks of 16 bytes";

    // A signal interrupts a transfer, unless it is blocked.
    std::signal(SIGUSR1, [](int) { signals = signals + 1; });
    ASSERT_TRUE(emulated_board_fault(("signal:write:*1:" + std::to_string(SIGUSR1)).c_str()));
    EXPECT_FALSE(host.put(0xA0000000, data.data(), data.size()));
    EXPECT_EQ(errno, EINTR);
    sigset_t blocked;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGUSR1);
    sigprocmask(SIG_BLOCK, &blocked, nullptr);
    EXPECT_TRUE(host.put(0xA0000000, data.data(), data.size()));
    EXPECT_EQ(signals, 1);
    sigprocmask(SIG_UNBLOCK, &blocked, nullptr);
    EXPECT_EQ(signals, 2);
}

TEST(EmulatedBoard, StepsTheWallClockOnly) {
    SwitchOn("1", "clock:0x102:1:-3600");
    Host host;
    const auto wall = std::chrono::system_clock::now();
    const auto steady = std::chrono::steady_clock::now();
    host.ask(0x102);
    EXPECT_LT(std::chrono::system_clock::now(), wall - std::chrono::minutes(59));
    EXPECT_GE(std::chrono::steady_clock::now(), steady);
}

} // namespace

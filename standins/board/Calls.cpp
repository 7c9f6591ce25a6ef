// The calls of the C library that this library takes over. For the board's device files they are
// answered by the board; everything else goes on to the kernel.
#include "board/Board.h"

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <string_view>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>
#include <utility>

#define TAKEN_OVER extern "C" __attribute__((visibility("default")))

namespace {

constexpr std::string_view devicePrefix = "/dev/xdma0_";
constexpr int largestDescriptor = 4096;

// Position of each of the board's descriptors; other descriptors have -1 (stored as 0, by adding 1).
std::atomic<std::int64_t> positions[largestDescriptor];

// Lives until the process is gone: other parts may use the board while they are torn down.
Board* board;
bool noBoard; // its settings are wrong
std::atomic<std::int64_t> clockOffset;

// The C library's clock, which needs no system call. Looked up when there is a board: a sanitizer reads
// the clock before anything can be looked up.
using ClockFunction = int (*)(clockid_t, struct timespec*);
std::atomic<ClockFunction> nextClock;

const char* Setting(const char* name) {
    const char* value = std::getenv((std::string("EMULATED_BOARD_") + name).c_str());
    return value == nullptr ? "" : value;
}

bool AddFaults(std::string_view list) {
    while (!list.empty()) {
        const std::size_t end = std::min(list.find(' '), list.size());
        if (end > 0) {
            const auto fault = Fault::parse(list.substr(0, end));
            if (!fault) return false;
            board->add(*fault);
        }
        list.remove_prefix(std::min(end + 1, list.size()));
    }
    return true;
}

// The board, switched on at its first use. Null when its settings are wrong: then there is no board.
Board* TheBoard() {
    if (board != nullptr || noBoard) return board;
    nextClock = reinterpret_cast<ClockFunction>(dlsym(RTLD_NEXT, "clock_gettime"));
    MachineSettings settings;
    std::string problem;
    constexpr const char* names[][2] = {{"RECORD", "record"},
                                        {"SPEED", "speed"},
                                        {"RPM", "rpm"},
                                        {"BUFFERS", "buffers"},
                                        {"PATIENT", "patient"}};
    for (const auto& [variable, name] : names)
        if (const char* value = Setting(variable); *value != 0 && problem.empty())
            problem = settings.set(name, value);
    try {
        if (problem.empty()) {
            board = new Board(settings);
            if (!AddFaults(Setting("FAULTS"))) problem = "EMULATED_BOARD_FAULTS cannot be read";
            if (const char* seed = Setting("LATE"); *seed != 0)
                board->takeTime(static_cast<std::uint32_t>(std::atoi(seed)));
        }
    } catch (const std::exception& error) {
        problem = error.what();
    }
    if (!problem.empty()) {
        std::fprintf(stderr, "emulated board: %s\n", problem.c_str());
        delete std::exchange(board, nullptr);
        noBoard = true;
    }
    return board;
}

enum class Device { None, Missing, Locked, Present };

Device DeviceAt(const char* path) {
    std::string_view name = path == nullptr ? "" : path;
    if (!name.starts_with(devicePrefix)) return Device::None;
    name.remove_prefix(devicePrefix.size());
    std::string_view existing = Setting("DEVICES");
    if (existing.empty()) existing = "c2h_0 h2c_0";
    while (!existing.empty()) {
        const std::size_t end = std::min(existing.find(' '), existing.size());
        std::string_view device = existing.substr(0, end);
        existing.remove_prefix(std::min(end + 1, existing.size()));
        const bool locked = device.ends_with('!');
        device.remove_suffix(locked ? 1 : 0);
        if (device == name)
            return TheBoard() == nullptr ? Device::Missing : locked ? Device::Locked : Device::Present;
    }
    return Device::Missing;
}

bool IsBoard(int file) {
    return file >= 0 && file < largestDescriptor && positions[file].load(std::memory_order_relaxed) != 0;
}

int OpenFile(const char* path, int flags, mode_t mode) {
    const Device device = DeviceAt(path);
    if (device == Device::None) return static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
    if (device != Device::Present) {
        errno = device == Device::Locked ? EACCES : ENOENT;
        return -1;
    }
    const auto file = static_cast<int>(syscall(SYS_openat, AT_FDCWD, "/dev/null", O_RDWR | O_CLOEXEC, 0));
    if (file >= largestDescriptor) {
        syscall(SYS_close, file);
        errno = EMFILE;
        return -1;
    }
    if (file >= 0) positions[file] = 1;
    return file;
}

int StatFile(const char* path, struct stat* status) {
    const Device device = DeviceAt(path);
    if (device == Device::Missing) {
        errno = ENOENT;
        return -1;
    }
    return static_cast<int>(
        syscall(SYS_newfstatat, AT_FDCWD, device == Device::None ? path : "/dev/null", status, 0));
}

off_t SeekFile(int file, off_t offset, int origin) {
    if (!IsBoard(file)) return syscall(SYS_lseek, file, offset, origin);
    const std::int64_t position = (origin == SEEK_CUR ? positions[file] - 1 : 0) + offset;
    if (origin == SEEK_END || position < 0) {
        errno = EINVAL;
        return -1;
    }
    positions[file] = position + 1;
    return position;
}

ssize_t ReadFile(int file, void* data, std::size_t size) {
    if (!IsBoard(file)) return syscall(SYS_read, file, data, size);
    return board->read(static_cast<std::uint64_t>(positions[file] - 1), data, size);
}

mode_t ModeOf(int flags, va_list arguments) {
    return (flags & (O_CREAT | O_TMPFILE)) != 0 ? va_arg(arguments, mode_t) : 0;
}

} // namespace

TAKEN_OVER int open(const char* path, int flags, ...) {
    va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = ModeOf(flags, arguments);
    va_end(arguments);
    return OpenFile(path, flags, mode);
}

TAKEN_OVER int open64(const char* path, int flags, ...) {
    va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = ModeOf(flags, arguments);
    va_end(arguments);
    return OpenFile(path, flags, mode);
}

TAKEN_OVER int __open_2(const char* path, int flags) {
    return OpenFile(path, flags, 0);
}
TAKEN_OVER int __open64_2(const char* path, int flags) {
    return OpenFile(path, flags, 0);
}

TAKEN_OVER int stat(const char* path, struct stat* status) noexcept {
    return StatFile(path, status);
}
TAKEN_OVER int stat64(const char* path, struct stat64* status) noexcept {
    return StatFile(path, reinterpret_cast<struct stat*>(status));
}

TAKEN_OVER off_t lseek(int file, off_t offset, int origin) noexcept {
    return SeekFile(file, offset, origin);
}
TAKEN_OVER off64_t lseek64(int file, off64_t offset, int origin) noexcept {
    return SeekFile(file, offset, origin);
}

TAKEN_OVER ssize_t read(int file, void* data, std::size_t size) {
    return ReadFile(file, data, size);
}
TAKEN_OVER ssize_t __read_chk(int file, void* data, std::size_t size, std::size_t capacity) {
    if (size > capacity) std::abort();
    return ReadFile(file, data, size);
}

TAKEN_OVER ssize_t write(int file, const void* data, std::size_t size) {
    if (!IsBoard(file)) return syscall(SYS_write, file, data, size);
    const ssize_t moved = board->write(static_cast<std::uint64_t>(positions[file] - 1), data, size);
    clockOffset = board->clockOffset();
    return moved;
}

TAKEN_OVER int close(int file) {
    if (IsBoard(file)) positions[file] = 0;
    return static_cast<int>(syscall(SYS_close, file));
}

// The clock that can be stepped, under both names.
TAKEN_OVER int clock_gettime(clockid_t clock, struct timespec* time) noexcept {
    const ClockFunction next = nextClock.load(std::memory_order_relaxed);
    const int result =
        next != nullptr ? next(clock, time) : static_cast<int>(syscall(SYS_clock_gettime, clock, time));
    if (result == 0 && clock == CLOCK_REALTIME) time->tv_sec += clockOffset.load(std::memory_order_relaxed);
    return result;
}

TAKEN_OVER int gettimeofday(struct timeval* time, void*) noexcept {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    *time = {now.tv_sec, now.tv_nsec / 1000};
    return 0;
}

TAKEN_OVER void emulated_board_restart() {
    delete std::exchange(board, nullptr);
    clockOffset = 0;
    noBoard = false;
    TheBoard();
}

TAKEN_OVER int emulated_board_fault(const char* text) {
    const auto fault = Fault::parse(text);
    if (!fault || TheBoard() == nullptr) return 0;
    board->add(*fault);
    return 1;
}

TAKEN_OVER void emulated_board_release(int priority) {
    if (TheBoard() != nullptr) board->release(priority != 0);
}

TAKEN_OVER std::size_t emulated_board_commands(EmulatedBoardCommand* commands, std::size_t capacity) {
    return TheBoard() == nullptr ? 0 : board->takeCommands(commands, capacity);
}

TAKEN_OVER std::uint64_t emulated_board_transfers(std::size_t size) {
    return TheBoard() == nullptr ? 0 : board->countTransfers(size);
}

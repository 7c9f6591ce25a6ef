#include "engravers/hell/HellDevice.h"

#include "base/numbers/BConvert.h"
#include "engravers/EngraverFiles.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <limits>
#include <unistd.h>
#include <utility>

namespace hell {

constinit std::array<std::string_view, 2> deviceTables = {"/customer/cc_config.rc",
                                                          "/yoltlib/env/cc_config.rc"};

namespace {

constexpr std::int64_t warmUpBlocks = 40;
constexpr auto blockBytes = static_cast<std::int64_t>(blockSize);

bool TakeField(std::string_view& line, std::string_view& field) {
    const std::size_t end = line.find(':');
    if (end == line.npos || end == 0) return false;
    field = line.substr(0, end);
    line.remove_prefix(end + 1);
    return true;
}

// The bytes that were moved: fewer at the device's end, and after a failure.
std::size_t Transfer(auto call, int descriptor, std::byte* bytes, std::size_t count, std::int64_t position) {
    std::size_t done = 0;
    while (done < count) {
        const ssize_t some =
            call(descriptor, bytes + done, count - done, position + static_cast<std::int64_t>(done));
        if (some < 0 && errno == EINTR) continue;
        if (some <= 0) break;
        done += static_cast<std::size_t>(some);
    }
    return done;
}

void Forget(DeviceFile& device) {
    device.held = -1;
    device.valid.reset();
    device.changed.reset();
}

// Gets the sectors that the block lacks. The last block of a device may have fewer than all.
void Complete(DeviceFile& device) {
    if (device.valid.all()) return;
    std::array<std::byte, blockSize> scratch;
    const std::size_t sectors =
        Transfer(pread, device.descriptor, scratch.data(), blockSize, device.held * blockBytes) / sectorSize;
    for (std::size_t i = 0; i < blockSectors; ++i) {
        if (i < sectors && !device.valid[i])
            std::memcpy(&device.block[i * sectorSize], &scratch[i * sectorSize], sectorSize);
        device.valid[i] = i < sectors;
    }
}

bool WriteBack(DeviceFile& device) {
    if (device.changed.none()) return true;
    Complete(device);
    const std::size_t size = device.valid.count() * sectorSize;
    if ((device.changed & ~device.valid).none() &&
        Transfer(pwrite, device.descriptor, device.block.data(), size, device.held * blockBytes) == size) {
        device.changed.reset();
        return true;
    }
    Forget(device); // so that the other blocks can still be reached, to undo things
    ++device.losses;
    return false;
}

// What lies at the position in one block, which is then the one held.
struct Piece {
    std::span<std::byte> bytes;
    std::bitset<blockSectors> sectors;
};

bool NextPiece(DeviceFile& device, std::size_t count, Piece& piece) {
    if (const std::int64_t block = device.position / blockBytes; block != device.held) {
        if (!WriteBack(device)) return false;
        Forget(device);
        device.held = block;
    }
    const auto offset = static_cast<std::size_t>(device.position % blockBytes);
    piece.bytes = std::span(device.block).subspan(offset, std::min(count, blockSize - offset));
    const std::size_t first = offset / sectorSize, last = (offset + piece.bytes.size() - 1) / sectorSize;
    piece.sectors = ((2ull << (last - first)) - 1) << first;
    return true;
}

bool Load(DeviceFile& device, const Piece& piece) {
    const auto there = [&] { return (piece.sectors & ~device.valid).none(); };
    if (there()) return true;
    Complete(device);
    return there();
}

// Some raw devices don't tell their end; they refuse the write later.
bool Reaches(const DeviceFile& device, std::int64_t position) {
    const std::int64_t end = lseek(device.descriptor, 0, SEEK_END);
    return end <= 0 || position <= end;
}

} // namespace

int GetDeviceInfo(std::string_view name, DeviceInfo& info) {
    std::vector<std::string> lines;
    if (std::ranges::none_of(deviceTables, [&](auto path) { return EngraverFiles_ReadLines(path, lines); }))
        return noDeviceTable;
    for (std::string_view line : lines) {
        if (line.substr(0, line.find(':')) != name) continue;
        std::string_view first, path, number;
        if (!TakeField(line, first) || !TakeField(line, path) || !TakeField(line, number) || line.empty())
            break;
        info = {std::string(name), std::string(path)};
        BConvert_StrToInt(number, info.number);
        if (std::int32_t cylinders; BConvert_StrToInt(line, cylinders) && line.starts_with(':'))
            info.cylinders = cylinders;
        return 0;
    }
    return noDeviceLine;
}

int GetDeviceData(std::string_view name, DeviceFile& device) {
    return GetDeviceInfo(name, device.info);
}

int OpenDevice(DeviceFile& device) {
    return myopen(device, device.info.path, O_RDWR) == 0 ? 0 : myopen(device, device.info.path, O_RDONLY);
}

int CloseDevice(DeviceFile& device) {
    return myclose(device);
}

int myopen(DeviceFile& device, const std::string& path, int flags) {
    device.descriptor = open(path.c_str(), flags | O_CLOEXEC);
    if (device.descriptor < 0) return failed;
    device.writable = (flags & O_ACCMODE) != O_RDONLY;
    const auto touch = [&](std::int64_t block) {
        Transfer(pread, device.descriptor, device.block.data(), blockSize, block * blockBytes);
    };
    if (std::exchange(device.warmUp, false)) {
        for (std::int64_t block = warmUpBlocks - 1; block >= 0; --block) touch(block);
    } else {
        touch(device.position / blockBytes);
    }
    Forget(device);
    device.position = 0;
    device.losses = 0;
    return 0;
}

std::int64_t mylseek(DeviceFile& device, std::int64_t position) {
    return device.position = std::max<std::int64_t>(position, 0);
}

std::int64_t myread(DeviceFile& device, BytesOut bytes) {
    Piece piece;
    for (std::size_t done = 0; done < bytes.size(); done += piece.bytes.size()) {
        if (!NextPiece(device, bytes.size() - done, piece) || !Load(device, piece)) return blockUnreadable;
        std::memcpy(&bytes[done], piece.bytes.data(), piece.bytes.size());
        device.position += std::ssize(piece.bytes);
    }
    return std::ssize(bytes);
}

std::int64_t mywrite(DeviceFile& device, BytesIn bytes) {
    if (!device.writable || !Reaches(device, device.position + std::ssize(bytes))) return blockUnwritable;
    Piece piece;
    for (std::size_t done = 0; done < bytes.size(); done += piece.bytes.size()) {
        if (!NextPiece(device, bytes.size() - done, piece)) return blockUnwritable;
        const bool whole = (static_cast<std::size_t>(device.position) | piece.bytes.size()) % sectorSize == 0;
        if (!whole && !Load(device, piece)) return blockUnwritable;
        std::memcpy(piece.bytes.data(), &bytes[done], piece.bytes.size());
        device.valid |= piece.sectors;
        device.changed |= piece.sectors;
        device.position += std::ssize(piece.bytes);
    }
    return std::ssize(bytes);
}

int myflush(DeviceFile& device) {
    return WriteBack(device) && device.losses == 0 ? 0 : failed;
}

int myclose(DeviceFile& device) {
    const int flushed = myflush(device);
    device.warmUp = true;
    return close(std::exchange(device.descriptor, -1)) == 0 ? flushed : failed;
}

int ReadSec(DeviceFile& device, std::int64_t sector, BytesOut bytes) {
    mylseek(device, sector * std::int64_t{sectorSize});
    return myread(device, bytes) < 0 ? failed : 0;
}

int WriteSec(DeviceFile& device, std::int64_t sector, BytesIn bytes) {
    mylseek(device, sector * std::int64_t{sectorSize});
    return mywrite(device, bytes) < 0 ? failed : 0;
}

std::int32_t CheckDeviceSize(int descriptor) {
    if (lseek(descriptor, 0, SEEK_SET) < 0) return failed;
    std::array<std::byte, 1024> probe;
    std::int64_t position = 1 << 30;
    for (std::int64_t step = position / 2; step >= std::ssize(probe) / 2; step /= 2)
        position += Transfer(pread, descriptor, probe.data(), probe.size(), position) > 0 ? step : -step;
    return static_cast<std::int32_t>(position / 1024 + 1);
}

std::int32_t QueryDeviceSize(std::string_view name) {
    DeviceFile device;
    if (GetDeviceData(name, device) != 0 || OpenDevice(device) != 0) return failed;
    const std::int32_t size = CheckDeviceSize(device.descriptor);
    return CloseDevice(device) == 0 ? size : failed;
}

} // namespace hell

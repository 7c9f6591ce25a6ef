// The raw devices of Hell shuttle disks: their table, the cache through which all bytes go, and their size.
//
// Like the store above it, this answers 0 or a count for success, a negative code for failure, and raises
// nothing.
#pragma once

#include "base/Bytes.h"

#include <array>
#include <bitset>
#include <cstdint>
#include <string>
#include <string_view>

namespace hell {

inline constexpr std::size_t sectorSize = 512;
inline constexpr std::size_t blockSectors = 52, blockSize = blockSectors * sectorSize;

inline constexpr int failed = -1, blockUnreadable = -81, blockUnwritable = -90;
inline constexpr int noDeviceTable = -3047, noDeviceLine = -3048;

// The first that can be read holds. A line is "name:path:number:cylinders:".
extern std::array<std::string_view, 2> deviceTables;

struct DeviceInfo {
    std::string name, path;
    std::int32_t number = 0, cylinders = 765;
    std::uint16_t jobCount = 40, elementCount = 400; // for formatting
};

struct DeviceFile {
    DeviceInfo info;
    int descriptor = -1;
    bool writable = false;
    bool warmUp = true;
    std::uint32_t losses = 0; // blocks that could not be written back; every flush fails from then on
    std::int64_t position = 0;

    std::array<std::byte, blockSize> block;
    std::int64_t held = -1;                   // the block's number
    std::bitset<blockSectors> valid, changed; // its sectors
};

int GetDeviceInfo(std::string_view name, DeviceInfo& info);
int GetDeviceData(std::string_view name, DeviceFile& device);

int OpenDevice(DeviceFile& device); // only for reading, if it must be
int CloseDevice(DeviceFile& device);

int myopen(DeviceFile& device, const std::string& path, int flags);
std::int64_t mylseek(DeviceFile& device, std::int64_t position);
std::int64_t myread(DeviceFile& device, BytesOut bytes);
std::int64_t mywrite(DeviceFile& device, BytesIn bytes); // a file that stands for a disk never grows
int myflush(DeviceFile& device);
int myclose(DeviceFile& device);

// Any number of bytes from the start of a sector on.
int ReadSec(DeviceFile& device, std::int64_t sector, BytesOut bytes);
int WriteSec(DeviceFile& device, std::int64_t sector, BytesIn bytes);

// KiB, up to 2 GiB.
std::int32_t CheckDeviceSize(int descriptor);
std::int32_t QueryDeviceSize(std::string_view name);

} // namespace hell

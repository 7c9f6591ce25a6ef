// Sparse files as Hell shuttle disks.
#pragma once

#include "engravers/hell/HellStore.h"

#include <filesystem>
#include <fstream>
#include <string>

// Enters it in a table of the test's own. The size is in KiB.
inline void MakeHellDevice(const std::string& name, const std::string& path, std::int64_t size) {
    hell::deviceTables = {"no table", "cc_config.rc"};
    std::ofstream("cc_config.rc", std::ios::app) << name << ':' << path << ":1:x\n";
    std::ofstream(path).flush();
    std::filesystem::resize_file(path, size * 1024);
}

// Device 0, formatted, in the file "disk".
inline bool MakeHellDisk(std::int64_t size = 40000) {
    MakeHellDevice("PLSK", "disk", size);
    return hell::InitDsk("PLSK", "LABEL", 0, 0) == 0;
}

inline std::string PeekDisk(std::int64_t position, std::size_t count, const char* path = "disk") {
    std::string bytes(count, '\0');
    std::ifstream(path, std::ios::binary).seekg(position).read(bytes.data(), std::ssize(bytes));
    return bytes;
}

inline void PokeDisk(std::int64_t position, const std::string& bytes) {
    std::fstream("disk", std::ios::binary | std::ios::in | std::ios::out).seekp(position) << bytes;
}

inline std::string DiskWords(std::initializer_list<int> words) {
    std::string bytes;
    for (const int word : words) bytes += {char(word), char(word >> 8)};
    return bytes;
}

// Positions on a disk with the usual counts.
constexpr std::int64_t JobAt(int slot) {
    return (7 + slot) * 512;
}
constexpr std::int64_t EntryAt(int index) {
    return 47 * 512 + index * 128;
}
constexpr std::int64_t ClusterAt(int dataCluster) {
    return std::int64_t{10 + dataCluster} * 32 * 512;
}

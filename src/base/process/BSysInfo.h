// What the host system says about itself: file systems, mounts, names and memory.
#pragma once

#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct FSInfo {
    std::string name; // the entry as it was read
    std::string path;
    std::uint32_t nameLimit = 255;
    std::uint32_t pathLimit = 1024;
    double blockSize = 0;
    double total = 0; // in units of 512 bytes
    double available = 0;
    bool valid = false;
};
void BSysInfo_StatFS(FSInfo& info); // of its path
void BSysInfo_GetFSInfo(std::vector<FSInfo>& list);
std::vector<FSInfo> BSysInfo_GetMntInfo(); // of the paths in the site's file "mnttab", sorted
void BSysInfo_DestroyMntInfo(std::vector<FSInfo>& list);

struct MountEntry {
    std::string device;
    std::string mountPoint;
    std::string type;
};
std::vector<MountEntry> BSysInfo_LoadMountList();
const std::vector<MountEntry>& BSysInfo_GetMountList(); // read again when the table has changed
const MountEntry* BSysInfo_FindMount(const std::vector<MountEntry>& list, std::string_view path);
bool BSysInfo_OnNetworkVolume(std::string_view path);

struct HostNames {
    std::string system;
    std::string node;
    std::string release;
    std::string version;
    std::string machine;
};
void BSysInfo_UName(HostNames& names);
void BSysInfo_AssignStrPtr(const char* text, TextOut target);
std::size_t BSysInfo_PIDSize(); // bytes of a process id in old file formats
std::size_t BSysInfo_PageSize();
std::size_t BSysInfo_EnvSize();
std::size_t BSysInfo_MaxEnvSize();

struct MemInfo { // in KiB
    std::int64_t total = 0;
    std::int64_t free = 0;
    std::int64_t buffers = 0;
    std::int64_t cached = 0;
    std::int64_t swapTotal = 0;
    std::int64_t swapFree = 0;
};
void BSysInfo_InitMemInfo(MemInfo& info);
bool BSysInfo_GetMemInfo(MemInfo& info); // FALSE when the system doesn't tell

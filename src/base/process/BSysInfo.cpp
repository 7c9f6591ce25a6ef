#include "base/process/BSysInfo.h"

#include "base/Owned.h"
#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/UCommon.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <cstring>
#include <mntent.h>
#include <sys/statvfs.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace {

constexpr char mountTable[] = "/etc/mtab";

struct Mounts {
    std::vector<MountEntry> list;
    std::int64_t modified = 0;
    std::int64_t size = 0;
};
constinit Lasting<Mounts> mounts;

std::uint32_t Limit(const std::string& path, int name, std::uint32_t otherwise) {
    const long limit = pathconf(path.c_str(), name);
    return limit > 0 ? static_cast<std::uint32_t>(limit) : otherwise;
}

} // namespace

void BSysInfo_StatFS(FSInfo& info) {
    struct statvfs system = {};
    info.valid = statvfs(info.path.c_str(), &system) == 0;
    const double units = static_cast<double>(system.f_frsize) / 512;
    info.blockSize = static_cast<double>(system.f_frsize);
    info.total = static_cast<double>(system.f_blocks) * units;
    info.available = static_cast<double>(system.f_bavail) * units;
    info.nameLimit = Limit(info.path, _PC_NAME_MAX, 255);
    info.pathLimit = Limit(info.path, _PC_PATH_MAX, 1024);
}

void BSysInfo_GetFSInfo(std::vector<FSInfo>& list) {
    for (FSInfo& info : list) BSysInfo_StatFS(info);
}

std::vector<FSInfo> BSysInfo_GetMntInfo() {
    std::vector<FSInfo> list;
    ErrorLevel level;
    const BFileIO_Guard file(
        BFileIO_Open(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "mnttab"), FileAccessMode::Read));
    if (!file) return list;
    for (std::string line; BOutIn_ReadString(file, line) || !line.empty();) {
        if (line.empty()) break;
        list.push_back({.name = line, .path = line});
    }
    std::stable_sort(list.begin(), list.end(),
                     [](const FSInfo& a, const FSInfo& b) { return a.path < b.path; });
    BSysInfo_GetFSInfo(list);
    return list;
}

void BSysInfo_DestroyMntInfo(std::vector<FSInfo>& list) {
    list.clear();
}

std::vector<MountEntry> BSysInfo_LoadMountList() {
    std::vector<MountEntry> list;
    std::FILE* table = setmntent(mountTable, "r");
    if (!table) return list;
    while (const mntent* entry = getmntent(table)) {
        list.push_back({entry->mnt_fsname, entry->mnt_dir, entry->mnt_type});
    }
    endmntent(table);
    return list;
}

const std::vector<MountEntry>& BSysInfo_GetMountList() {
    DirEntry entry;
    {
        ErrorLevel level;
        DirAcces_FileStatN(mountTable, entry);
        if (level.Catch()) entry.modifyTime = entry.size64 = -1;
    }
    // A table that is a link into /proc has no size, and its time doesn't change with it.
    if (entry.size64 == 0 || entry.modifyTime != mounts->modified || entry.size64 != mounts->size) {
        *mounts = {BSysInfo_LoadMountList(), entry.modifyTime, entry.size64};
    }
    return mounts->list;
}

const MountEntry* BSysInfo_FindMount(const std::vector<MountEntry>& list, std::string_view path) {
    const MountEntry* found = nullptr;
    for (const MountEntry& mount : list) {
        if (DirAcces_PathStartsWith(path, mount.mountPoint) &&
            (!found || mount.mountPoint.size() > found->mountPoint.size())) {
            found = &mount;
        }
    }
    return found;
}

bool BSysInfo_OnNetworkVolume(std::string_view path) {
    if (path.empty()) return false;
    std::string resolved;
    if (!DirAcces_RealPath(path, resolved)) resolved = path;
    const MountEntry* mount = BSysInfo_FindMount(BSysInfo_GetMountList(), resolved);
    if (!mount) return false;
    constexpr std::string_view types[] = {"nfs", "nfs4", "smbfs", "cifs"};
    return std::find(std::begin(types), std::end(types), mount->type) != std::end(types);
}

void BSysInfo_UName(HostNames& names) {
    utsname system = {};
    uname(&system);
    names = {system.sysname, system.nodename, system.release, system.version, system.machine};
}

void BSysInfo_AssignStrPtr(const char* text, TextOut target) {
    target.set(text);
}

std::size_t BSysInfo_PIDSize() {
    HostNames names;
    BSysInfo_UName(names);
    const std::string& release = names.release;
    const bool wide = names.system.starts_with("IRIX") && release.size() >= 3 && release[0] > '5' &&
                      release[0] <= '9' && release[1] == '.' && release[2] >= '5' && release[2] <= '9';
    return wide ? 4 : 2;
}

std::size_t BSysInfo_PageSize() {
    return 4096;
}

std::size_t BSysInfo_EnvSize() {
    std::size_t size = 0;
    for (std::size_t i = 0; const char* entry = UCommon_Environ(i); ++i) size += std::strlen(entry) + 1;
    return size;
}

std::size_t BSysInfo_MaxEnvSize() {
    return static_cast<std::size_t>(std::max(sysconf(_SC_ARG_MAX), 0L));
}

void BSysInfo_InitMemInfo(MemInfo& info) {
    info = {};
}

bool BSysInfo_GetMemInfo(MemInfo& info) {
    info = {};
    const struct {
        std::string_view key;
        std::int64_t& value;
    } figures[] = {{"MemTotal", info.total}, {"MemFree", info.free},        {"Buffers", info.buffers},
                   {"Cached", info.cached},  {"SwapTotal", info.swapTotal}, {"SwapFree", info.swapFree}};
    ErrorLevel level;
    if (const BFileIO_Guard file(BFileIO_Open("/proc/meminfo", FileAccessMode::Read)); file) {
        for (std::string line; BOutIn_ReadString(file, line);) {
            std::string_view rest = line;
            const std::string_view key = StringOp_NextToken(rest, ':');
            const auto figure = std::find_if(std::begin(figures), std::end(figures),
                                             [key](const auto& each) { return each.key == key; });
            rest = StringOp_Stripped(rest);
            if (figure != std::end(figures)) BConvert_StrToInt64(rest, figure->value);
        }
    }
    level.CatchLogAndIgnore();
    return info.total > 0;
}

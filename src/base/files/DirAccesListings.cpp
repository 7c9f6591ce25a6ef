// Listings of directories, and files whose names are known but for upper and lower case.
#include "base/files/DirAcces.h"

#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"

#include <cerrno>
#include <dirent.h>
#include <sys/stat.h>

struct DirType {
    std::string path;
    DIR* stream = nullptr;
};

void Free(DirType* directory) noexcept {
    closedir(directory->stream);
    FreeRecord(directory);
}

namespace {

constinit Lasting<Owned<DirType>> currentListing;

enum class Links { Follow, Read };

// Null at the end, which is also where a failed read leaves the listing.
const dirent* NextOf(DirType& directory) {
    errno = 0;
    const dirent* entry = readdir(directory.stream);
    if (!entry && errno != 0) {
        const int error = errno;
        ErrorLevel level;
        DirAcces_Error(error);
    }
    return entry;
}

bool StatusOf(const std::string& path, Links links, DirEntry& entry) {
    if (links == Links::Read) {
        DirAcces_LFileStatN(path, entry);
        return DirAcces_dirError == dirNone;
    }
    ErrorLevel level;
    DirAcces_FileStatN(path, entry);
    return !level.Catch();
}

// Following links, entries without a status are passed over: links that lead nowhere, files just removed.
bool NextEntry(DirType& directory, Links links, DirEntry& entry) {
    DirAcces_dirError = dirNone;
    while (const dirent* next = NextOf(directory)) {
        const std::string name = next->d_name;
        if (StatusOf(DirAcces_IncludePath(directory.path, name), links, entry)) {
            entry.name = name;
            return true;
        }
        if (links == Links::Read) return false;
        DirAcces_dirError = dirNone;
    }
    return false;
}

bool NextOfHandle(DirType* directory, Links links, DirEntry& entry) {
    if (directory && NextEntry(*directory, links, entry)) return true;
    if (!directory || DirAcces_dirError == dirNone) DirAcces_dirError = dirOther;
    return false;
}

bool NextOfCurrent(Links links, DirEntry& entry) {
    DirAcces_dirError = dirNone;
    if (!*currentListing) return false;
    if (NextEntry(**currentListing, links, entry)) return true;
    *currentListing = nullptr;
    return false;
}

bool FirstOfCurrent(Links links, DirEntry& entry) {
    *currentListing = nullptr;
    *currentListing = DirAcces_OpenDir(".");
    return *currentListing && NextOfCurrent(links, entry);
}

FileKind KindOf(std::uint32_t mode) {
    switch (mode & S_IFMT) {
    case S_IFIFO:
        return FileKind::Fifo;
    case S_IFCHR:
        return FileKind::CharacterDevice;
    case S_IFDIR:
        return FileKind::Directory;
    case S_IFBLK:
        return FileKind::BlockDevice;
    case S_IFREG:
        return FileKind::Regular;
    case S_IFLNK:
        return FileKind::Symlink;
    case S_IFSOCK:
        return FileKind::Socket;
    default:
        return FileKind::Other;
    }
}

bool NextSmall(DirType* directory, Links links, SmallDirEntry& entry) {
    DirAcces_dirError = directory ? dirNone : dirOther;
    const dirent* next = directory ? NextOf(*directory) : nullptr;
    if (!next) return false;
    entry.name = next->d_name;
    entry.kind = KindOf(DTTOIF(next->d_type));

    const bool known = next->d_type != DT_UNKNOWN;
    if (known && (links == Links::Read || entry.kind != FileKind::Symlink)) return true;
    DirEntry status;
    if (StatusOf(DirAcces_IncludePath(directory->path, entry.name), links, status)) {
        entry.kind = KindOf(status.mode);
    } else if (links == Links::Read) {
        return false;
    }
    DirAcces_dirError = dirNone; // a link that leads nowhere stays a link
    return true;
}

// The name as the directory holds it; empty when it has none like it.
std::string FindIgnoringCase(std::string_view directory, std::string_view name) {
    ErrorLevel level;
    const Owned<DirType> listing = DirAcces_OpenDir(directory);
    std::string entry;
    while (DirAcces_GetDirEntryName(listing, entry))
        if (StringOp_CompareStrIgnoreCase(entry, name) == 0) return entry;
    return {};
}

} // namespace

bool DirAcces_GetFirstEntry(DirEntry& entry) {
    return FirstOfCurrent(Links::Follow, entry);
}

bool DirAcces_GetNextEntry(DirEntry& entry) {
    return NextOfCurrent(Links::Follow, entry);
}

bool DirAcces_LGetFirstEntry(DirEntry& entry) {
    return FirstOfCurrent(Links::Read, entry);
}

bool DirAcces_LGetNextEntry(DirEntry& entry) {
    return NextOfCurrent(Links::Read, entry);
}

Owned<DirType> DirAcces_OpenDir(std::string_view path) {
    DirAcces_dirError = dirNone;
    std::string own(path);
    if (DIR* stream = opendir(own.c_str())) return MakeOwned<DirType>(std::move(own), stream);
    const int error = errno;
    Messages_SupplyAdditionalInfo(path);
    DirAcces_Error(error);
    return nullptr;
}

void DirAcces_CloseDir(Owned<DirType>& directory) {
    directory = nullptr;
}

bool DirAcces_GetDirEntryName(DirType* directory, std::string& name) {
    DirAcces_dirError = directory ? dirNone : dirOther;
    const dirent* next = directory ? NextOf(*directory) : nullptr;
    name = next ? next->d_name : "";
    return next != nullptr;
}

bool DirAcces_GetDirEntry(DirType* directory, DirEntry& entry) {
    return NextOfHandle(directory, Links::Follow, entry);
}

bool DirAcces_LGetDirEntry(DirType* directory, DirEntry& entry) {
    return NextOfHandle(directory, Links::Read, entry);
}

bool DirAcces_GetSmallDirEntry(DirType* directory, SmallDirEntry& entry) {
    return NextSmall(directory, Links::Follow, entry);
}

bool DirAcces_LGetSmallDirEntry(DirType* directory, SmallDirEntry& entry) {
    return NextSmall(directory, Links::Read, entry);
}

bool DirAcces_AccessICASE(std::string_view path, std::string& found) {
    if (DirAcces_Access(path, AccessMode::Exists)) {
        found = std::string(path);
        return true;
    }
    std::string directory, name;
    DirAcces_ExcludePath(path, directory, name);
    std::string built;
    if (DirAcces_Access(directory, AccessMode::Exists)) {
        name = FindIgnoringCase(directory, name);
        if (name.empty()) return false;
        built = DirAcces_IncludePath(directory, name);
    } else {
        std::string_view rest = path;
        if (path.starts_with('/')) built = DirAcces_CutPathHead(rest);
        while (!rest.empty()) {
            name = FindIgnoringCase(built, DirAcces_CutPathHead(rest));
            if (name.empty()) return false;
            built = DirAcces_IncludePath(built, name);
        }
    }
    found = std::move(built);
    return !found.empty();
}

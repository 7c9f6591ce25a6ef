#include "image/storage/MMap.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"

#include <cerrno>
#include <optional>
#include <sys/mman.h>

namespace {

constinit std::optional<bool> enabled;

std::uint32_t CodeOf(int systemError) {
    switch (systemError) {
    case EACCES:
        return 1;
    case EINVAL:
        return 2;
    case EBADF:
        return 3;
    case ENOMEM:
        return 4;
    default:
        return 5;
    }
}

int ProtectionFor(FileAccessMode access) {
    switch (access) {
    case FileAccessMode::Read:
        return PROT_READ;
    case FileAccessMode::Write:
        return PROT_WRITE;
    case FileAccessMode::ReadWrite:
        break;
    }
    return PROT_READ | PROT_WRITE;
}

} // namespace

bool MMap_MMapEnabled() {
    if (!enabled) enabled = !DirAcces_CheckFlag("DISABLE_MMAP") && DirAcces_EnvVar("DISABLE_MMAP").empty();
    return *enabled;
}

std::uint8_t* MMap_Map(FileIO file, std::int64_t offset, std::size_t length, MMapSharing sharing,
                       FileAccessMode access) {
    void* address =
        mmap(nullptr, length, ProtectionFor(access),
             sharing == MMapSharing::Private ? MAP_PRIVATE : MAP_SHARED, FileIO_FileToInt(file), offset);
    if (address != MAP_FAILED) return static_cast<std::uint8_t*>(address);
    Messages_Error("MMap", CodeOf(errno));
    return nullptr;
}

void MMap_Unmap(std::uint8_t* address, std::size_t length) {
    if (address && munmap(address, length) != 0) Messages_Error("MMap", 1);
}

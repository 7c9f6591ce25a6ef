#include "formats/common/SBuffIO.h"

#include "base/files/DirAcces.h"

#include <algorithm>

namespace {

constexpr std::int64_t blockSize = 65536;

void Fail(SBuffIO& file) {
    file.behind.clear();
    file.input.Seek(-1);
}

bool ReadBlockBehind(SBuffIO& file) {
    const std::int64_t size = std::min(file.behindStart - file.windowStart, blockSize);
    if (size <= 0) return false;
    const std::int64_t forward = file.input.position();
    file.behindStart -= size;
    file.behind.resize(static_cast<std::size_t>(size));
    file.input.Seek(file.behindStart);
    file.input.Read(file.behind);
    file.input.Seek(forward);
    return file.input.ok();
}

} // namespace

void Free(SBuffIO* file) noexcept {
    FreeRecord(file);
}

Owned<SBuffIO> SBuffIO_CreateBufFile(std::string_view name) {
    auto file = MakeOwned<SBuffIO>(true);
    return file->output.Create(name) ? std::move(file) : nullptr;
}

Owned<SBuffIO> SBuffIO_OpenBufFile(std::string_view name) {
    auto file = MakeOwned<SBuffIO>(false);
    if (!file->input.Open(name)) return nullptr;
    SBuffIO_DefBufDataWindow(*file, 0, file->input.size());
    return file;
}

bool SBuffIO_CloseBufFile(Owned<SBuffIO>& file) {
    const bool whole = !file || !file->writing || file->output.Close();
    file = nullptr;
    return whole;
}

void SBuffIO_DefBufDataWindow(SBuffIO& file, std::int64_t start, std::int64_t end) {
    if (start >= 0) file.windowStart = start;
    if (end >= 0) file.windowEnd = end;
    SBuffIO_ResetBufFile(file);
}

void SBuffIO_ResetBufFile(SBuffIO& file) {
    file.input.Seek(file.windowStart);
    file.behind.clear();
    file.behindStart = file.windowEnd;
}

std::uint8_t SBuffIO_BufGetREV(SBuffIO& file) {
    if (file.behind.empty() && !ReadBlockBehind(file)) {
        Fail(file);
        return 0;
    }
    const std::uint8_t byte = file.behind.back();
    file.behind.pop_back();
    return byte;
}

void SBuffIO_BufSkipFWD(SBuffIO& file, std::int64_t count) {
    file.input.Skip(count);
}

void SBuffIO_BufSkipREV(SBuffIO& file, std::int64_t count) {
    const std::int64_t buffered = std::min(count, std::ssize(file.behind));
    file.behind.resize(file.behind.size() - static_cast<std::size_t>(buffered));
    file.behindStart -= count - buffered;
    if (file.behindStart < file.windowStart) Fail(file);
}

std::int64_t SBuffIO_GetFileSize(std::string_view name) {
    DirEntry entry;
    DirAcces_FileStatN(name, entry);
    return entry.size64;
}

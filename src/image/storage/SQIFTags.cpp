// The tags of a file stand behind its pixels: 2 bytes for the data's size, 128 for the name, then the data. A
// size of 0 ends them; older ones may follow.
#include "image/storage/SQIFHandle.h"

#include "base/messages/Messages.h"

#include <algorithm>
#include <fcntl.h>
#include <limits>

namespace {

constexpr std::size_t nameSize = 128;
constexpr std::size_t mostData = std::numeric_limits<std::uint16_t>::max();

std::string_view NameOf(std::string_view name) {
    return UpToNul(name).substr(0, nameSize);
}

// Moves the bytes and tells whether all came.
bool Read(const SQIF& file, BytesOut bytes) {
    FileIO_Read(file.file, bytes.data(), bytes.size());
    return FileIO_ioError == ioNone;
}

// A file may end where its list does.
bool ReadTags(SQIF& file) {
    FileIO_Seek64(file.file, file.tagOffset, SeekOrigin::Start);
    while (FileIO_ioError == ioNone) {
        std::uint8_t field[2];
        if (!Read(file, field)) return FileIO_ioError == ioEndOfFile;
        const auto size = LoadNumber<std::uint16_t>(field, ByteOrder::LittleEndian);
        if (size == 0) return true;
        std::string name(nameSize, '\0'), data(size, '\0');
        if (!Read(file, name) || !Read(file, data)) return false;
        file.tags.insert_or_assign(std::string(UpToNul(name)), std::move(data));
    }
    return false;
}

void Changed(SQIF& file) {
    file.tagsChanged = true;
    file.gradationKnown = false;
}

bool MayChange(const SQIF& file) {
    return file.writable || SQIF_Fail(file, SQIFError::Failed);
}

// The one behind the last that was delivered.
auto NextOf(const SQIF& file) {
    return file.lastTag ? file.tags.upper_bound(*file.lastTag) : file.tags.begin();
}

} // namespace

bool SQIF_LoadTags(SQIF& file) {
    ErrorLevel level;
    const bool read = ReadTags(file);
    level.Catch();
    return read || SQIF_Fail(file, SQIFError::Tags);
}

// The old list must stay readable when the disk has no room for the new one.
bool SQIF_SaveTags(SQIF& file) {
    if (!file.tagsChanged) return true;
    std::string list;
    for (const auto& [name, data] : file.tags) {
        std::uint8_t size[2];
        StoreNumber(size, static_cast<std::uint16_t>(data.size()), ByteOrder::LittleEndian);
        list.append(size, size + sizeof size).append(name).append(nameSize - name.size(), '\0').append(data);
    }
    list.append(2, '\0');
    const int error = posix_fallocate(FileIO_FileToInt(file.file), file.tagOffset, std::ssize(list));
    std::uint8_t reason = error == ENOSPC ? std::uint8_t{ioNoSpace} : std::uint8_t{ioNone};
    if (reason == ioNone) {
        const ErrorLevel level;
        FileIO_Seek64(file.file, file.tagOffset, SeekOrigin::Start);
        if (FileIO_ioError == ioNone) FileIO_Write(file.file, list.data(), list.size());
        reason = FileIO_ioError;
    }
    file.tagsChanged = reason != ioNone;
    return !file.tagsChanged || SQIF_Fail(file, SQIFError::Tags, reason);
}

void SQIF_TagInsertOrReplace(SQIF& file, std::string_view name, BytesIn data) {
    if (!MayChange(file)) return;
    if (data.size() > mostData) {
        SQIF_Fail(file, SQIFError::Tags);
        return;
    }
    std::string bytes(reinterpret_cast<const char*>(data.data()), data.size());
    if (bytes.empty()) bytes.push_back('\0'); // no size at all would end the list
    file.tags.insert_or_assign(std::string(NameOf(name)), std::move(bytes));
    Changed(file);
}

bool SQIF_TagRetrieve(SQIF& file, std::string_view name, std::string& data) {
    const auto tag = file.tags.find(NameOf(name));
    if (tag == file.tags.end()) return false;
    data = tag->second;
    return true;
}

void SQIF_TagDestroy(SQIF& file, std::string_view name) {
    const auto tag = file.tags.find(NameOf(name));
    if (tag == file.tags.end() || !MayChange(file)) return;
    file.tags.erase(tag);
    Changed(file);
}

bool SQIF_FirstTag(SQIF& file, std::string& name, std::string& data) {
    file.lastTag = std::nullopt;
    return SQIF_NextTag(file, name, data);
}

bool SQIF_NextTag(SQIF& file, std::string& name, std::string& data) {
    const auto tag = NextOf(file);
    if (tag == file.tags.end()) return false;
    file.lastTag = name = tag->first;
    data = tag->second;
    return true;
}

std::size_t SQIF_TagSize(SQIF& file) {
    const auto tag = NextOf(file);
    return tag == file.tags.end() ? 0 : tag->second.size();
}

void SQIF_SetBlackIsWhiteSemantic(SQIF& file) {
    if (!MayChange(file)) return;
    SQIF_TagInsertOrReplace(file, "BLACKISWHITE", std::string_view("yes\0\0\0\0\0", 8));
    file.blackIsWhite = true;
}

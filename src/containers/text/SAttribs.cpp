#include "containers/text/SAttribs.h"

#include "base/Bytes.h"
#include "base/files/BPOutIn.h"

#include <algorithm>
#include <array>
#include <string>

namespace {

constexpr std::size_t mostBytes = 64'000'000; // of the values in a file

// The head of an attribute in the raw form: a link, the name, the value's size and its old address.
constexpr std::size_t headSize = 24;
constexpr ByteOrder own =
    std::endian::native == std::endian::big ? ByteOrder::BigEndian : ByteOrder::LittleEndian;

template <class List> auto* Find(List& list, SIdPoolId name) {
    const auto found = std::find_if(list.begin(), list.end(),
                                    [&](const SAttribute& attribute) { return attribute.name == name; });
    return found == list.end() ? nullptr : &*found;
}

SAttribute& Push(SAttribs& list, SAttribute attribute) {
    return *list.insert(list.begin(), std::move(attribute));
}

// Sizes from a file are believed as far as the bytes arrive.
template <class Read> bool ReadValue(std::vector<std::byte>& value, std::size_t size, Read read) {
    constexpr std::size_t step = 65536;
    while (value.size() < size) {
        const std::size_t start = value.size(), count = std::min(step, size - start);
        value.resize(start + count);
        if (!read(value.data() + start, count)) return false;
    }
    return true;
}

bool LoadAttribute(BFileIO file, SAttribute& attribute, std::size_t& room) {
    std::uint8_t type = 0;
    std::uint32_t size = 0;
    BPOutIn_ReadBytes(file, &type, 1);
    if (BFileIO_ioError != ioNone) return false;
    attribute.type = static_cast<SAttribsType>(type);
    attribute.name = SIdPool_ReadIdentB(file);
    if (BFileIO_ioError != ioNone) return false;
    BPOutIn_Read32Card32(file, size);
    if (BFileIO_ioError != ioNone || size > room) return false;
    room -= size;
    if (size == 0) return true;
    if (attribute.type == SAttribsType::String) {
        attribute.own.resize(size);
        BPOutIn_ReadString(file, {attribute.own.data(), size});
        return BFileIO_ioError == ioNone;
    }
    return ReadValue(attribute.own, size, [&](void* bytes, std::size_t count) {
        BPOutIn_ReadBytes(file, bytes, count);
        return BFileIO_ioError == ioNone;
    });
}

} // namespace

SAttribute* SAttribs_Find(SAttribs& list, SIdPoolId name) {
    return Find(list, name);
}

const SAttribute* SAttribs_Find(const SAttribs& list, SIdPoolId name) {
    return Find(list, name);
}

void* SAttribs_GetAttribute(SAttribs& list, SIdPoolId name) {
    SAttribute* found = Find(list, name);
    return found ? found->value() : nullptr;
}

const void* SAttribs_GetAttribute(const SAttribs& list, SIdPoolId name) {
    const SAttribute* found = Find(list, name);
    return found ? found->value() : nullptr;
}

void SAttribs_AddTypedAttribute(SAttribs& list, SAttribsType type, SIdPoolId name, void* field) {
    Push(list, {name, type, field});
}

void SAttribs_AddAttribute(SAttribs& list, SIdPoolId name, void* field) {
    Push(list, {name, SAttribsType::None, field});
}

void* SAttribs_AddNewTypedAttribute(SAttribs& list, SAttribsType type, SIdPoolId name, std::size_t size) {
    return Push(list, {name, type, nullptr, std::vector<std::byte>(size)}).value();
}

void* SAttribs_AddNewAttribute(SAttribs& list, SIdPoolId name, std::size_t size) {
    return SAttribs_AddNewTypedAttribute(list, SAttribsType::None, name, size);
}

void SAttribs_JoinAttrLists(SAttribs& destination, const SAttribs& source) {
    for (const SAttribute& attribute : SAttribs(source)) {
        if (SAttribute* found = Find(destination, attribute.name)) {
            *found = attribute;
        } else {
            Push(destination, attribute);
        }
    }
}

void SAttribs_SupplementAttrList(SAttribs& destination, const SAttribs& source) {
    for (const SAttribute& attribute : SAttribs(source))
        if (!Find(destination, attribute.name)) Push(destination, attribute);
}

bool SAttribs_SaveAttrList(FileIO file, const SAttribs& list) {
    std::string bytes;
    for (std::size_t i = 0; i < list.size(); ++i) {
        std::array<char, headSize> head{};
        StoreNumber<std::uint64_t>(&head[0], i + 1 < list.size() ? 1 : 0, own);
        StoreNumber<std::uint32_t>(&head[8], list[i].name, own);
        StoreNumber<std::uint32_t>(&head[12], static_cast<std::uint32_t>(list[i].own.size()), own);
        bytes.append(head.data(), head.size());
        bytes.append(reinterpret_cast<const char*>(list[i].own.data()), list[i].own.size());
    }
    FileIO_Write(file, bytes.data(), bytes.size());
    return FileIO_ioError == ioNone;
}

bool SAttribs_LoadAttrList(FileIO file, SAttribs& list) {
    list.clear();
    const auto read = [&](void* bytes, std::size_t count) {
        FileIO_Read(file, bytes, count);
        return FileIO_ioError == ioNone;
    };
    std::size_t room = mostBytes;
    for (bool more = true; more;) {
        std::array<char, headSize> head{};
        SAttribute attribute;
        const bool whole = read(head.data(), head.size());
        const std::size_t size = LoadNumber<std::uint32_t>(&head[12], own);
        if (!whole || size > room || !ReadValue(attribute.own, size, read)) {
            list.clear();
            return false;
        }
        room -= size;
        attribute.name = SIdPool_TranslateId(LoadNumber<std::uint32_t>(&head[8], own));
        list.push_back(std::move(attribute));
        more = LoadNumber<std::uint64_t>(&head[0], own) != 0;
    }
    return true;
}

bool SAttribs_SaveAttrListB(BFileIO file, const SAttribs& list) {
    bool written = true;
    const auto check = [&] { written = written && BFileIO_ioError == ioNone; };
    BPOutIn_Write32Int32(file, static_cast<std::int32_t>(list.size()));
    check();
    for (const SAttribute& attribute : list) {
        const std::size_t size = attribute.own.size();
        BPOutIn_WriteBytes(file, &attribute.type, 1);
        check();
        SIdPool_WriteIdentB(file, attribute.name);
        check();
        BPOutIn_Write32Card32(file, static_cast<std::uint32_t>(size));
        check();
        if (size == 0) continue;
        if (attribute.type == SAttribsType::String) {
            BPOutIn_WriteString(file, {reinterpret_cast<const char*>(attribute.own.data()), size});
        } else {
            BPOutIn_WriteBytes(file, attribute.own.data(), size);
        }
        check();
    }
    return written;
}

bool SAttribs_LoadAttrListB(BFileIO file, SAttribs& list) {
    list.clear();
    std::int32_t count = -1;
    BPOutIn_Read32Int32(file, count);
    bool whole = BFileIO_ioError == ioNone && count >= 0;
    std::size_t room = mostBytes;
    for (std::int32_t i = 0; whole && i < count; ++i) whole = LoadAttribute(file, list.emplace_back(), room);
    if (!whole) list.clear();
    return whole;
}

#include "formats/foreign/graphics/STexBase.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <bit>

namespace {

constexpr ByteOrder order = ByteOrder::LittleEndian;

using Descriptor = STexBaseDescriptor;
constexpr std::uint32_t Descriptor::*fields[] = {&Descriptor::reserved1, &Descriptor::version,
                                                 &Descriptor::width,     &Descriptor::height,
                                                 &Descriptor::bits,      &Descriptor::reserved2};

bool Require(bool condition, std::uint32_t error) {
    if (!condition) STexBase_Error(error);
    return condition;
}

bool IsPossible(const Descriptor& descriptor) {
    return std::min(descriptor.width, descriptor.height) > 0 &&
           std::max(descriptor.width, descriptor.height) <= 65535 && std::has_single_bit(descriptor.bits) &&
           descriptor.bits <= 16;
}

std::size_t RowSize(const Descriptor& descriptor) {
    return (std::size_t{descriptor.width} * descriptor.bits + 7) / 8;
}

} // namespace

void Free(STexBaseMap* map) noexcept {
    FreeRecord(map);
}

void STexBase_Error(std::uint32_t code) {
    Messages_Error("STexBase", code);
}

bool STexBase_CreateTextureFile(std::string_view name, FormatOutput& file,
                                const STexBaseDescriptor& descriptor) {
    if (!Require(IsPossible(descriptor), 2) || !file.Create(name)) return false;
    for (const auto field : fields) file.Number(static_cast<std::uint16_t>(descriptor.*field), order);
    return file.ok();
}

bool STexBase_OpenTextureFile(std::string_view name, STexBaseDescriptor& descriptor, FormatInput& file) {
    if (!file.Take(DirAcces_PathLookup("TEXTURE", name, FileAccessMode::Read))) return false;
    for (const auto field : fields) descriptor.*field = file.Number<std::uint16_t>(order);
    return Require(descriptor.version == STexBase_version, 1) &&
           Require(IsPossible(descriptor) &&
                       std::cmp_greater_equal(file.left(), RowSize(descriptor) * descriptor.height),
                   2);
}

Owned<STexBaseMap> STexBase_CreateTextureMap(const STexBaseDescriptor& descriptor) {
    if (!Require(IsPossible(descriptor), 2)) return nullptr;
    try {
        return MakeOwned<STexBaseMap>(descriptor.bits, RowSize(descriptor),
                                      std::vector<std::uint8_t>(RowSize(descriptor) * descriptor.height));
    } catch (const std::bad_alloc&) {
        STexBase_Error(3);
        return nullptr;
    }
}

void STexBase_DisposeTextureMap(Owned<STexBaseMap>& map) {
    map = nullptr;
}

bool STexBase_SaveTextureMap(FormatOutput& file, const STexBaseMap& map) {
    file.Write(map.bytes);
    return file.Close();
}

bool STexBase_LoadTextureMap(FormatInput& file, STexBaseMap& map) {
    const bool whole = file.Read(map.bytes);
    file.Close();
    return whole;
}

std::uint32_t STexBase_GetAccess(const STexBaseMap& map, std::size_t x, std::size_t y) {
    const std::uint8_t& byte = map.bytes[y * map.rowSize + x * map.bits / 8];
    if (map.bits == 16) return LoadNumber<std::uint16_t>(&byte, order);
    return byte >> (x * map.bits % 8) & STexBase_MaxValue(map.bits);
}

void STexBase_PutAccess(STexBaseMap& map, std::size_t x, std::size_t y, std::uint32_t value) {
    std::uint8_t& byte = map.bytes[y * map.rowSize + x * map.bits / 8];
    if (map.bits == 16) return StoreNumber(&byte, static_cast<std::uint16_t>(value), order);
    const std::size_t shift = x * map.bits % 8;
    const std::uint32_t mask = STexBase_MaxValue(map.bits) << shift;
    byte = static_cast<std::uint8_t>((byte & ~mask) | (value << shift & mask));
}

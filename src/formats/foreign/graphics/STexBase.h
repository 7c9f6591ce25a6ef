// Texture maps: rows of packed values in memory, the first value in the lowest bits.
//
// A file has the descriptor as six numbers of 16 bits, lowest byte first, and then the rows from row 0 on.
#pragma once

#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"

#include <cstdint>
#include <string_view>
#include <vector>

inline constexpr std::uint32_t STexBase_version = 12;

struct STexBaseDescriptor {
    std::uint32_t reserved1 = 0;
    std::uint32_t version = STexBase_version;
    std::uint32_t width = 0, height = 0; // 1 to 65535
    std::uint32_t bits = 8;              // 1, 2, 4, 8 or 16
    std::uint32_t reserved2 = 0;
};

struct STexBaseMap {
    std::uint32_t bits;
    std::size_t rowSize;
    std::vector<std::uint8_t> bytes;
};
void Free(STexBaseMap* map) noexcept;

// 1: another version; 2: no such texture can be, or its rows are missing; 3: no memory.
void STexBase_Error(std::uint32_t code);

// FALSE on failure. The open also searches along TEXTURE, and fills the descriptor of a file that it refuses.
bool STexBase_CreateTextureFile(std::string_view name, FormatOutput& file,
                                const STexBaseDescriptor& descriptor);
bool STexBase_OpenTextureFile(std::string_view name, STexBaseDescriptor& descriptor, FormatInput& file);

Owned<STexBaseMap> STexBase_CreateTextureMap(const STexBaseDescriptor& descriptor); // of zeros, or null
void STexBase_DisposeTextureMap(Owned<STexBaseMap>& map);

// Both close the file.
bool STexBase_SaveTextureMap(FormatOutput& file, const STexBaseMap& map);
bool STexBase_LoadTextureMap(FormatInput& file, STexBaseMap& map);

// The place must lie in the map. Of a value, the bits that fit are stored.
std::uint32_t STexBase_GetAccess(const STexBaseMap& map, std::size_t x, std::size_t y);
void STexBase_PutAccess(STexBaseMap& map, std::size_t x, std::size_t y, std::uint32_t value);

constexpr std::uint32_t STexBase_MaxValue(std::uint32_t bits) {
    return bits < 16 ? (1u << bits) - 1 : 65535;
}

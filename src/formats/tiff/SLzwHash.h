// The LZW encoder's string table: from a prefix code and one more byte to the code of that string.
//
// Open addressing without deletion. It must never be full; the encoder clears it before it is half so.
#pragma once

#include <array>
#include <cstdint>

// An entry holds the key, prefix code x 256 + byte, above the 12 bits of its code.
using SLzwHashTable = std::array<std::uint32_t, 8192>;
inline constexpr std::uint32_t SLzwHash_absent = 0xFFFFFFFF; // also the empty entry

inline void SLzwHash_ClearHashTable(SLzwHashTable& table) {
    table.fill(SLzwHash_absent);
}

inline SLzwHashTable SLzwHash_InitHashTable() {
    SLzwHashTable table;
    SLzwHash_ClearHashTable(table);
    return table;
}

inline std::uint32_t SLzwHash_KeyItem(std::uint32_t key) {
    return (key ^ key >> 12) & 0x1FFF;
}

// For a key that is absent.
inline void SLzwHash_InsertHashTable(SLzwHashTable& table, std::uint32_t key, std::uint32_t code) {
    std::uint32_t at = SLzwHash_KeyItem(key);
    while (table[at] != SLzwHash_absent) at = (at + 1) % table.size();
    table[at] = key << 12 | (code & 0xFFF);
}

inline std::uint32_t SLzwHash_ExistsHashTable(const SLzwHashTable& table, std::uint32_t key) {
    for (std::uint32_t at = SLzwHash_KeyItem(key);; at = (at + 1) % table.size()) {
        if (table[at] == SLzwHash_absent) return SLzwHash_absent;
        if (table[at] >> 12 == key) return table[at] & 0xFFF;
    }
}

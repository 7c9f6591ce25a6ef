#include "base/memory/StrHash2.h"

#include "containers/tables/SHashTab.h"

#include <algorithm>
#include <string>

struct StrHash2 {
    Owned<SHashTab> table;
    std::size_t keySize;
    std::size_t dataSize;
};

namespace {

// At least as long as the field, with zeros behind the text.
std::string Field(std::string_view text, std::size_t size) {
    std::string bytes(UpToNul(text));
    bytes.resize(std::max(bytes.size(), size));
    return bytes;
}

std::string_view TextIn(BytesIn key) {
    return UpToNul({reinterpret_cast<const char*>(key.data()), key.size()});
}

} // namespace

void Free(StrHash2* table) noexcept {
    FreeRecord(table);
}

Owned<StrHash2> StrHash2_Create(std::size_t buckets, std::size_t keySize, std::size_t dataSize) {
    auto table = MakeOwned<StrHash2>(SHashTab_Create(keySize, dataSize, buckets), keySize, dataSize);
    SHashTab_OverloadKeysEqual(*table->table, StrHash2_StrkeysEqual);
    SHashTab_OverloadHashCode(*table->table, StrHash2_StrHashCode);
    return table;
}

void StrHash2_Destroy(Owned<StrHash2>& table) {
    table = nullptr;
}

void StrHash2_SloppyTypeSize(StrHash2& table) {
    SHashTab_SloppyTypeSize(*table.table);
}

bool StrHash2_Equal(const StrHash2* a, const StrHash2* b) {
    return a == b;
}

void StrHash2_StoreEntry(StrHash2& table, std::string_view key, std::string_view data) {
    SHashTab_StoreEntry(*table.table, Field(key, table.keySize), Field(data, table.dataSize));
}

bool StrHash2_LookupEntry(StrHash2& table, std::string_view key) {
    return SHashTab_LookupEntry(*table.table, Field(key, table.keySize));
}

bool StrHash2_GetEntry(StrHash2& table, std::string_view key, TextOut data) {
    std::string bytes(table.dataSize, '\0');
    const bool found = SHashTab_GetEntry(*table.table, Field(key, table.keySize), bytes);
    if (found) data.set(bytes);
    return found;
}

void StrHash2_RemoveEntry(StrHash2& table, std::string_view key) {
    SHashTab_RemoveEntry(*table.table, Field(key, table.keySize));
}

bool StrHash2_ReadEntry(StrHash2& table, bool& restart, TextOut key, TextOut data) {
    std::string keyBytes(table.keySize, '\0'), bytes(table.dataSize, '\0');
    const bool found = SHashTab_ReadEntry(*table.table, restart, keyBytes, bytes);
    if (found) {
        key.set(keyBytes);
        data.set(bytes);
    }
    return found;
}

bool StrHash2_StrkeysEqual(BytesIn a, BytesIn b) {
    return TextIn(a) == TextIn(b);
}

std::size_t StrHash2_StrHashCode(BytesIn key, std::size_t buckets) {
    std::size_t code = 0;
    for (const char c : TextIn(key)) code = (code * 7 + static_cast<unsigned char>(c)) % buckets;
    return code;
}

#include "containers/tables/SHashTab.h"

#include "base/messages/Messages.h"
#include "containers/tables/Buckets.h"

#include <algorithm>
#include <cstring>
#include <string>

SHashTabError SHashTab_shtError = SHashTabError::None;

namespace {

constexpr std::size_t maxBuckets = 8192;

struct Entry {
    Entry* next;
    std::string key;
    std::string data;
};

void Free(Entry* entry) noexcept {
    FreeRecord(entry);
}

bool DefaultKeysEqual(BytesIn stored, BytesIn key) {
    return std::ranges::equal(stored, key);
}

std::size_t DefaultHashCode(BytesIn key, std::size_t buckets) {
    std::size_t hash = 0;
    for (std::size_t i = key.size(); i-- > 0;)
        hash = (hash * 7 + std::to_integer<std::size_t>(key[i])) % buckets;
    return hash;
}

std::string ToSize(BytesIn bytes, std::size_t size) {
    std::string result(size, '\0');
    if (const std::size_t count = std::min(bytes.size(), size))
        std::memcpy(result.data(), bytes.data(), count);
    return result;
}

void Copy(const std::string& stored, BytesOut out) {
    if (const std::size_t count = std::min(stored.size(), out.size()))
        std::memcpy(out.data(), stored.data(), count);
}

} // namespace

struct SHashTab {
    std::size_t keySize;
    std::size_t dataSize;
    Buckets<Entry> buckets;
    Buckets<Entry>::Cursor walk{};
    bool sloppy = false;
    SHashTabKeysEqual keysEqual = DefaultKeysEqual;
    SHashTabHashCode hashCode = DefaultHashCode;

    Entry** find(const std::string& key) {
        return buckets.find(hashCode(key, buckets.size()),
                            [&](const Entry& entry) { return keysEqual(entry.key, key); });
    }
    void check(std::size_t size, std::size_t expected, SHashTabError error) const {
        if (sloppy || size == expected) return;
        SHashTab_shtError = error;
        Messages_Error("SHashTab", static_cast<std::uint32_t>(error));
    }
    // Begins every operation.
    std::string checked(BytesIn key) const {
        SHashTab_shtError = SHashTabError::None;
        check(key.size(), keySize, SHashTabError::KeySize);
        return ToSize(key, keySize);
    }
};

void Free(SHashTab* table) noexcept {
    table->buckets.clear(FreeRecord<Entry>);
    FreeRecord(table);
}

Owned<SHashTab> SHashTab_Create(std::size_t keySize, std::size_t dataSize, std::size_t buckets) {
    SHashTab_shtError = SHashTabError::None;
    return MakeOwned<SHashTab>(keySize, dataSize,
                               Buckets<Entry>(std::clamp<std::size_t>(buckets, 1, maxBuckets)));
}

void SHashTab_Destroy(Owned<SHashTab>& table) {
    SHashTab_shtError = SHashTabError::None;
    table = nullptr;
}

void SHashTab_SloppyTypeSize(SHashTab& table) {
    table.sloppy = true;
}

void SHashTab_OverloadKeysEqual(SHashTab& table, SHashTabKeysEqual keysEqual) {
    table.keysEqual = keysEqual;
}

void SHashTab_OverloadHashCode(SHashTab& table, SHashTabHashCode hashCode) {
    table.hashCode = hashCode;
}

void SHashTab_StoreEntry(SHashTab& table, BytesIn key, BytesIn data) {
    std::string ownKey = table.checked(key);
    table.check(data.size(), table.dataSize, SHashTabError::DataSize);
    std::string ownData = ToSize(data, table.dataSize);
    Entry** link = table.find(ownKey);
    if (*link)
        (*link)->data = std::move(ownData);
    else
        table.buckets.append(link,
                             MakeOwned<Entry>(nullptr, std::move(ownKey), std::move(ownData)).release());
}

bool SHashTab_LookupEntry(SHashTab& table, BytesIn key) {
    return *table.find(table.checked(key)) != nullptr;
}

bool SHashTab_GetEntry(SHashTab& table, BytesIn key, BytesOut data) {
    const std::string ownKey = table.checked(key);
    table.check(data.size(), table.dataSize, SHashTabError::DataSize);
    const Entry* entry = *table.find(ownKey);
    if (entry) Copy(entry->data, data);
    return entry != nullptr;
}

void SHashTab_RemoveEntry(SHashTab& table, BytesIn key) {
    Entry** link = table.find(table.checked(key));
    if (!*link) return;
    table.walk.leave(*link);
    FreeRecord(table.buckets.remove(link));
}

std::size_t SHashTab_NrOfElements(const SHashTab* table) {
    return table ? table->buckets.entries() : 0;
}

bool SHashTab_ReadEntry(SHashTab& table, bool& restart, BytesOut key, BytesOut data) {
    SHashTab_shtError = SHashTabError::None;
    table.check(key.size(), table.keySize, SHashTabError::KeySize);
    table.check(data.size(), table.dataSize, SHashTabError::DataSize);
    if (restart) table.walk = {0};
    restart = false;
    const Entry* entry = table.buckets.step(table.walk);
    if (!entry) return false;
    Copy(entry->key, key);
    Copy(entry->data, data);
    return true;
}

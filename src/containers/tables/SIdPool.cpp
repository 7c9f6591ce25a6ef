#include "containers/tables/SIdPool.h"

#include "base/Owned.h"
#include "base/files/BPOutIn.h"
#include "base/files/POutIn.h"
#include "containers/lists/SDynArr.h"

#include <algorithm>
#include <array>
#include <unordered_map>
#include <vector>

namespace {

using Name = Text<32>;

struct Entry {
    Name name;
    SIdPoolId next = SIdPool_NoName; // in the same bucket
};
static_assert(sizeof(Entry) == 36); // the stored form

struct Pool {
    std::array<SIdPoolId, 511> buckets;
    Owned<SDynArr> names = SDynArr_CreateArray(sizeof(Entry));
    std::unordered_map<SIdPoolId, SIdPoolId> translations{}; // from the numbers in loaded pools

    Pool() { buckets.fill(SIdPool_NoName); }
};

constinit Lasting<Pool> pool;

Entry EntryAt(const SDynArr& names, SIdPoolId id) {
    Entry entry;
    SDynArr_GetElement(names, id, {&entry, sizeof entry});
    return entry;
}

// Of the last 12 characters.
std::size_t BucketOf(std::string_view name) {
    std::size_t hash = 0;
    for (const char c : name.substr(name.size() - std::min<std::size_t>(name.size(), 12)))
        hash = (hash * 7 + static_cast<unsigned char>(c)) % pool->buckets.size();
    return hash;
}

} // namespace

SIdPoolId SIdPool_EnterId(std::string_view text) {
    Entry entry;
    entry.name.set(text);
    SIdPoolId& head = pool->buckets[BucketOf(entry.name)];
    for (SIdPoolId id = head; id != SIdPool_NoName;) {
        const Entry known = EntryAt(*pool->names, id);
        if (known.name == entry.name) return id;
        id = known.next;
    }
    entry.next = head;
    const SIdPoolId id = SDynArr_InsertElement(pool->names, {&entry, sizeof entry});
    if (id != SDynArr_noSlot) head = id;
    return id;
}

std::string SIdPool_GetId(SIdPoolId id) {
    std::string name;
    SIdPool_GetId(id, name);
    return name;
}

void SIdPool_GetId(SIdPoolId id, TextOut name) {
    name.set(id == SIdPool_NoName ? SIdPool_nonameStr : EntryAt(*pool->names, id).name.view());
}

void SIdPool_SavePool(FileIO file) {
    SDynArr_SaveDynArr(file, *pool->names);
}

bool SIdPool_LoadPool(FileIO file) {
    const auto saved = SDynArr_LoadDynArr(file);
    if (SDynArr_ElementSize(saved) != sizeof(Entry)) return false;
    std::vector<Name> names;
    for (SIdPoolId id = 0; id < SDynArr_HighPlusOne(*saved); ++id) names.push_back(EntryAt(*saved, id).name);
    for (std::size_t i = 0; i < names.size(); ++i)
        pool->translations[static_cast<SIdPoolId>(i)] = SIdPool_EnterId(names[i]);
    return true;
}

void SIdPool_SavePoolB(BFileIO file) {
    const std::uint32_t count = SDynArr_HighPlusOne(*pool->names);
    BPOutIn_Write32Int32(file, 0); // reserved
    BPOutIn_Write32Int32(file, static_cast<std::int32_t>(count));
    for (SIdPoolId id = 0; id < count && BFileIO_ioError == ioNone; ++id)
        BPOutIn_WriteString(file, EntryAt(*pool->names, id).name);
}

bool SIdPool_LoadPoolB(BFileIO file) {
    std::int32_t reserved = 0, count = -1;
    BPOutIn_Read32Int32(file, reserved);
    BPOutIn_Read32Int32(file, count);
    if (count < 0 || static_cast<std::size_t>(count) > SDynArr_maxSlots) return false;
    std::vector<Name> names(static_cast<std::size_t>(count));
    for (Name& name : names) {
        BPOutIn_ReadString(file, name);
        if (BFileIO_ioError != ioNone) return false;
    }
    for (std::size_t i = 0; i < names.size(); ++i)
        pool->translations[static_cast<SIdPoolId>(i)] = SIdPool_EnterId(names[i]);
    return true;
}

SIdPoolId SIdPool_TranslateId(SIdPoolId saved) {
    const auto found = pool->translations.find(saved);
    return found == pool->translations.end() ? SIdPool_NoName : found->second;
}

void SIdPool_WriteIdent(FileIO file, SIdPoolId id) {
    POutIn_Write32Card32(file, id);
}

void SIdPool_WriteIdentB(BFileIO file, SIdPoolId id) {
    BPOutIn_Write32Card32(file, id);
}

SIdPoolId SIdPool_ReadIdent(FileIO file) {
    SIdPoolId saved = SIdPool_NoName;
    POutIn_Read32Card32(file, saved);
    return SIdPool_TranslateId(saved);
}

SIdPoolId SIdPool_ReadIdentB(BFileIO file) {
    SIdPoolId saved = SIdPool_NoName;
    BPOutIn_Read32Card32(file, saved);
    return SIdPool_TranslateId(saved);
}

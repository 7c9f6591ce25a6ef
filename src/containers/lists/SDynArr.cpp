#include "containers/lists/SDynArr.h"

#include "base/messages/Messages.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <set>
#include <vector>

struct SDynArr {
    std::size_t elementSize;
    std::uint32_t high = 0;
    std::set<std::uint32_t> freed{}; // all below high
    std::uint32_t cursor = 0;        // the slot a traversal looks at next
    std::vector<std::byte> slots{};  // whole blocks

    std::byte* at(std::uint32_t slot) { return &slots[slot * elementSize]; }
    const std::byte* at(std::uint32_t slot) const { return &slots[slot * elementSize]; }
};

namespace {

constexpr std::size_t slotsPerBlock = 128;

enum Failure : std::uint32_t { NoSlotLeft = 0, NoSuchSlot = 1, ElementsTooLarge = 2, NotStorable = 3 };

bool Fail(Failure failure) {
    Messages_Error("SDynArr", failure);
    return false;
}

bool Legal(const SDynArr& array, std::uint32_t slot) {
    return slot < array.high || Fail(NoSuchSlot);
}

// Stored arrays: numbers with the least significant byte first, then the blocks. A freed slot begins with the
// number of the next one; the last one, and an empty list, with a number that was never used.
struct Header {
    std::array<std::uint32_t, 6>
        fields{}; // element size, block size, high, first freed slot, two of traversals
    std::array<std::uint64_t, 129> addresses{}; // without a meaning
};
static_assert(sizeof(Header) == 1056);

std::size_t StoredSize(const SDynArr& array) {
    return (array.high + slotsPerBlock - 1) / slotsPerBlock * slotsPerBlock * array.elementSize;
}

std::optional<std::set<std::uint32_t>> ReadFreed(const SDynArr& array, std::uint32_t slot) {
    std::set<std::uint32_t> freed;
    while (slot < array.high) {
        if (array.elementSize < sizeof slot || (!freed.empty() && slot <= *freed.rbegin()))
            return std::nullopt;
        freed.insert(freed.end(), slot);
        std::memcpy(&slot, array.at(slot), sizeof slot);
    }
    return freed;
}

bool ReadWhole(FileIO file, void* buffer, std::size_t size) {
    FileIO_Read(file, buffer, size);
    return FileIO_ioError == ioNone && FileIO_bytesTransferred == size;
}

} // namespace

void Free(SDynArr* array) noexcept {
    FreeRecord(array);
}

Owned<SDynArr> SDynArr_CreateArray(std::size_t elementSize) {
    if (elementSize <= SDynArr_maxElementSize) return MakeOwned<SDynArr>(elementSize);
    Fail(ElementsTooLarge);
    return nullptr;
}

void SDynArr_DisposeArray(Owned<SDynArr>& array) {
    array = nullptr;
}

Owned<SDynArr> SDynArr_CopyDynArr(const SDynArr* array) {
    return array ? MakeOwned<SDynArr>(*array) : nullptr;
}

std::size_t SDynArr_ElementSize(const SDynArr* array) {
    return array ? array->elementSize : 0;
}

std::uint32_t SDynArr_HighPlusOne(const SDynArr& array) {
    return array.high;
}

std::uint32_t SDynArr_InsertElement(SDynArr* array, BytesIn element) {
    const std::uint32_t slot = SDynArr_GetMem(array);
    if (slot != SDynArr_noSlot) SDynArr_PutElement(*array, slot, element);
    return slot;
}

std::uint32_t SDynArr_GetMem(SDynArr* array) {
    if (!array) return SDynArr_noSlot;
    if (array->freed.empty() && array->high == SDynArr_maxSlots) {
        Fail(NoSlotLeft);
        return SDynArr_noSlot;
    }
    std::uint32_t slot = array->high;
    if (!array->freed.empty()) {
        slot = *array->freed.begin();
        array->freed.erase(array->freed.begin());
    } else if (array->high++ % slotsPerBlock == 0) {
        array->slots.resize(StoredSize(*array));
    }
    array->cursor = array->high;
    return slot;
}

void SDynArr_PutMem(SDynArr& array, std::uint32_t slot) {
    if (!Legal(array, slot)) return;
    array.freed.insert(slot);
    array.cursor = array.high;
}

void SDynArr_PutElement(SDynArr& array, std::uint32_t slot, BytesIn element) {
    if (Legal(array, slot))
        std::memcpy(array.at(slot), element.data(), std::min(element.size(), array.elementSize));
}

void SDynArr_GetElement(const SDynArr& array, std::uint32_t slot, BytesOut element) {
    if (Legal(array, slot))
        std::memcpy(element.data(), array.at(slot), std::min(element.size(), array.elementSize));
}

bool SDynArr_Traverse(SDynArr* array, bool restart, std::uint32_t& slot) {
    if (!array) return false;
    if (restart) array->cursor = 0;
    while (array->freed.contains(array->cursor)) ++array->cursor;
    if (array->cursor >= array->high) return false;
    slot = array->cursor++;
    return true;
}

void SDynArr_SaveDynArr(FileIO file, const SDynArr& array) {
    SDynArr stored = array;
    std::uint32_t next = array.high;
    if (!array.freed.empty() && array.elementSize < sizeof next) {
        Fail(NotStorable);
        return;
    }
    for (auto slot = array.freed.rbegin(); slot != array.freed.rend(); next = *slot++)
        std::memcpy(stored.at(*slot), &next, sizeof next);

    const auto size = static_cast<std::uint32_t>(array.elementSize);
    const Header header{
        {size, size * static_cast<std::uint32_t>(slotsPerBlock), array.high, next, array.high, next}};
    FileIO_Write(file, &header, sizeof header);
    if (FileIO_ioError == ioNone && array.high > 0)
        FileIO_Write(file, stored.slots.data(), stored.slots.size());
}

Owned<SDynArr> SDynArr_LoadDynArr(FileIO file) {
    Header header;
    if (!ReadWhole(file, &header, sizeof header)) return nullptr;
    const auto [elementSize, blockSize, high, firstFreed, cursor, nextFreed] = header.fields;
    if (elementSize < 1 || elementSize > SDynArr_maxElementSize || blockSize != elementSize * slotsPerBlock ||
        high > SDynArr_maxSlots)
        return nullptr;

    auto array = MakeOwned<SDynArr>(elementSize, high);
    array->slots.resize(StoredSize(*array));
    if (high > 0 && !ReadWhole(file, array->slots.data(), array->slots.size())) return nullptr;
    auto freed = ReadFreed(*array, firstFreed);
    if (!freed) return nullptr;
    array->freed = std::move(*freed);
    array->cursor = high;
    return array;
}

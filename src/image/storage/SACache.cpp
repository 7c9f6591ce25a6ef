#include "image/storage/SACache.h"

#include "base/messages/Messages.h"

#include <algorithm>
#include <cstring>
#include <list>
#include <vector>

namespace {

// One page in memory.
struct Slot {
    SACacheFile* owner = nullptr; // null: the slot is free
    std::size_t page = 0;
    bool dirty = false;
    std::vector<std::uint8_t> bytes; // taken at the first use
    std::list<Slot>::iterator place;
};

struct Cache {
    std::size_t pageSize = 0;
    std::list<Slot> slots;         // the last one wasn't used for the longest time
    Slot* lastUsed = nullptr;      // often the next one, too
    Slot undefined;                // stands for a page without content
    std::vector<std::uint8_t> run; // pages on their way to the disk
};
constinit Lasting<Cache> cache;

constexpr std::size_t largestWrite = 65535;

} // namespace

struct SACacheFile {
    FileIO file;
    std::int64_t offset = 0;
    std::vector<Slot*> pages{}; // null: only on disk
    std::uint8_t error = ioNone;
};

namespace {

// Moves bytes from a page's beginning on. The file keeps the first failure.
template <class Move> void Transfer(SACacheFile& file, std::size_t page, Move move) {
    const ErrorLevel level;
    FileIO_Seek64(file.file, file.offset + static_cast<std::int64_t>(page * cache->pageSize),
                  SeekOrigin::Start);
    if (FileIO_ioError == ioNone) move();
    if (file.error == ioNone) file.error = FileIO_ioError;
}

void Write(SACacheFile& file, std::size_t page, const std::vector<std::uint8_t>& bytes) {
    Transfer(file, page, [&] { FileIO_Write(file.file, bytes.data(), bytes.size()); });
}

void Read(SACacheFile& file, std::size_t page, std::vector<std::uint8_t>& bytes) {
    std::fill(bytes.begin(), bytes.end(), std::uint8_t{0});
    Transfer(file, page, [&] { FileIO_Read(file.file, bytes.data(), bytes.size()); });
}

// Changed pages go out one by one when another page needs their place.
void Vacate(Slot& slot) {
    if (!slot.owner) return;
    if (slot.dirty) Write(*slot.owner, slot.page, slot.bytes);
    slot.owner->pages[slot.page] = nullptr;
    slot.owner = nullptr;
    slot.dirty = false;
}

void MoveToFront(Slot& slot) {
    cache->slots.splice(cache->slots.begin(), cache->slots, slot.place);
}

// Neighbours go out together.
void WriteBack(SACacheFile& file, std::size_t first, std::size_t last) {
    std::vector<Slot*> changed;
    for (Slot& slot : cache->slots) {
        if (slot.owner == &file && slot.dirty && slot.page >= first && slot.page <= last) {
            changed.push_back(&slot);
        }
    }
    std::sort(changed.begin(), changed.end(), [](const Slot* a, const Slot* b) { return a->page < b->page; });

    std::vector<std::uint8_t>& run = cache->run;
    for (std::size_t i = 0; i < changed.size();) {
        const std::size_t start = changed[i]->page;
        run.clear();
        do {
            Slot& slot = *changed[i++];
            run.insert(run.end(), slot.bytes.begin(), slot.bytes.end());
            slot.dirty = false;
        } while (i < changed.size() && changed[i]->page == changed[i - 1]->page + 1 &&
                 run.size() + cache->pageSize <= largestWrite);
        Write(file, start, run);
    }
}

// Free slots are used first.
void Release(const SACacheFile& file) {
    std::list<Slot>& slots = cache->slots;
    for (auto next = slots.begin(), last = slots.end(); next != last;) {
        const auto slot = next++;
        if (slot->owner != &file) continue;
        slot->owner = nullptr;
        slot->dirty = false;
        slots.splice(slots.end(), slots, slot);
    }
}

} // namespace

void Free(SACacheFile* file) noexcept {
    Release(*file);
    FreeRecord(file);
}

void SACache_CreateCache(std::size_t pageSize, std::size_t pages) {
    if (!cache->slots.empty()) return;
    cache->pageSize = pageSize;
    cache->slots.resize(std::max<std::size_t>(pages, 1));
    for (auto slot = cache->slots.begin(); slot != cache->slots.end(); ++slot) slot->place = slot;
}

Owned<SACacheFile> SACache_CacheFile(FileIO file, std::size_t pages, SACachePages state,
                                     std::int64_t offset) {
    auto cached = MakeOwned<SACacheFile>(file, offset);
    cached->pages.resize(pages, state == SACachePages::Undefined ? &cache->undefined : nullptr);
    return cached;
}

std::uint8_t SACache_Error(const SACacheFile& file) {
    return file.error;
}

std::uint8_t* SACache_AccessPage(SACacheFile& file, std::size_t page, SACacheUse use) {
    Slot* slot = cache->lastUsed;
    if (!slot || slot->owner != &file || slot->page != page) {
        slot = file.pages[page];
        if (!slot || slot == &cache->undefined) {
            const bool onDisk = !slot;
            slot = &cache->slots.back();
            Vacate(*slot);
            slot->bytes.resize(cache->pageSize);
            onDisk ? Read(file, page, slot->bytes) : std::fill(slot->bytes.begin(), slot->bytes.end(), 0);
            slot->owner = &file;
            slot->page = page;
            file.pages[page] = slot;
        }
        MoveToFront(*slot);
        cache->lastUsed = slot;
    }
    if (use == SACacheUse::Write) slot->dirty = true;
    return slot->bytes.data();
}

bool SACache_PageInMem(const SACacheFile& file, std::size_t page) {
    return file.pages[page] && !SACache_PageUndefined(file, page);
}

bool SACache_PageUndefined(const SACacheFile& file, std::size_t page) {
    return file.pages[page] == &cache->undefined;
}

void SACache_FlushCache(SACacheFile& file) {
    WriteBack(file, 0, npos);
}

void SACache_PartialFlush(SACacheFile& file, std::size_t first, std::size_t last) {
    WriteBack(file, first, last);
}

void SACache_FlushPages(SACacheFile& file) {
    WriteBack(file, 0, npos);
    Release(file);
    for (Slot*& page : file.pages) {
        if (page != &cache->undefined) page = nullptr;
    }
}

#include "std/base/libbase/DynStr.h"

#include "std/base/libbase/DynStrRecord.h"

#include <algorithm>
#include <cassert>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>

struct DynStrSegment {
    DynStrHeap* heap = nullptr;
    std::size_t size = 0;
    std::size_t free = 0;    // behind the fill point
    std::size_t garbage = 0; // given back since the last compaction
    char* memory = nullptr;
    char* fill = nullptr;    // the first byte never handed out since then
    DynStr* first = nullptr; // the strings in the order of their texts
    DynStr* last = nullptr;
};

static void Free(DynStrSegment* segment) noexcept {
    std::free(segment->memory);
    FreeRecord(segment);
}

struct DynStr {
    DynStr* previous = nullptr; // in its segment, or among the recycled ones
    DynStr* next = nullptr;
    DynStrSegment* segment = nullptr; // null when its heap is gone
    std::size_t capacity = 0;
    std::size_t used = 0; // with the NUL
    std::uint32_t holders = 0;
    char* text = nullptr;
};

struct DynStrHeap {
    std::size_t increment = 0;
    bool temporary = false;
    std::uint32_t locks = 0;
    DynStrSegment* current = nullptr; // found by the last search
    std::vector<DynStrSegment*> segments;
    std::vector<DynStr*> recycled;
};

namespace {

struct State {
    std::vector<DynStrHeap*> heaps;
    DynStrHeap* common = nullptr; // the default heap
    DynStrHeap* temporary = nullptr;
};
constinit Lasting<State> state;
constinit DynStrStats counters;
constinit char noText[1] = {}; // of strings whose heap is gone

// ---- Room ----------------------------------------------------------------------------------------

DynStrSegment* AddSegment(DynStrHeap& heap, std::size_t size) {
    DynStrSegment* segment = MakeOwned<DynStrSegment>().release();
    segment->heap = &heap;
    segment->size = segment->free = size;
    segment->memory = segment->fill = static_cast<char*>(std::malloc(std::max<std::size_t>(size, 1)));
    if (!segment->memory) __assert_fail("FALSE", DynStr_unit, 79, "InternalError");
    heap.segments.push_back(segment);
    return segment;
}

DynStrSegment* FindRoom(DynStrHeap& heap, std::size_t count) {
    if (heap.current && heap.current->free >= count) return heap.current;
    const auto fits = [count](const DynStrSegment* segment) { return segment->free >= count; };
    const auto found = std::find_if(heap.segments.begin(), heap.segments.end(), fits);
    return found == heap.segments.end() ? nullptr : heap.current = *found;
}

// May move every text of the heap, unless it is locked.
DynStrSegment* MakeRoom(DynStrHeap& heap, std::size_t count) {
    if (DynStrSegment* segment = FindRoom(heap, count)) return segment;
    if (!DSRmGarbage(heap, true, false)) {
        if (DynStrSegment* segment = FindRoom(heap, count)) return segment;
    }
    return AddSegment(heap, heap.increment + (count > heap.increment ? count : 0));
}

// Gives the string a new place at the segment's fill point.
void Place(DynStr& string, DynStrSegment& segment, std::size_t capacity) {
    string.segment = &segment;
    string.capacity = capacity;
    string.text = segment.fill;
    segment.fill += capacity;
    segment.free -= capacity;
    string.previous = segment.last;
    string.next = nullptr;
    (segment.last ? segment.last->next : segment.first) = &string;
    segment.last = &string;
}

void Unlink(DynStr& string) {
    ++counters.numberOfUnlinks;
    DynStrSegment& segment = *string.segment;
    (string.previous ? string.previous->next : segment.first) = string.next;
    (string.next ? string.next->previous : segment.last) = string.previous;
    segment.garbage += string.capacity;
}

DynStr& NewString(DynStrHeap& heap, std::size_t capacity) {
    DynStrSegment* segment = MakeRoom(heap, capacity); // first, as it may free the recycled ones
    DynStr* string = nullptr;
    if (heap.recycled.empty()) {
        string = MakeOwned<DynStr>().release();
    } else {
        string = heap.recycled.back();
        heap.recycled.pop_back();
        ++counters.numberOfReuses;
    }
    ++counters.numberOfNews;
    string->holders = 1;
    string->used = 1;
    Place(*string, *segment, capacity);
    string->text[0] = '\0';
    return *string;
}

void Grow(DynStr& string, std::size_t capacity, bool keepText) {
    if (capacity <= string.capacity) return;
    DynStr_Require(string.segment != nullptr);
    ++counters.numberOfReallocs;
    DynStrSegment* segment = string.segment;
    const std::size_t more = capacity - string.capacity;
    if (segment->last == &string && segment->free >= more) {
        segment->fill += more;
        segment->free -= more;
        string.capacity = capacity;
        ++counters.numberOfExpandsInFreeSpace;
        return;
    }
    segment = MakeRoom(*segment->heap, capacity);
    const char* old = string.text; // where it lies now
    Unlink(string);
    Place(string, *segment, capacity);
    if (keepText) {
        std::memcpy(string.text, old, string.used);
        ++counters.numberOfCopies;
    }
}

// ---- Building from pieces ------------------------------------------------------------------------

// A part of a string, which is looked up again after texts have moved, or a plain text.
struct Piece {
    const DynStr* string = nullptr;
    std::size_t offset = 0;
    std::size_t length = 0;
    const char* plain = nullptr;

    Piece(const DynStr& whole) : Piece(whole, 0, DSLength(&whole)) {}
    Piece(const DynStr& from, std::size_t at, std::size_t count) : string(&from), offset(at), length(count) {}
    Piece(std::string_view text) : length(UpToNul(text).size()), plain(text.data()) {}

    const char* Start() const { return string ? string->text + offset : plain; }
};

// Whether a plain text in the heap may be moved when room is made there.
bool MayMove(DynStrHeap& heap, const char* address, std::size_t room) {
    return !FindRoom(heap, room) &&
           std::any_of(heap.segments.begin(), heap.segments.end(), [address](const auto* segment) {
               return address >= segment->memory && address < segment->memory + segment->size;
           });
}

void Build(std::span<const Piece> pieces, DynStrHeap& heapOfNew, Owned<DynStr>& result) {
    std::size_t length = 0;
    for (const Piece& piece : pieces) length += piece.length;
    DynStrHeap& heap = result && result->segment ? *result->segment->heap : heapOfNew;

    // What the result already begins with stays where it is.
    const bool kept = result && !pieces.empty() && pieces[0].string == result.get() && pieces[0].offset == 0;
    const std::size_t begin = kept ? pieces[0].length : 0;
    const std::span<const Piece> rest = pieces.subspan(kept ? 1 : 0);

    // Pieces that would be overwritten, or that lie where texts may move, are copied first.
    const bool grows = !result || length + 1 > result->capacity;
    const bool copied = std::any_of(rest.begin(), rest.end(), [&](const Piece& piece) {
        if (piece.length == 0) return false;
        if (piece.string) return piece.string == result.get() && piece.offset + piece.length > begin;
        if (result && piece.plain + piece.length > result->text + begin &&
            piece.plain < result->text + result->capacity) {
            return true;
        }
        return grows && MayMove(heap, piece.plain, length + 1);
    });
    std::string copy;
    if (copied) {
        for (const Piece& piece : rest) copy.append(piece.Start(), piece.length);
    }

    if (!result) {
        result = Owned<DynStr>(&NewString(heap, length + 1));
    } else {
        Grow(*result, length + 1, kept);
    }
    char* to = result->text + begin;
    if (copied) {
        std::memcpy(to, copy.data(), copy.size());
    } else {
        for (const Piece& piece : rest) {
            if (piece.length != 0) std::memcpy(to, piece.Start(), piece.length);
            to += piece.length;
        }
    }
    result->text[length] = '\0';
    result->used = length + 1;
}

void Build(std::initializer_list<Piece> pieces, const DynStr& first, Owned<DynStr>& result) {
    Build({pieces.begin(), pieces.size()}, DSHeap(first), result);
}

void Replace(const DynStr& source, std::size_t index, std::size_t count, const Piece& inserted,
             Owned<DynStr>& result) {
    DynStr_Require(index < source.used);
    const std::size_t length = DSLength(&source);
    const std::size_t behind = index + std::min(count, length - index);
    Build({Piece(source, 0, index), inserted, Piece(source, behind, length - behind)}, source, result);
}

Owned<DynStr> NewText(DynStrHeap& heap, std::string_view text, std::size_t minimum) {
    const std::size_t capacity = std::max(minimum, text.size() + 1);
    std::string copy;
    if (MayMove(heap, text.data(), capacity)) text = copy = text;
    DynStr& string = NewString(heap, capacity);
    std::copy(text.begin(), text.end(), string.text);
    string.text[text.size()] = '\0';
    string.used = text.size() + 1;
    return Owned<DynStr>(&string);
}

DynStrHeap& CommonHeap() {
    DSInit();
    return *state->common;
}

DynStrHeap& TemporaryHeap() {
    DSInit();
    return *state->temporary;
}

template <class Change> void Changed(const DynStr& source, Owned<DynStr>& result, Change change) {
    DSAssign(source, result);
    std::transform(result->text, result->text + DSLength(result), result->text, change);
}

} // namespace

void DynStr_Require(bool condition) {
    if (!condition) __assert_fail("FALSE", DynStr_unit, 86, "Error");
}

void DynStr_CountUnescaped(std::size_t count) {
    counters.numberOfXXX0 += static_cast<std::uint32_t>(count);
}

// ---- Heaps ---------------------------------------------------------------------------------------

void DSInit() {
    if (state->common) return;
    state->common = DSCreateHeap(65536, 65536).release();
    state->temporary = DSCreateHeap(4096, 4096).release();
    state->temporary->temporary = true;
}

Owned<DynStrHeap> DSCreateHeap(std::size_t size, std::size_t increment) {
    Owned<DynStrHeap> heap = MakeOwned<DynStrHeap>();
    heap->increment = increment;
    AddSegment(*heap, size);
    state->heaps.push_back(heap.get());
    return heap;
}

void DSFreeHeap(Owned<DynStrHeap>& heap) {
    heap = nullptr;
}

void Free(DynStrHeap* heap) noexcept {
    DynStr_Require(std::erase(state->heaps, heap) == 1);
    for (DynStrSegment* segment : heap->segments) {
        for (DynStr* string = segment->first; string; string = string->next) {
            string->segment = nullptr; // its holders free it
            string->text = noText;
            string->capacity = string->used = 1;
        }
        Free(segment);
    }
    for (DynStr* string : heap->recycled) FreeRecord(string);
    FreeRecord(heap);
}

void DSLockHeap(DynStrHeap& heap) {
    ++heap.locks;
}

void DSUnlockHeap(DynStrHeap& heap) {
    --heap.locks;
}

bool DSRmGarbage(DynStrHeap& heap, bool compact, bool pack) {
    if (heap.locks != 0) return true;
    ++counters.numberOfDSRmGarbageCalls;
    for (DynStrSegment* segment : heap.segments) {
        if (segment->garbage == 0 || !(compact || pack)) continue;
        char* to = segment->memory;
        for (DynStr* string = segment->first; string; string = string->next) {
            if (string->text > to) std::memmove(to, string->text, string->used);
            string->text = to;
            if (pack) string->capacity = string->used;
            to += string->capacity;
        }
        segment->fill = to;
        segment->free = segment->size - static_cast<std::size_t>(to - segment->memory);
        segment->garbage = 0;
    }
    for (DynStr* string : heap.recycled) FreeRecord(string);
    heap.recycled.clear();
    return false;
}

void DSGetHeapSize(const DynStrHeap* heap, std::size_t& size, std::size_t& strings) {
    size = strings = 0;
    for (const DynStrSegment* segment : (heap ? *heap : CommonHeap()).segments) {
        size += segment->size;
        for (const DynStr* string = segment->first; string; string = string->next) ++strings;
    }
}

DynStrStats DSGetStats() {
    DynStrStats stats = counters;
    const auto add = [](std::uint32_t& sum, std::size_t value) { sum += static_cast<std::uint32_t>(value); };
    const auto most = [](std::uint32_t& largest, std::size_t value) {
        largest = std::max(largest, static_cast<std::uint32_t>(value));
    };
    stats.sizeOfHeapStruct = sizeof(DynStrSegment);
    stats.sizeOfDynStrStruct = sizeof(DynStr);
    add(stats.numberOfHeaps, state->heaps.size());
    for (const DynStrHeap* heap : state->heaps) {
        add(stats.numberOfHeapSegments, heap->segments.size());
        add(stats.numberOfFreeStrings, heap->recycled.size());
        for (const DynStrSegment* segment : heap->segments) {
            add(stats.sizeOfHeaps, segment->size);
            add(stats.freeInHeaps, segment->free);
            const char* end = segment->memory;
            for (const DynStr* string = segment->first; string; string = string->next) {
                if (string->text != end)
                    add(stats.unusedByStrings, static_cast<std::size_t>(string->text - end) + 1);
                end = string->text + string->capacity;
                ++stats.numberOfUsedStrings;
                add(stats.sizeOfStrings, string->capacity);
                add(stats.usedByStrings, string->used);
                most(stats.maxSize, string->capacity);
                most(stats.maxUsed, string->used);
                most(stats.maxRefCount, string->holders);
            }
        }
    }
    return stats;
}

// ---- Strings and their holders -------------------------------------------------------------------

Owned<DynStr> DSCreateStr(std::string_view text, std::size_t minimum) {
    return NewText(CommonHeap(), UpToNul(text), minimum);
}

Owned<DynStr> DSCreateHStr(DynStrHeap& heap, std::string_view text, std::size_t minimum) {
    return NewText(heap, UpToNul(text), minimum);
}

Owned<DynStr> DSCreateStrLen(std::string_view text, std::size_t minimum) {
    return DSCreateHStrLen(CommonHeap(), text, minimum);
}

Owned<DynStr> DSCreateHStrLen(DynStrHeap& heap, std::string_view text, std::size_t minimum) {
    Owned<DynStr> string = NewText(heap, text, minimum);
    const std::size_t end = UpToNul(text).size();
    std::memset(string->text + end, 0, text.size() - end);
    return string;
}

Owned<DynStr> DSCreate(const DynStr* source, std::size_t minimum) {
    return NewText(source ? DSHeap(*source) : CommonHeap(), DSView(source), minimum);
}

Owned<DynStr> DSCreateH(DynStrHeap& heap, const DynStr& source, std::size_t minimum) {
    return NewText(heap, DSView(&source), minimum);
}

Owned<DynStr> DSCreateTmp(const DynStr* source, std::size_t minimum) {
    return NewText(TemporaryHeap(), DSView(source), minimum);
}

Owned<DynStr> DSCreateTmpStr(std::string_view text, std::size_t minimum) {
    return NewText(TemporaryHeap(), UpToNul(text), minimum);
}

void DSCreateArr(DynStrArray& array, std::size_t count) {
    array.clear();
    for (std::size_t i = 0; i < count; ++i) array.push_back(DSCreateStr(""));
}

void DSFreeArr(DynStrArray& array) {
    array.clear();
}

Owned<DynStr> DSIncRef(DynStr& string) {
    DynStr_Require(string.holders > 0);
    ++string.holders;
    return Owned<DynStr>(&string);
}

void DSDecRef(Owned<DynStr>& string) {
    DynStr_Require(string && string->holders > 0);
    string = nullptr;
}

void DSFree(Owned<DynStr>& string) {
    string = nullptr;
}

void Free(DynStr* string) noexcept {
    if (--string->holders > 0) return;
    if (!string->segment) {
        FreeRecord(string);
        return;
    }
    Unlink(*string);
    string->segment->heap->recycled.push_back(string);
}

// ---- The string itself ---------------------------------------------------------------------------

DynStrHeap& DSHeap(const DynStr& string) {
    return string.segment ? *string.segment->heap : CommonHeap();
}

bool DSIsTmp(const DynStr& string) {
    return DSHeap(string).temporary;
}

std::uint32_t DSRefCount(const DynStr& string) {
    return string.holders;
}

char* DSStr(DynStr& string) {
    return string.text;
}

const char* DSStr(const DynStr& string) {
    return string.text;
}

std::string_view DSView(const DynStr* string) {
    return string ? std::string_view(string->text, DSLength(string)) : std::string_view();
}

std::size_t DSLength(const DynStr* string) {
    return string && string->used > 0 ? string->used - 1 : 0;
}

std::size_t DSUsed(const DynStr& string) {
    return string.used;
}

std::size_t DSSize(const DynStr& string) {
    return string.capacity;
}

void DSSetSize(DynStr& string, std::size_t size) {
    if (size > string.capacity) {
        Grow(string, size, true);
    } else {
        DynStr_Require(size > string.used);
        string.capacity = size;
    }
}

void DSSetUsed(DynStr& string, std::size_t used) {
    string.used = std::min(used, string.capacity);
}

void DSPack(DynStr& string) {
    string.capacity = string.used;
}

std::size_t DSToStr(const DynStr* string, TextOut text) {
    if (text.capacity() == 0) return 0;
    const std::string_view part = DSView(string).substr(0, text.capacity() - 1);
    text.set(part);
    return part.size();
}

std::size_t DSCopyStr(const DynStr& string, std::size_t index, std::size_t count, TextOut text) {
    DynStr_Require(index < string.used && text.capacity() > 0);
    const std::string_view part = DSView(&string).substr(index, std::min(count, text.capacity()));
    text.set(part);
    return part.size();
}

char DSGetChar(const DynStr& string, std::size_t index) {
    DynStr_Require(index < string.used);
    return string.text[index];
}

void DSSetChar(DynStr& string, std::size_t index, char c) {
    DynStr_Require(index < string.used);
    string.text[index] = c;
}

int DSCmp(const DynStr& a, const DynStr& b) {
    return DSCmpStr(a, DSView(&b));
}

int DSCmpStr(const DynStr& a, std::string_view b) {
    return UpToNul(DSView(&a)).compare(UpToNul(b));
}

bool DSEqual(const DynStr* a, const DynStr* b) {
    return a == b || (a && b && DSCmp(*a, *b) == 0);
}

std::size_t DSPos(const DynStr& string, const DynStr& part, std::size_t start) {
    return DSPosStr(string, DSView(&part), start);
}

std::size_t DSPosStr(const DynStr& string, std::string_view part, std::size_t start) {
    DynStr_Require(start < string.used);
    return DSView(&string).find(UpToNul(part), start);
}

std::size_t DSCharPos(const DynStr& string, char c, std::size_t start) {
    DynStr_Require(start < string.used);
    return DSView(&string).find(c, start);
}

// ---- Building ------------------------------------------------------------------------------------

void DSAssign(const DynStr& source, Owned<DynStr>& result) {
    Build({source}, source, result);
}

void DSAssignStr(std::string_view text, Owned<DynStr>& result) {
    const Piece piece(text);
    Build({&piece, 1}, CommonHeap(), result);
}

void DSConcat(const DynStr& a, const DynStr& b, Owned<DynStr>& result) {
    Build({a, b}, a, result);
}

void DSConcatStr(const DynStr& a, std::string_view b, Owned<DynStr>& result) {
    Build({a, b}, a, result);
}

void DSConcatChar(const DynStr& a, char c, Owned<DynStr>& result) {
    if (&a != result.get() || a.used == 0 || c == '\0') return Build({a, std::string_view(&c, 1)}, a, result);
    Grow(*result, result->used + 1, true);
    result->text[result->used - 1] = c;
    result->text[result->used++] = '\0';
}

void DSConcat3(const DynStr& a, std::string_view between, const DynStr& b, Owned<DynStr>& result) {
    Build({a, between, b}, a, result);
}

void DSConcat3Str(const DynStr& a, std::string_view b, std::string_view c, Owned<DynStr>& result) {
    Build({a, b, c}, a, result);
}

void DSCopy(const DynStr& source, std::size_t index, std::size_t count, Owned<DynStr>& result) {
    DynStr_Require(index < source.used);
    Build({Piece(source, index, std::min(count, DSLength(&source) - index))}, source, result);
}

void DSDelete(const DynStr& source, std::size_t index, std::size_t count, Owned<DynStr>& result) {
    DSReplaceStr(source, index, count, "", result);
}

void DSInsert(const DynStr& source, std::size_t index, const DynStr& inserted, Owned<DynStr>& result) {
    DSReplace(source, index, 0, inserted, result);
}

void DSInsertStr(const DynStr& source, std::size_t index, std::string_view inserted, Owned<DynStr>& result) {
    DSReplaceStr(source, index, 0, inserted, result);
}

void DSReplace(const DynStr& source, std::size_t index, std::size_t count, const DynStr& inserted,
               Owned<DynStr>& result) {
    DynStr_Require(&inserted != &source);
    Replace(source, index, count, inserted, result);
}

void DSReplaceStr(const DynStr& source, std::size_t index, std::size_t count, std::string_view inserted,
                  Owned<DynStr>& result) {
    Replace(source, index, count, inserted, result);
}

void DSRevert(const DynStr& source, Owned<DynStr>& result) {
    DSAssign(source, result);
    std::reverse(result->text, result->text + DSLength(result));
}

void DSToUpper(const DynStr& source, Owned<DynStr>& result) {
    Changed(source, result, [](char c) { return static_cast<char>(std::toupper(c)); });
}

void DSToLower(const DynStr& source, Owned<DynStr>& result) {
    Changed(source, result, [](char c) { return static_cast<char>(std::tolower(c)); });
}

void DSTrimWhite(const DynStr& source, Owned<DynStr>& result) {
    constexpr std::string_view white = " \t\n\v\f\r";
    const std::string_view text = DSView(&source);
    const std::size_t begin = std::min(text.find_first_not_of(white), text.size());
    const std::size_t end = std::max(text.find_last_not_of(white) + 1, begin);
    Build({Piece(source, begin, end - begin)}, source, result);
}

bool DSChomp(const DynStr& source, Owned<DynStr>& result) {
    const bool found = DSView(&source).ends_with('\n');
    Build({Piece(source, 0, DSLength(&source) - (found ? 1 : 0))}, source, result);
    return found;
}

void DSJoin(const DynStrArray& array, const DynStr* separator, Owned<DynStr>& result) {
    DSJoinStr(array, DSView(separator), result);
}

void DSJoinStr(const DynStrArray& array, std::string_view separator, Owned<DynStr>& result) {
    std::vector<Piece> pieces;
    for (const Owned<DynStr>& string : array) {
        if (!pieces.empty()) pieces.emplace_back(separator);
        pieces.emplace_back(*string);
    }
    Build(pieces, array.empty() ? CommonHeap() : DSHeap(*array[0]), result);
}

void DSPutLine(const DynStr& a, const DynStr& b, Owned<DynStr>& result) {
    Build({a, b, std::string_view("\n")}, a, result);
}

void DSPutLineStr(const DynStr& a, std::string_view b, Owned<DynStr>& result) {
    Build({a, b, std::string_view("\n")}, a, result);
}

void DSIncludePath(const DynStr& directory, const DynStr& name, Owned<DynStr>& result) {
    Build({directory, std::string_view("/"), name}, directory, result);
}

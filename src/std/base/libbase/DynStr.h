// Shared, growing texts that live in heaps of their own.
//
// Texts are carved one after another from large segments and moved together when a heap runs full. So the
// address that DSStr returns holds only until the next operation that may take room in the same heap, unless
// the heap is locked. Handles never move.
//
// Results go to a variable: a string that is already there gets the new text and keeps its holders, a null
// one is made in the heap of the first operand, or in the default heap. It may be one of the operands.
// Positions beyond a text's end are programming errors and end the program.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

struct DynStr;
struct DynStrHeap;
void Free(DynStr* string) noexcept; // gives up one holder
void Free(DynStrHeap* heap) noexcept;
using DynStrArray = std::vector<Owned<DynStr>>;

// ---- Heaps ---------------------------------------------------------------------------------------

void DSInit(); // the default and the temporary heap; the first string does it
Owned<DynStrHeap> DSCreateHeap(std::size_t size, std::size_t increment);
void DSFreeHeap(Owned<DynStrHeap>& heap); // its strings become empty and may only be given up
void DSLockHeap(DynStrHeap& heap);        // texts stay where they are until it is unlocked as often
void DSUnlockHeap(DynStrHeap& heap);

// Moves the texts together; with pack, room that strings don't use is given back too. TRUE when the heap
// is locked and nothing was done.
bool DSRmGarbage(DynStrHeap& heap, bool compact, bool pack);

void DSGetHeapSize(const DynStrHeap* heap, std::size_t& size, std::size_t& strings); // null: the default heap

struct DynStrStats {
    std::uint32_t sizeOfHeapStruct = 0;
    std::uint32_t sizeOfDynStrStruct = 0;
    std::uint32_t numberOfHeaps = 0;
    std::uint32_t numberOfHeapSegments = 0;
    std::uint32_t sizeOfHeaps = 0;
    std::uint32_t freeInHeaps = 0;
    std::uint32_t unusedByStrings = 0;
    std::uint32_t numberOfUsedStrings = 0;
    std::uint32_t numberOfFreeStrings = 0;
    std::uint32_t sizeOfStrings = 0;
    std::uint32_t usedByStrings = 0;
    std::uint32_t maxSize = 0;
    std::uint32_t maxUsed = 0;
    std::uint32_t maxRefCount = 0;
    std::uint32_t numberOfDSRmGarbageCalls = 0;
    std::uint32_t numberOfReallocs = 0;
    std::uint32_t numberOfExpandsInFreeSpace = 0;
    std::uint32_t numberOfCopies = 0;
    std::uint32_t numberOfNews = 0;
    std::uint32_t numberOfReuses = 0;
    std::uint32_t numberOfUnlinks = 0;
    std::uint32_t numberOfXXX0 = 0; // backslashes taken out by DSUnescapeSpaces
    std::uint32_t numberOfXXX1 = 0;
};
DynStrStats DSGetStats();

// ---- Strings and their holders -------------------------------------------------------------------

// The minimum is the room to begin with, the NUL behind the text included. It saves a string that grows in a
// loop from being moved each time.
Owned<DynStr> DSCreateStr(std::string_view text, std::size_t minimum = 0);
Owned<DynStr> DSCreateHStr(DynStrHeap& heap, std::string_view text, std::size_t minimum = 0);
Owned<DynStr> DSCreateStrLen(std::string_view text, std::size_t minimum = 0); // behind a NUL only NULs
Owned<DynStr> DSCreateHStrLen(DynStrHeap& heap, std::string_view text, std::size_t minimum = 0);
Owned<DynStr> DSCreate(const DynStr* source, std::size_t minimum = 0); // in the source's heap
Owned<DynStr> DSCreateH(DynStrHeap& heap, const DynStr& source, std::size_t minimum = 0);

// For operands that live as long as the call.
Owned<DynStr> DSCreateTmp(const DynStr* source, std::size_t minimum = 0);
Owned<DynStr> DSCreateTmpStr(std::string_view text, std::size_t minimum = 0);

void DSCreateArr(DynStrArray& array, std::size_t count); // empty strings
void DSFreeArr(DynStrArray& array);

Owned<DynStr> DSIncRef(DynStr& string); // one more holder of the same string
void DSDecRef(Owned<DynStr>& string);   // one less; the last one releases it
void DSFree(Owned<DynStr>& string);     // the same, also for a null string

// ---- The string itself ---------------------------------------------------------------------------

DynStrHeap& DSHeap(const DynStr& string);
bool DSIsTmp(const DynStr& string);
std::uint32_t DSRefCount(const DynStr& string);
char* DSStr(DynStr& string);
const char* DSStr(const DynStr& string);
std::string_view DSView(const DynStr* string); // like the address, it holds only for a short time
std::size_t DSLength(const DynStr* string);
std::size_t DSUsed(const DynStr& string); // with the NUL
std::size_t DSSize(const DynStr& string); // the room it has
void DSSetSize(DynStr& string, std::size_t size);
void DSSetUsed(DynStr& string, std::size_t used); // the caller places the NUL
void DSPack(DynStr& string);
std::size_t DSToStr(const DynStr* string, TextOut text); // leaves room for a NUL
std::size_t DSCopyStr(const DynStr& string, std::size_t index, std::size_t count, TextOut text);
char DSGetChar(const DynStr& string, std::size_t index);
void DSSetChar(DynStr& string, std::size_t index, char c);

int DSCmp(const DynStr& a, const DynStr& b); // negative, 0 or positive
int DSCmpStr(const DynStr& a, std::string_view b);
bool DSEqual(const DynStr* a, const DynStr* b);

std::size_t DSPos(const DynStr& string, const DynStr& part, std::size_t start);
std::size_t DSPosStr(const DynStr& string, std::string_view part, std::size_t start);
std::size_t DSCharPos(const DynStr& string, char c, std::size_t start);

// ---- Building ------------------------------------------------------------------------------------

void DSAssign(const DynStr& source, Owned<DynStr>& result);
void DSAssignStr(std::string_view text, Owned<DynStr>& result);
void DSConcat(const DynStr& a, const DynStr& b, Owned<DynStr>& result);
void DSConcatStr(const DynStr& a, std::string_view b, Owned<DynStr>& result);
void DSConcatChar(const DynStr& a, char c, Owned<DynStr>& result);
void DSConcat3(const DynStr& a, std::string_view between, const DynStr& b, Owned<DynStr>& result);
void DSConcat3Str(const DynStr& a, std::string_view b, std::string_view c, Owned<DynStr>& result);
void DSCopy(const DynStr& source, std::size_t index, std::size_t count, Owned<DynStr>& result);
void DSDelete(const DynStr& source, std::size_t index, std::size_t count, Owned<DynStr>& result);
void DSInsert(const DynStr& source, std::size_t index, const DynStr& inserted, Owned<DynStr>& result);
void DSInsertStr(const DynStr& source, std::size_t index, std::string_view inserted, Owned<DynStr>& result);
void DSReplace(const DynStr& source, std::size_t index, std::size_t count, const DynStr& inserted,
               Owned<DynStr>& result);
void DSReplaceStr(const DynStr& source, std::size_t index, std::size_t count, std::string_view inserted,
                  Owned<DynStr>& result);
void DSRevert(const DynStr& source, Owned<DynStr>& result);
void DSToUpper(const DynStr& source, Owned<DynStr>& result); // by the current locale
void DSToLower(const DynStr& source, Owned<DynStr>& result);
void DSTrimWhite(const DynStr& source, Owned<DynStr>& result);
bool DSChomp(const DynStr& source, Owned<DynStr>& result); // takes one line feed off the end
void DSJoin(const DynStrArray& array, const DynStr* separator, Owned<DynStr>& result);
void DSJoinStr(const DynStrArray& array, std::string_view separator, Owned<DynStr>& result);
void DSPutLine(const DynStr& a, const DynStr& b, Owned<DynStr>& result); // with a line feed behind
void DSPutLineStr(const DynStr& a, std::string_view b, Owned<DynStr>& result);
void DSIncludePath(const DynStr& directory, const DynStr& name, Owned<DynStr>& result);

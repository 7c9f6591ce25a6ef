#include "containers/tables/LongSets.h"

#include <functional>
#include <vector>

bool LongSets_done = true;
LongSetsError LongSets_lsError = LongSetsError::TooLarge;

struct LongSet {
    std::vector<bool> members;
};

namespace {

constexpr std::size_t maxSize = 16384;

bool Check(bool sound, LongSetsError error) {
    LongSets_done = sound;
    if (!sound) LongSets_lsError = error;
    return sound;
}

bool CheckRange(const LongSet* set, std::size_t first, std::size_t last) {
    return Check(set, LongSetsError::NullSet) &&
           Check(last < set->members.size(), LongSetsError::OutOfRange) &&
           Check(first <= last, LongSetsError::EmptyRange);
}

bool CheckSame(const LongSet* a, const LongSet* b) {
    return Check(a && b, LongSetsError::NullSet) &&
           Check(a->members.size() == b->members.size(), LongSetsError::DifferentSizes);
}

void Fill(LongSet* set, std::size_t first, std::size_t last, bool present) {
    if (!CheckRange(set, first, last)) return;
    for (std::size_t i = first; i <= last; ++i) set->members[i] = present;
}

template <class Operation>
void Combine(const LongSet* a, const LongSet* b, LongSet* result, Operation operation) {
    if (!CheckSame(a, b) || !CheckSame(a, result)) return;
    for (std::size_t i = 0; i < a->members.size(); ++i)
        result->members[i] = operation(a->members[i], b->members[i]);
}

std::size_t Code(char c) {
    return static_cast<unsigned char>(c);
}

} // namespace

void Free(LongSet* set) noexcept {
    FreeRecord(set);
}

Owned<LongSet> LongSets_LSCreate(std::size_t size) {
    if (!Check(size <= maxSize, LongSetsError::TooLarge)) return nullptr;
    return MakeOwned<LongSet>(std::vector<bool>(size));
}

void LongSets_LSDelete(Owned<LongSet>& set) {
    if (Check(bool(set), LongSetsError::NullSet)) set = nullptr;
}

std::size_t LongSets_LSSize(const LongSet* set) {
    return Check(set, LongSetsError::NullSet) ? set->members.size() : 0;
}

void LongSets_LSIncl(LongSet* set, std::size_t element) {
    Fill(set, element, element, true);
}

void LongSets_LSExcl(LongSet* set, std::size_t element) {
    Fill(set, element, element, false);
}

bool LongSets_LSIn(const LongSet* set, std::size_t element) {
    return Check(set && element < set->members.size(), LongSetsError::OutOfRange) && set->members[element];
}

void LongSets_LSSet(LongSet* set, std::size_t first, std::size_t last) {
    Fill(set, first, last, true);
}

void LongSets_LSReset(LongSet* set, std::size_t first, std::size_t last) {
    Fill(set, first, last, false);
}

void LongSets_LSAssign(const LongSet* source, LongSet* target) {
    if (CheckSame(source, target)) target->members = source->members;
}

bool LongSets_LSEqual(const LongSet* a, const LongSet* b) {
    return CheckSame(a, b) && a->members == b->members;
}

void LongSets_LSUnion(const LongSet* a, const LongSet* b, LongSet* result) {
    Combine(a, b, result, std::logical_or<bool>());
}

void LongSets_LSIntersection(const LongSet* a, const LongSet* b, LongSet* result) {
    Combine(a, b, result, std::logical_and<bool>());
}

void LongSets_LSDifference(const LongSet* a, const LongSet* b, LongSet* result) {
    Combine(a, b, result, std::greater<bool>()); // in A and not in B
}

void LongSets_LSSymDifference(const LongSet* a, const LongSet* b, LongSet* result) {
    Combine(a, b, result, std::not_equal_to<bool>());
}

Owned<LongSet> LongSets_CSCreate() {
    return LongSets_LSCreate(256);
}

void LongSets_CSIncl(LongSet* set, char c) {
    LongSets_LSIncl(set, Code(c));
}

void LongSets_CSExcl(LongSet* set, char c) {
    LongSets_LSExcl(set, Code(c));
}

bool LongSets_CSIn(const LongSet* set, char c) {
    return LongSets_LSIn(set, Code(c));
}

void LongSets_CSSet(LongSet* set, char first, char last) {
    LongSets_LSSet(set, Code(first), Code(last));
}

void LongSets_CSReset(LongSet* set, char first, char last) {
    LongSets_LSReset(set, Code(first), Code(last));
}

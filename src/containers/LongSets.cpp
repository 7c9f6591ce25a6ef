#include "containers/LongSets.h"

#include <functional>
#include <vector>

bool LongSets_done = true;
LongSetsError LongSets_lsError = LongSetsError::TooLarge;

struct LongSet {
    std::vector<bool> members;
};

namespace {

constexpr std::size_t maxSize = 16384;

bool check(bool sound, LongSetsError error) {
    LongSets_done = sound;
    if (!sound) LongSets_lsError = error;
    return sound;
}

bool checkRange(const LongSet* set, std::size_t first, std::size_t last) {
    return check(set, LongSetsError::NullSet) &&
           check(last < set->members.size(), LongSetsError::OutOfRange) &&
           check(first <= last, LongSetsError::EmptyRange);
}

bool checkSame(const LongSet* a, const LongSet* b) {
    return check(a && b, LongSetsError::NullSet) &&
           check(a->members.size() == b->members.size(), LongSetsError::DifferentSizes);
}

void fill(LongSet* set, std::size_t first, std::size_t last, bool present) {
    if (!checkRange(set, first, last)) return;
    for (std::size_t i = first; i <= last; ++i) set->members[i] = present;
}

template <class Operation>
void combine(const LongSet* a, const LongSet* b, LongSet* result, Operation operation) {
    if (!checkSame(a, b) || !checkSame(a, result)) return;
    for (std::size_t i = 0; i < a->members.size(); ++i)
        result->members[i] = operation(a->members[i], b->members[i]);
}

std::size_t code(char c) {
    return static_cast<unsigned char>(c);
}

} // namespace

void Free(LongSet* set) noexcept {
    FreeRecord(set);
}

Owned<LongSet> LongSets_LSCreate(std::size_t size) {
    if (!check(size <= maxSize, LongSetsError::TooLarge)) return nullptr;
    return MakeOwned<LongSet>(std::vector<bool>(size));
}

void LongSets_LSDelete(Owned<LongSet>& set) {
    if (check(bool(set), LongSetsError::NullSet)) set = nullptr;
}

std::size_t LongSets_LSSize(const LongSet* set) {
    return check(set, LongSetsError::NullSet) ? set->members.size() : 0;
}

void LongSets_LSIncl(LongSet* set, std::size_t element) {
    fill(set, element, element, true);
}

void LongSets_LSExcl(LongSet* set, std::size_t element) {
    fill(set, element, element, false);
}

bool LongSets_LSIn(const LongSet* set, std::size_t element) {
    return check(set && element < set->members.size(), LongSetsError::OutOfRange) && set->members[element];
}

void LongSets_LSSet(LongSet* set, std::size_t first, std::size_t last) {
    fill(set, first, last, true);
}

void LongSets_LSReset(LongSet* set, std::size_t first, std::size_t last) {
    fill(set, first, last, false);
}

void LongSets_LSAssign(const LongSet* source, LongSet* target) {
    if (checkSame(source, target)) target->members = source->members;
}

bool LongSets_LSEqual(const LongSet* a, const LongSet* b) {
    return checkSame(a, b) && a->members == b->members;
}

void LongSets_LSUnion(const LongSet* a, const LongSet* b, LongSet* result) {
    combine(a, b, result, std::logical_or<bool>());
}

void LongSets_LSIntersection(const LongSet* a, const LongSet* b, LongSet* result) {
    combine(a, b, result, std::logical_and<bool>());
}

void LongSets_LSDifference(const LongSet* a, const LongSet* b, LongSet* result) {
    combine(a, b, result, std::greater<bool>()); // in A and not in B
}

void LongSets_LSSymDifference(const LongSet* a, const LongSet* b, LongSet* result) {
    combine(a, b, result, std::not_equal_to<bool>());
}

Owned<LongSet> LongSets_CSCreate() {
    return LongSets_LSCreate(256);
}

void LongSets_CSIncl(LongSet* set, char c) {
    LongSets_LSIncl(set, code(c));
}

void LongSets_CSExcl(LongSet* set, char c) {
    LongSets_LSExcl(set, code(c));
}

bool LongSets_CSIn(const LongSet* set, char c) {
    return LongSets_LSIn(set, code(c));
}

void LongSets_CSSet(LongSet* set, char first, char last) {
    LongSets_LSSet(set, code(first), code(last));
}

void LongSets_CSReset(LongSet* set, char first, char last) {
    LongSets_LSReset(set, code(first), code(last));
}

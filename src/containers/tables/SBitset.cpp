#include "containers/tables/SBitset.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <functional>
#include <string>
#include <vector>

SBitsetError SBitset_error = SBitsetError::None;

struct SBitset {
    std::size_t size;
    std::vector<std::uint64_t> words; // bits from the size on are 0
};

namespace {

constexpr std::size_t maxSize = 268435456, wordBits = 64;

bool Check(const SBitset* set) {
    SBitset_error = set ? SBitsetError::None : SBitsetError::NullSet;
    return set != nullptr;
}

bool Check(const SBitset* set, std::size_t element) {
    if (Check(set) && element >= set->size) SBitset_error = SBitsetError::OutOfRange;
    return SBitset_error == SBitsetError::None;
}

constexpr std::uint64_t Bit(std::size_t element) {
    return std::uint64_t{1} << element % wordBits;
}

std::uint64_t Word(const SBitset& set, std::size_t index) {
    return index < set.words.size() ? set.words[index] : 0;
}

template <class Operation> Owned<SBitset> Combine(const SBitset* a, const SBitset* b, Operation operation) {
    if (!Check(a) || !Check(b)) return nullptr;
    Owned<SBitset> result = SBitset_Create(std::max(a->size, b->size));
    for (std::size_t i = 0; i < result->words.size(); ++i)
        result->words[i] = operation(Word(*a, i), Word(*b, i));
    return result;
}

// The first element from `start` on that is in the set, or isn't; the set's size when there is none.
std::size_t Find(const SBitset& set, std::size_t start, bool present) {
    for (std::size_t i = start / wordBits; i < set.words.size(); ++i) {
        std::uint64_t candidates = present ? set.words[i] : ~set.words[i];
        if (i == start / wordBits) candidates &= ~(Bit(start) - 1);
        if (candidates)
            return std::min(set.size, i * wordBits + static_cast<std::size_t>(std::countr_zero(candidates)));
    }
    return set.size;
}

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

// Takes a number off the text. One that is too large becomes the largest, which no set can hold.
bool TakeNumber(std::string_view& text, std::size_t& number) {
    const std::size_t start = std::min(text.find_first_not_of(' '), text.size());
    const std::string_view digits = text.substr(start);
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (error == std::errc::invalid_argument) return false;
    if (error == std::errc::result_out_of_range) number = maxSize;
    text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    return true;
}

std::size_t LargestNumber(std::string_view text) {
    std::size_t largest = 0, number = 0;
    while (!text.empty()) {
        if (IsDigit(text.front()) && TakeNumber(text, number))
            largest = std::max(largest, number);
        else
            text.remove_prefix(1);
    }
    return largest;
}

} // namespace

void Free(SBitset* set) noexcept {
    FreeRecord(set);
}

Owned<SBitset> SBitset_Create(std::size_t size) {
    const bool legal = size >= 1 && size <= maxSize;
    SBitset_error = legal ? SBitsetError::None : SBitsetError::IllegalSize;
    if (!legal) return nullptr;
    return MakeOwned<SBitset>(size, std::vector<std::uint64_t>((size + wordBits - 1) / wordBits));
}

Owned<SBitset> SBitset_Copy(const SBitset* set) {
    return Check(set) ? MakeOwned<SBitset>(*set) : nullptr;
}

void SBitset_Destroy(Owned<SBitset>& set) {
    SBitset_error = SBitsetError::None;
    set = nullptr;
}

std::size_t SBitset_NumberOfBits(const SBitset* set) {
    return Check(set) ? set->size : 0;
}

void SBitset_Include(SBitset* set, std::size_t element) {
    if (Check(set, element)) set->words[element / wordBits] |= Bit(element);
}

void SBitset_Exclude(SBitset* set, std::size_t element) {
    if (Check(set, element)) set->words[element / wordBits] &= ~Bit(element);
}

bool SBitset_In(const SBitset* set, std::size_t element) {
    return Check(set, element) && (set->words[element / wordBits] & Bit(element)) != 0;
}

void SBitset_Clear(SBitset* set) {
    if (Check(set)) std::fill(set->words.begin(), set->words.end(), 0);
}

void SBitset_Not(SBitset* set) {
    if (!Check(set)) return;
    for (std::uint64_t& word : set->words) word = ~word;
    if (set->size % wordBits != 0) set->words.back() &= Bit(set->size) - 1;
}

std::size_t SBitset_NumberOfSetBits(const SBitset* set) {
    std::size_t count = 0;
    if (Check(set))
        for (const std::uint64_t word : set->words) count += static_cast<std::size_t>(std::popcount(word));
    return count;
}

std::size_t SBitset_LowestSetBit(const SBitset* set) {
    if (!Check(set)) return npos;
    const std::size_t lowest = Find(*set, 0, true);
    return lowest < set->size ? lowest : npos;
}

std::size_t SBitset_HighestSetBit(const SBitset* set) {
    if (!Check(set)) return npos;
    for (std::size_t i = set->words.size(); i-- > 0;)
        if (set->words[i]) return i * wordBits + static_cast<std::size_t>(std::bit_width(set->words[i])) - 1;
    return npos;
}

bool SBitset_IsEmpty(const SBitset* set) {
    return SBitset_LowestSetBit(set) == npos;
}

bool SBitset_IsEqual(const SBitset* a, const SBitset* b) {
    SBitset_error = SBitsetError::None;
    if (a == b) return true;
    if (!Check(a) || !Check(b)) return false;
    for (std::size_t i = 0; i < std::max(a->words.size(), b->words.size()); ++i)
        if (Word(*a, i) != Word(*b, i)) return false;
    return true;
}

Owned<SBitset> SBitset_Or(const SBitset* a, const SBitset* b) {
    return Combine(a, b, std::bit_or<std::uint64_t>());
}

Owned<SBitset> SBitset_And(const SBitset* a, const SBitset* b) {
    return Combine(a, b, std::bit_and<std::uint64_t>());
}

Owned<SBitset> SBitset_Difference(const SBitset* a, const SBitset* b) {
    return Combine(a, b, [](std::uint64_t x, std::uint64_t y) { return x & ~y; });
}

void SBitset_ToString(const SBitset* set, TextOut text) {
    std::string result;
    for (std::size_t first = set ? Find(*set, 0, true) : npos; set && first < set->size;) {
        const std::size_t end = Find(*set, first, false);
        if (!result.empty()) result += ',';
        result += std::to_string(first);
        if (end - first > 1) result += '-' + std::to_string(end - 1);
        first = end < set->size ? Find(*set, end, true) : end;
    }
    text.set(result);
}

Owned<SBitset> SBitset_FromString(std::string_view text) {
    text = UpToNul(text);
    if (text.empty()) return nullptr;
    Owned<SBitset> set = SBitset_Create(LargestNumber(text) + 1);
    std::size_t first = 0;
    while (set && TakeNumber(text, first)) {
        std::size_t last = first;
        if (text.starts_with('-')) {
            text.remove_prefix(1);
            if (!TakeNumber(text, last)) break;
        }
        for (std::size_t element = first; element <= last; ++element) SBitset_Include(set, element);
        text.remove_prefix(std::min<std::size_t>(1, text.size())); // the separator, whatever it is
    }
    return set;
}

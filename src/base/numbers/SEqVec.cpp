#include "base/numbers/SEqVec.h"

#include <algorithm>

namespace {

std::uint32_t Joined(SEqVecNumbers numbers, std::size_t count) {
    std::uint32_t sum = 0;
    for (const std::int32_t number : numbers.first(count))
        sum = sum * 256 + static_cast<std::uint32_t>(number);
    return sum;
}

} // namespace

bool SEqVec_IEqual(SEqVecNumbers a, SEqVecNumbers b, std::size_t count) {
    return std::ranges::equal(a.first(count), b.first(count));
}

bool SEqVec_IEqual1(SEqVecNumbers a, SEqVecNumbers b) {
    return Joined(a, 1) == Joined(b, 1);
}

bool SEqVec_IEqual2(SEqVecNumbers a, SEqVecNumbers b) {
    return Joined(a, 2) == Joined(b, 2);
}

bool SEqVec_IEqual3(SEqVecNumbers a, SEqVecNumbers b) {
    return Joined(a, 3) == Joined(b, 3);
}

bool SEqVec_IEqual4(SEqVecNumbers a, SEqVecNumbers b) {
    return Joined(a, 4) == Joined(b, 4);
}

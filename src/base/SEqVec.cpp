#include "base/SEqVec.h"

#include <algorithm>

namespace {

std::uint32_t joined(SEqVecNumbers numbers, std::size_t count) {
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
    return joined(a, 1) == joined(b, 1);
}

bool SEqVec_IEqual2(SEqVecNumbers a, SEqVecNumbers b) {
    return joined(a, 2) == joined(b, 2);
}

bool SEqVec_IEqual3(SEqVecNumbers a, SEqVecNumbers b) {
    return joined(a, 3) == joined(b, 3);
}

bool SEqVec_IEqual4(SEqVecNumbers a, SEqVecNumbers b) {
    return joined(a, 4) == joined(b, 4);
}

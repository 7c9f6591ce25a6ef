#include "Bench.h"

#include "containers/lists/IntVector.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace {

const Row sort("vector: 100,000 ascending integers turned round", "std::sort", 1.5, [] {
    constexpr std::int32_t count = 100'000;
    std::vector<std::int32_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    const auto vector = IntVector_Create(count);
    for (const std::int32_t number : numbers) IntVector_AddElement(vector, number);
    Compare(
        [&] {
            auto copy = IntVector_Copy(vector);
            IntVector_Sort(copy, SortOrder::Descending);
        },
        [&] {
            auto copy = numbers;
            std::sort(copy.begin(), copy.end(), std::greater<>());
        });
});

} // namespace

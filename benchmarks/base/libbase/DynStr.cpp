#include "Bench.h"

#include "base/numbers/SMath.h"
#include "std/base/libbase/DynStr.h"

#include <cmath>
#include <string>

namespace {

constexpr int count = 1'000'000;

const Row append("text: 1,000,000 characters added to the newest", "std::string", 5, [] {
    Compare(
        [] {
            Owned<DynStr> text = DSCreateStr("");
            for (int i = 0; i < count; ++i) DSConcatChar(*text, 'x', text);
        },
        [] {
            std::string text;
            for (int i = 0; i < count; ++i) Keep(text += 'x');
        });
});

const Row rounding("number: 1,000,000 reals rounded", "lrint", 3, [] {
    const auto each = [](auto round) {
        for (int i = 0; i < count; ++i) Keep(round(i * 0.37));
    };
    Compare([&] { each(SMath_DRou); }, [&] { each([](double x) { return std::lrint(x); }); });
});

} // namespace

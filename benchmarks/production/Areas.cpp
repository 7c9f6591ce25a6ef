#include "Bench.h"

#include "production/layouts/FLRArea.h"

namespace {

// Columns of 16 separations, each with a mark beside it.
FLRArea Cylinder(int count) {
    FLRArea set;
    for (int i = 0; i < count; ++i) {
        const int column = i / 32, row = i % 16;
        FLRAreaEntry& area = set.areas.emplace_back();
        area.plain = area.adaptable = i % 32 >= 16;
        area.rect = {3.0 * column + (area.plain ? 2.1 : 0), 3.0 * row, area.plain ? 0.3 : 2, 2};
        area.subAreas.push_back({area.origin, area.rect, {}, {}});
    }
    return set;
}

const Row optimised("layout: 1,024 raster areas optimised", "256 of them", 16, [] {
    const FLRArea many = Cylinder(1024), few = Cylinder(256);
    const auto optimise = [](FLRArea set) {
        const std::size_t columns = set.areas.size() / 32;
        FLRArea_Optimize(set);
        Require(set.areas.size() == columns, "one pass for each column");
    };
    Compare([&] { optimise(many); }, [&] { optimise(few); });
});

} // namespace

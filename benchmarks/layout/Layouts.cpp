#include "Bench.h"

#include "image/SScan.h"
#include "layout/LDIO.h"
#include "layout/geometry/ScanConv.h"

#include <cmath>
#include <cstring>
#include <numbers>

namespace {

// Half a metre across, at 2540 dpi.
void FillDisc(ScanConvMode mode) {
    constexpr std::int32_t size = 50'000, corners = 1024;
    SPath2D disc;
    for (int i = 0; i < corners; ++i) {
        const double angle = 2 * std::numbers::pi * i / corners;
        disc.push_back({{size / 2 * (1 + std::cos(angle)), size / 2 * (1 + std::sin(angle))},
                        i ? pathLineTo : pathMoveTo});
    }
    const SPath2DIPath path = SPath2D_PathToIPath(disc);
    const auto scan = SScan_Create(1, size + 1, false);
    SScan_AddMask(scan);
    std::uint8_t* const mask = scan->channels[1];
    Compare(
        [&] {
            const auto converter = ScanConv_Create(mode, ScanConvOrder::TopDown, path);
            for (std::int32_t y = 0; y < size; ++y) ScanConv_FillMaskChan(*converter, *scan);
            Require(mask[size / 2] > 0 && mask[0] == 0, "the disc's last row");
        },
        [&] {
            for (std::int32_t y = 0; y < size; ++y) {
                std::memset(mask, y, size);
                Keep(*mask);
            }
        });
}

void SavePage(const char* name, int parts) {
    const auto page = LDpages_Create();
    for (int i = 0; i < parts; ++i) {
        LDparts* const part = LDpages_Add(*page, LDparts_Create(LDpartKind::Image)).part;
        LDparts_InitGeoMat(part, {i / 7.0, 1, i / 7.0 + 3, 5}, 0.3);
        part->imageMatrix = part->geometry;
    }
    LDIO_Write(name, *page);
}

const Row plain("layout: a large disc into a mask", "memset", 3, [] { FillDisc(ScanConvMode::Plain); });
const Row smooth("layout: the same with smooth edges", "memset", 3, [] { FillDisc(ScanConvMode::Mask); });

const Row reading("layout: a page of 2,000 parts read", "four of 500", 1.2, [] {
    SavePage("large.ldl", 2000);
    SavePage("small.ldl", 500);
    Owned<LDpages> large, small[4];
    Compare([&] { Require(LDIO_Read("large.ldl", large) && LDpages_Size(*large) == 2000, "the large page"); },
            [&] {
                for (Owned<LDpages>& page : small) LDIO_Read("small.ldl", page);
            });
});

} // namespace

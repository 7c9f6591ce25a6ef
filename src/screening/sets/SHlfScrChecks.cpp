// The gradations of ranges, and what a set does to white and to the full tone.
#include "base/Near.h"
#include "colour/SImgGrad.h"
#include "screening/sets/SHlfScrParts.h"

#include <algorithm>

namespace {

void ForEachPoint(SRGrada* curve, FunctionRef<void(const SRGradaPoint&)> visit) {
    SRGradaPoint point;
    SRGrada_FirstPoint(curve, point);
    do visit(point);
    while (SRGrada_NextPoint(curve, point));
}

bool ColorsWhite(const SHlfScrRange& range) {
    const SHlfScrDescriptor& d = range.descriptor;
    if (range.first != 0) return false;
    if (d.dontRaster) return d.greyValue < 0 ? d.threshold != 0 : d.greyValue == 255;
    if (d.isFileRaster && range.bilevel) return true;
    SGradaTable table;
    return SHlfScr_LoadGradationLUT(d, SHlfScr_settings.rezizMode, table) && table[255] != 255;
}

bool IsGravureFile(const SHlfScrDescriptor& descriptor) {
    const SHlfScrRaster file = SHlfScr_LoadTmpRaster(descriptor, {}, {});
    const Planes raster(file.buffer);
    return raster && !file.bilevel &&
           std::ranges::count(raster.plane(0), 0) > std::ssize(raster.plane(0)) / 4;
}

} // namespace

Owned<SRGrada> SHlfScr_LoadGradation(const SHlfScrDescriptor& descriptor) {
    Owned<SRGrada> tone = SHlfGen_LoadGradation(descriptor.gradation);
    Owned<SRGrada> gain = SHlfGen_LoadGradation(descriptor.dotgainGradation);
    if (!tone || !gain) return std::move(tone ? tone : gain);

    std::string name;
    SRGradaRanges ranges;
    SRGrada_Inquire(tone, name, ranges);
    Owned<SRGrada> both = SRGrada_Create(name, ranges);
    for (SRGrada* curve : {tone.get(), gain.get()}) {
        ForEachPoint(curve, [&](const SRGradaPoint& p) {
            SRGrada_NewPoint(both, p.protection, false, p.x, SRGrada_Value(tone, SRGrada_Value(gain, p.x)));
        });
    }
    return both;
}

Owned<SRGrada> SHlfScr_GetEmbeddableGradation(const SHlfScrDescriptor& descriptor) {
    Owned<SRGrada> curve = SHlfScr_LoadGradation(descriptor);
    return SHlfGen_IsEmbeddableGradation(curve) ? std::move(curve) : nullptr;
}

void SHlfScr_MirrorGrada(SGradaTable& table) {
    std::ranges::reverse(table);
    for (std::uint8_t& level : table) level = 255 - level;
}

bool SHlfScr_LoadGravGrada(std::string_view name, bool mirror, SGradaTable& table) {
    const Owned<SImgGrad> gradation = name.empty() ? nullptr : SImgGrad_Load(name);
    if (!gradation) return false;
    SImgGradLUTs tables;
    SImgGrad_GetGrdLUTs(gradation, tables);
    table = tables[0].levels;

    std::string curveName;
    SRGradaRanges ranges;
    SRGrada_Inquire(SImgGrad_Ref(gradation, 0), curveName, ranges);
    if (mirror && !Near(ranges.x1, 100, 1e-7) && !Near(ranges.y1, 100, 1e-7)) SHlfScr_MirrorGrada(table);
    return tables[0].inUse;
}

bool SHlfScr_LoadGradationLUT(const SHlfScrDescriptor& descriptor, bool mirror, SGradaTable& table) {
    SGrada_LinearGradation(table);
    bool loaded = false;
    for (const std::string* name : {&descriptor.dotgainGradation, &descriptor.gradation}) {
        SGradaTable next;
        if (!SHlfScr_LoadGravGrada(*name, mirror, next)) continue;
        for (std::uint8_t& level : table) level = next[level];
        loaded = true;
    }
    return loaded;
}

bool SHlfScr_WhiteStaysWhite(const SHlfScr& set) {
    if (set.empty()) return true;
    const SHlfScrSetDescriptor& d = set.descriptor;
    if (SGradaTable laser;
        d.engrave3D && SHlfScr_LoadGravGrada(d.description3D.gradation, SHlfScr_settings.rezizMode, laser) &&
        laser[255] != 255)
        return false;
    return std::ranges::none_of(set.ranges, ColorsWhite) && !(set.remaining && ColorsWhite(*set.remaining));
}

bool SHlfScr_IsGravureRaster(const SHlfScrDescriptor& descriptor) {
    if (descriptor.dontRaster) return false;
    if (descriptor.isFileRaster) return IsGravureFile(descriptor);
    SGradaTable table;
    return descriptor.hasWallWidth ||
           (SHlfScr_LoadGradationLUT(descriptor, SHlfScr_settings.rezizMode, table) && table[0] > 64);
}

bool SHlfScr_IsGravureRasterSet(const SHlfScr& set) {
    return !set.descriptor.dontRaster &&
           std::ranges::any_of(set.ranges, SHlfScr_IsGravureRaster, &SHlfScrRange::descriptor);
}

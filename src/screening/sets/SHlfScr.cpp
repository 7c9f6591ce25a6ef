// Settings, new sets, and what can be asked of a set.
#include "base/Near.h"
#include "screening/sets/SHlfScrParts.h"

constinit Lasting<SHlfScrDescriptor> SHlfScr_defaultDescriptor;
constinit Lasting<SHlfScrSetDescriptor> SHlfScr_defaultSetDescriptor;
constinit SHlfScrSettings SHlfScr_settings;

namespace {

constexpr double tolerance = 1e-7;

bool Equal3D(const SHlfScr3DDescription& a, const SHlfScr3DDescription& b) {
    using D = SHlfScrDotDescription;
    using M = SHlfScrMaskDescription;
    return a.gradation == b.gradation &&
           Agree(a.dot, b.dot, tolerance, &D::tableauRadius, &D::floorRadiusLW, &D::floorDepth,
                 &D::floorDepth50, &D::slopeStartDepth, &D::maxUndercut, &D::lwUndercutThickness,
                 &D::ctUndercutThreshold, &D::isolateLW, &D::ctUndercutGradation) &&
           a.mask.type == b.mask.type &&
           (a.mask.type == SHlfScrMaskType::None ||
            Agree(a.mask, b.mask, tolerance, &M::frequency, &M::width));
}

bool Describe(const SHlfScrRange* range, SHlfScrDescriptor& descriptor) {
    descriptor = range ? range->descriptor : *SHlfScr_defaultDescriptor;
    return range != nullptr;
}

} // namespace

void SHlfScr_SetDefaultGradation(std::string_view gradation, std::string_view dotgainGradation) {
    SHlfScr_defaultDescriptor->gradation = gradation;
    SHlfScr_defaultDescriptor->dotgainGradation = dotgainGradation;
}

void SHlfScr_SetDefaultLaserGradation(std::string_view name) {
    if (!SHlfScr_settings.ignore3DGradation) SHlfScr_defaultSetDescriptor->description3D.gradation = name;
}

void SHlfScr_SetUseDotgainGradation(bool on) {
    SHlfScr_settings.useDotgainGradation = on;
}

void SHlfScr_SetIgnore3DGradation(bool on) {
    SHlfScr_settings.ignore3DGradation = on;
}

void SHlfScr_SetRezizMode(bool on) {
    SHlfScr_settings.rezizMode = on;
}

void SHlfScr_SetCorrectOpaqueWhiteMode(SHlfScrOpaqueWhiteMode mode) {
    SHlfScr_settings.opaqueWhiteMode = mode;
    if (mode <= SHlfScrOpaqueWhiteMode::PerSet)
        SHlfScr_defaultSetDescriptor->correctOpaqueWhite = mode != SHlfScrOpaqueWhiteMode::Never;
}

void SHlfScr_KeepUnused(bool on) {
    SHlfScr_settings.keepUnused = on;
}

SHlfGenSizeMode SHlfScr_CellSize(SHlfScrSeamless seamless, bool isMaster) {
    if (seamless == SHlfScrSeamless::AllRanges) return SHlfGenSizeMode::Quarter;
    return isMaster && seamless != SHlfScrSeamless::No ? SHlfGenSizeMode::Half : SHlfGenSizeMode::Full;
}

SHlfGenRequest SHlfScr_Request(const SHlfScrSetDescriptor& set, const SHlfScrDescriptor& descriptor) {
    return {descriptor.frequency,
            descriptor.angle,
            descriptor.rasterForm,
            set.resolution,
            SHlfScr_CellSize(set.seamless, descriptor.isMaster),
            SHlfGen_IsHexShape(descriptor.pointShape)};
}

bool SHlfScr_ComputeCell(const SHlfScrSetDescriptor& set, const SHlfScrDescriptor& descriptor,
                         SHlfGenSupercell& cell) {
    if (!SHlfGen_SupercellParams(SHlfScr_Request(set, descriptor), cell)) return false;
    if (descriptor.isHybrid || descriptor.vario.mode != SHlfGenVarioMode::None)
        SHlfGen_EnsureHybridRasterSize(cell.size, cell.frequency, set.resolution);
    return true;
}

SHlfScrRange SHlfScr_NewRaster(const SHlfScrDescriptor& descriptor) {
    return {.descriptor = descriptor, .cell = {.frequency = descriptor.frequency, .angle = descriptor.angle}};
}

bool SHlfScr_GenRaster(const SHlfScr& set, const SHlfScrDescriptor& descriptor, SHlfScrRange& range) {
    if (descriptor.isFileRaster) {
        range = SHlfScr_Load(descriptor);
        SHlfScr_UpdateFileRasterSize(set, range);
        return true;
    }
    range = SHlfScr_NewRaster(descriptor);
    if (range.descriptor.dontRaster) return true;
    if (!SHlfScr_ComputeCell(set.descriptor, range.descriptor, range.cell)) return false;
    range.fileSize = range.cell.size;
    range.resolution = set.descriptor.resolution;
    return true;
}

bool SHlfScr_GetMaskParams(const SHlfScrMaskDescription& mask, SHlfGenResolution resolution,
                           SHlfGenSupercell& cell) {
    using enum SHlfScrMaskType;
    if (mask.type == None || mask.type > Square45) return false;
    const double angle = mask.type == Hexagon30 ? 30 : mask.type == Hexagon60 ? 60 : 45;
    return SHlfGen_SupercellParams({.frequency = mask.frequency,
                                    .angle = angle,
                                    .form = SHlfGenForm::Symmetric,
                                    .resolution = resolution,
                                    .hexagon = mask.type != Square45,
                                    .doubleDots = true},
                                   cell);
}

SHlfScr SHlfScr_NewRasterSet(const SHlfScrSetDescriptor& setDescriptor, const SHlfScrDescriptor& descriptor) {
    SHlfScr set{.descriptor = setDescriptor};
    SHlfScrSetDescriptor& d = set.descriptor;
    if (d.dontRaster || !d.engrave3D) d.outputResFactor = 1;

    // As the master from the start: that halves a seamless cell, and the raster is made of the stored values.
    SHlfScrDescriptor master = descriptor;
    master.isMaster = true;
    SHlfScrRange range;
    SHlfScr_GenRaster(set, master, range);
    (descriptor.isRemaining ? set.remaining.emplace() : set.ranges.emplace_back()) = std::move(range);

    SHlfGenSupercell mask;
    if (d.engrave3D && d.dontRaster && SHlfScr_GetMaskParams(d.description3D.mask, d.resolution, mask))
        set.mask = mask;
    return set;
}

void SHlfScr_ForEachRange(SHlfScr& set, FunctionRef<void(SHlfScrRange&)> visit) {
    for (SHlfScrRange& range : set.ranges) visit(range);
    if (set.remaining) visit(*set.remaining);
}

const SHlfScrRange* SHlfScr_Master(const SHlfScr& set) {
    for (const SHlfScrRange& range : set.ranges)
        if (range.descriptor.isMaster) return &range;
    return set.remaining && set.remaining->descriptor.isMaster ? &*set.remaining : nullptr;
}

const SHlfScrRange* SHlfScr_InheritedRange(const SHlfScr& set, const SHlfScrDescriptor& descriptor) {
    if (!descriptor.isFileRaster || descriptor.inheritSizeFrom < 0) return nullptr;
    return SHlfScr_GetRasterByIndex(set, descriptor.inheritSizeFrom);
}

void SHlfScr_GetRasterSetValues(const SHlfScr& set, SHlfScrSetDescriptor& descriptor) {
    descriptor = set.empty() ? *SHlfScr_defaultSetDescriptor : set.descriptor;
}

void SHlfScr_SetRasterSetName(SHlfScr& set, std::string_view name) {
    if (!set.empty()) set.descriptor.name.set(name);
}

std::int32_t SHlfScr_GetRasterCount(const SHlfScr& set) {
    return static_cast<std::int32_t>(set.ranges.size()) + set.remaining.has_value();
}

const SHlfScrRange* SHlfScr_GetRasterByIndex(const SHlfScr& set, std::int32_t index) {
    const auto place = static_cast<std::size_t>(std::max(index, 0));
    if (place < set.ranges.size()) return &set.ranges[place];
    return index == std::ssize(set.ranges) && set.remaining ? &*set.remaining : nullptr;
}

std::int32_t SHlfScr_GetRasterIndex(const SHlfScr& set, const SHlfScrRange* range) {
    for (std::int32_t index = 0; index < SHlfScr_GetRasterCount(set); ++index)
        if (SHlfScr_GetRasterByIndex(set, index) == range) return index;
    return -1;
}

bool SHlfScr_GetRasterRange(const SHlfScr& set, std::int32_t index, std::int32_t& first, std::int32_t& last,
                            SHlfScrDescriptor& descriptor) {
    const SHlfScrRange* range = SHlfScr_GetRasterByIndex(set, index);
    if (!range) return false;
    first = range->first;
    last = range->last;
    descriptor = range->descriptor;
    return true;
}

bool SHlfScr_GetRasterInfo(const SHlfScr& set, std::int32_t index, SHlfGenSupercell& cell) {
    const SHlfScrRange* range = SHlfScr_GetRasterByIndex(set, index);
    if (!range) return false;
    cell = range->descriptor.isFileRaster ? SHlfGenSupercell{.size = range->cell.size} : range->cell;
    return true;
}

bool SHlfScr_GetMaskInfo(const SHlfScr& set, SHlfGenSize& size, double& frequency) {
    const SHlfGenSupercell mask = set.mask.value_or(SHlfGenSupercell{});
    size = mask.size;
    frequency = mask.frequency;
    return set.mask.has_value();
}

bool SHlfScr_GetMasterValues(const SHlfScr& set, SHlfScrDescriptor& descriptor) {
    return Describe(SHlfScr_Master(set), descriptor);
}

bool SHlfScr_GetRemainingValues(const SHlfScr& set, std::int32_t& index, SHlfScrDescriptor& descriptor) {
    index = set.remaining ? static_cast<std::int32_t>(set.ranges.size()) : -1;
    return Describe(set.remaining ? &*set.remaining : nullptr, descriptor);
}

bool SHlfScr_EqualRasterSets(const SHlfScr& a, const SHlfScr& b) {
    const std::int32_t count = SHlfScr_GetRasterCount(a);
    if (count != SHlfScr_GetRasterCount(b)) return false;
    for (std::int32_t index = 0; index < count; ++index) {
        const SHlfScrRange &p = *SHlfScr_GetRasterByIndex(a, index), &q = *SHlfScr_GetRasterByIndex(b, index);
        if (p.first != q.first || p.last != q.last || !SHlfScr_EqualDescriptions(p.descriptor, q.descriptor))
            return false;
    }
    return count == 0 || SHlfScr_EqualSetDescriptions(a.descriptor, b.descriptor);
}

bool SHlfScr_EqualSetDescriptions(const SHlfScrSetDescriptor& a, const SHlfScrSetDescriptor& b) {
    using S = SHlfScrSetDescriptor;
    const bool patterned = a.patternedSolids.startLevel != 0 || b.patternedSolids.startLevel != 0;
    const bool layered = a.layer.count > 1 || b.layer.count > 1;
    return Agree(a.resolution, b.resolution, tolerance, &SHlfGenResolution::x, &SHlfGenResolution::y) &&
           Agree(a, b, tolerance, &S::outputResFactor, &S::seamless, &S::dontRaster, &S::engrave3D,
                 &S::threshold, &S::scrambleRadius, &S::correctOpaqueWhite, &S::keptOpaqueWhite) &&
           (!a.engrave3D || Equal3D(a.description3D, b.description3D)) &&
           (!patterned || a.patternedSolids == b.patternedSolids) && (!layered || a.layer == b.layer);
}

bool SHlfScr_EqualDescriptions(const SHlfScrDescriptor& a, const SHlfScrDescriptor& b) {
    using D = SHlfScrDescriptor;
    const auto with = [&](bool used, auto... members) { return !used || Agree(a, b, tolerance, members...); };
    return Agree(a, b, tolerance, &D::isFileRaster, &D::pointShape, &D::isMaster, &D::isRemaining,
                 &D::rasterForm, &D::hasWallWidth, &D::dontRaster, &D::isHybrid, &D::inheritSizeFrom,
                 &D::frequency, &D::angle, &D::anglePrecision, &D::name, &D::gradation, &D::dotgainGradation,
                 &D::keptDotgain) &&
           SHlfGen_EqualVario(a.vario, b.vario) && with(a.isFileRaster, &D::screenFile) &&
           with(a.hasWallWidth, &D::wallWidth) && with(a.dontRaster, &D::threshold, &D::greyValue) &&
           with(a.isHybrid, &D::hybridLevel, &D::minDotSize);
}

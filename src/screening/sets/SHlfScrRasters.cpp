// The threshold rasters of a set's ranges.
#include "base/Near.h"
#include "base/messages/Messages.h"
#include "image/SImage.h"
#include "image/SScan.h"
#include "screening/sets/SHlfScrParts.h"

namespace {

double ShareOfPeriod(double micrometres, double frequency) {
    return micrometres * frequency / 10000;
}

bool CorrectsOpaqueWhite(const SHlfScrSetDescriptor& set) {
    const SHlfScrOpaqueWhiteMode mode = SHlfScr_settings.opaqueWhiteMode;
    return mode == SHlfScrOpaqueWhiteMode::PerSet ? set.correctOpaqueWhite
                                                  : mode != SHlfScrOpaqueWhiteMode::Never;
}

} // namespace

SHlfGenScreen SHlfScr_Screen(const SHlfScrDescriptor& d, const SHlfGenSupercell& cell) {
    return {cell.size,
            cell.vectors,
            d.rasterForm,
            SHlfGen_GetStdRasterFunc(d.pointShape, d.hasWallWidth),
            SHlfGen_IsHexShape(d.pointShape),
            d.hasWallWidth ? ShareOfPeriod(d.wallWidth, cell.frequency) : 0};
}

SHlfScrRaster SHlfScr_CreateTmpRaster(const SHlfScrSetDescriptor& setDescriptor,
                                      const SHlfScrDescriptor& descriptor,
                                      const SHlfGenSupercell& inherited) {
    if (descriptor.isFileRaster)
        return SHlfScr_LoadTmpRaster(descriptor, setDescriptor.resolution, inherited);
    SHlfGenSupercell cell;
    if (!SHlfScr_ComputeCell(setDescriptor, descriptor, cell))
        return SHlfScr_Failure(SHlfScrMessage::NoSupercell);

    const Owned<SRGrada> gradation = SHlfScr_GetEmbeddableGradation(descriptor);
    SHlfGenScreen screen = SHlfScr_Screen(descriptor, cell);
    screen.gradation = gradation;
    Owned<SImagBuf> buffer;
    if (descriptor.vario.mode != SHlfGenVarioMode::None) {
        buffer = SHlfGen_GenerateVarioRaster(cell, gradation, descriptor.vario);
    } else if (descriptor.isHybrid) {
        buffer = SHlfGen_GenerateHybRaster(screen, {descriptor.pointShape, descriptor.hybridLevel,
                                                    ShareOfPeriod(descriptor.minDotSize, cell.frequency),
                                                    CorrectsOpaqueWhite(setDescriptor)});
    } else {
        buffer = SHlfGen_GenerateRaster(screen);
    }
    const ErrorLevel level;
    SImagBuf_VertMirror(buffer);
    if (!buffer || SImagBuf_error != SImagBufError::None) return SHlfScr_Failure(SHlfScrMessage::NoSupercell);
    return {.buffer = std::move(buffer), .hasGradation = bool(gradation)};
}

SHlfScrRaster SHlfScr_CreateSupercell(const SHlfScr& set, const SHlfScrDescriptor& descriptor) {
    if (set.empty()) return SHlfScr_Failure(SHlfScrMessage::NullSet);
    const SHlfScrRange* inherited = SHlfScr_InheritedRange(set, descriptor);
    return SHlfScr_CreateTmpRaster(set.descriptor, descriptor,
                                   inherited ? inherited->cell : SHlfGenSupercell{});
}

bool SHlfScr_SaveSupercell(const SHlfScr& set, std::int32_t index, std::string_view fileName) {
    const SHlfScrRange* range = SHlfScr_GetRasterByIndex(set, index);
    if (!range) return false;
    const ErrorLevel level;
    const Planes raster(SHlfScr_CreateSupercell(set, range->descriptor).buffer);
    if (!raster) return false;
    const Owned<SScan> scan = raster.MakeScan();
    if (!scan) return false;
    Owned<SImage> image = SImage_Create(fileName, raster.width(), raster.height(), raster.channels(),
                                        SImageAccess::Write, SImageScanOrder::TopBottom, "");
    if (!image) return false;
    for (std::int32_t rows = 0; rows < raster.height(); ++rows) {
        raster.GetRow(image->sequence == SImageScanOrder::BottomTop ? rows : raster.height() - 1 - rows,
                      *scan);
        image->writeScan(*image, scan);
        if (SImage_imgError == imgNone) continue;
        SImage_Discard(image);
        return false;
    }
    SImage_Close(image);
    return SImage_imgError == imgNone;
}

bool SHlfScr_GetHistogram(const SHlfScr& set, SHlfScrHistogram& histogram,
                          const SHlfScrDescriptor& descriptor) {
    histogram = {};
    const Planes raster(SHlfScr_CreateSupercell(set, descriptor).buffer);
    if (!raster) return false;
    histogram.pixelCount = raster.width() * raster.height();
    for (std::int32_t y = 0; y < raster.height(); ++y) {
        for (std::int32_t x = 0; x < raster.width(); ++x) {
            std::uint8_t inked = raster.row(y)[x];
            ++histogram.counts[inked];
            for (std::int32_t channel = 1; inked != 0 && channel + 1 < raster.channels(); channel += 2) {
                const std::uint8_t cleared = raster.row(y, channel)[x];
                if (cleared == 0) break;
                inked = raster.row(y, channel + 1)[x];
                --histogram.counts[cleared];
                ++histogram.counts[inked];
            }
        }
    }
    for (std::size_t level = 1; level < histogram.counts.size(); ++level)
        histogram.valueSum += static_cast<std::int64_t>(level) * histogram.counts[level];
    return true;
}

double SHlfScr_FindSufficientRes(SHlfScr& set, double step, double maximum) {
    if (set.empty()) return -1;
    struct Demand {
        const SHlfScrRange& range;
        Owned<SRGrada> gradation;
    };
    std::vector<Demand> demands;
    SHlfScr_ForEachRange(set, [&](const SHlfScrRange& range) {
        const SHlfScrDescriptor& d = range.descriptor;
        if (SHlfGen_HasWholeVectors(d.rasterForm) && !d.isFileRaster && range.first != range.last)
            demands.push_back({range, SHlfScr_GetEmbeddableGradation(d)});
    });

    double resolution = set.descriptor.resolution.y;
    for (std::size_t next = 0, met = 0; met < demands.size();) {
        const auto& [range, gradation] = demands[next];
        SHlfGenRequest request = SHlfScr_Request(set.descriptor, range.descriptor);
        request.resolution.x = resolution;
        SHlfGenSupercell cell;
        if (!SHlfGen_SupercellParams(request, cell)) return -1;
        cell.frequency = request.frequency; // for the wall's share
        SHlfGenScreen screen = SHlfScr_Screen(range.descriptor, cell);
        screen.gradation = gradation;
        if (SHlfGen_IsIdealRasterRange(range.first, range.last, screen)) {
            ++met;
            next = (next + 1) % demands.size();
            continue;
        }
        met = 0;
        if (!(resolution + step > resolution) || (resolution += step) > maximum) return -1;
    }
    if (!Near(resolution, set.descriptor.resolution.y, 1e-7)) SHlfScr_SetInheritSizeFrom(set);
    return resolution;
}

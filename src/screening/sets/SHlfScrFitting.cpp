// The pixels of a screen file, scaled to a set's resolution or rebuilt for the cell of another range.
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "image/SImage.h"
#include "raster/VPutFilt.h"
#include "raster/VScale.h"
#include "screening/PixelCount.h"
#include "screening/sets/SHlfScrParts.h"

#include <algorithm>

namespace {

std::uint8_t Background(bool bilevel) {
    return bilevel ? 255 : 0;
}

double Round(double value) {
    return std::floor(value + 0.5);
}

SHlfGenVectors Round(const SHlfGenVectors& v) {
    return {Round(v.dX1), Round(v.dY1), Round(v.dX2), Round(v.dY2)};
}

void CopyPixel(const Planes& source, std::int32_t x, std::int32_t y, Planes& target, std::int32_t targetX,
               std::int32_t targetY) {
    for (std::int32_t channel = 0; channel < source.channels(); ++channel)
        target.row(targetY, channel)[targetX] = source.row(y, channel)[x];
}

struct Point {
    std::int32_t x, y;
};

// Of an area and a margin around it. Rows count from the bottom, the vectors' y from the top.
std::vector<Point> LatticePoints(SHlfGenSize area, SHlfGenSize margin, const SHlfGenVectors& v) {
    const double right = area.x + margin.x, top = area.y + margin.y, det = std::fabs(v.det());
    const double reach1 = std::ceil((right * std::fabs(v.dY2) + top * std::fabs(v.dX2)) / det);
    const double reach2 = std::ceil((right * std::fabs(v.dY1) + top * std::fabs(v.dX1)) / det);
    std::vector<Point> points;
    for (double m = -reach1; m <= reach1; ++m) {
        for (double n = -reach2; n <= reach2; ++n) {
            const double x = m * v.dX1 + n * v.dX2, y = -(m * v.dY1 + n * v.dY2);
            if (x >= -margin.x && x <= right && y >= -margin.y && y <= top)
                points.push_back({static_cast<std::int32_t>(x), static_cast<std::int32_t>(y)});
        }
    }
    return points;
}

// Leaves the central dot of a cell. A pixel stays, too, when the cell's edge cuts off its twin in that dot.
void ClearNeighbours(Planes& cell, bool bilevel, const SHlfGenVectors& v) {
    for (std::int32_t y = 0; y < cell.height(); ++y) {
        for (std::int32_t x = 0; x < cell.width(); ++x) {
            const std::int32_t right = x - cell.width() / 2, down = cell.height() / 2 - y;
            const double m = Round((right * v.dY2 - down * v.dX2) / v.det());
            const double n = Round((down * v.dX1 - right * v.dY1) / v.det());
            const double twinX = x - m * v.dX1 - n * v.dX2, twinY = y + m * v.dY1 + n * v.dY2;
            const bool hasTwin = twinX >= 0 && twinX < cell.width() && twinY >= 0 && twinY < cell.height();
            if ((m == 0 && n == 0) || !hasTwin) continue;
            for (std::int32_t channel = 0; channel < cell.channels(); ++channel)
                cell.row(y, channel)[x] = Background(bilevel);
        }
    }
}

} // namespace

SHlfGenSize SHlfScr_CalcCellSize(const SHlfGenVectors& v) {
    SHlfGenSize size;
    SetPixelCounts(size.x, size.y, std::fabs(Round(v.dX1)) + std::fabs(Round(v.dX2)),
                   std::fabs(Round(v.dY1)) + std::fabs(Round(v.dY2)));
    return size;
}

// A dot has its centre where the file's four corners meet.
Planes SHlfScr_ExtractCell(const Planes& file, const SHlfGenVectors& v) {
    const SHlfGenSize size = SHlfScr_CalcCellSize(v);
    const std::int32_t seamX = size.x / 2, seamY = size.y - size.y / 2;
    if (size.x - seamX > file.width() || seamY > file.height()) return {};
    Planes cell(size, file.channels());
    for (std::int32_t y = 0; y < cell.height(); ++y)
        for (std::int32_t x = 0; x < cell.width(); ++x)
            CopyPixel(file, Wrapped(x - seamX, file.width()), Wrapped(y - seamY, file.height()), cell, x, y);
    return cell;
}

Planes SHlfScr_ScaleImgBuffer(const Planes& source, bool bilevel, SHlfGenSize size) {
    const ErrorLevel level;
    Planes target(size, source.channels());
    if (!target) return {};
    const bool quick = bilevel || (size.x % source.width() == 0 && size.y % source.height() == 0);
    Owned<VFilter> input = VPutFilt_Create(source.width(), source.height(), source.channels());
    VFilter& queue = *input;
    const Owned<VFilter> scaler = VScale_Create(std::move(input), quick, size.x, size.y);
    const Owned<SScan> row = source.MakeScan();
    if (!row || !VBasis_Allocate(scaler)) return {};

    Owned<SScan> scaled;
    std::int32_t done = 0;
    for (std::int32_t y = 0; y < source.height(); ++y) {
        source.GetRow(y, *row);
        if (!VPutFilt_PutScan(queue, *row)) return {};
        while (VBasis_ScansAvailable(*scaler, 1)) {
            if (!VBasis_GetScan(*scaler, scaled)) return {};
            target.PutRow(done++, *scaled);
        }
    }
    return done == size.y ? std::move(target) : Planes();
}

Planes SHlfScr_RepeatCell(const Planes& cell, bool bilevel, SHlfGenSize size, const SHlfGenVectors& vectors) {
    const SHlfGenVectors whole = Round(vectors);
    Planes raster(size, cell.channels(), Background(bilevel));
    if (!raster || !(std::fabs(whole.det()) >= 1)) return {};
    const std::vector<Point> dots = LatticePoints(size, cell.size(), whole);
    const Point centre{(cell.width() + 1) / 2, (cell.height() - 1) / 2};
    for (std::int32_t y = 0; y < cell.height(); ++y) {
        for (std::int32_t x = 0; x < cell.width(); ++x) {
            bool covered = false;
            for (std::int32_t channel = 0; channel < cell.channels(); ++channel)
                covered |= cell.row(y, channel)[x] != Background(bilevel);
            if (!covered) continue;
            for (const Point dot : dots) {
                const Point p{dot.x + x - centre.x, dot.y + y - centre.y};
                if (p.x >= 0 && p.x < size.x && p.y >= 0 && p.y < size.y)
                    CopyPixel(cell, x, y, raster, p.x, p.y);
            }
        }
    }
    return raster;
}

SHlfScrMessage SHlfScr_RebuildFileRaster(Planes& raster, const SHlfScrDescriptor& descriptor, bool bilevel,
                                         const SHlfGenSupercell& inherited) {
    using enum SHlfScrMessage;
    SHlfScrFileParams file;
    if (!SHlfScr_LookupFileRasterParams(descriptor.screenFile, file)) return NoParameters;
    const SHlfGenVectors& v = file.vectors;
    if (v.det() == 0) return BadVectors;
    if (!SHlfGen_HasWholeVectors(file.descriptor.rasterForm)) return NotRegular;

    Planes cell = SHlfScr_ExtractCell(raster, {v.dY1, v.dX1, v.dY2, v.dX2});
    if (!cell) return BadVectors;
    cell = SHlfScr_ScaleImgBuffer(cell, bilevel, SHlfScr_CalcCellSize(inherited.vectors));
    // Only now: a dot that is scaled with its background gets a pale rim, and no longer meets its neighbours.
    ClearNeighbours(cell, bilevel, Round(inherited.vectors));
    raster = SHlfScr_RepeatCell(cell, bilevel, inherited.size, inherited.vectors);
    return raster ? None : CellNotScaled;
}

SHlfScrRaster SHlfScr_Failure(SHlfScrMessage message, std::string_view fileName) {
    std::string text;
    Messages_GetMsg("SHlfScr", static_cast<std::uint32_t>(message), text);
    return {.message = SPrintf_Format(text, fileName)};
}

SHlfScrRaster SHlfScr_LoadTmpRaster(const SHlfScrDescriptor& descriptor, SHlfGenResolution resolution,
                                    const SHlfGenSupercell& inherited) {
    using enum SHlfScrMessage;
    const ErrorLevel level;
    const auto failure = [&](SHlfScrMessage message) {
        return SHlfScr_Failure(message, descriptor.screenFile);
    };
    const Owned<SImage> image = SHlfScr_OpenScreenFile(descriptor);
    if (!image) return failure(NotOpened);
    Planes raster({image->horiRes, image->vertRes}, image->channels);
    if (!raster ||
        !SHlfScr_ReadRows(*image, [&](std::int32_t y, const SScan& row) { raster.PutRow(y, row); }))
        return failure(NotOpened);
    const bool bilevel = raster.channels() == 1 && SHlfScr_IsBilevel(raster.plane(0));

    const SHlfGenSize size = SHlfScr_CalcFileRasterSize(raster.size(), inherited.size,
                                                        {image->linesCMx, image->linesCMy}, resolution);
    if (size != raster.size()) {
        if (inherited.size.x < 1 && inherited.size.y < 1) {
            raster = SHlfScr_ScaleImgBuffer(raster, bilevel, size);
        } else if (const auto message = SHlfScr_RebuildFileRaster(raster, descriptor, bilevel, inherited);
                   message != None) {
            return failure(message);
        }
    }
    Owned<SImagBuf> buffer = raster.ToBuffer();
    return buffer ? SHlfScrRaster{.buffer = std::move(buffer), .bilevel = bilevel} : failure(FileNotScaled);
}

#include "image/linework/SImgRFrk.h"

#include "formats/own/SQHF.h"
#include "image/SImage.h"
#include "image/ScanOps.h"
#include "image/linework/ShrScan.h"

#include <algorithm>

struct SImgRFrk {
    bool highResolution = false;
    std::int64_t lineLength = 0; // of the page
    std::int64_t lines = 0;
    std::int64_t xOffset = 0;
    std::int64_t yOffset = 0;
    std::int64_t imageLength = 0; // 0 without an image
    std::int64_t imageLines = 0;
    std::int64_t next = 0;  // counted from the top
    std::int64_t held = -1; // the line of the page that the work line was read for

    SImage* image = nullptr;
    Owned<SScan> work = nullptr;
    const ShrScan* finalPageLine = nullptr; // the image's own

    SQHF* quadtree = nullptr;
    Owned<ShrScan> hrWork = nullptr;

    bool covers(std::int64_t line) const { return line >= yOffset && line < yOffset + imageLines; }
    bool holdsLast() const { return next > 0 && held == next - 1; }
    bool indexed() const { return image && image->indexed && !image->expandLUT; }
};

namespace {

struct Overlap {
    std::int64_t source = 0;
    std::int64_t target = 0;
    std::int64_t count = 0;
    explicit operator bool() const { return count > 0; }
};

// What the image has of a line of the page.
Overlap OverlapOf(const SImgRFrk& fork, std::int64_t line, std::int64_t xOffset) {
    if (!fork.covers(line)) return {};
    const std::int64_t target = std::max<std::int64_t>(xOffset, 0);
    return {target - xOffset, target, std::min(xOffset + fork.imageLength, fork.lineLength) - target};
}

Owned<SImgRFrk> ForImage(SImage* image, bool rotated, std::int32_t lineLength, std::int32_t lines,
                         std::int32_t xOffset, std::int32_t yOffset, bool runs) {
    auto fork = MakeOwned<SImgRFrk>(false, std::max(lineLength, 0), lines, xOffset, yOffset);
    if (!image) return fork;
    fork->image = image;
    fork->imageLength = rotated ? image->vertRes : image->horiRes;
    fork->imageLines = rotated ? image->horiRes : image->vertRes;
    fork->work = SScan_Create(fork->indexed() ? 1 : image->channels,
                              static_cast<std::size_t>(fork->imageLength), runs && image->indexed);
    if (!fork->work) return nullptr;
    for (std::int64_t i = 0; i < std::min(-fork->yOffset, fork->imageLines); ++i) image->skipScan(*image);
    return fork;
}

void MakeWhite(const SImgRFrk& fork, SScan& line) {
    line.entries = line.length = std::min(static_cast<std::size_t>(fork.lineLength), line.allocLength);
    if (line.rChannel && line.length > 0) {
        line.entries = (line.length + 254) / 255;
        std::memset(line.rChannel, 255, line.entries - 1);
        line.rChannel[line.entries - 1] = static_cast<std::uint8_t>(line.length - 255 * (line.entries - 1));
    }
    const std::int32_t channels = fork.indexed() ? std::min(line.channelCount, 1) : line.channelCount;
    for (std::size_t c = 0; c < static_cast<std::size_t>(channels); ++c)
        std::memset(line.channels[c], fork.indexed() ? 0 : 255, line.entries);
    line.uniChannels = {};
}

bool Fits(const SImgRFrk& fork, const SScan& line) {
    return !fork.work || bool(fork.work->rChannel) == bool(line.rChannel);
}

void Place(const SImgRFrk& fork, Overlap overlap, SScan& line) {
    overlap.count = std::min(overlap.count, static_cast<std::int64_t>(line.length) - overlap.target);
    if (!overlap) return;
    ScanOps_CopyScanPart(fork.work, &line, fork.work->channelCount, overlap.source, overlap.target,
                         overlap.count);
}

void Place(const SImgRFrk& fork, const ShrScan* source, Overlap overlap, ShrScan& line) {
    ShrScan_Erase(&line);
    ShrScan_AppendSimpleRun(&line, std::min(fork.lineLength, static_cast<std::int64_t>(line.capacity)), 0);
    if (!overlap) return;
    SImgRFrk_CopyHRScanPart(source, line, static_cast<std::size_t>(overlap.source),
                            static_cast<std::size_t>(overlap.target),
                            static_cast<std::size_t>(overlap.count));
}

} // namespace

void Free(SImgRFrk* fork) noexcept {
    FreeRecord(fork);
}

Owned<SImgRFrk> SImgRFrk_Create(SImage* image, std::int32_t pageWidth, std::int32_t pageHeight,
                                std::int32_t xOffset, std::int32_t yOffset, bool runs) {
    return ForImage(image, false, pageWidth, pageHeight, xOffset, yOffset, runs);
}

Owned<SImgRFrk> SImgRFrk_CreateRot(SImage* image, std::int32_t pageLines, std::int32_t lineLength,
                                   std::int32_t yOffset, std::int32_t xOffset, bool runs) {
    return ForImage(image, true, lineLength, pageLines, xOffset, yOffset, runs);
}

Owned<SImgRFrk> SImgRFrk_CreateHR(SQHF* file, std::int32_t pageWidth, std::int32_t pageHeight,
                                  std::int32_t xOffset, std::int32_t yOffset) {
    auto fork = MakeOwned<SImgRFrk>(true, std::max(pageWidth, 0), pageHeight, xOffset, yOffset);
    if (!file) return fork;
    fork->quadtree = file;
    fork->imageLength = SQHF_HoriRes(file);
    fork->imageLines = SQHF_VertRes(file);
    fork->hrWork = ShrScan_Create(fork->imageLength, false);
    return fork;
}

void SImgRFrk_Destroy(Owned<SImgRFrk>& fork) {
    fork = nullptr;
}

bool SImgRFrk_ReadScan(SImgRFrk* fork, SScan& line) {
    if (!fork || fork->highResolution || fork->next >= fork->lines || !Fits(*fork, line)) return false;
    MakeWhite(*fork, line);
    if (const Overlap overlap = OverlapOf(*fork, fork->next, fork->xOffset)) {
        fork->image->readScan(*fork->image, fork->work);
        fork->held = SImage_imgError == imgNone ? fork->next : -1;
        if (SImage_imgError > imgNoScan) return false;
        if (SImage_imgError == imgNone) Place(*fork, overlap, line);
    }
    ++fork->next;
    return true;
}

bool SImgRFrk_ReadHRScan(SImgRFrk* fork, ShrScan& line) {
    if (!fork || !fork->highResolution || fork->next >= fork->lines) return false;
    const Overlap overlap = OverlapOf(*fork, fork->next, fork->xOffset);
    if (overlap) {
        const std::int64_t row = fork->imageLines - 1 - (fork->next - fork->yOffset);
        SQHF_GetRow(fork->quadtree, 0, static_cast<std::int32_t>(row),
                    static_cast<std::int32_t>(fork->imageLength), *fork->hrWork);
        if (SQHF_error == SQHFError::None) fork->held = fork->next;
    }
    ++fork->next;
    Place(*fork, fork->hrWork, fork->holdsLast() ? overlap : Overlap(), line);
    return true;
}

void SImgRFrk_SkipScan(SImgRFrk* fork) {
    if (!fork || fork->next >= fork->lines) return;
    if (fork->image && OverlapOf(*fork, fork->next, fork->xOffset)) fork->image->skipScan(*fork->image);
    ++fork->next;
}

void SImgRFrk_ReadFPScan(SImgRFrk* fork, ShrScan& line) {
    if (!fork) return;
    const Overlap overlap = OverlapOf(*fork, fork->next - 1, fork->xOffset);
    if (overlap && fork->image) {
        fork->finalPageLine = fork->image->readHRScan(*fork->image);
        if (SImage_imgError > imgNoScan) fork->finalPageLine = nullptr;
    }
    Place(*fork, fork->finalPageLine, overlap, line);
}

bool SImgRFrk_CopyReadScan(SImgRFrk* fork, std::int32_t xOffset, SScan& line) {
    if (!fork || fork->highResolution || !Fits(*fork, line)) return false;
    MakeWhite(*fork, line);
    if (fork->holdsLast()) Place(*fork, OverlapOf(*fork, fork->next - 1, xOffset), line);
    return true;
}

bool SImgRFrk_CopyReadHRScan(SImgRFrk* fork, std::int32_t xOffset, ShrScan& line) {
    if (!fork || !fork->highResolution) return false;
    Place(*fork, fork->hrWork, fork->holdsLast() ? OverlapOf(*fork, fork->next - 1, xOffset) : Overlap(),
          line);
    return true;
}

void SImgRFrk_CopyReadFPScan(SImgRFrk* fork, std::int32_t xOffset, ShrScan& line) {
    if (fork) Place(*fork, fork->finalPageLine, OverlapOf(*fork, fork->next - 1, xOffset), line);
}

void SImgRFrk_CopyHRScanPart(const ShrScan* source, ShrScan& target, std::size_t sourceStart,
                             std::size_t targetStart, std::size_t count) {
    const std::size_t length = target.pixelCount;
    const auto transparentUpTo = [&](std::size_t end) {
        ShrScan_AppendSimpleRun(&target, static_cast<std::int64_t>(end - target.pixelCount), 0);
    };
    ShrScan_Erase(&target);
    if (source) {
        transparentUpTo(std::min(targetStart, length));
        ShrScan_AppendSpan(target, *source, sourceStart, std::min(count, length - target.pixelCount));
        ShrScan_CopyLUT(source->lut, source->lutCount, target.lut);
        target.lutCount = source->lutCount;
    }
    transparentUpTo(length);
}

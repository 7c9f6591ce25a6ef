#include "formats/drivers/own/SIqgf.h"

#include "formats/drivers/Drivers.h"
#include "server/qgf/SQGF.h"

#include <algorithm>
#include <cstring>

namespace {

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan& span, SScan& scan) override {
        const std::int32_t line = span.y % SQGF_HoriRes(qgf), period = SQGF_VertRes(qgf), x = span.x % period;
        const std::int32_t first = std::min(span.count, period - x);
        if (!SQGF_GetVertScan(qgf, line, x, first, &scan)) return false;
        if (first == span.count) return true;

        // The line's start completes one period; the others are copies.
        scan.uniChannels = {};
        if (const std::int32_t second = std::min(span.count - first, x); second > 0) {
            const auto part = SScan_SubsectionFork(&scan, {0}, static_cast<std::size_t>(first),
                                                   static_cast<std::size_t>(second));
            if (!SQGF_GetVertScan(qgf, line, 0, second, part)) return false;
        }
        std::uint8_t* pixels = scan.channels[0];
        for (std::int64_t done = period; done < span.count; done *= 2)
            std::memcpy(pixels + done, pixels, static_cast<std::size_t>(std::min(done, span.count - done)));
        scan.length = scan.entries = static_cast<std::size_t>(span.count);
        return true;
    }

    Owned<SQGF> qgf;
};

// 0 when that is too many.
std::int32_t Repeated(std::int32_t count, std::int32_t repeats) {
    std::int32_t all = 0;
    return __builtin_mul_overflow(count, std::max(repeats, 1), &all) ? 0 : all;
}

bool SIqgf_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.anywhere = true;
    file.qgf = SQGF_Open(image.name, SQGFAccess::Read, SQGFOrder::Any);
    if (!file.qgf) return false;
    SQGFParams params;
    SQGF_GetParams(file.qgf, params);
    image.compressionClass = params.version < 3 ? 1 : 2;
    image.horiRes = Repeated(SQGF_VertRes(file.qgf), params.circumferenceRepeat);
    image.vertRes = Repeated(SQGF_HoriRes(file.qgf), params.axialRepeat);
    image.channels = 1;
    image.linesCMx = SQGF_LinesCMy(file.qgf);
    image.linesCMy = SQGF_LinesCMx(file.qgf);
    return true;
}

bool SIqgf_Create(SImage&, std::string_view) {
    return false;
}

} // namespace

constinit const SImageFormat SIqgf_format{
    .reads = SImage_rowOrders, .maxChannels = 1, .open = SIqgf_Open, .create = SIqgf_Create};

bool SIqgf_GetGreyLevelCount(SImage& image, GreyLevelCount& counts) {
    counts = {};
    if (image.inner) return SIqgf_GetGreyLevelCount(*image.inner, counts);
    return image.format == SImageFormatCode::Qgf &&
           SQGF_GetGreyStatistics(SImage_FileOf<File>(image).qgf, counts);
}

// usage: example
// Writes a wedge of cyan as ramp.tif, reads it again and tells how much of the paper each ink covers.

#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/process/UArgs.h"
#include "image/SImage.h"
#include "image/SScan.h"

#include <cstdio>
#include <cstring>
#include <unistd.h>
#include <vector>

namespace {

// Nothing is tested here: outside an error level a failure ends the program with its reasons.
void WriteWedge(std::string_view name) {
    constexpr std::int32_t width = 256, height = 100, inks = 4;
    SImage_SetLineRes(120, 120); // pixels for a centimetre
    Owned<SImage> image =
        SImage_Create(name, width, height, inks, SImageAccess::Write, SImageScanOrder::TopBottom, "l"); // LZW

    const Owned<SScan> row = SScan_Create(inks, width, false);
    for (std::size_t ink = 0; ink < inks; ++ink) std::memset(row->channels[ink], 255, width); // the paper
    for (std::size_t x = 0; x < width; ++x) row->channels[0][x] = static_cast<std::uint8_t>(x);
    for (std::int32_t y = 0; y < height; ++y) image->writeScan(*image, row);
    SImage_Close(image); // only now the file has its name
}

// Inside a level the caller tests, and decides what a failure means.
void TellCoverage(const char* name) {
    const ErrorLevel level;
    const Owned<SImage> image = SImage_Open(name, true, SImageAccess::Read, SImageScanOrder::TopBottom);
    if (!image) {
        std::printf("%s can't be opened\n", name);
        return;
    }
    const Owned<SScan> row = SScan_Create(image->channels, static_cast<std::size_t>(image->horiRes), false);
    std::vector<double> sums(static_cast<std::size_t>(image->channels));
    for (std::int32_t y = 0; y < image->vertRes; ++y) {
        image->readScan(*image, row);
        if (SImage_imgError != imgNone) return Messages_ShowError(BFileIO_StdErr());
        for (std::size_t ink = 0; ink < sums.size(); ++ink)
            for (std::size_t x = 0; x < row->length; ++x) sums[ink] += 1 - row->channels[ink][x] / 255.0;
    }
    std::printf("%s:", name);
    for (const double sum : sums) std::printf(" %.0f %%", 100 * sum / image->horiRes / image->vertRes);
    std::printf("\n");
}

} // namespace

int main(int argc, char** argv) {
    UArgs_Store(argc, argv, environ);
    Messages_Body();
    WriteWedge("ramp.tif");
    TellCoverage("ramp.tif");
    TellCoverage("missing.tif");
    Processe_Exit();
}

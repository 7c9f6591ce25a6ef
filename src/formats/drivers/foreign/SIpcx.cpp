// PCX files of one byte for each pixel and a palette. New ones are dithered to 8 x 8 x 4 colours.
//
// A header of 128 bytes, the rows from the top, then the byte 12 and 256 colours. A byte from 192 on repeats
// the next one as often as its lower six bits say.
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/common/LineworkFile.h"
#include "formats/drivers/Drivers.h"
#include "formats/foreign/graphics/SDither.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::uint8_t maker = 10, paletteMark = 12, repeat = 192;
constexpr std::size_t longestRun = 63;
constexpr std::int64_t paletteSize = 1 + 256 * 3;
constexpr double cmPerInch = 2.54;

using Header = std::array<std::uint8_t, 128>;
enum Field : std::size_t {
    version = 1,
    coded = 2,
    depth = 3,
    left = 4,
    top = 6,
    right = 8,
    bottom = 10,
    dpiX = 12,
    dpiY = 14,
    planes = 65,
    rowBytes = 66,
    paletteKind = 68
};

class Reader : public LineworkFile {
public:
    bool Read(SImage& image, const SImageSpan&, SScan& scan) override {
        RunSink sink(scan, image.selectedChannels);
        for (std::size_t rest = storedWidth; rest > 0 && input.ok();) {
            if (waiting_ == 0) { // some programs let runs go on in the next row
                index_ = input.Byte();
                waiting_ = 1;
                if (hasRuns && index_ >= repeat) waiting_ = std::exchange(index_, input.Byte()) - repeat;
            }
            const std::size_t length = std::min(waiting_, rest);
            sink.Put(length, Colour(image, index_));
            waiting_ -= length;
            rest -= length;
        }
        return input.left() >= paletteSize;
    }

    FormatInput input;
    std::size_t storedWidth = 0;
    bool hasRuns = true;

private:
    std::size_t waiting_ = 0;
    std::uint8_t index_ = 0;
};

class Writer : public SImageFile {
public:
    bool Write(SImage&, const SImageSpan& span, const SScan& scan) override {
        const std::uint8_t *red = scan.channels[0], *green = scan.channels[1], *blue = scan.channels[2];
        std::uint8_t* indices = row->channels[0];
        for (std::int32_t x = 0; x < span.count; ++x)
            indices[x] = SDither_DitherRGB64I256C(x, span.y, {red[x], green[x], blue[x]});
        indices[row->length - 1] = indices[span.count - 1]; // rows have an even length
        Runs_ForEach(*row, 1, row->length, longestRun, [&](std::size_t entry, std::size_t length) {
            if (length > 1 || indices[entry] >= repeat)
                output.Byte(static_cast<std::uint8_t>(repeat + length));
            output.Byte(indices[entry]);
        });
        return output.ok();
    }

    bool Finish(SImage&) override {
        output.Byte(paletteMark);
        for (int index = 0; index < 256; ++index) {
            for (const int value : {index / 32 * 255 / 7, index / 4 % 8 * 255 / 7, index % 4 * 255 / 3})
                output.Byte(static_cast<std::uint8_t>(value));
        }
        return output.Close();
    }

    FormatOutput output;
    Owned<SScan> row;
};

bool SIpcx_Open(SImage& image, std::string_view) {
    Reader& file = SImage_Attach<Reader>(image);
    FormatInput& input = file.input;
    Header header;
    if (!input.Open(image.name) || !input.Read(header) || input.left() < paletteSize) return false;
    if (header[0] != maker || header[coded] > 1 || header[depth] != 8 || header[planes] != 1) return false;
    const auto number = [&](Field field) { return LoadNumber<std::uint16_t>(&header[field], order); };
    image.horiRes = number(right) - number(left) + 1;
    image.vertRes = number(bottom) - number(top) + 1;
    if (number(dpiX) > 0 && number(dpiY) > 0) {
        image.linesCMx = number(dpiX) / cmPerInch;
        image.linesCMy = number(dpiY) / cmPerInch;
    }
    image.compressionClass = header[coded];
    image.channelSelectable = true;
    file.hasRuns = header[coded];
    file.storedWidth = number(rowBytes);

    file.Begin(image, 3, 256);
    input.Seek(input.size() - paletteSize);
    if (input.Byte() != paletteMark) return false;
    for (SHypColPixel& colour : file.lut) input.Read({colour.data(), 3});
    file.colours = file.lut.size();
    input.Seek(header.size());
    return input.ok() && number(rowBytes) >= image.horiRes;
}

bool SIpcx_Create(SImage& image, std::string_view) {
    const std::int32_t storedWidth = image.horiRes + image.horiRes % 2;
    Header header{maker};
    header[version] = 5;
    header[coded] = header[planes] = header[paletteKind] = 1;
    header[depth] = 8;
    const auto store = [&](Field field, double value) {
        StoreNumber(&header[field], static_cast<std::uint16_t>(std::fmin(std::fmax(value, 0) + 0.5, 65535)),
                    order);
    };
    store(right, image.horiRes - 1);
    store(bottom, image.vertRes - 1);
    store(dpiX, image.linesCMx * cmPerInch);
    store(dpiY, image.linesCMy * cmPerInch);
    store(rowBytes, storedWidth);

    Writer& file = SImage_Attach<Writer>(image);
    file.row = SScan_Create(1, static_cast<std::size_t>(storedWidth), false);
    return file.row && file.output.Create(SImage_NewFile(image, image.name)) && file.output.Write(header);
}

void SIpcx_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    caps.indexed = caps.channelSelectable = access == SImageAccess::Read;
    if (caps.indexed) caps.indexedOrders = caps.orders;
}

} // namespace

constinit const SImageFormat SIpcx_format{.reads = {SImageScanOrder::TopBottom},
                                          .writes = {SImageScanOrder::TopBottom},
                                          .minChannels = 3,
                                          .maxChannels = 3,
                                          .maxWidth = 65534,
                                          .maxHeight = 65535,
                                          .open = SIpcx_Open,
                                          .create = SIpcx_Create,
                                          .inquire = SIpcx_Capabilities};

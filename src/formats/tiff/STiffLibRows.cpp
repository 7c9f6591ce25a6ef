// Between the rows of a file and scans. "row" counts from the top, as the file does.
#include "formats/tiff/STiffLibHandle.h"
#include "image/ScanOps.h"
#include "std/base/libbase/Memory.h"

#include <algorithm>
#include <bit>

namespace {

using enum STiffLibError;

// A single strip of YCbCr has to be held whole, whatever the order of reading.
constexpr std::size_t largestConvertedStrip = std::size_t{1} << 30;

// By the row and the column, each modulo 4.
constexpr std::uint8_t dither[4][4] = {
    {0, 128, 32, 160}, {192, 64, 224, 96}, {48, 176, 16, 144}, {240, 112, 208, 80}};

bool ReadLine(const STiffLib& file, TIFF* tiff, void* to, std::uint32_t row, std::size_t plane) {
    return STiffLib_ReadSound(
        file, [&] { return TIFFReadScanline(tiff, to, row, static_cast<std::uint16_t>(plane)) == 1; });
}

bool ConvertStrip(STiffLib& file, std::uint32_t first, std::uint32_t count) {
    TIFFRGBAImage image;
    char reason[1024];
    if (!TIFFRGBAImageBegin(&image, file.tiff, true, reason)) return false;
    image.req_orientation = image.orientation; // as it is stored
    image.row_offset = static_cast<int>(first);
    const bool ok = STiffLib_ReadSound(
        file, [&] { return TIFFRGBAImageGet(&image, file.strip.data(), file.info.width, count) != 0; });
    TIFFRGBAImageEnd(&image);
    return ok;
}

const std::uint8_t* RowOfStrip(STiffLib& file, std::uint32_t row) {
    const std::uint32_t first = row - row % file.info.rowsPerStrip;
    const std::uint32_t count = std::min(file.info.rowsPerStrip, file.info.length - first);
    const auto at = [&](std::uint32_t index) {
        return reinterpret_cast<std::uint8_t*>(file.strip.data()) + index * file.rowSize;
    };
    if (file.firstRowHeld != first) {
        if (file.info.compression == COMPRESSION_OJPEG && first < file.firstRowHeld) return nullptr;
        file.firstRowHeld = -1;
        if (count > largestConvertedStrip / file.rowSize) return nullptr;
        file.strip.resize((count * file.rowSize + 3) / 4);
        if (file.fromYCbCr && !ConvertStrip(file, first, count)) return nullptr;
        for (std::uint32_t i = 0; !file.fromYCbCr && i < count; ++i) {
            if (!ReadLine(file, file.tiff, at(i), first + i, 0)) return nullptr;
        }
        file.firstRowHeld = first;
    }
    return at(row - first);
}

// The stored bytes, or null. Rows before it in a compressed strip are read and dropped.
const std::uint8_t* ReadRow(STiffLib& file, std::uint32_t row, std::size_t plane) {
    if (file.keepsStrip) return RowOfStrip(file, row);
    file.row.resize(file.rowSize);
    STiffLibReader& reader = file.readers[file.readers.size() > 1 ? plane : 0];
    const std::uint32_t first = file.directRows ? row : row - row % file.info.rowsPerStrip;
    if (reader.nextRow < first || reader.nextRow > row) reader.nextRow = first;
    for (; reader.nextRow <= row; ++reader.nextRow) {
        if (!ReadLine(file, reader.tiff, file.row.data(), reader.nextRow, plane)) {
            reader.nextRow = first;
            return nullptr;
        }
    }
    return file.row.data();
}

unsigned Nibble(const std::uint8_t* bytes, std::size_t x) {
    return x % 2 == 0 ? bytes[x / 2] >> 4 : bytes[x / 2] & 15;
}

// The low byte decides by dithering between the high one and its neighbour.
void Narrow(const std::uint8_t* from, std::uint8_t* to, std::size_t width, std::uint32_t row,
            bool zeroIsWhite) {
    for (std::size_t x = 0; x < width; ++x) {
        std::uint16_t sample;
        std::memcpy(&sample, from + 2 * x, 2);
        const int high = sample >> 8, low = sample & 255, threshold = dither[row % 4][x % 4];
        to[x] = static_cast<std::uint8_t>(zeroIsWhite ? high + (high < 255 && threshold < low)
                                                      : high - (high > 0 && low < threshold));
    }
}

void ConvertPlane(const STiffLib& file, const std::uint8_t* from, std::uint32_t row, bool bits,
                  std::uint8_t* to) {
    const std::size_t width = file.info.width, bytes = (width + 7) / 8;
    if (bits) {
        MemCopyUp(from, to, bytes);
        to[bytes - 1] &= static_cast<std::uint8_t>(0xFF << (8 * bytes - width));
    } else if (file.info.bitsPerSample == 1) {
        ScanOps_Expand1to8({from, bytes}, {to, width});
    } else if (file.info.bitsPerSample == 4) {
        for (std::size_t x = 0; x < width; ++x) to[x] = static_cast<std::uint8_t>(17 * Nibble(from, x));
    } else if (file.info.bitsPerSample == 8) {
        MemCopyUp(from, to, width);
    } else {
        Narrow(from, to, width, row, file.zeroIsWhite);
    }
}

void LookUp(const STiffLib& file, const std::uint8_t* from, std::size_t channel, std::uint8_t* to) {
    const bool nibbles = file.info.bitsPerSample == 4;
    const std::array<std::uint8_t, 3>* lut = file.lut.data();
    for (std::size_t x = 0, width = file.info.width; x < width; ++x)
        to[x] = lut[nibbles ? Nibble(from, x) : from[x]][channel];
}

// Each pixel is the share of white in 8 x 8 bits.
bool Reduce(STiffLib& file, std::uint32_t row, std::size_t plane, std::uint8_t* to) {
    const std::size_t width = file.info.width / 8;
    std::fill_n(to, width, 0);
    for (std::uint32_t i = 0; i < 8; ++i) {
        const std::uint8_t* from = ReadRow(file, 8 * row + i, plane);
        if (!from) return false;
        for (std::size_t x = 0; x < width; ++x)
            to[x] = static_cast<std::uint8_t>(to[x] + std::popcount(from[x]));
    }
    const bool inverse = file.zeroIsWhite;
    for (std::size_t x = 0; x < width; ++x)
        to[x] = static_cast<std::uint8_t>(std::min(4 * (inverse ? 64 - to[x] : to[x]), 255));
    return true;
}

bool Deliver(STiffLib& file, std::uint32_t row, const ChannelSet& selected, SScan& scan) {
    const STiffLibInfo& info = file.info;
    const bool planes = !file.fromYCbCr && file.lut.empty() &&
                        (info.planarConfiguration != PLANARCONFIG_CONTIG || info.samplesPerPixel == 1);
    const std::uint8_t* from = planes ? nullptr : ReadRow(file, row, 0);
    std::size_t filled = 0;
    for (std::size_t sample = 0; sample < info.channels; ++sample) {
        if (!selected.has(sample)) continue;
        scan.uniChannels.remove(filled);
        std::uint8_t* to = scan.channels[filled++];
        if (file.reduced) {
            if (!Reduce(file, row, sample, to)) return false;
            continue;
        }
        if (planes) from = ReadRow(file, row, sample);
        if (!from) return false;
        if (planes) {
            ConvertPlane(file, from, row, !scan.eightBit, to);
        } else if (!file.lut.empty()) {
            LookUp(file, from, sample, to);
        } else {
            Decompose(from + sample, to, info.width, file.fromYCbCr ? 4 : info.samplesPerPixel);
        }
        if (file.zeroIsWhite) Invert(to, scan.length);
    }
    return true;
}

// Is the scan of a kind and size that suit so many pixels of the file?
bool Suits(const STiffLib& file, const ChannelSet& selected, const SScan& scan, std::size_t width) {
    std::int32_t wanted = 0;
    for (std::size_t sample = 0; sample < file.info.channels; ++sample) wanted += selected.has(sample);
    if (wanted > scan.channelCount) return false;
    if (scan.eightBit) return scan.allocLength >= width;
    return file.info.bitsPerSample == 1 && !file.reduced && scan.allocLength >= (width + 7) / 8;
}

void FillRow(STiffLib& file, const ChannelSet& selected, const SScan& scan) {
    const std::size_t width = file.info.width;
    std::uint8_t* to = file.row.data();
    const std::uint8_t* from = scan.channels[0];
    if (file.info.samplesPerPixel > 1) {
        std::size_t sample = 0;
        for (std::size_t c = 0; std::cmp_less(c, scan.channelCount) && sample < file.info.samplesPerPixel;
             ++c) {
            if (selected.has(c)) Composer(scan.channels[c], to + sample++, width, file.info.samplesPerPixel);
        }
    } else if (file.info.bitsPerSample == 1 && scan.eightBit) {
        const bool inverse = file.zeroIsWhite;
        return Tiff_PackBits(width, to, [=](std::size_t x) { return (from[x] >= 128) != inverse; });
    } else {
        MemCopyUp(from, to, file.rowSize);
    }
    if (file.zeroIsWhite) Invert(to, file.rowSize);
}

} // namespace

void STiffLib_ReadScan(STiffLib* file, std::int32_t y, const ChannelSet& channels, SScan& scan) {
    STiffLib_error = None;
    if (!file) return void(STiffLib_Error(NullHandle, ""));
    const std::uint32_t scale = file->reduced ? 8 : 1;
    const std::uint32_t width = file->info.width / scale, length = file->info.length / scale;
    if (!Suits(*file, channels, scan, width)) return void(STiffLib_Error(NotSupported, file->name));
    scan.length = scan.entries = scan.eightBit ? width : (width + 7) / 8;
    if (!scan.eightBit) scan.bitPixels = width;
    const auto index = static_cast<std::uint32_t>(y);
    if (file->written || index >= length || !Deliver(*file, length - 1 - index, channels, scan)) {
        STiffLib_Error(ReadFailed, file->name);
    }
}

void STiffLib_WriteScan(STiffLib* file, std::int32_t y, const ChannelSet& channels, const SScan& scan) {
    STiffLib_error = None;
    if (!file) return void(STiffLib_Error(NullHandle, ""));
    if (scan.channelCount < 1 || !Suits(*file, channels, scan, file->info.width)) {
        return void(STiffLib_Error(NotSupported, file->name));
    }
    const auto index = static_cast<std::uint32_t>(y);
    if (!file->written || index >= file->info.length) return void(STiffLib_Error(WriteFailed, file->name));
    file->row.resize(file->rowSize);
    FillRow(*file, channels, scan);
    file->failed = file->failed ||
                   TIFFWriteScanline(file->tiff, file->row.data(), file->info.length - 1 - index, 0) != 1;
    if (file->failed) STiffLib_Error(WriteFailed, file->name);
}

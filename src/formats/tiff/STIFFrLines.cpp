// The lines of an opened file. "line" counts from the top, as the file does.
#include "base/messages/Debug.h"
#include "base/texts/SPrintf.h"
#include "formats/tiff/STIFFrHandle.h"
#include "image/ScanOps.h"
#include "std/base/libbase/Memory.h"

#include <algorithm>
#include <cstdlib>

namespace {

using enum STIFFrMessage;

bool IsDamaged(const STIFFr& file) {
    return STIFFr_Fail(file, Damaged, STIFFrError::ReadFailed);
}

// The bytes of one plane's line that hold a span of pixels.
struct ByteRange {
    std::size_t first, count;
};
ByteRange BytesOf(const STIFFr& file, std::size_t x, std::size_t count) {
    if (file.options.bilevel) return {x / 8, (x % 8 + count + 7) / 8};
    const std::size_t step = file.channels / file.planes;
    return {x * step, count * step};
}

std::size_t StripOf(const STIFFr& file, std::size_t plane, std::size_t line) {
    return plane * file.strips() + line / file.rowsPerStrip;
}

// Plain data, or the start of a strip. Nothing behind the file's end can be read, or may be written.
bool Seek(const STIFFr& file, std::size_t plane, std::size_t line, ByteRange range) {
    const std::uint64_t position = STIFFr_Number(file, *file.stripOffsets, StripOf(file, plane, line)) +
                                   line % file.rowsPerStrip * file.bytesPerLine + range.first;
    if (std::cmp_greater(position + range.count, file.size)) return false;
    FileIO_Seek64(file.file, static_cast<std::int64_t>(position), SeekOrigin::Start);
    return FileIO_ioError == ioNone;
}

void OrderBits(const STIFFr& file, std::uint8_t* bytes, std::size_t count) {
    if (file.lowBitFirst) std::transform(bytes, bytes + count, bytes, MirroredBits);
}

bool ReadPlain(const STIFFr& file, std::size_t plane, std::size_t line, ByteRange range, std::uint8_t* to) {
    if (!Seek(file, plane, line, range)) return IsDamaged(file);
    FileIO_Read(file.file, to, range.count);
    if (FileIO_ioError != ioNone) return IsDamaged(file);
    OrderBits(file, to, range.count);
    return true;
}

// A run that crosses the line's end is cut there.
bool UnpackLine(STIFFr& file, std::uint8_t* to) {
    const std::vector<std::uint8_t>& packed = file.packed;
    std::size_t& at = file.packedAt;
    for (std::size_t left = file.bytesPerLine; left != 0;) {
        if (at == packed.size()) return false;
        const std::size_t control = packed[at++];
        if (control == 128) continue;
        const std::size_t taken = control < 128 ? control + 1 : 1;
        if (taken > packed.size() - at) return false;
        const std::size_t count = std::min(left, control < 128 ? taken : 257 - control);
        to = control < 128 ? std::copy_n(&packed[at], count, to) : std::fill_n(to, count, packed[at]);
        at += taken;
        left -= count;
    }
    return true;
}

bool ReadPackBits(STIFFr& file, std::size_t line, std::uint8_t* to) {
    const std::size_t strip = StripOf(file, 0, line), first = strip * file.rowsPerStrip;
    if (strip != file.packedStrip || line < file.nextLine) {
        file.packedAt = 0;
        file.nextLine = first;
    }
    if (strip != std::exchange(file.packedStrip, npos)) {
        const std::size_t size = STIFFr_Number(file, *file.stripByteCounts, strip);
        if (size > STIFFr_largestPackedStrip)
            return STIFFr_Fail(file, StripTooLarge, STIFFrError::StripTooLarge);
        file.packed.resize(size);
        if (!ReadPlain(file, 0, first, {0, size}, file.packed.data())) return false;
    }
    for (; file.nextLine <= line; ++file.nextLine) {
        if (!UnpackLine(file, to)) return IsDamaged(file);
    }
    file.packedStrip = strip;
    return true;
}

void CheckStripLength(const STIFFr& file, std::size_t plane, std::size_t line) {
    const std::int64_t stated = STIFFr_Number(file, *file.stripByteCounts, StripOf(file, plane, line));
    const std::int64_t total = SLzwComp_ByteCount(*file.decoders[plane]), start = file.stripStarts[plane];
    if (std::abs(total - start - stated) <= 1) return;
    Debug_WriteStringLn(SPrintf_Format("Error: tifrLzwStrip -> %5d : %8d ! %8d - %8d = %8d", line, stated,
                                       total, start, total - start));
    STIFFr_Fail(file, StripLength, STIFFrError::StripLength);
}

template <std::size_t step> void SumDifferences(std::uint8_t* bytes, std::size_t count) {
    std::array<std::uint8_t, step> sums = {};
    for (std::size_t i = 0; i < count; i += step) {
        for (std::size_t c = 0; c < step; ++c) bytes[i + c] = sums[c] += bytes[i + c];
    }
}

bool ReadLZW(STIFFr& file, std::size_t plane, std::size_t line, std::uint8_t* to) {
    SLzwDecoder& decoder = *file.decoders[plane];
    if (line % file.rowsPerStrip == 0) {
        if (!Seek(file, plane, line, {0, 0})) return IsDamaged(file);
        SLzwComp_DLzwSetupDecompress(decoder);
        file.stripStarts[plane] = SLzwComp_ByteCount(decoder);
    }
    if (!SLzwComp_DLzwGetData(decoder, {to, file.bytesPerLine}, file.endsStrip(line))) {
        Debug_WriteStringLn(SPrintf_Format("Error: SLzwComp.DLzwGetData # %2d -> %5d",
                                           static_cast<unsigned>(SLzwComp_LzwError), line));
        if (SLzwComp_LzwError != SLzwError::None) return IsDamaged(file);
    }
    if (file.endsStrip(line) && file.channels != 4) CheckStripLength(file, plane, line);
    if (file.predictor) {
        const std::size_t step = file.channels / file.planes;
        (step == 1   ? SumDifferences<1>
         : step == 3 ? SumDifferences<3>
                     : SumDifferences<4>)(to, file.bytesPerLine);
    }
    return true;
}

// From the stored bytes of a bilevel or palette line.
void Expand(const STIFFr& file, std::size_t x, std::size_t count, std::uint8_t* pixels) {
    const std::uint8_t* from = file.stored.data();
    if (!file.palette.empty()) {
        for (std::size_t i = 0; i < count; ++i) std::memcpy(pixels + 3 * i, file.palette[from[i]].data(), 3);
        return;
    }
    const std::size_t head = std::min(count, (8 - x % 8) % 8);
    for (std::size_t i = 0; i < head; ++i) pixels[i] = (*from << (x % 8 + i) & 0x80) != 0 ? 255 : 0;
    ScanOps_Expand1to8({from + (head != 0), (count - head + 7) / 8}, {pixels + head, count - head});
}

bool Read(STIFFr& file, std::size_t x, std::size_t line, std::size_t count, std::uint8_t* pixels) {
    if (count == 0) return true;
    const ByteRange range = BytesOf(file, x, count);
    const bool expanded = file.options.bilevel || !file.palette.empty();
    const bool direct = !expanded && file.planes == 1;
    if (!direct) file.stored.resize(range.count);
    std::uint8_t* to = direct ? pixels : file.stored.data();

    for (std::size_t plane = 0; plane < file.planes; ++plane) {
        if (!(file.options.lzw        ? ReadLZW(file, plane, line, to)
              : file.options.packBits ? ReadPackBits(file, line, to)
                                      : ReadPlain(file, plane, line, range, to))) {
            return false;
        }
        if (file.inverted && file.palette.empty()) Invert(to, range.count);
        if (file.planes > 1) Composer(to, pixels + plane, count, file.planes);
    }
    if (expanded) Expand(file, x, count, pixels);
    return true;
}

// The bytes at both ends also hold pixels that stay.
bool MergeBits(STIFFr& file, std::size_t x, std::size_t line, std::size_t count, const std::uint8_t* pixels) {
    std::uint8_t* bits = file.stored.data();
    if (!ReadPlain(file, 0, line, BytesOf(file, x, count), bits)) return false;
    for (std::size_t i = 0, bit = x % 8; i < count; ++i, ++bit) {
        const unsigned mask = 0x80u >> bit % 8;
        const bool set = (pixels[i] >= 128) != file.inverted;
        bits[bit / 8] = static_cast<std::uint8_t>(set ? bits[bit / 8] | mask : bits[bit / 8] & ~mask);
    }
    return true;
}

bool Write(STIFFr& file, std::size_t x, std::size_t line, std::size_t count, const std::uint8_t* pixels) {
    if (count == 0) return true;
    const ByteRange range = BytesOf(file, x, count);
    file.stored.resize(range.count);
    std::uint8_t* bytes = file.stored.data();
    for (std::size_t plane = 0; plane < file.planes; ++plane) {
        if (file.options.bilevel) {
            if (!MergeBits(file, x, line, count, pixels)) return false;
        } else {
            Decompose(pixels + plane, bytes, range.count, file.planes);
            if (file.inverted) Invert(bytes, range.count);
        }
        OrderBits(file, bytes, range.count);
        if (!Seek(file, plane, line, range)) return IsDamaged(file);
        FileIO_Write(file.file, bytes, range.count);
        if (FileIO_ioError != ioNone) return false;
    }
    return true;
}

} // namespace

void STIFFr_ReadScan(STIFFr& file, std::int32_t y, BytesOut line) {
    STIFFr_tifrError = STIFFrError::None;
    if (file.created) return void(STIFFr_Fail(file, NotReadable, STIFFrError::ReadFailed));
    if (!STIFFr_Inside(file, 0, y, static_cast<std::int64_t>(file.width), line.size(),
                       STIFFrError::ReadFailed))
        return;
    auto* pixels = reinterpret_cast<std::uint8_t*>(line.data());
    const std::size_t wanted = file.height - 1 - static_cast<std::size_t>(y);
    if (!file.options.lzw) return void(Read(file, 0, wanted, file.width, pixels));

    if (wanted < file.nextLine) return void(STIFFr_OutOfSequence(file, wanted));
    file.nextLine = std::max(file.nextLine, wanted - wanted % file.rowsPerStrip);
    while (file.nextLine <= wanted) {
        if (Read(file, 0, file.nextLine++, file.width, pixels)) continue;
        file.nextLine = wanted - wanted % file.rowsPerStrip; // the rest of this strip is lost with it
        return;
    }
}

void STIFFr_GetScan(STIFFr& file, std::int32_t x, std::int32_t y, std::int32_t count, BytesOut pixels) {
    STIFFr_tifrError = STIFFrError::None;
    if (!file.random()) return void(STIFFr_Fail(file, Impossible, STIFFrError::ReadFailed));
    if (!STIFFr_Inside(file, x, y, count, pixels.size(), STIFFrError::ReadFailed)) return;
    Read(file, static_cast<std::size_t>(x), file.height - 1 - static_cast<std::size_t>(y),
         static_cast<std::size_t>(count), reinterpret_cast<std::uint8_t*>(pixels.data()));
}

void STIFFr_PutScan(STIFFr& file, std::int32_t x, std::int32_t y, std::int32_t count, BytesIn pixels) {
    STIFFr_tifrError = STIFFrError::None;
    if (!file.random() || !file.palette.empty())
        return void(STIFFr_Fail(file, Impossible, STIFFrError::WriteFailed));
    if (!STIFFr_Inside(file, x, y, count, pixels.size(), STIFFrError::WriteFailed)) return;
    if (!Write(file, static_cast<std::size_t>(x), file.height - 1 - static_cast<std::size_t>(y),
               static_cast<std::size_t>(count), reinterpret_cast<const std::uint8_t*>(pixels.data()))) {
        file.failed = true;
        STIFFr_tifrError = STIFFrError::WriteFailed;
    }
}

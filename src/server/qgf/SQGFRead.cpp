#include "server/qgf/SQGFHandle.h"

#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "image/SScan.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace {

constexpr std::int32_t lookAheadTime = 1000;  // ms
constexpr std::size_t longestUnpacked = 1032; // bytes from one packed one

bool Fail(SQGFError code) {
    SQGF_Error(code);
    return false;
}

std::size_t Width(const SQGF& qgf) {
    return static_cast<std::size_t>(qgf.params.bytesPerLine);
}

bool HasLine(const SQGF& qgf, std::int32_t line) {
    return line >= 0 && line < qgf.params.lines;
}

std::int32_t LinesLeft(const SQGF& qgf) {
    return qgf.order == SQGFOrder::LastToFirst ? qgf.currentLine + 1 : qgf.params.lines - qgf.currentLine;
}

std::int32_t LineAhead(const SQGF& qgf, std::int32_t count) {
    return qgf.currentLine + (qgf.order == SQGFOrder::LastToFirst ? -count : count);
}

// The lines that a code stands for, of those that are left.
std::int32_t Covered(std::int32_t code, std::int32_t left) {
    return static_cast<std::int32_t>(std::min<std::int64_t>(std::abs(std::int64_t{code}), left));
}

// The same for the code of a line that lies so far ahead. The last code of a file may be too long, which
// backwards would cover the lines before its own: those have other records in the directory.
std::int32_t RunLength(const SQGF& qgf, std::int32_t ahead, std::int32_t code) {
    const std::int32_t covered = Covered(code, LinesLeft(qgf) - ahead), line = LineAhead(qgf, ahead);
    if (!qgf.file || qgf.order != SQGFOrder::LastToFirst || covered < 2) return covered;
    const std::int64_t record = SQGF_RecordOffset(qgf, line);
    if (SQGF_RecordOffset(qgf, line - covered + 1) == record) return covered;
    std::int32_t own = 1;
    while (SQGF_RecordOffset(qgf, line - own) == record) ++own;
    return own;
}

bool IsByteScan(const SScan* scan) {
    return scan && scan->channelCount > 0 && scan->channels[0] && !scan->rChannel && scan->eightBit;
}

std::span<std::uint8_t> Pixels(SScan& scan, std::size_t count) {
    scan.length = scan.entries = count;
    std::uint8_t* pixels = scan.channels[0];
    return {pixels, count};
}

void Fill(SScan& scan, std::size_t count, std::uint8_t value) {
    const auto pixels = Pixels(scan, count);
    if (count > 0) std::memset(pixels.data(), value, count);
    scan.uniChannels.add(0);
}

bool TakeInt(SQGF& qgf, std::int32_t& value) {
    std::array<std::byte, 4> bytes;
    if (!SQGF_TakeBytes(qgf, bytes)) return false;
    value = LoadNumber<std::int32_t>(bytes.data(), ByteOrder::BigEndian);
    return true;
}

// To the record of a line. Streams are there already.
bool GoTo(SQGF& qgf, std::int32_t line) {
    if (!qgf.file) {
        qgf.recordOffset = static_cast<std::int64_t>(InputStream_BytesRead(qgf.input));
        return true;
    }
    const std::int64_t offset = SQGF_RecordOffset(qgf, line);
    if (offset < SQGF_headerSize || offset > qgf.offsets.lineDir - 4) return false;
    if (BFileIO_GetPos64(qgf.file) == offset) return true;
    BFileIO_Seek64(qgf.file, offset, SeekOrigin::Start);
    return BFileIO_ioError == ioNone;
}

// Into a buffer of the handle, which grows as the bytes arrive: the size may be a lie.
bool TakeData(SQGF& qgf, std::vector<std::uint8_t>& buffer, std::size_t size) {
    constexpr std::size_t most = 1 << 20;
    for (std::size_t done = 0, portion = 0; done < size; done += portion) {
        portion = std::min(size - done, most);
        if (buffer.size() < done + portion) buffer.resize(done + portion);
        if (!SQGF_TakeBytes(qgf, {&buffer[done], portion})) return false;
    }
    return true;
}

bool PassOver(SQGF& qgf, std::size_t size) {
    std::array<std::byte, 4096> dropped;
    while (size > 0) {
        const std::size_t portion = std::min(size, dropped.size());
        if (!SQGF_TakeBytes(qgf, {dropped.data(), portion})) return false;
        size -= portion;
    }
    return true;
}

// Decodes runs of a stream that have arrived, before they are taken. Answers their size.
std::size_t DecodeArrived(const SQGF& qgf, std::size_t most, SQGFWindow& window) {
    const BytesIn arrived = InputStream_Look(qgf.input);
    return SQGF_BufferToScanRLC(
        {reinterpret_cast<const std::uint8_t*>(arrived.data()), std::min(arrived.size(), most)},
        qgf.params.coding, window);
}

// Runs without their size in front. A file's directory knows it; of a stream only what the line certainly
// still has is waited for.
bool TakeRuns(SQGF& qgf, std::int64_t length, SQGFWindow& window) {
    const bool pairs = qgf.params.coding == SQGFCoding::Greyscale, fromFile = length != SQGF_anyLength;
    const std::size_t longestRun = pairs ? 255 : 128, runSize = pairs ? 2 : 1;
    const std::size_t width = Width(qgf), stored = static_cast<std::size_t>(length) / runSize;
    for (std::size_t taken = 0; taken < stored && window.position < width && !window.full();) {
        if (taken >= width) return false; // some are empty
        const std::size_t most = std::min(width, stored) - taken;
        const std::size_t least = (width - window.position + longestRun - 1) / longestRun;
        std::size_t size = fromFile ? 0 : DecodeArrived(qgf, most * runSize, window);
        const bool decoded = size > 0;
        if (!decoded) size = (fromFile ? most : least) * runSize;
        if (!TakeData(qgf, qgf.buffer, size)) return false;
        if (!decoded) SQGF_BufferToScanRLC({qgf.buffer.data(), size}, qgf.params.coding, window);
        taken += size / runSize;
    }
    return true;
}

bool Unpack(SQGF& qgf, std::size_t size, std::size_t& unpacked) {
    const std::size_t room = std::min(Width(qgf), size * longestUnpacked);
    if (qgf.buffer.size() <= room) qgf.buffer.resize(room + 1); // never null
    if (SCompress_Decompress(qgf.decompressor, {qgf.compressed.data(), size}, {qgf.buffer.data(), room},
                             unpacked)) {
        return SCompress_ReachedEnd(qgf.decompressor); // damaged data can fill the line, too
    }
    std::string reason;
    SCompress_GetError(qgf.decompressor, reason);
    Messages_SupplyAdditionalInfo(reason);
    return Fail(qgfCompression);
}

bool TakeLine(SQGF& qgf, std::int64_t length, SQGFWindow* window) {
    const std::size_t width = Width(qgf);
    if (qgf.params.version < 3) {
        SQGFWindow nothing{{}, width};
        return TakeRuns(qgf, length, window ? *window : nothing);
    }
    const bool grey = qgf.params.coding == SQGFCoding::Greyscale;
    std::int32_t stored = 0;
    if (!TakeInt(qgf, stored)) return false;
    if (stored < 0) {
        if (qgf.params.version < 5 || !grey || stored != -qgf.params.bytesPerLine) return false;
        if (!window) return PassOver(qgf, width);
        if (!TakeData(qgf, qgf.buffer, width)) return false;
        SQGF_BufferToScanInv({qgf.buffer.data(), width}, *window);
        return true;
    }
    const auto size = static_cast<std::size_t>(stored);
    if (size > 2 * width + 1024) return false; // packing never makes a line so much longer
    if (!window) return PassOver(qgf, size);
    std::size_t unpacked = 0;
    if (!TakeData(qgf, qgf.compressed, size) || !Unpack(qgf, size, unpacked)) return false;
    if (grey) {
        SQGF_BufferToScanDelta({qgf.buffer.data(), unpacked}, *window);
    } else {
        SQGF_BufferToScanRLC({qgf.buffer.data(), unpacked}, SQGFCoding::Bilevel, *window);
    }
    return true;
}

// Of a line that has data. The next record of a file is found by the directory, so nothing needs passing
// over.
bool TakeLineAt(SQGF& qgf, std::int32_t line, SQGFWindow* window) {
    if (!qgf.file) return SQGF_TakeLine(qgf, SQGF_anyLength, window);
    if (!window) return true;
    const std::int64_t length = qgf.params.version < 3 ? SQGF_RecordLength(qgf, line) - 4 : SQGF_anyLength;
    return length >= 0 && SQGF_TakeLine(qgf, length, window);
}

// Lines were delivered, all of them from the last record begun.
void Advance(SQGF& qgf, std::int32_t count) {
    if (qgf.copy.tee)
        qgf.copy.lineDir.insert(qgf.copy.lineDir.end(), static_cast<std::size_t>(count), qgf.recordOffset);
    if (qgf.skipCode != 0) qgf.skipCode -= qgf.skipCode > 0 ? count : -count;
    qgf.currentLine = LineAhead(qgf, count);
}

// Unless lines of the last skip code are still to come, goes on to the next record. 0: data follow.
bool NextRecord(SQGF& qgf) {
    if (qgf.skipCode != 0) return true;
    std::int32_t code = 0;
    if (!SQGF_ReadCode(qgf, qgf.currentLine, code)) return false;
    const std::int32_t covered = RunLength(qgf, 0, code);
    qgf.skipCode = code > 0 ? covered : -covered;
    if (SQGF_debug && code != 0)
        Debug_WriteStringLn(SPrintf_Format("x = %d; skipCode = %d", qgf.currentLine, code));
    return true;
}

bool MayRead(const SQGF* qgf) {
    SQGF_error = qgfNone;
    if (!qgf) return Fail(qgfNoHandle);
    if (qgf->access == SQGFAccess::Write || qgf->order == SQGFOrder::Any) return Fail(qgfNotAllowed);
    return true;
}

} // namespace

bool SQGF_ReadCode(SQGF& qgf, std::int32_t line, std::int32_t& code) {
    return GoTo(qgf, line) && TakeInt(qgf, code);
}

bool SQGF_TakeLine(SQGF& qgf, std::int64_t length, SQGFWindow* window) {
    try {
        return TakeLine(qgf, length, window);
    } catch (const std::bad_alloc&) { // widths come from outside, and so does what a line needs
        return false;
    }
}

bool SQGF_ReadScan(SQGF* qgf, SScan* scan) {
    if (!MayRead(qgf)) return false;
    if (!HasLine(*qgf, qgf->currentLine)) return Fail(qgfNoSuchLine);
    const std::size_t width = Width(*qgf);
    if (!IsByteScan(scan) || scan->allocLength < width) return Fail(qgfIllegalScan);

    if (!NextRecord(*qgf)) return Fail(qgfReadError);
    if (qgf->skipCode != 0) {
        Fill(*scan, width, qgf->skipCode > 0 ? 255 : 0);
    } else {
        scan->uniChannels.remove(0);
        SQGFWindow window{Pixels(*scan, width)};
        if (!TakeLineAt(*qgf, qgf->currentLine, &window) || window.position != width)
            return Fail(qgfReadError);
    }
    Advance(*qgf, 1);
    return true;
}

bool SQGF_SkipScans(SQGF* qgf, std::int32_t count) {
    if (!MayRead(qgf)) return false;
    if (count > LinesLeft(*qgf)) return Fail(qgfNoSuchLine);
    while (count > 0) {
        if (!NextRecord(*qgf)) return Fail(qgfReadError);
        std::int32_t skipped = 1;
        if (qgf->skipCode != 0) {
            skipped = Covered(qgf->skipCode, count);
        } else {
            if (!TakeLineAt(*qgf, qgf->currentLine, nullptr)) return Fail(qgfReadError);
        }
        Advance(*qgf, skipped);
        count -= skipped;
    }
    return true;
}

bool SQGF_GetVertScan(SQGF* qgf, std::int32_t line, std::int32_t x, std::int32_t count, SScan* scan) {
    SQGF_error = qgfNone;
    if (!qgf) return Fail(qgfNoHandle);
    if (qgf->access == SQGFAccess::Write || !qgf->file) return Fail(qgfNotAllowed);
    if (!HasLine(*qgf, line)) return Fail(qgfNoSuchLine);
    if (!IsByteScan(scan) || x < 0 || count < 0) return Fail(qgfIllegalScan);

    const std::size_t length = std::min(static_cast<std::size_t>(count), scan->allocLength);
    std::int32_t code = 0;
    if (!SQGF_ReadCode(*qgf, line, code)) return Fail(qgfReadError);
    if (code != 0) {
        Fill(*scan, length, code > 0 ? 255 : 0);
        return true;
    }
    scan->uniChannels.remove(0);
    SQGFWindow window{Pixels(*scan, length), static_cast<std::size_t>(x)};
    if (length == 0) return true;
    if (!TakeLineAt(*qgf, line, &window)) return Fail(qgfReadError);
    const std::size_t decoded = window.position - std::min(window.position, window.first);
    if (decoded < length) std::memset(&window.pixels[decoded], 255, length - decoded);
    return true;
}

bool SQGF_GetRawTrack(SQGF* qgf, std::int32_t line, std::string& record) {
    SQGF_error = qgfNone;
    record.clear();
    if (!qgf || qgf->access == SQGFAccess::Write || !qgf->file || !HasLine(*qgf, line)) return false;
    const std::int64_t length = SQGF_RecordLength(*qgf, line);
    if (length < 0 || length > 2 * std::int64_t{qgf->params.bytesPerLine} + 1024 || !GoTo(*qgf, line))
        return false;
    record.resize(static_cast<std::size_t>(length));
    if (SQGF_TakeBytes(*qgf, record)) return true;
    record.clear();
    return false;
}

bool SQGF_SkipPending(SQGF* qgf, bool white, std::int32_t& count) {
    count = 0;
    if (!qgf || qgf->access == SQGFAccess::Write || !HasLine(*qgf, qgf->currentLine)) return false;
    if (qgf->order == SQGFOrder::Any) return Fail(qgfNotAllowed);
    const auto wanted = [white](std::int32_t code) { return white ? code > 0 : code < 0; };
    if (qgf->skipCode != 0 && !wanted(qgf->skipCode)) return false;

    const std::int32_t left = LinesLeft(*qgf);
    std::int32_t lines = Covered(qgf->skipCode, left);
    std::int32_t time = lookAheadTime;
    const bool marked = !qgf->file && InputStream_Mark(qgf->input);
    while (lines < left) {
        if (qgf->file) {
            if (!GoTo(*qgf, LineAhead(*qgf, lines))) break;
        } else if (!marked || (lines > 0 && !InputStream_Available(qgf->input, 4, time))) {
            break; // the first code is waited for: without it the next line can't be engraved either
        }
        std::int32_t code = 0;
        if (!TakeInt(*qgf, code) || !wanted(code)) break;
        lines += RunLength(*qgf, lines, code);
    }
    if (marked) InputStream_Reset(qgf->input);
    count = white ? lines : -lines;
    return lines > 0;
}

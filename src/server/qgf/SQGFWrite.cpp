#include "server/qgf/SQGFHandle.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "image/SScan.h"
#include "ipc/Socket.h"

#include <algorithm>
#include <cstring>

namespace {

// Lines of one skip code, when they come one by one.
constexpr std::int32_t mostInFile = 65536, mostOnSocket = 1024;

bool IsGrey(const SQGF& qgf) {
    return qgf.params.coding == SQGFCoding::Greyscale;
}

std::int64_t FilePosition(const SQGF& qgf) {
    return static_cast<std::int64_t>(OutputStream_BytesWritten(qgf.fileOutput));
}

// To the outputs that there are.
bool Write(SQGF& qgf, BytesIn bytes, bool toSocket) {
    bool written = true;
    if (toSocket && qgf.socketOutput) written &= OutputStream_Write(qgf.socketOutput, bytes);
    if (qgf.fileOutput) written &= OutputStream_Write(qgf.fileOutput, bytes);
    return written;
}

void Flush(SQGF& qgf) {
    if (qgf.connection) Socket_TryFlush(qgf.connection);
}

void WriteSkip(OutputStream* output, SQGFSkip& skip) {
    if (!output || skip.count < 1) return;
    if (!OutputStream_WriteInt(output, skip.white ? skip.count : -skip.count)) SQGF_Error(qgfWriteError);
    skip.count = 0;
}

void AddSkipFile(SQGF& qgf, std::int32_t count, bool white) {
    if (!qgf.fileOutput) return;
    if (qgf.fileSkip.white != white) SQGF_WriteSkipFile(qgf);
    qgf.lineDir.insert(qgf.lineDir.end(), static_cast<std::size_t>(count), FilePosition(qgf));
    qgf.fileSkip.count += count;
    qgf.fileSkip.white = white;
    if (qgf.fileSkip.count >= mostInFile) SQGF_WriteSkipFile(qgf);
}

void Count(std::span<const std::uint8_t> line, bool grey, GreyLevelCount& counts) {
    if (grey) {
        for (const std::uint8_t pixel : line) ++counts[255u - pixel];
    } else {
        counts[255] = std::count(line.begin(), line.end(), 0);
        counts[0] = static_cast<std::int64_t>(line.size()) - counts[255];
    }
}

SQGFGreyLevels CreateGreyLevel(const GreyLevelCount& counts) {
    SQGFGreyLevels levels;
    for (std::size_t level = 0; level < counts.size(); ++level)
        if (counts[level] > 0) levels.add(level);
    return levels;
}

bool IsUniform(std::span<const std::uint8_t> line, bool grey) {
    if (line.empty()) return true;
    return (!grey || line[0] == 0 || line[0] == 255) &&
           std::memcmp(line.data(), line.data() + 1, line.size() - 1) == 0;
}

// A line that the socket's layer leaves out becomes a skip there, if its levels have a blank one.
bool SkipOnSocket(SQGF& qgf, const SQGFGreyLevels& levels) {
    if (!qgf.fileOutput || !qgf.socketOutput || !qgf.lutSet || !IsGrey(qgf) || SQGF_noSkip ||
        SQGF_noLayerSpecificSkip || !SQGF_LineIsWhite(levels, qgf.lut) ||
        (qgf.lut[0] != 0 && qgf.lut[255] != 0)) {
        return false;
    }
    SQGF_AddSkipSocket(qgf, 1, qgf.lut[0] == 0);
    return true;
}

std::span<const std::uint8_t> Code(SQGF& qgf, std::span<const std::uint8_t> line) {
    qgf.buffer.resize(std::max(qgf.buffer.size(), 2 * line.size() + 1));
    std::uint8_t* coded = qgf.buffer.data();
    SQGFStatistics* statistics = qgf.statistics.get();
    const std::size_t size = !IsGrey(qgf) ? SQGF_ScanToBuffer(line, coded, statistics)
                             : qgf.params.version < 3
                                 ? SQGF_ScanToBuffer_GreyscaleRLC(line, coded, statistics)
                                 : SQGF_ScanToBuffer_GreyscaleDelta(line, coded);
    return {coded, size};
}

void WriteData(SQGF& qgf, std::span<const std::uint8_t> line, const SQGFGreyLevels& levels) {
    const bool toSocket = !SkipOnSocket(qgf, levels);
    SQGF_WriteSkipFile(qgf);
    if (toSocket) SQGF_WriteSkipSocket(qgf);
    if (qgf.fileOutput) qgf.lineDir.push_back(FilePosition(qgf));

    std::array<std::byte, 8> head = {}; // skip code 0 and, before packed data, their size
    auto data = Code(qgf, line);
    if (qgf.params.version < 3) {
        if (!Write(qgf, {head.data(), 4}, toSocket) || !Write(qgf, data, toSocket)) SQGF_Error(qgfWriteError);
        return;
    }
    std::size_t packed = 0;
    qgf.compressed.resize(
        std::max(qgf.compressed.size(), SCompress_MinCompBufferSize(qgf.compressor, data.size())));
    if (!SCompress_Compress(qgf.compressor, data, qgf.compressed, packed)) {
        std::string reason;
        SCompress_GetError(qgf.compressor, reason);
        Messages_SupplyAdditionalInfo(reason);
        return SQGF_Error(qgfCompression);
    }
    auto size = static_cast<std::int32_t>(packed);
    if (IsGrey(qgf) && qgf.params.version >= 5 && packed > line.size() / 4) {
        // Unpacking would cost more than it saves.
        qgf.rawLines = true;
        data = {qgf.buffer.data(), SQGF_ScanToBuffer_GreyscaleInv(line, qgf.buffer.data())};
        size = -static_cast<std::int32_t>(data.size());
    } else {
        data = {qgf.compressed.data(), packed};
    }
    StoreNumber(&head[4], size, ByteOrder::BigEndian);
    if (!Write(qgf, head, toSocket) || !Write(qgf, data, toSocket)) SQGF_Error(qgfWriteError);
}

void WriteLine(SQGF& qgf, std::span<const std::uint8_t> line) {
    GreyLevelCount counts = {};
    Count(line, IsGrey(qgf), counts);
    SGreyCount_AddGreyLevelCount(qgf.greyLevelCount, counts);
    const SQGFGreyLevels levels = CreateGreyLevel(counts);
    if (!SQGF_noSkip && IsUniform(line, IsGrey(qgf))) {
        SQGF_AddSkips(qgf, 1, !line.empty() && line[0] != 0);
    } else {
        WriteData(qgf, line, levels);
    }
    if (SQGF_UseGreyLevelDir(qgf)) qgf.greyLevelDir.push_back(levels);
    ++qgf.currentLine;
    Flush(qgf);
}

// The bytes of a scan's line; none when it has fewer, or runs of another length.
bool LineOf(SQGF& qgf, const SScan& scan, std::span<const std::uint8_t>& line) {
    const auto width = static_cast<std::size_t>(qgf.params.bytesPerLine);
    if (scan.channelCount < 1 || !scan.channels[0] || !scan.eightBit) return false;
    const std::uint8_t* pixels = scan.channels[0];
    if (!scan.rChannel) {
        line = {pixels, width};
        return scan.entries >= width && scan.allocLength >= width;
    }
    const std::uint8_t* lengths = scan.rChannel;
    qgf.expanded.clear();
    for (std::size_t run = 0; run < scan.entries && qgf.expanded.size() <= width; ++run)
        qgf.expanded.insert(qgf.expanded.end(), lengths[run], pixels[run]);
    line = qgf.expanded;
    return line.size() == width;
}

bool MayWrite(const SQGF* qgf) {
    SQGF_error = qgfNone;
    if (!qgf) {
        SQGF_Error(qgfNoHandle);
    } else if (qgf->access != SQGFAccess::Write) {
        SQGF_Error(qgfNotAllowed);
    } else if (qgf->currentLine >= qgf->params.lines) {
        SQGF_Error(qgfAllLinesWritten);
    }
    return SQGF_error == qgfNone;
}

void WriteStatistics(const SQGFStatistics& statistics) {
    const BFileIO output = BFileIO_StdErr();
    BOutIn_WriteLn(output);
    BOutIn_WriteString(output, "short runs = ");
    BOutIn_WriteInt64Ln(output, statistics.shortRuns, 1);
    BOutIn_WriteString(output, "long runs = ");
    BOutIn_WriteInt64Ln(output, statistics.longRuns, 1);
    BOutIn_WriteString(output, "huge runs = ");
    BOutIn_WriteInt64Ln(output, statistics.hugeRuns, 1);
}

} // namespace

Owned<SQGF> SQGF_Create(std::string_view name, SocketConnection* connection, const SQGFParams& params) {
    SQGF_Body();
    SQGF_error = qgfNone;
    auto qgf = MakeOwned<SQGF>();
    qgf->name = name;
    qgf->access = SQGFAccess::Write;
    qgf->params = params;
    qgf->params.version = std::clamp(params.version, 2, SQGF_maxVersion);
    if (params.lines < 0 || params.lines > SQGF_maxLines || params.bytesPerLine < 0) {
        SQGF_Error(qgfLineDirectory);
        return nullptr;
    }
    if (!name.empty()) {
        qgf->file = BFileIO_CreateLargeFile(name, FileAccessMode::ReadWrite);
        if (!qgf->file) return nullptr;
        qgf->fileOutput = OutputStream_CreateFromFile(qgf->file, StreamFile::StaysOpen);
        OutputStream_SetByteOrder(qgf->fileOutput, ByteOrder::BigEndian);
    }
    if (connection) {
        qgf->connection = connection;
        qgf->socketOutput = OutputStream_CreateFromSocket(connection);
        OutputStream_SetByteOrder(qgf->socketOutput, ByteOrder::BigEndian);
    }
    std::array<std::byte, SQGF_headerSize> header;
    qgf->headerFields = SQGF_EncodeHeader(qgf->params, {}, header);
    if ((connection && !qgf->socketOutput) || !Write(*qgf, header, true)) {
        SQGF_Error(qgfWriteError);
        return nullptr;
    }
    Flush(*qgf);

    if (qgf->params.version >= 3) {
        qgf->compressor = SCompress_CreateZLib(SCompressDirection::Compress);
        std::int32_t level = 0;
        if (DirAcces_CheckIntFlag("QGF_COMPRESSION_LEVEL", 5, level))
            SCompress_SetCompLevel(qgf->compressor, level);
    }
    if (SQGF_doStatistics) qgf->statistics = std::make_unique<SQGFStatistics>();
    qgf->tagsRead = true;
    return qgf;
}

Owned<SQGF> SQGF_CreateFile(std::string_view name, const SQGFParams& params) {
    std::string path(name);
    SFilMisc_StripAnySuffix(path);
    return SQGF_Create(path + ".qgf", nullptr, params);
}

void SQGF_WriteScanLeftRight(SQGF* qgf, const SScan* scan) {
    if (!MayWrite(qgf)) return;
    std::span<const std::uint8_t> line;
    if (!scan || !LineOf(*qgf, *scan, line)) return SQGF_Error(qgfIllegalScan);
    WriteLine(*qgf, line);
}

void SQGF_WriteNWhiteScans(SQGF* qgf, std::int32_t count) {
    if (!MayWrite(qgf)) return;
    count = std::clamp(count, 0, qgf->params.lines - qgf->currentLine);
    const auto width = static_cast<std::size_t>(qgf->params.bytesPerLine);
    if (SQGF_noSkip) {
        const std::vector<std::uint8_t> white(width, 255);
        for (; count > 0; --count) WriteLine(*qgf, white);
        return;
    }
    if (count > 0) SQGF_AddSkips(*qgf, count, true);
    if (SQGF_UseGreyLevelDir(*qgf)) {
        SQGFGreyLevels white;
        white.add(0);
        qgf->greyLevelDir.insert(qgf->greyLevelDir.end(), static_cast<std::size_t>(count), white);
    }
    qgf->greyLevelCount[0] += std::int64_t{count} * qgf->params.bytesPerLine;
    qgf->currentLine += count;
    Flush(*qgf);
}

void SQGF_GetCurrSizes(const SQGF* qgf, std::int64_t& bytes, std::int32_t& lines) {
    SQGF_error = qgfNone;
    bytes = lines = 0;
    if (!qgf) return SQGF_Error(qgfNoHandle);
    if (qgf->fileOutput)
        bytes = FilePosition(*qgf) - SQGF_headerSize + static_cast<std::int64_t>(qgf->headerFields);
    lines = qgf->currentLine;
}

void SQGF_SetLUT(SQGF* qgf, const SQGFLut& lut) {
    if (!qgf) return;
    qgf->lut = lut;
    qgf->lutSet = true;
}

bool SQGF_LineIsWhite(const SQGFGreyLevels& levels, const SQGFLut& lut) {
    for (std::size_t level = 0; level < lut.size(); ++level)
        if (lut[level] > 0 && levels.has(level)) return false;
    return true;
}

// ---- Skips ---------------------------------------------------------------------------------------

void SQGF_AddSkips(SQGF& qgf, std::int32_t count, bool white) {
    AddSkipFile(qgf, count, white);
    SQGF_AddSkipSocket(qgf, count, white);
}

void SQGF_AddSkipSocket(SQGF& qgf, std::int32_t count, bool white) {
    if (!qgf.socketOutput) return;
    if (qgf.socketSkip.white != white) SQGF_WriteSkipSocket(qgf);
    qgf.socketSkip.count += count;
    qgf.socketSkip.white = white;
    if (qgf.socketSkip.count >= mostOnSocket) SQGF_WriteSkipSocket(qgf);
}

void SQGF_WriteSkipFile(SQGF& qgf) {
    WriteSkip(qgf.fileOutput, qgf.fileSkip);
}

void SQGF_WriteSkipSocket(SQGF& qgf) {
    WriteSkip(qgf.socketOutput, qgf.socketSkip);
    Flush(qgf);
}

// ---- The end -------------------------------------------------------------------------------------

bool SQGF_FinishWriting(SQGF& qgf) {
    SQGF_WriteSkipFile(qgf);
    SQGF_WriteSkipSocket(qgf);
    bool written = !qgf.socketOutput || OutputStream_Destroy(qgf.socketOutput);
    if (qgf.statistics) WriteStatistics(*qgf.statistics);
    if (!qgf.file) return written;

    SQGF_SetGreyStatistics(qgf);
    SQGF_SetCreatorTag(qgf);
    // Lines that were never written lie behind the data, where readers refuse them.
    const auto lines = static_cast<std::size_t>(qgf.params.lines);
    qgf.lineDir.resize(lines, FilePosition(qgf));
    const bool levels = SQGF_UseGreyLevelDir(qgf);
    if (levels) qgf.greyLevelDir.resize(lines);

    // The oldest version that can hold the file, as older programs may have to read it.
    std::int32_t& version = qgf.params.version;
    const auto behindLevels = [&](std::int64_t width) {
        return FilePosition(qgf) + qgf.params.lines * (width + (levels ? 32 : 0));
    };
    if (version >= 4 && !qgf.rawLines) version = 3;
    if (!SQGF_FitOffsets(version, behindLevels(4) + SQGF_CalcTagListSize(qgf))) return false;
    qgf.offsets.lineDir = FilePosition(qgf);
    const int width = version >= 4 ? 8 : 4;
    qgf.offsets.greyLevelDir = levels ? qgf.offsets.lineDir + std::int64_t{width} * qgf.params.lines : 0;
    qgf.offsets.tagList = behindLevels(width);

    // The header comes last: until then it says that there is no directory.
    written &= SQGF_WriteLineDir(qgf.file, qgf.lineDir, version);
    written &= !levels || SQGF_WriteGreyLevelDir(qgf);
    written &= SQGF_WriteTagList(qgf);
    written &= OutputStream_Destroy(qgf.fileOutput);
    return written && SQGF_RewriteHeader(qgf.file, qgf.params, qgf.offsets);
}

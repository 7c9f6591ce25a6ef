#include "server/qgf/SQGFHandle.h"

#include "base/files/BOutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr std::int64_t bytesAround = 6;

bool Note(SQGFError code) { // without raising it
    SQGF_error = code;
    return false;
}

bool GoTo(BFileIO file, std::int64_t position) {
    BFileIO_Seek64(file, position, SeekOrigin::Start);
    return BFileIO_ioError == ioNone;
}

bool TakeInt(SQGF& qgf, std::int32_t& value) {
    std::array<std::byte, 4> bytes;
    if (!SQGF_TakeBytes(qgf, bytes)) return false;
    value = LoadNumber<std::int32_t>(bytes.data(), ByteOrder::BigEndian);
    return true;
}

// Without the directory, which may be what is wrong. A fault lies behind a packed line's size, or where its
// runs end.
bool CheckTrackData(SQGF& qgf, std::int64_t& position, SQGFTrackKind& kind) {
    const bool packed = qgf.params.version >= 3;
    kind = SQGFTrackKind::RunLength;
    if (packed) {
        std::int32_t size = 0;
        if (!TakeInt(qgf, size) || !GoTo(qgf.file, position)) return false;
        kind = size < 0 ? SQGFTrackKind::Uncompressed : SQGFTrackKind::ZLib;
        position += 4;
    }
    const auto width = static_cast<std::size_t>(qgf.params.bytesPerLine);
    SQGFWindow end{{}, width}; // only counts
    const bool good = SQGF_TakeLine(qgf, SQGF_anyLength, &end) && end.position == width;
    if (good || !packed) position = BFileIO_GetPos64(qgf.file);
    return good;
}

// The bytes around the position, the last one taken in brackets.
void DumpBytes(BFileIO file, std::int64_t position, BFileIO output) {
    const std::int64_t start = std::max<std::int64_t>(0, position - bytesAround - 1);
    std::array<std::uint8_t, 2 * bytesAround + 1> bytes;
    std::string text = "    Buffer:  ";
    if (GoTo(file, start)) {
        BFileIO_Read(file, bytes.data(), static_cast<std::size_t>(position + bytesAround - start));
        for (std::size_t i = 0; i < BFileIO_bytesTransferred; ++i) {
            const bool last = start + static_cast<std::int64_t>(i) == position - 1;
            text += SPrintf_Format(last ? "<%3d> " : "%3d ", bytes[i]);
        }
    }
    BOutIn_WriteStringLn(output, text);
}

} // namespace

bool SQGF_StartSanityCheck(SQGF* qgf) {
    SQGF_error = qgfNone;
    if (!qgf || !qgf->file || qgf->access == SQGFAccess::Write) return Note(qgfNoHandle);
    qgf->sanityCheck = {.tracks = 0, .position = SQGF_headerSize};
    return true;
}

bool SQGF_TrackSanityCheck(SQGF* qgf, std::uint32_t& track, std::int32_t& skipCode, SQGFTrackKind& kind) {
    SQGF_error = qgfNone;
    track = 0;
    skipCode = 0;
    kind = SQGFTrackKind::Skip;
    if (!qgf || !qgf->sanityCheck) return Note(qgfNoHandle);
    SQGFSanityCheck& check = *qgf->sanityCheck;
    track = static_cast<std::uint32_t>(check.tracks);

    const ErrorLevel level;
    if (!GoTo(qgf->file, check.position) || !TakeInt(*qgf, skipCode)) return Note(qgfCorrupted);
    check.position += 4;
    if (skipCode == 0 && !CheckTrackData(*qgf, check.position, kind)) return Note(qgfCorrupted);
    check.tracks += skipCode == 0 ? 1 : std::abs(std::int64_t{skipCode});
    return true;
}

bool SQGF_AllTracksChecked(const SQGF* qgf) {
    return !qgf || !qgf->sanityCheck || qgf->sanityCheck->tracks >= qgf->params.lines;
}

bool SQGF_FinishSanityCheck(SQGF* qgf) {
    SQGF_error = qgfNone;
    if (!qgf || !qgf->sanityCheck) return Note(qgfNoHandle);
    if (qgf->sanityCheck->tracks > qgf->params.lines) return Note(qgfTooManyTracks);
    if (qgf->sanityCheck->position < qgf->offsets.lineDir) return Note(qgfDataEndEarly);
    return true;
}

bool SQGF_SanityCheck(SQGF* qgf, BFileIO output) {
    if (!SQGF_StartSanityCheck(qgf)) return false;
    const SQGFSanityCheck& check = *qgf->sanityCheck;
    std::array<std::int64_t, 4> kinds = {};
    std::int64_t skipped = 0;
    while (!SQGF_AllTracksChecked(qgf)) {
        std::uint32_t track;
        std::int32_t code;
        SQGFTrackKind kind;
        if (!SQGF_TrackSanityCheck(qgf, track, code, kind)) {
            BOutIn_WriteStringLn(output, SPrintf_Format("Scan corrupted: track = %d (file pos = %d)", track,
                                                        check.position - 1));
            DumpBytes(qgf->file, check.position, output);
            SQGF_error = qgfCorrupted;
            return false;
        }
        ++kinds[static_cast<std::size_t>(kind)];
        if (code == 0) continue;
        skipped += std::abs(std::int64_t{code});
        BOutIn_WriteStringLn(output, SPrintf_Format("    Skip code: %3d (track = %5d)", code, track));
    }
    if (!SQGF_FinishSanityCheck(qgf)) {
        BOutIn_WriteStringLn(output,
                             SQGF_error == qgfTooManyTracks
                                 ? SPrintf_Format("Too many tracks: %d", check.tracks)
                                 : "File position after reading image data < start of line directory");
        return false;
    }
    BOutIn_WriteStringLn(output, SPrintf_Format("    Tracks = %d        Skips = %d", check.tracks, skipped));
    constexpr const char* texts[] = {"", "    Uncompressed tracks = %d",
                                     "    Runlength compressed tracks = %d",
                                     "    ZLib compressed tracks = %d"};
    for (std::size_t kind = 1; kind < kinds.size(); ++kind)
        if (kinds[kind] > 0) BOutIn_WriteStringLn(output, SPrintf_Format(texts[kind], kinds[kind]));
    return true;
}

void SQGF_DumpLineDirectory(const SQGF* qgf, BFileIO output) {
    if (!qgf) return;
    if (!qgf->file) BOutIn_WriteStringLn(output, "no line directory");
    for (std::int32_t line = 0; line < SQGF_ListedLines(*qgf); ++line)
        BOutIn_WriteStringLn(output, SPrintf_Format("%5d: %5d", line, SQGF_RecordOffset(*qgf, line)));
}

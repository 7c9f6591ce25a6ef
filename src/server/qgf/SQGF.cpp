#include "server/qgf/SQGFHandle.h"

#include "base/DirAcces.h"
#include "base/Messages.h"

#include <cmath>
#include <limits>

std::uint8_t SQGF_error = qgfNone;
bool SQGF_noSkip = false;
bool SQGF_noLayerSpecificSkip = false;
bool SQGF_doStatistics = false;

namespace {

// Back from the caller's stream, which would free it.
Owned<OutputStream> TakeBackTee(SQGF& qgf) {
    return InputStream_RemoveTee(qgf.input, std::exchange(qgf.copy.tee, nullptr));
}

bool CreateCopy(SQGF& qgf, std::string_view name) {
    SQGFCopy& copy = qgf.copy;
    copy.name = name;
    {
        ErrorLevel level;
        copy.file = BFileIO_CreateLargeFile(name, FileAccessMode::Write);
    }
    if (!copy.file) {
        Messages_SupplyAdditionalInfo(name);
        SQGF_Error(qgfCannotCopy);
        return false;
    }
    auto tee = OutputStream_CreateFromFile(copy.file, StreamFile::StaysOpen);
    copy.tee = tee;
    InputStream_AddTee(qgf.input, std::move(tee));
    return true;
}

void DropCopy(SQGF& qgf) {
    const ErrorLevel level;
    TakeBackTee(qgf);
    BFileIO_Close(qgf.copy.file);
    DirAcces_RemoveFile(qgf.copy.name);
}

// The lines are there; what a file has besides them follows.
bool CompleteCopy(SQGF& qgf) {
    SQGFCopy& copy = qgf.copy;
    auto tee = TakeBackTee(qgf);
    const SQGFOffsets offsets{.lineDir = static_cast<std::int64_t>(OutputStream_BytesWritten(tee))};
    if (!OutputStream_Destroy(tee)) return false;

    SQGFParams params = qgf.params;
    if (offsets.lineDir > std::numeric_limits<std::int32_t>::max()) {
        if (params.version < 3) return false;
        params.version = std::max(params.version, 4); // the first with such offsets
    }
    std::array<std::byte, SQGF_headerSize> header;
    SQGF_EncodeHeader(params, offsets, header);
    if (!SQGF_WriteLineDir(copy.file, copy.lineDir, params.version)) return false;
    BFileIO_Seek64(copy.file, 0, SeekOrigin::Start);
    if (BFileIO_ioError != ioNone) return false;
    BFileIO_Write(copy.file, header.data(), header.size());
    if (BFileIO_bytesTransferred != header.size()) return false;
    BFileIO_Close(copy.file);
    return BFileIO_ioError == ioNone;
}

bool CloseCopy(SQGF& qgf) {
    // The rest of the stream is still to come when not all lines were taken.
    if (qgf.currentLine < qgf.params.lines) {
        DropCopy(qgf);
        return true;
    }
    if (CompleteCopy(qgf)) return true;
    DropCopy(qgf);
    Messages_SupplyAdditionalInfo(qgf.copy.name);
    SQGF_Error(qgfWriteError);
    return false;
}

void PrepareReading(SQGF& qgf) {
    if (qgf.params.version >= 3) qgf.decompressor = SCompress_CreateZLib(SCompressDirection::Decompress);
}

} // namespace

void SQGF_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    DirAcces_Body();
    Messages_Body();
    SQGF_noSkip = DirAcces_CheckFlag("QGF_NO_SKIP");
    SQGF_noLayerSpecificSkip = DirAcces_CheckFlag("QGF_NO_LAYER_SPECIFIC_SKIP");
}

void SQGF_Error(SQGFError code) {
    SQGF_error = code;
    Messages_Error("SQGF", code);
}

void Free(SQGF* qgf) noexcept {
    if (qgf->copy.tee) DropCopy(*qgf);
    const ErrorLevel level;
    qgf->fileOutput = nullptr;
    qgf->socketOutput = nullptr;
    BFileIO_Close(qgf->file);
    FreeRecord(qgf);
}

// ---- Parameters ----------------------------------------------------------------------------------

void SQGF_SetDefaultParams(SQGFParams& params) {
    const auto name = params.name;
    params = {};
    params.name = name;
}

bool SQGF_EqualParams(const SQGFParams& a, const SQGFParams& b, bool ignoreVersionAndName) {
    const auto near = [](double x, double y) { return std::abs(x - y) < 1e-8; };
    return (ignoreVersionAndName || (a.version == b.version && a.name == b.name)) && a.lines == b.lines &&
           a.bytesPerLine == b.bytesPerLine && near(a.linesCMx, b.linesCMx) && near(a.linesCMy, b.linesCMy) &&
           near(a.laserIntensityFactor, b.laserIntensityFactor) && near(a.axialAdvance, b.axialAdvance) &&
           near(a.auxReal1, b.auxReal1) && near(a.focusAdvance, b.focusAdvance) &&
           near(a.axialPosition, b.axialPosition) && near(a.circumferencePosition, b.circumferencePosition) &&
           near(a.focusOffset, b.focusOffset) && near(a.auxReal2, b.auxReal2) && a.auxChar == b.auxChar &&
           a.inverse == b.inverse && a.auxInt1 == b.auxInt1 && a.auxInt2 == b.auxInt2 &&
           a.auxInt3 == b.auxInt3 && a.auxInt4 == b.auxInt4 && a.auxInt5 == b.auxInt5 &&
           a.axialRepeat == b.axialRepeat && a.circumferenceRepeat == b.circumferenceRepeat &&
           a.coding == b.coding;
}

void SQGF_GetParams(const SQGF* qgf, SQGFParams& params) {
    if (qgf) {
        params = qgf->params;
    } else {
        SQGF_SetDefaultParams(params);
    }
}

std::int32_t SQGF_HoriRes(const SQGF* qgf) {
    return qgf ? qgf->params.lines : 0;
}

std::int32_t SQGF_VertRes(const SQGF* qgf) {
    return qgf ? qgf->params.bytesPerLine : 0;
}

double SQGF_LinesCMx(const SQGF* qgf) {
    return qgf ? qgf->params.linesCMx : SQGFParams().linesCMx;
}

double SQGF_LinesCMy(const SQGF* qgf) {
    return qgf ? qgf->params.linesCMy : SQGFParams().linesCMy;
}

// ---- Opening and closing -------------------------------------------------------------------------

Owned<SQGF> SQGF_Open(std::string_view name, SQGFAccess access, SQGFOrder order) {
    SQGF_error = qgfNone;
    const bool update = access == SQGFAccess::Update;
    auto qgf = MakeOwned<SQGF>();
    qgf->name = name;
    qgf->access = update ? SQGFAccess::Update : SQGFAccess::Read;
    qgf->order = order;
    qgf->file = BFileIO_OpenLargeFile(name, update ? FileAccessMode::ReadWrite : FileAccessMode::Read);
    if (!qgf->file || !SQGF_ReadHeader(*qgf)) return nullptr;
    if (!SQGF_ReadLineDir(*qgf)) {
        SQGF_Error(qgfReadError);
        return nullptr;
    }
    PrepareReading(*qgf);
    if (order == SQGFOrder::LastToFirst) qgf->currentLine = qgf->params.lines - 1;
    return qgf;
}

Owned<SQGF> SQGF_OpenFromStream(InputStream* stream, std::string_view copyName) {
    SQGF_error = qgfNone;
    auto qgf = MakeOwned<SQGF>();
    qgf->input = stream;
    InputStream_ResetBytesRead(stream); // offsets count from the first byte of the data
    if (!copyName.empty() && !CreateCopy(*qgf, copyName)) return nullptr;
    if (!SQGF_ReadHeader(*qgf)) return nullptr;
    PrepareReading(*qgf);
    return qgf;
}

bool SQGF_Close(Owned<SQGF>& qgf) {
    SQGF_error = qgfNone;
    if (!qgf) return true;
    const bool done = !qgf->copy.tee || CloseCopy(*qgf);
    qgf = nullptr;
    return done;
}

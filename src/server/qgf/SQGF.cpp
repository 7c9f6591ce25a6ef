#include "server/qgf/SQGFHandle.h"

#include "base/files/DirAcces.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"

#include <cmath>

std::uint8_t SQGF_error = qgfNone;
bool SQGF_debug = false;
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
    if (!SQGF_FitOffsets(params.version, offsets.lineDir) ||
        !SQGF_WriteLineDir(copy.file, copy.lineDir, params.version) ||
        !SQGF_RewriteHeader(copy.file, params, offsets)) {
        return false;
    }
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
    return false;
}

bool FinishUpdate(SQGF& qgf) {
    if (qgf.tagsChanged) {
        if (qgf.offsets.tagList == 0) { // it had none
            BFileIO_Seek64(qgf.file, 0, SeekOrigin::End);
            qgf.offsets.tagList = BFileIO_GetPos64(qgf.file);
            std::int32_t version = qgf.params.version;
            if (!SQGF_FitOffsets(version, qgf.offsets.tagList) || version != qgf.params.version) return false;
            qgf.headerChanged = true;
        }
        BFileIO_Seek64(qgf.file, qgf.offsets.tagList, SeekOrigin::Start);
        if (BFileIO_ioError != ioNone || !SQGF_WriteTagList(qgf)) return false;
    }
    return !qgf.headerChanged || SQGF_RewriteHeader(qgf.file, qgf.params, qgf.offsets);
}

void ShowLineDir(const SQGF& qgf) {
    Debug_WriteStringLn("Read line directory:");
    for (std::int32_t line = 0; line < qgf.params.lines; ++line)
        Debug_WriteStringLn(SPrintf_Format("x = %d: seek = %d, bytes = %d", line,
                                           SQGF_RecordOffset(qgf, line), SQGF_RecordLength(qgf, line)));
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
    Debug_Body();
    SQGF_debug = Debug_IsEnabled("SQGF");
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

void SQGF_SetParams(SQGF* qgf, const SQGFParams& params) {
    if (!qgf || qgf->access == SQGFAccess::Read || qgf->socketOutput) return;
    const SQGFParams old = std::exchange(qgf->params, params);
    qgf->params.version = old.version;
    qgf->params.lines = old.lines;
    qgf->params.bytesPerLine = old.bytesPerLine;
    qgf->params.coding = old.coding;
    qgf->headerChanged = true;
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
    SQGF_Body();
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
    if (SQGF_debug) ShowLineDir(*qgf);
    PrepareReading(*qgf);
    if (order == SQGFOrder::LastToFirst) qgf->currentLine = qgf->params.lines - 1;
    return qgf;
}

Owned<SQGF> SQGF_OpenFromStream(InputStream* stream, std::string_view copyName) {
    SQGF_Body();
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
    bool done = true;
    const std::string name = qgf->copy.tee ? qgf->copy.name : qgf->name;
    if (qgf->copy.tee) {
        done = CloseCopy(*qgf);
    } else if (qgf->access != SQGFAccess::Read) {
        done = qgf->access == SQGFAccess::Write ? SQGF_FinishWriting(*qgf) : FinishUpdate(*qgf);
        if (qgf->file) {
            BFileIO_Close(qgf->file);
            done &= BFileIO_ioError == ioNone;
        }
    }
    qgf = nullptr;
    if (!done) {
        Messages_SupplyAdditionalInfo(name);
        SQGF_Error(qgfWriteError);
    }
    return done;
}

bool SQGF_PrematureClose(Owned<SQGF>& qgf) {
    SQGF_error = qgfNone;
    if (!qgf) return true;
    if (qgf->access != SQGFAccess::Write || !qgf->file) {
        SQGF_Error(qgfNotAllowed);
        return false;
    }
    qgf->params.lines = qgf->params.auxInt3 = qgf->currentLine;
    qgf->params.axialRepeat = 1;
    return SQGF_Close(qgf);
}

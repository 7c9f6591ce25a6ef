// Control files, and the checksums that those of lasers carry.
#include "engravers/SEngCtrl.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"
#include "std/base/libbase/FileUtils.h"

namespace {

std::string ControlFileName(const SEngCtrl& control, std::string_view path) {
    const auto* dtg = std::get_if<SMDCaxxParams>(&control.params);
    const SDTGScrMDCAngle angle = dtg && !control.directMode ? dtg->screen.mdcAngle : SDTGScrMDCAngle::No;
    return EngraverFiles_WithSuffix(path, SEngCtrl_GetSuffix(SEngCtrl_GetEngineType(control), angle));
}

std::string InfoText(const SEngCtrlJobInfo& info) {
    return info.colourName.empty() ? info.jobName.str()
                                   : SPrintf_Format("%s (%s)", info.jobName, info.colourName);
}

bool WriteLaser(const SMDClayParams& params, std::string_view path, std::string_view dataFile,
                SEngCtrlChecksumMode mode, const SEngCtrlJobInfo& info) {
    std::string checksum;
    std::int64_t modified = -1;
    if (mode == SEngCtrlChecksumMode::Compute) SEngCtrl_CalcAndSaveChecksum(dataFile, checksum, modified);
    if (mode == SEngCtrlChecksumMode::Stored) SEngCtrl_LoadCheckSum(dataFile, checksum, modified);

    SMDClay layout;
    SMDClay_SetParams(layout, 0, 0, params);
    if (SMDClay_error != layNone) return false; // the engraver would take some other gradation
    SMDClay_SetLDFfile(layout, 0, 0, dataFile);
    SMDClay_SetPictureOffset(layout, 0, 10 * info.pictureOffset);
    if (info.gradCutoff >= 0) SMDClay_SetGradCutoff(layout, 0, info.gradCutoff);
    if (!checksum.empty()) SMDClay_SetMTimeAndChecksum(layout, 0, 0, modified, checksum);
    return SMDClay_Save(layout, path, path);
}

bool WriteDTG(const SMDCaxxParams& params, std::string_view path, std::string_view jobFile, bool isCopybase,
              std::string_view infoText) {
    SMDCaxx job;
    job.copybaseMode = isCopybase;
    job.params = params;
    job.infoText.set(infoText);
    (isCopybase ? SMDCaxx_SetCopybase : SMDCaxx_SetTIFFfile)(job, jobFile);
    return SMDCaxx_Save(job, path);
}

bool WriteOhio(const SMDCeloParams& params, std::string_view path, std::string_view dataFile,
               const SEngCtrlJobInfo& info) {
    SMDCelo job;
    job.engravingImage = dataFile;
    job.params = params;
    SMDCelo_SetJobinfos(job, info.jobName, info.cylinderName, info.colourName, info.width, info.height);
    return SMDCelo_Save(job, path);
}

} // namespace

bool SEngCtrl_WriteControlFile(const SEngCtrl& control, std::string_view path, std::string_view dataFile,
                               SEngCtrlChecksumMode checksum, const SEngCtrlJobInfo& info) {
    if (!SEngCtrl_Supported(SEngCtrl_GetEngineType(control))) return false;
    const std::string name = ControlFileName(control, path);
    bool written = false;
    if (const auto* laser = std::get_if<SMDClayParams>(&control.params))
        written = WriteLaser(*laser, name, dataFile, checksum, info);
    if (const auto* dtg = std::get_if<SMDCaxxParams>(&control.params))
        written = WriteDTG(*dtg, name, dataFile, false, InfoText(info));
    if (const auto* rti = std::get_if<SMDCeloParams>(&control.params))
        written = WriteOhio(*rti, name, dataFile, info);
    if (!written) DirAcces_RemoveFile(name);
    return written;
}

bool SEngCtrl_WriteControlFilesMulti(const SEngCtrl& control, std::string_view path,
                                     std::span<const SEngCtrlMultiJob> jobs) {
    const auto* params = std::get_if<SMDCaxxParams>(&control.params);
    if (!params) return false;
    std::vector<std::string> dataFiles;
    std::string infoText;
    for (const SEngCtrlMultiJob& job : jobs) {
        dataFiles.push_back(job.dataFile);
        infoText += (infoText.empty() ? "" : " + ") + InfoText(job.info);
    }
    const std::string name = ControlFileName(control, path), copybase = SMDCaxx_GetCopybaseName(name);
    if (!SMDCaxx_WriteCopybase(copybase, dataFiles)) return false;
    if (WriteDTG(*params, name, copybase, true, infoText)) return true;
    DirAcces_RemoveFile(name);
    return false;
}

bool SEngCtrl_CopyControlFile(std::string_view source, std::string_view target,
                              std::string_view layoutDirectory, std::string_view dataDirectory,
                              FunctionRef<void(std::string& name, bool isCylinderName)> onName) {
    const std::string_view suffix = SFilMisc_SuffixOf(source);
    if (suffix == SEngCtrl_GetSuffix(SEngCtrlEngineType::MDCrti))
        return SMDCelo_CopyElo(source, target, layoutDirectory, dataDirectory, onName);
    return suffix == SEngCtrl_GetSuffix(SEngCtrlEngineType::MDCLaser) &&
           SMDClay_CopyLay(source, target, dataDirectory, onName);
}

std::string SEngCtrl_GetChecksumFilename(std::string_view dataFile) {
    std::string directory, name;
    DirAcces_ExcludePath(dataFile, directory, name);
    return DirAcces_IncludePath(directory, "." + name + ".chksum");
}

bool SEngCtrl_SaveCheckSum(std::string_view dataFile, std::string_view checksum, std::int64_t modified) {
    return !checksum.empty() && modified >= 0 &&
           EngraverFiles_Save(SEngCtrl_GetChecksumFilename(dataFile),
                              SPrintf_Format("%d %s\n", modified, checksum));
}

bool SEngCtrl_LoadCheckSum(std::string_view dataFile, std::string& checksum, std::int64_t& modified) {
    checksum.clear();
    modified = DirAcces_LastModified(dataFile);
    std::vector<std::string> lines;
    if (modified < 0 || !EngraverFiles_ReadLines(SEngCtrl_GetChecksumFilename(dataFile), lines) ||
        lines.empty())
        return false;
    std::string_view line = lines[0];
    std::string_view time = StringOp_NextWord(line);
    if (std::int64_t stored = -1; BConvert_StrToInt64(time, stored) && stored == modified)
        checksum = StringOp_NextWord(line);
    return !checksum.empty();
}

bool SEngCtrl_CalcAndSaveChecksum(std::string_view dataFile, std::string& checksum, std::int64_t& modified) {
    checksum.clear();
    modified = DirAcces_LastModified(dataFile);
    const ErrorLevel level;
    return modified >= 0 && FuCRC32(dataFile, checksum) &&
           SEngCtrl_SaveCheckSum(dataFile, checksum, modified);
}

bool SEngCtrl_StoreChecksum(std::string_view dataFile, SEngCtrlEngineType type) {
    std::string checksum;
    std::int64_t modified = -1;
    return SEngCtrl_ChecksumSupported(type) && SEngCtrl_CalcAndSaveChecksum(dataFile, checksum, modified);
}

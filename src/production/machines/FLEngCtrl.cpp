#include "production/machines/FLEngCtrl.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"
#include "engravers/mdc/SMDCfa.h"
#include "production/FLDirs.h"
#include "production/layouts/FLDIO.h"
#include "production/layouts/FLDpages.h"

namespace {

// ---- What a cylinder tells ---------------------------------------------------------------------------

double GetCutoff(const FLCylInf& cylinder) { // per cent; -1 unless its master screens agree
    std::optional<std::uint8_t> common;
    for (const auto& [text, entry] : cylinder.screens) {
        if (entry.screen.type != FLScreenType::Master || !entry.screen.master) continue;
        const std::uint8_t cutOff = entry.screen.master->render.cutOff;
        if (common.value_or(cutOff) != cutOff) return -1;
        common = cutOff;
    }
    return common ? (255 - *common) / 2.55 : -1;
}

double GetOffsetY(const LDpages& page, const FLCylInf& cylinder) {
    if (!FLAddInf_IsSet(cylinder.passPosition)) return 0;
    const double offset =
        cylinder.passPosition - (FLAddInf_IsSet(cylinder.engravingShift) ? cylinder.engravingShift : 0);
    return offset < 0 ? offset + page.backplane.height : offset;
}

struct Size { // of the first separation, as it is engraved
    double width = 0, height = 0;
    FLScreenResolution resolution{-1, -1};
};

Size GetSize(const LDpages& page, const FLCylInf& cylinder, const FLGraSep& separation) {
    const auto [crop, scale, outline] = FLCylInf_GetSeparation(cylinder, separation);
    Size size{crop.bruttoWidth * scale.scaleX - crop.left - crop.right,
              crop.bruttoHeight * scale.scaleY - crop.top - crop.bottom};
    const FLScreen* screen = FLCylInf_GetSeparationScreenRef(cylinder, separation);
    FLScreenResolution input, output;
    if (screen && FLScreen_QueryResolution(*screen, FLDpages_SeamlessEngraving(&page),
                                           FLEngCls_GetSeamlessDivisor(cylinder.engineClass), input, output,
                                           size.width, size.height))
        size.resolution = output;
    return size;
}

FLEngCtrlEloOwner OwnerOf(const FLAddInf& info, const FLCylInf& cylinder, FLEngCtrlKind kind) {
    FLEngCtrlEloOwner owner{false, kind, FLDirs_CylinderFromLDLName(info.ldlName), "", ""};
    if (!cylinder.cylinderNumbers.empty()) owner.cylinderNumber = cylinder.cylinderNumbers[0];
    if (!FLDirs_OrderFromCylinderName(owner.cylinderName, owner.orderName)) owner.orderName.clear();
    return owner;
}

// ---- Groups of laser cylinders -----------------------------------------------------------------------

struct FLEngCtrlJobParams {
    SMDClayParams laser;
    double gradCutoff = -1;
    double offsetY = 0;
    std::string controlFile; // of the group that this cylinder leads
    std::string dataFile;
};
using Job = std::optional<FLEngCtrlJobParams>; // none: no cylinder for a laser

Job JobOf(const LDpages& page, const FLCylInf& cylinder, std::string_view dataFile) {
    SMDClayParams laser;
    if (!cylinder.engineControl || !SEngCtrl_GetMDCLaserParams(*cylinder.engineControl, laser)) return {};
    return {{laser, GetCutoff(cylinder), GetOffsetY(page, cylinder),
             FLEngCls_GetControlFilename(cylinder.engineClass, dataFile), std::string(dataFile)}};
}

Job LoadCtrlParams(std::string_view cylinderName) {
    Owned<LDpages> page;
    if (!FLDIO_Load(FLDirs_CylinderFullName(cylinderName), true, page)) return {};
    const FLAddInf* info = FLDpages_GetAddInfo(page);
    if (!FLAddInf_IsCylinderLayout(info) || FLAddInf_IsDamaged(info)) return {};
    const FLCylInf& cylinder = *FLAddInf_Cylinder(info);
    return JobOf(*page, cylinder, FLEngCls_GetDataFilename(cylinder.engineClass, cylinderName, 1));
}

enum class Outcome : std::uint8_t { Done, DataMissing, Failed };

Outcome SetEngravingJob(SMDClay& layout, const Job& job, SEngCtrlChecksumMode mode) { // as the next one
    if (!job) return Outcome::Failed;
    if (!DirAcces_Access(job->dataFile, AccessMode::Exists)) return Outcome::DataMissing;
    const std::size_t number = layout.jobs.size();
    SMDClay_SetParams(layout, number, 0, job->laser);
    if (SMDClay_error == layNone) SMDClay_SetLDFfile(layout, number, 0, job->dataFile);
    if (SMDClay_error != layNone) return Outcome::Failed;
    SMDClay_SetPictureOffset(layout, number, 10 * job->offsetY);
    if (job->gradCutoff >= 0) SMDClay_SetGradCutoff(layout, number, job->gradCutoff);

    std::string checksum;
    std::int64_t modified = -1;
    const bool compute = mode == SEngCtrlChecksumMode::Compute;
    if (mode != SEngCtrlChecksumMode::None &&
        (compute ? SEngCtrl_CalcAndSaveChecksum : SEngCtrl_LoadCheckSum)(job->dataFile, checksum, modified)) {
        SMDClay_SetMTimeAndChecksum(layout, number, 0, modified, checksum);
    } else if (compute) {
        SMDClay_SetDateAndChecksum(layout, number);
    }
    return Outcome::Done;
}

Outcome WriteLayFile(const LDpages& page, const FLCylInf& cylinder, std::string_view dataFile,
                     SEngCtrlChecksumMode mode) {
    const std::string master = FLCylInf_GetMasterPartner(cylinder);
    std::vector<Job> jobs;
    if (!master.empty()) jobs.push_back(LoadCtrlParams(master));
    jobs.push_back(JobOf(page, cylinder, dataFile));
    if (!jobs[0]) return Outcome::Failed;
    for (const FLEngravingPartner& partner : cylinder.partners)
        if (partner.cylinderName != master) jobs.push_back(LoadCtrlParams(partner.cylinderName));

    SMDClay layout;
    Outcome outcome = Outcome::Done;
    for (const Job& job : jobs)
        if (outcome == Outcome::Done) outcome = SetEngravingJob(layout, job, mode);
    if (outcome == Outcome::Done && !SMDClay_Save(layout, jobs[0]->controlFile, ""))
        outcome = Outcome::Failed;
    if (outcome != Outcome::Done) DirAcces_RemoveFile(jobs[0]->controlFile);
    return outcome;
}

// ---- Single cylinders --------------------------------------------------------------------------------

// The data's list of empty rows, in the rows of the engraver.
void WriteFAFile(std::string_view dataFile, const Size& size, const SMDCeloParams& params) {
    const std::string name = EngraverFiles_WithSuffix(dataFile, SMDCfa_suffix);
    const SMDCfaZeroLine zeroLine = params.screen.engraverType == SRTIScrEngraverType::Metric
                                        ? SMDCfaZeroLine::Last
                                        : SMDCfaZeroLine::First;
    const Owned<SMDCfa> internal = SMDCfa_Open(EngraverFiles_WithSuffix(dataFile, SMDCfa_internalSuffix),
                                               zeroLine, FileAccessMode::Read);
    const std::int32_t dataWidth = EngraverFiles_Whole(size.width * size.resolution.x + 0.5);
    std::int32_t width = 0, height = 0;
    SRTIScr_GetInputSize(params.helical, width, height, params.screen, size.width, size.height);
    DirAcces_RemoveFile(name);
    if (!internal || !(size.width > 0 && size.height > 0 && size.resolution.y > 0) || dataWidth <= 0) return;

    Owned<SMDCfa> list = SMDCfa_Open(name, zeroLine, FileAccessMode::Write);
    SMDCfa_SetScaleFactor(list, static_cast<double>(width) / dataWidth);
    SMDCAdvance advance;
    for (bool more = SMDCfa_GetFirstAdvance(internal, advance); more;
         more = SMDCfa_GetNextAdvance(internal, advance))
        SMDCfa_AddAdvance(list, advance.from, advance.to);
    SMDCfa_Close(list);
}

} // namespace

bool FLEngCtrl_WriteControlFile(const LDpages& page, FLAddInf* info, FLEngCtrlKind kind,
                                std::string_view dataFile, SEngCtrlChecksumMode checksum,
                                std::optional<FLError>& error) {
    error.reset();
    const ErrorLevel level;
    if (FLAddInf_IsDamaged(info)) return FLError_Fail(error, "FLEngCtrl", 8);
    const FLCylInf* cylinder = FLAddInf_Cylinder(info);
    if (!cylinder || !cylinder->engineControl) return FLError_Fail(error, "FLEngCtrl", 7);
    const SEngCtrl& control = *cylinder->engineControl;
    const SEngCtrlEngineType type = SEngCtrl_GetEngineType(control);

    if (FLEngCtrl_PartnerSupported(type) && !cylinder->partners.empty()) {
        const Outcome outcome = WriteLayFile(page, *cylinder, dataFile, checksum);
        if (outcome == Outcome::DataMissing && checksum == SEngCtrlChecksumMode::Compute)
            SEngCtrl_StoreChecksum(dataFile, type);
        return outcome != Outcome::Failed;
    }

    const FLEngCtrlEloOwner owner = OwnerOf(*info, *cylinder, kind);
    const std::string name = FLEngCls_BuildControlFilename(cylinder->engineClass, dataFile, owner);
    SEngCtrlJobInfo job{.pictureOffset = GetOffsetY(page, *cylinder), .gradCutoff = GetCutoff(*cylinder)};
    job.cylinderName.set(owner.cylinderName);
    Size size;
    if (const std::vector<FLGraSep> separations = FLCylInf_Separations(*cylinder); !separations.empty()) {
        size = GetSize(page, *cylinder, separations[0]);
        job.jobName.set(FLDirs_OrderFromLDLName(separations[0].ldlName));
        job.colourName.set(FLGraSep_GetSeparation(separations[0]));
        job.width = size.width;
        job.height = size.height;
    }
    if (SMDCeloParams rti; SEngCtrl_GetMDCrtiParams(control, rti)) WriteFAFile(dataFile, size, rti);
    if (name.empty() || !SEngCtrl_WriteControlFile(control, name, dataFile, checksum, job)) {
        std::string reasons;
        for (std::string reason; Messages_ErrorCount(true) > 0 && Messages_ErrorReason(reason);)
            reasons.append(" ").append(StringOp_Stripped(reason));
        return FLError_Fail(error, "FLEngCtrl", 6, name, reasons);
    }
    if (type == SEngCtrlEngineType::MDCrti) FLEngCtrl_SaveEloFilename(dataFile, name, owner);
    return true;
}

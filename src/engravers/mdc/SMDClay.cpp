#include "engravers/mdc/SMDClay.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "engravers/EngraverFiles.h"
#include "engravers/SUnixDos.h"
#include "engravers/mdc/SMDClfs.h"
#include "formats/tiff/STIFFr.h"
#include "screening/engraver/SMstScr.h"
#include "std/base/libbase/FileUtils.h"

#include <algorithm>
#include <cmath>
#include <numbers>

constinit std::uint8_t SMDClay_error = layNone;

namespace {

// Null, with the error raised, when there can't be such a job.
SMDClayJob* MakeJob(SMDClay& layout, std::size_t job) {
    if (!SMDClay_Check(job)) return nullptr;
    SMDClay_AssertJobs(layout, job + 1);
    return &layout.jobs[job];
}

template <class Value>
void Set(SMDClay& layout, std::size_t job, Value SMDClayJob::*field, const Value& value) {
    if (SMDClayJob* made = MakeJob(layout, job)) made->*field = value;
}

bool Exists(const SMDClay& layout, std::size_t job) {
    SMDClay_error = layNone;
    if (job >= layout.jobs.size()) SMDClay_Error(layNoSuchNumber, "");
    return SMDClay_error == layNone;
}

const SMDClayHead* FindHead(const SMDClay& layout, std::size_t job, std::size_t head) {
    if (!Exists(layout, job)) return nullptr;
    if (head <= 1) return &layout.jobs[job].heads[head];
    SMDClay_Error(layNoSuchNumber, "headNr");
    return nullptr;
}

void SetEngravingFile(SMDClayHead& head, std::string_view path) {
    if (std::string dosPath; SUnixDos_UnixToDosPath(path, dosPath)) {
        head.engravingFile = dosPath;
    } else {
        SMDClay_Error(layNoDosPath, path);
    }
}

bool ReadTIFF(std::string_view path, STIFFrInfo& image, double& angle) {
    const ErrorLevel level;
    const Owned<STIFFr> file =
        STIFFr_Open(path, false, SImageScanOrder::TopBottom, SImageAccess::Read, image);
    angle = STIFFr_GetLDFAngle(file);
    return file && image.xResolution > 0 && image.yResolution > 0;
}

} // namespace

void SMDClay_Error(SMDClayError code, std::string_view information) {
    SMDClay_error = code;
    if (!information.empty()) Messages_SupplyAdditionalInfo(information);
    Messages_Error("SMDClay", code);
}

bool SMDClay_Check(std::size_t job) {
    SMDClay_error = layNone;
    if (job >= SMDClay_mostJobs) SMDClay_Error(layNoSuchNumber, "");
    return SMDClay_error == layNone;
}

void SMDClay_AssertJobs(SMDClay& layout, std::size_t count) {
    if (layout.jobs.size() < count) layout.jobs.resize(std::min(count, SMDClay_mostJobs));
}

void SMDClay_SetParams(SMDClay& layout, std::size_t job, std::size_t head, const SMDClayParams& params) {
    if (!SMDClay_Check(job)) return;
    SMDClay_SetStartPosition(layout, job, 10 * params.horizontalOffset);
    SMDClay_SetPictureOffset(layout, job, 10 * params.verticalOffset);
    SMDClay_SetFrequency(layout, job, params.frequency);
    SMDClay_SetFiberType(layout, job, params.fiberType);
    SMDClay_SetSeamless(layout, job, params.seamless);
    SMDClay_SetMagnification(layout, job, head, params.magnification);
    SMDClay_SetThresholdMeasurement(layout, job, params.thresholds);
    layout.cylinder = params.cylinder;
    SMDClay_SetGradation(layout, job, params.gradation); // last, so that its error stays
}

void SMDClay_SetStatus(SMDClay& layout, std::size_t job, SMDClayStatus status) {
    Set(layout, job, &SMDClayJob::status, status);
}

void SMDClay_SetGradation(SMDClay& layout, std::size_t job, std::string_view path) {
    SMDClayJob* made = MakeJob(layout, job);
    if (made && !SUnixDos_UnixToDosPath(path, made->gradationFile)) SMDClay_Error(layNoDosPath, path);
}

void SMDClay_SetStartPosition(SMDClay& layout, std::size_t job, double millimetres) {
    Set(layout, job, &SMDClayJob::startPosition, millimetres);
}

void SMDClay_SetPictureOffset(SMDClay& layout, std::size_t job, double millimetres) {
    Set(layout, job, &SMDClayJob::pictureOffset, millimetres);
}

void SMDClay_SetGradCutoff(SMDClay& layout, std::size_t job, double percent) {
    Set(layout, job, &SMDClayJob::gradCutoff, percent);
}

void SMDClay_SetFrequency(SMDClay& layout, std::size_t job, SMDClayFrequency frequency) {
    Set(layout, job, &SMDClayJob::frequency, SMDClay_FrequencyToReal(frequency));
}

void SMDClay_SetFrequencyByNumber(SMDClay& layout, std::size_t job, std::int32_t kHz) {
    Set<double>(layout, job, &SMDClayJob::frequency, kHz);
}

void SMDClay_SetFiberType(SMDClay& layout, std::size_t job, SMDClayFiberType type) {
    Set(layout, job, &SMDClayJob::fiberType, type);
}

void SMDClay_SetSeamless(SMDClay& layout, std::size_t job, bool seamless) {
    Set(layout, job, &SMDClayJob::seamless, seamless);
}

void SMDClay_SetSharpFactor(SMDClay& layout, std::size_t job, std::int32_t factor) {
    Set(layout, job, &SMDClayJob::sharpFactor, factor);
}

void SMDClay_SetNoOfHeads(SMDClay& layout, std::size_t job, std::int32_t count) {
    SMDClay_SetHeads(layout, job, count == 1 ? layHead1 : count == 2 ? layBothHeads : -1);
}

void SMDClay_SetHeads(SMDClay& layout, std::size_t job, std::int32_t set) {
    SMDClayJob* made = MakeJob(layout, job);
    if (!made) return;
    if (set < layHead1 || set > layBothHeads) return SMDClay_Error(layBadHeads, "");
    made->headSet = set;
}

void SMDClay_SetHead1ToHead2Distance(SMDClay& layout, std::size_t job, double distance) {
    Set(layout, job, &SMDClayJob::head1ToHead2Distance, distance);
}

void SMDClay_SetMagnification(SMDClay& layout, std::size_t job, std::size_t head, double magnification) {
    if (SMDClayJob* made = MakeJob(layout, job)) made->heads[head == 0 ? 0 : 1].magnification = magnification;
}

void SMDClay_SetThresholdMeasurement(SMDClay& layout, std::size_t job,
                                     const SMDClayThresholdParams& thresholds) {
    Set(layout, job, &SMDClayJob::thresholds, thresholds);
}

void SMDClay_SetThresholdStart(SMDClay& layout, std::size_t job, double millimetres) {
    if (SMDClayJob* made = MakeJob(layout, job)) made->thresholds.start = millimetres / 10;
}

void SMDClay_SetLDFfile(SMDClay& layout, std::size_t job, std::size_t head, std::string_view path) {
    SMDClayJob* made = MakeJob(layout, job);
    if (!made) return;
    SMDClayLDFInfo info;
    SMDClay_GetLDFinfo(path, info);
    SMDClay_SetLDFinfo(*made, head, info);
}

void SMDClay_SetLDFpath(SMDClay& layout, std::size_t job, std::size_t head, std::string_view path) {
    if (SMDClayJob* made = MakeJob(layout, job); made && head <= 1) SetEngravingFile(made->heads[head], path);
}

void SMDClay_SetMTimeAndChecksum(SMDClay& layout, std::size_t job, std::size_t head, std::int64_t modified,
                                 std::string_view checksum) {
    SMDClayJob* made = MakeJob(layout, job);
    if (!made || head > 1) return;
    made->heads[head].checksum.set(checksum);
    made->heads[head].date = {};
    if (modified < 0) return;
    DateRec date;
    TimeRec time;
    Utility_LocalTime(modified, date, time);
    made->heads[head].date.set(SMDClay_DateTimeToStr(date, time));
}

void SMDClay_SetDateAndChecksum(SMDClay& layout, std::size_t job) {
    if (!Exists(layout, job)) return;
    for (SMDClayHead& head : layout.jobs[job].heads) {
        if (head.engravingFile.empty()) continue;
        std::string path;
        if (!SUnixDos_DosToUnixPath(head.engravingFile, path)) {
            SMDClay_Error(layNoUnixPath, head.engravingFile);
            continue;
        }
        DirEntry entry;
        DirAcces_FileStatN(path, entry);
        const bool read = DirAcces_dirError == dirNone && FuCRC32(path, head.checksum);
        head.date.set(read ? SMDClay_DateTimeToStr(entry.date, entry.time) : "");
    }
}

SMDClayStatus SMDClay_GetStatus(const SMDClay& layout, std::size_t job) {
    return Exists(layout, job) ? layout.jobs[job].status : SMDClayStatus::Free;
}

double SMDClay_GetStartPosition(const SMDClay& layout, std::size_t job) {
    return Exists(layout, job) ? layout.jobs[job].startPosition : 0.0;
}

std::string SMDClay_GetLDFname(const SMDClay& layout, std::size_t job, std::size_t head) {
    const SMDClayHead* found = FindHead(layout, job, head);
    return found ? found->engravingFile.substr(found->engravingFile.rfind('\\') + 1) : "";
}

void SMDClay_GetDateAndChecksum(const SMDClay& layout, std::size_t job, std::size_t head, TextOut date,
                                TextOut checksum) {
    const SMDClayHead* found = FindHead(layout, job, head);
    date.set(found ? found->date.view() : "");
    checksum.set(found ? found->checksum.view() : "");
}

bool SMDClay_GetLDFinfo(std::string_view path, SMDClayLDFInfo& info) {
    SMDClay_error = layNone;
    const std::string name(path);
    info = {};
    STIFFrInfo image;
    double angle = 0;
    if (!ReadTIFF(name, image, angle)) {
        SMDClay_Error(layNoTIFF, name);
        return false;
    }
    if (angle < 0) return false;

    const SMstScrAngleType type = SMstScr_GetAngleType(angle);
    std::int32_t width = 0, length = 0;
    SMstScr_LDFtoTIFFpixel(type, image.width, image.height, width, length);
    info.name = name;
    info.angle = angle;
    info.width = width;
    info.length = length;
    info.a1 = 10000 / image.xResolution;
    info.a2 = 10000 / image.yResolution;
    info.areaScreen = 10000 / std::sqrt(info.a1 * info.a2);
    info.cellScreen = info.areaScreen;
    if (type != SMstScrAngleType::Deg90) { // every other row is set off by half a cell
        info.width -= 0.5;
        info.cellScreen *= std::sqrt(std::sin(angle / 90 * std::numbers::pi));
    }
    info.cellDiameter = 10000 / info.cellScreen;
    return true;
}

void SMDClay_SetLDFinfo(SMDClayJob& job, std::size_t head, const SMDClayLDFInfo& info) {
    if (head <= 1) {
        SetEngravingFile(job.heads[head], info.name);
        job.heads[head].imageWidth = info.width;
        job.heads[head].imageLength = info.length;
    }
    if (const std::size_t leading = job.headSet == layHead2 ? 1 : 0; head == leading) {
        job.angle = info.angle;
        job.cellScreen = info.cellScreen;
        job.cellDiameter = info.cellDiameter;
        job.areaScreen = info.areaScreen;
        job.a1 = info.a1;
        job.a2 = info.a2;
    }
    job.engravingTime = SMDClay_error != layNone ? 0
                                                 : SMDClay_EstimateEngravingTime(info.name, true, info.length,
                                                                                 info.width, job.frequency);
}

std::int32_t SMDClay_EstimateEngravingTime(std::string_view path, bool fastSkips, double lines, double pixels,
                                           double kHz) {
    constexpr double skipSpeed = 0.266, secondsToStopAndStart = 12; // centimetres in a second
    SMDClay_error = layNone;
    if (std::abs(kHz) < 1e-7) return 0;
    double skipping = 0;
    if (fastSkips) {
        Owned<SMDClfs> list =
            SMDClfs_Open(EngraverFiles_WithSuffix(path, SMDClfs_suffix), FileAccessMode::Read);
        for (SMDCAdvance skip; SMDClfs_GetNextAdvance(list, skip); lines -= skip.Rows())
            skipping += (skip.end - skip.start) / skipSpeed + secondsToStopAndStart;
        SMDClfs_Close(list);
    }
    return EngraverFiles_Whole(std::max(lines, 0.0) * pixels / 1000 / kHz + skipping + 3 + 0.5);
}

std::string SMDClay_DateTimeToStr(const DateRec& date, const TimeRec& time) {
    return SPrintf_Format("%02d.%02d.%04d %02d:%02d:%02d", date.day, date.month, date.year, time.hour,
                          time.minute, time.second);
}

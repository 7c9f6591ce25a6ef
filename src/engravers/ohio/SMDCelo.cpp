#include "engravers/ohio/SMDCelo.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"
#include "engravers/mdc/SMDCfa.h"
#include "engravers/ohio/SExpOhio.h"
#include "engravers/ohio/SOhioGam.h"

#include <cmath>
#include <filesystem>
#include <numbers>

constinit std::uint8_t SMDCelo_error = eloNone;

namespace {

constexpr std::size_t longestImagePath = SExpOhio_longestLine - std::string_view("name ").size();

bool Fail(SMDCeloError code, std::string_view information = "") {
    SMDCelo_Error(code, information);
    return false;
}

bool IsImperial(const SRTIScrScreen& screen) {
    return screen.engraverType == SRTIScrEngraverType::Imperial;
}

// ---- The layout; the job's centimetres become millimetres ----

void SetHeader(const SMDCelo& job, SExpOhioEngraveLayout& header) {
    header.jobName.set(job.jobName.view().substr(0, header.jobName.capacity - 1));
    header.cylName.set(job.cylinderName.view().substr(0, header.cylName.capacity - 1));
    header.cylColor.set(job.colourName.view().substr(0, header.cylColor.capacity - 1));
    header.fastForward = DirAcces_Access(SMDCelo_GetFastAdvFile(job.engravingImage), AccessMode::Exists);
    header.alignMergeRes = job.params.directMode;
    header.cLValue = std::max(job.params.circumferentialLinearization, 0);
    header.cL = header.cLValue > 0;
}

bool SetScreen(const SMDCelo& job, SExpOhioEngraveLayout::Head& head, SExpOhioEngraverParams& p) {
    const SRTIScrScreen& screen = job.params.screen;
    const bool helical = job.params.helical;
    std::int32_t columns = 0, lines = 0, lineCount = 0;
    SRTIScr_GetInputSize(helical, columns, lines, screen, job.width, job.height);
    if (columns < 1 || lines < 1 ||
        !SRTIScr_CalcNumbers(helical, p.horizontalNum, lineCount, job.height, screen))
        return Fail(eloBadScreen);
    p.verticalNum = lineCount;
    p.stepOverMode = !helical;
    p.resX = helical ? 10 / (std::numbers::sqrt2 * p.horizontalNum)
                     : p.horizontalNum / SRTIScr_PulsesPerMM() / (IsImperial(screen) ? 0.7874 : 1.0);
    p.resY = 10 * job.height / (30 * p.verticalNum);
    p.endX = columns - 1;
    p.endY = lines - 1;
    SRTIScr_CalcEffectiveScreen(p.screen, p.angle, screen);
    if (IsImperial(screen)) p.screen *= 2.54;
    head = {
        p.screen, p.angle, p.resX, p.resY, 0, 0, static_cast<double>(p.endX), static_cast<double>(p.endY)};
    return true;
}

void SetCell(const SMDCeloCellParams& cell, SExpOhioEngraverParams& p) {
    p.stylusAngle = cell.stylusAngle;
    p.shadowWidth = p.fullCellWidth = cell.shadowWidth;
    p.shadowVolts = cell.shadowVolts;
    p.midWidth = cell.midWidth;
    p.midVolts = cell.midVolts;
    p.highlightWidth = cell.highlightWidth;
    p.highlightVolts = cell.highlightVolts;
    p.channelWidth = cell.channelWidth;
    p.wallWidth = cell.wallWidth;
    p.verticalGap = cell.verticalGap;
}

void SetCylinder(const SCylGeomGS820& g, SExpOhioEngraverParams& p) {
    p.cylMountType = SExpOhioMount::Shafts;
    p.cylFaceLength = 10 * g.faceLength;
    p.cylLBearingLength = 10 * g.headLength;
    p.cylRBearingLength = 10 * g.tailLength;
    p.cylFullLength = p.cylLBearingLength + p.cylFaceLength + p.cylRBearingLength;
    p.cylLBearingDiameter = 10 * g.headGrabDiameter;
    p.cylRBearingDiameter = 10 * g.tailGrabDiameter;
    p.cylLGrabDistance = 10 * g.headGrabDistance;
    p.cylRGrabDistance = 10 * g.tailGrabDistance;
    p.cylPierGrabDistance = 10 * g.pierGrabDistance;
    p.cylKeywayPresent = g.keyway != SCylGeomKeyway::None;
    if (g.keyway == SCylGeomKeyway::Left) p.cylLKeywayLength = 10 * g.keywayLength;
    if (g.keyway == SCylGeomKeyway::Right) p.cylRKeywayLength = 10 * g.keywayLength;
}

void SetCylinder(const SCylGeomShaftless& g, SExpOhioEngraverParams& p) {
    p.cylMountType = SExpOhioMount::Cones;
    p.cylFaceLength = p.cylFullLength = 10 * g.faceLength;
    p.cylMajorConeDiameter = 10 * g.majorConeDiameter;
    p.cylMinorConeDiameter = 10 * g.minorConeDiameter;
    p.cylTaperBoreLength = 10 * g.taperBoreLength;
}

bool SetAutomation(const SMDCeloAutomation& a, SExpOhioEngraverParams& p) {
    if (a.cylinderGeometry.empty()) return true;
    const SCylGeom cylinder =
        SCylGeom_Load(a.cylinderType, a.cylinderGeometryPath, a.cylinderGeometry).value_or(SCylGeom{});
    if (SCylGeomGS820 shafts; SCylGeom_GetGS820CylGeometry(cylinder, shafts)) {
        SetCylinder(shafts, p);
    } else if (SCylGeomShaftless cones; SCylGeom_GetGS820ShaftlessGeometry(cylinder, cones)) {
        SetCylinder(cones, p);
    } else {
        return Fail(eloNoCylinder, a.cylinderGeometry);
    }
    p.cylZero = 10 * a.engraveStart;
    p.testCutPosX = 10 * a.testCut.positionX;
    p.testCutPosY = 10 * a.testCut.positionY;
    p.testCutWidth = 10 * a.testCut.width;
    p.testCutHeight = 10 * a.testCut.height;
    p.postTestCutPosX = 10 * a.testCut.postPositionX;
    p.postTestCutPosY = 10 * a.testCut.postPositionY;
    return true;
}

std::optional<SExpOhioEngraveGamma> LoadGamma(std::string_view path, SExpOhio& layout) {
    if (SFilMisc_HasRightSuffix(path, SOhioGam_suffix)) {
        if (const auto gamma = SOhioGam_Load(path))
            return SExpOhio_InitializeEngraveGammaData(layout, gamma->table);
        SExpOhio_error = ohioNotFound;
        return std::nullopt;
    }
    const SExpOhioEngraveGamma curve = SExpOhio_InitializeEngraveGamma(layout, path);
    if (SExpOhio_error != ohioNone) return std::nullopt;
    return curve;
}

bool AddImage(const SMDCelo& job, std::string_view relativePath, SExpOhio& layout) {
    const SMDCeloParams& params = job.params;
    SExpOhio_AddBitmapObject(layout, SExpOhio_InitializeBitmap(layout));
    SExpOhioBitMapElement& bitmap = layout.bitmaps.front().object;
    bitmap.name = relativePath;
    bitmap.width = 10 * job.width;
    bitmap.height = 10 * job.height;
    bitmap.mirrorHoriz = true;
    bitmap.resample = !params.directMode;
    bitmap.densSmoothing = params.densitySmoothing;

    if (!params.gamma.empty()) {
        const std::optional<SExpOhioEngraveGamma> gamma = LoadGamma(params.gamma, layout);
        if (!gamma) return Fail(eloNoGamma, params.gamma);
        bitmap.gammaId = gamma->number;
        SExpOhio_AddGammaObject(layout, *gamma);
    }
    if (params.edge.level <= 0) return true; // the densimetric curve only weighs the edges
    const auto edge =
        SExpOhio_InitializeEngraveEdge(layout, params.edge.level, params.edge.threshold, params.edge.mix);
    bitmap.edgeId = edge.number;
    SExpOhio_AddEdgeObject(layout, edge);

    if (const auto [highlight, shadow] = params.densimetric;
        std::abs(highlight) > 1e-7 || std::abs(shadow) > 1e-7) {
        const auto densimetric = SExpOhio_InitializeEngraveDensimetric(layout, highlight, shadow);
        bitmap.densimetricId = densimetric.number;
        SExpOhio_AddDensimetricObject(layout, densimetric);
    }
    return true;
}

// ---- The files ----

// Gives the layout the source's fast-advance list, or none. An old layout keeps its own list until the new
// one is written.
bool WriteWithList(std::string_view source, std::string_view layout, FunctionRef<bool()> write) {
    const std::string from = SMDCelo_GetFastAdvFile(source), to = SMDCelo_GetFastAdvFile(layout);
    if (!DirAcces_Access(from, AccessMode::Exists)) {
        if (!write()) return false;
        SMDCelo_RemoveFile(to);
        return true;
    }
    std::string directory, name;
    DirAcces_ExcludePath(to, directory, name);
    SFilMisc_CreateTmpNameWD(name, ".tmp");
    const std::string copy = DirAcces_IncludePath(directory, name);
    if (SMDCelo_CopyFile(from, copy) && write()) {
        const ErrorLevel level;
        DirAcces_AtomicRename(copy, to);
        if (DirAcces_dirError == dirNone) return true;
    }
    SMDCelo_RemoveFile(copy);
    return false;
}

} // namespace

void SMDCelo_Error(SMDCeloError code, std::string_view information) {
    SMDCelo_error = code;
    if (!information.empty()) Messages_SupplyAdditionalInfo(information);
    Messages_Error("SMDCelo", code);
}

void SMDCelo_SetJobinfos(SMDCelo& job, std::string_view jobName, std::string_view cylinderName,
                         std::string_view colourName, double width, double height) {
    job.jobName.set(jobName);
    job.cylinderName.set(cylinderName);
    job.colourName.set(colourName);
    job.width = width;
    job.height = height;
}

bool SMDCelo_Save(const SMDCelo& job, std::string_view path) {
    SMDCelo_error = eloNone;
    if (job.engravingImage.empty()) return Fail(eloNoImage);
    if (!(job.width > 0 && job.height > 0)) return Fail(eloNoSize);

    SExpOhio layout;
    const bool imperial = IsImperial(job.params.screen);
    SExpOhioEngraverParams& engraver = imperial ? layout.imperial : layout.metric;
    const std::string image = SMDCelo_BuildRelativePath(job.engravingImage, path);
    SetHeader(job, layout.header);
    SetCell(job.params.cell, engraver);
    if (!SetScreen(job, imperial ? layout.header.imperial : layout.header.metric, engraver) ||
        !SetAutomation(job.params.automation, engraver) || !AddImage(job, image, layout))
        return false;
    if (image.size() > longestImagePath) {
        Messages_SupplyAdditionalInfo("The path to the image is too long for the engraver: " + image);
        return Fail(eloNotWritten, path);
    }
    return WriteWithList(job.engravingImage, path, [&] { return SExpOhio_WriteLayoutFile(layout, path); }) ||
           Fail(eloNotWritten, path);
}

bool SMDCelo_CopyElo(std::string_view source, std::string_view target, std::string_view layoutDirectory,
                     std::string_view dataDirectory,
                     FunctionRef<void(std::string& name, bool isCylinderName)> onName) {
    std::vector<std::string> lines;
    if (!EngraverFiles_ReadLines(source, lines)) return false;
    const std::string base = DirAcces_IncludePath(layoutDirectory, EngraverFiles_NameOf(target));
    std::string text;
    for (const std::string& line : lines) {
        std::string_view rest = line;
        const std::string_view key = StringOp_NextWord(rest);
        std::string value(rest);
        StringOp_LStrip(value);
        text.append(line, 0, line.size() - value.size());
        if (key == "name" && SFilMisc_HasRightSuffix(value, ".oct")) {
            std::string name = EngraverFiles_NameOf(value);
            onName(name, false);
            value = SMDCelo_BuildRelativePath(DirAcces_IncludePath(dataDirectory, name), base);
        } else if (key == "cylName") {
            onName(value, true);
            if (rest.empty() && !value.empty()) text += ' ';
        }
        text += value + "\n";
    }
    return WriteWithList(source, target, [&] { return EngraverFiles_Save(target, text); });
}

bool SMDCelo_RemoveElo(std::string_view path) {
    return SMDCelo_RemoveFile(path) && SMDCelo_RemoveFile(SMDCelo_GetFastAdvFile(path));
}

std::string SMDCelo_BuildRelativePath(std::string_view target, std::string_view base) {
    const std::filesystem::path here = DirAcces_CurrentDir();
    const std::filesystem::path from = (here / base).lexically_normal().parent_path();
    const std::filesystem::path way = (here / target).lexically_normal().lexically_relative(from);
    return way.has_parent_path() ? way : "." / way;
}

std::string SMDCelo_GetFastAdvFile(std::string_view path) {
    return EngraverFiles_WithSuffix(path, SMDCfa_suffix);
}

bool SMDCelo_CopyFile(std::string_view source, std::string_view target) {
    return DirAcces_CopyFile(source, target);
}

bool SMDCelo_RemoveFile(std::string_view path) {
    return DirAcces_RemoveFile(path);
}

std::int32_t SMDCelo_EstimateEngravingTime(std::string_view path, bool fastAdvance, SMDCeloEngravingHead head,
                                           double width, double height, const SRTIScrScreen& screen) {
    constexpr double cellsInASecond[] = {4500, 6000, 8100};
    constexpr double advanceSpeed = 10.135; // millimetres in a second
    std::int32_t columns = 0, lines = 0;
    SRTIScr_GetInputSize(true, columns, lines, screen, width, height);
    if (head > SMDCeloEngravingHead::Vision3 || columns < 1) return 0;

    double skipped = 0;
    if (fastAdvance) {
        Owned<SMDCfa> list =
            SMDCfa_Open(SMDCelo_GetFastAdvFile(path), SMDCfaZeroLine::Last, FileAccessMode::Read);
        for (SMDCAdvance advance; SMDCfa_GetNextAdvance(list, advance);) skipped += advance.Rows();
        SMDCfa_Close(list);
    }
    const double advancing = skipped * 10 * (width / columns) / advanceSpeed;
    const double engraving =
        (columns - skipped) * (lines * 0.25) / cellsInASecond[static_cast<std::size_t>(head)];
    return EngraverFiles_Whole(advancing + engraving + 0.5);
}

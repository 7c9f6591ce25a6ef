// The layout file: a line for each value, and objects that refer to each other by their ids.
#include "engravers/ohio/SExpOhio.h"

#include "base/FunctionRef.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Authoriz.h"
#include "base/texts/SDateOI.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"

#include <pwd.h>

namespace {

// ---- Writing ----

struct Writer {
    std::string text;

    void Line(std::string_view line) { text.append(line).append("\n"); }
    void operator()(std::string_view key, std::string_view value) {
        Line(SPrintf_Format("%s %s", key, value).substr(0, SExpOhio_longestLine));
    }
    void operator()(std::string_view key, std::int32_t value) { (*this)(key, std::to_string(value)); }
    void operator()(std::string_view key, double value) { (*this)(key, SPrintf_Format("%1.9f", value)); }
    void operator()(std::string_view key, std::same_as<bool> auto value) {
        (*this)(key, value ? "true" : "false");
    }

    void Begin(std::string_view type, std::int32_t id, const SExpOhioObject& object) {
        (*this)("_unnamed " + std::string(type), id);
        Line("{");
        (*this)("_version", object.version);
        (*this)("_backwardLimitVersion", object.backwardLimitVersion);
    }
};

std::string Creator() {
    const passwd* user = getpwuid(Authoriz_GetUID());
    const std::string login = user ? user->pw_name : "";
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTime(date, time);
    std::string now, pattern;
    SDateOI_WriteDateTW(now, date);
    now += " / ";
    SDateOI_WriteTimeTW(now, time);
    Messages_GetMsg("SExpOhio", 17, pattern);
    return "// " + SPrintf_Format(pattern, login, now, DirAcces_GetMachineName());
}

void WriteHeader(Writer& out, const SExpOhioEngraveLayout& h, const SExpOhioGS900Params& gs900) {
    out("cylName", h.cylName);
    out("cylColor", h.cylColor);
    out("jobId", h.jobId);
    out("jobName", h.jobName);
    out("formName", h.formName);
    out("useNewResamplingAlgorithm", true);
    out("useSmallFloatFix", true);
    out("jobObjectId", h.jobObjectId);
    out("fastForward", h.fastForward);
    out("cL", h.cL);
    out("cLValue", h.cLValue);
    out("alignMergeRes", h.alignMergeRes);
    out("ohioMetricScreen", h.metric.screen);
    out("ohioMetricAngle", h.metric.angle);
    out("ohioImperialScreen", h.imperial.screen);
    out("ohioImperialAngle", h.imperial.angle);
    out("digitalScreen", h.digitalScreen);
    out("digitalAngle", h.digitalAngle);
    out("ohioMetricResX", h.metric.resX);
    out("ohioMetricResY", h.metric.resY);
    out("ohioMetricStartX", h.metric.startX);
    out("ohioMetricStartY", h.metric.startY);
    out("ohioMetricEndX", h.metric.endX);
    out("ohioMetricEndY", h.metric.endY);
    out("ohioImperialResX", h.imperial.resX);
    out("ohioImperialResY", h.imperial.resY);
    out("ohioImperialStartX", h.imperial.startX);
    out("ohioImperialStartY", h.imperial.startY);
    out("ohioImperialEndX", h.imperial.endX);
    out("ohioImperialEndY", h.imperial.endY);
    out("gs900Raster", gs900.raster);
    out("gs900Angle", gs900.angle);
}

void Write(Writer& out, const SExpOhioEngraverParams& p) {
    out("resX", p.resX);
    out("resY", p.resY);
    out("startX", p.startX);
    out("startY", p.startY);
    out("endX", p.endX);
    out("endY", p.endY);
    out("screen", p.screen);
    out("angle", p.angle);
    out("horizontalNum", p.horizontalNum);
    out("verticalNum", p.verticalNum);
    out("stepOverMode", p.stepOverMode);
    out("stylusAngle", p.stylusAngle);
    out("shadowWidth", p.shadowWidth);
    out("shadowVolts", p.shadowVolts);
    out("midWidth", p.midWidth);
    out("midVolts", p.midVolts);
    out("highlightWidth", p.highlightWidth);
    out("highlightVolts", p.highlightVolts);
    out("channelWidth", p.channelWidth);
    out("wallWidth", p.wallWidth);
    out("fullCellWidth", p.fullCellWidth);
    out("verticalGap", p.verticalGap);
    out("cylMountType", static_cast<std::int32_t>(p.cylMountType));
    out("cylFullLength", p.cylFullLength);
    out("cylFaceLength", p.cylFaceLength);
    out("cylLBearingLength", p.cylLBearingLength);
    out("cylRBearingLength", p.cylRBearingLength);
    out("cylLBearingDiameter", p.cylLBearingDiameter);
    out("cylRBearingDiameter", p.cylRBearingDiameter);
    out("cylLGrabDistance", p.cylLGrabDistance);
    out("cylRGrabDistance", p.cylRGrabDistance);
    out("cylPierGrabDistance", p.cylPierGrabDistance);
    out("cylMajorConeDiameter", p.cylMajorConeDiameter);
    out("cylMinorConeDiameter", p.cylMinorConeDiameter);
    out("cylTaperBoreLength", p.cylTaperBoreLength);
    out("cylKeywayPresent", p.cylKeywayPresent);
    out("cylLKeywayLength", p.cylLKeywayLength);
    out("cylRKeywayLength", p.cylRKeywayLength);
    out("cylZero", p.cylZero);
    out("engZeroReference", p.engZeroReference);
    out("testCutPosX", p.testCutPosX);
    out("testCutPosY", p.testCutPosY);
    out("postTestCutPosX", p.postTestCutPosX);
    out("postTestCutPosY", p.postTestCutPosY);
    out("testCutWidth", p.testCutWidth);
    out("testCutHeight", p.testCutHeight);
}

void Write(Writer& out, const SExpOhioDigitalParams& p) {
    out("startX", p.startX);
    out("startY", p.startY);
    out("endX", p.endX);
    out("endY", p.endY);
    out("res", p.res);
    out("canvasWidth", p.canvasWidth);
    out("canvasHeight", p.canvasHeight);
    out("screen", p.screen);
    out("angle", p.angle);
}

void Write(Writer& out, const SExpOhioGS900Params& p) {
    out("raster", p.raster);
    out("angle", p.angle);
    out("webComp", p.webComp);
    out("cylLearnSlot", p.cylLearnSlot);
    out("cylTotalLength", p.cylTotalLength);
    out("cylCopperLength", p.cylCopperLength);
    out("cylJournalLength", p.cylJournalLength);
    out("cylDriveShaftLength", p.cylDriveShaftLength);
    out("cylDistToSlingerBar", p.cylDistToSlingerBar);
    out("cylCircumference", p.cylCircumference);
    out("cylJournalDiameter", p.cylJournalDiameter);
    out("cylDriveShaftDiameter", p.cylDriveShaftDiameter);
    out("cylKeywayPresent", p.cylKeywayPresent);
    out("cylEngageOffset", p.cylEngageOffset);
    out("cylStartOfEngrave", p.cylStartOfEngrave);
    out("numRibbons", std::to_string(p.ribbons.size()));
    for (std::size_t i = 0; i < p.ribbons.size(); ++i) out("ribbon" + std::to_string(i), p.ribbons[i]);
    out("lastRibbonEnd", p.lastRibbonEnd);
}

void WritePlace(Writer& out, const SExpOhioElement& e) {
    out("layer", e.layer);
    out("originX", e.originX);
    out("originY", e.originY);
    out("width", e.width);
    out("height", e.height);
    out("filterMask", e.filterMask);
}

void WriteToning(Writer& out, const SExpOhioToning& t) {
    out("gammaId", t.gammaId);
    out("edgeId", t.edgeId);
    out("densimetricId", t.densimetricId);
    out("vIntelliedgeId", t.vIntelliedgeId);
    out("hIntelliedgeId", t.hIntelliedgeId);
    out("densSmoothing", t.densSmoothing);
}

void Write(Writer& out, const SExpOhioBitMapElement& e) {
    WritePlace(out, e);
    out("name", e.name);
    out("mirrorHoriz", e.mirrorHoriz);
    out("mirrorVert", e.mirrorVert);
    out("resX", e.resX);
    out("resY", e.resY);
    out("offsetX", e.offsetX);
    out("offsetY", e.offsetY);
    out("imageScaleX", e.imageScaleX);
    out("imageScaleY", e.imageScaleY);
    out("resample", e.resample);
    out("transparent", e.transparent);
    WriteToning(out, e);
}

void Write(Writer& out, const SExpOhioConstantDensityElement& e) {
    WritePlace(out, e);
    out("density", e.density);
    WriteToning(out, e);
}

void Write(Writer& out, const SExpOhioThresholdElement& e) {
    WritePlace(out, e);
    out("endLayer", e.endLayer);
    out("above", e.above);
    out("data", e.data);
    out("value", e.value);
}

void Write(Writer& out, const SExpOhioExclusionElement& e) {
    WritePlace(out, e);
    out("endLayer", e.endLayer);
}

template <class Value> void Write(Writer& out, const SExpOhioCurve<Value>& curve) {
    constexpr bool reals = std::floating_point<Value>;
    constexpr std::size_t inLine = reals ? 7 : 16;
    out("number", curve.number);
    std::string table = "data ";
    for (std::size_t i = 0; i < curve.data.size(); ++i) {
        if (i > 0 && i % inLine == 0) table += "\\\n";
        table += SPrintf_Format(reals ? "%1.6f " : "%d ", curve.data[i]);
    }
    if (!reals) table.pop_back();
    out.Line(table);
}

// With the name of the layout's member that refers to it, its class and its id.
void ForEachObject(const SExpOhio& layout, auto visit) {
    const auto each = [&](std::string_view member, std::string_view type, const auto& list) {
        for (const auto& added : list) visit(member, type, added.id, added.object);
    };
    visit("ohioMetric", "COOhioEngraverParams", 1, layout.metric);
    visit("ohioImperial", "COOhioEngraverParams", 2, layout.imperial);
    visit("digitalMetric", "CODigitalEngraverParams", 3, layout.digital);
    visit("gs900Metric", "COGS900EngraverParams", 4, layout.gs900);
    each("element", "COBitMapElement", layout.bitmaps);
    each("element", "COConstantDensityElement", layout.constants);
    each("element", "COThresholdElement", layout.thresholds);
    each("element", "COExclusionElement", layout.exclusions);
    each("gamma", "COEngraveGamma", layout.gammas);
    each("edge", "COEngraveEdge", layout.edges);
    each("intelliedge", "COEngraveIntelliedge", layout.intelliedges);
    each("densimetric", "COEngraveDensimetric", layout.densimetrics);
}

constexpr std::string_view endOfHeader = "%ENDHEADER%";

std::string TextOf(const SExpOhio& layout) {
    Writer out;
    out.Line(Creator());
    out("_root COEngraveLayout", 0);
    out.Begin("COEngraveLayout", 0, layout.header);
    WriteHeader(out, layout.header, layout.gs900);
    out.Line(endOfHeader);
    ForEachObject(layout, [&](std::string_view member, std::string_view type, std::int32_t id, const auto&) {
        out(SPrintf_Format("%s %s", member, type), id);
    });
    out.Line("}");
    ForEachObject(layout, [&](std::string_view, std::string_view type, std::int32_t id, const auto& object) {
        out.Begin(type, id, object);
        Write(out, object);
        out.Line("}");
    });
    out.Line("%EOF%");
    return out.text;
}

// ---- Reading ----

// Hands over each line's first word and the rest, for as long as the procedure answers TRUE. A comment's
// first word is no key.
bool Scan(std::string_view path, FunctionRef<bool(std::string_view key, std::string_view value)> take) {
    SExpOhio_error = ohioNone;
    std::vector<std::string> lines;
    if (!EngraverFiles_ReadLines(path, lines)) {
        SExpOhio_FileError(EngraverFiles_ioError);
        return false;
    }
    for (const std::string& line : lines) {
        std::string_view rest = line;
        const std::string_view key = StringOp_NextWord(rest);
        std::string value(rest);
        StringOp_LStrip(value);
        if (!take(key, value)) break;
    }
    return true;
}

} // namespace

bool SExpOhio_WriteLayoutFile(const SExpOhio& layout, std::string_view path) {
    SExpOhio_error = ohioNone;
    std::string name;
    if (!path.empty()) {
        name = EngraverFiles_WithSuffix(path, SExpOhio_exportSuffixConst);
    } else if (!SExpOhio_CreateLayoutName(name) || !SExpOhio_AssertOutDirIsWritable()) {
        return false;
    }
    if (EngraverFiles_Save(name, TextOf(layout))) return true;
    SExpOhio_FileError(EngraverFiles_ioError);
    return false;
}

bool SExpOhio_ParseHeader(std::string_view path, std::string& cylinderName, std::string& jobId) {
    cylinderName.clear();
    jobId.clear();
    return Scan(path, [&](std::string_view key, std::string_view value) {
        if (key == "cylName") cylinderName = value;
        if (key == "jobId") jobId = value;
        return key != endOfHeader;
    });
}

bool SExpOhio_ParseLayoutForCylName(std::string_view path, std::string& cylinderName) {
    std::string jobId;
    return SExpOhio_ParseHeader(path, cylinderName, jobId) && !cylinderName.empty();
}

bool SExpOhio_ParseLayoutHeader(std::string_view path, std::string& jobId, std::int32_t& side,
                                std::string& name) {
    side = -1;
    name.clear();
    std::string cylinderName;
    SExpOhio_ParseHeader(path, cylinderName, jobId);
    SExpOhio_DecomposeCylName(cylinderName, side, name);
    return !jobId.empty() && side > 0 && !name.empty();
}

bool SExpOhio_ParseLayoutForRaster(std::string_view path, std::int32_t& raster) {
    raster = -1;
    Scan(path, [&](std::string_view key, std::string_view value) {
        if (key == "raster") BConvert_StrToInt(value, raster);
        return key != "raster";
    });
    return raster > 0;
}

bool SExpOhio_ParseLayoutForRasterAndSize(std::string_view path, std::int32_t& raster,
                                          double& lastRibbonEnd) {
    raster = -1;
    lastRibbonEnd = -1;
    const auto found = [&] { return raster > 0 && lastRibbonEnd > 0; };
    Scan(path, [&](std::string_view key, std::string_view value) {
        if (key == "raster") BConvert_StrToInt(value, raster);
        if (key == "lastRibbonEnd") BConvert_StrToReal(value, lastRibbonEnd);
        return !found();
    });
    return found();
}

void SExpOhio_DecomposeCylName(std::string_view text, std::int32_t& side, std::string& name) {
    if (StringOp_NextWord(text) != "Side" || !BConvert_StrToInt(text, side) || StringOp_NextWord(text) != "-")
        return;
    name = std::string(text);
    StringOp_LStrip(name);
}

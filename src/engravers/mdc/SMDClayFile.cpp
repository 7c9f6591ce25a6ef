// The layout file: sections of lines "key = value". One list of lines for each section writes and reads it.
#include "engravers/mdc/SMDClay.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "engravers/EngraverFiles.h"
#include "engravers/SUnixDos.h"

#include <algorithm>
#include <span>

namespace {

constexpr std::string_view separator = " = ";
constexpr std::string_view layoutSection = "[Layout]";
constexpr std::string_view cylinderSection = "[CylinderParameter]";
constexpr std::string_view countKey = "LastJob";

std::string JobSection(std::size_t job) {
    return SPrintf_Format("[Job %d]", job + 1);
}

struct Writer {
    std::string text;

    void Line(std::string_view line) { text.append(line).append("\r\n"); }
    void operator()(std::string_view key, std::string_view value) {
        text.append(key).append(separator);
        Line(value);
    }
    void operator()(std::string_view key, std::integral auto value) { (*this)(key, std::to_string(value)); }
    void operator()(std::string_view key, double value) { (*this)(key, SPrintf_Format("%.6f", value)); }
    void operator()(std::string_view key, SMDClayFiberType type) {
        (*this)(key, SMDClay_FiberTypeToInt(type));
    }
    void operator()(std::string_view key, SMDClayCylType type) {
        (*this)(key, SMDClay_CylTypeToString(type));
    }
    void operator()(std::string_view key, SMDClayStatus status) {
        if (status <= SMDClayStatus::Locked) (*this)(key, status == SMDClayStatus::Free ? "free" : "locked");
    }
    void Millimetres(std::string_view key, double centimetres) { (*this)(key, 10 * centimetres); }
    void File(std::string_view key, const std::string& path, const char* none) {
        (*this)(key, path.empty() ? none : path);
    }
    static bool When(bool written) { return written; }
};

// Of one line. A number that can't be read leaves the field as it is.
struct Reader {
    std::string_view key, value;

    bool Split(std::string_view line) {
        const std::size_t at = line.find(separator);
        if (at == npos) return false;
        key = line.substr(0, at);
        value = line.substr(at + separator.size());
        return true;
    }
    void operator()(std::string_view name, TextOut text) {
        if (name == key) text.set(value);
    }
    bool operator()(std::string_view name, std::int32_t& number) {
        return name == key && BConvert_StrToInt(value, number);
    }
    bool operator()(std::string_view name, double& number) {
        return name == key && BConvert_StrToReal(value, number);
    }
    void operator()(std::string_view name, bool& on) {
        if (std::int32_t number = 0; (*this)(name, number)) on = number != 0;
    }
    void operator()(std::string_view name, SMDClayFiberType& type) {
        if (std::int32_t number = 0; (*this)(name, number)) type = SMDClay_IntToFiberType(number);
    }
    void operator()(std::string_view name, SMDClayCylType& type) {
        if (name == key) type = SMDClay_StringToCylType(value);
    }
    void operator()(std::string_view name, SMDClayStatus& status) {
        if (name == key && value == "free") status = SMDClayStatus::Free;
        if (name == key && value == "locked") status = SMDClayStatus::Locked;
    }
    void Millimetres(std::string_view name, double& centimetres) {
        if ((*this)(name, centimetres)) centimetres /= 10;
    }
    void File(std::string_view name, std::string& path, const char*) { (*this)(name, path); }
    static bool When(bool) { return true; }
};

void JobLines(auto& io, auto& job) {
    auto& [first, second] = job.heads;
    io("Status", job.status);
    io.File("GradFile", job.gradationFile, "noname.grd");
    io.File("TiffFile", first.engravingFile, "noname.ldf");
    if (io.When(!first.date.empty())) {
        io("Date", first.date);
        io("Checksum", first.checksum);
    }
    io("StartPosition", job.startPosition);
    io("ScreenInputMode", job.screenInputMode);
    io("CellScreen", job.cellScreen);
    io("CellDiameter", job.cellDiameter);
    io("Angle", job.angle);
    io("DistortionFactor", job.distortionFactor);
    io("Frequency", job.frequency);
    io("Magnification", first.magnification);
    io("FiberType", job.fiberType);
    io("PictureOffset [mm] ", job.pictureOffset); // the blank belongs to the key
    io("Seamless", job.seamless);
    io("SharpFactor", job.sharpFactor);
    io("GradCutOff", job.gradCutoff);
    io("CopyFileToLocal", job.copyFileToLocal);
    io("ImageWidth", first.imageWidth);
    io("ImageLength", first.imageLength);
    io("Engraving Head", job.headSet);
    io("a1", job.a1);
    io("a2", job.a2);
    io("SharpProcedure", job.sharpProcedure);
    io("LineWidth", job.lineWidth);
    io("Elongation", job.elongation);
    io("AreaScreen", job.areaScreen);
    io("Helix", job.helix);
    io.File("TiffFile_Head2", second.engravingFile, "noname.ldf");
    if (io.When(!second.date.empty())) {
        io("Date_Head2", second.date);
        io("Checksum_Head2", second.checksum);
    }
    io("ImageWidth2", second.imageWidth);
    io("ImageLength2", second.imageLength);
    io("Magnification_Head2", second.magnification);
    io("Head1ToHead2Distance", job.head1ToHead2Distance);
    io("EngravingTime", job.engravingTime);
    io("ThresholdMeasurement", job.thresholds.measurement);
    io("Threshold1A", job.thresholds.threshold1A);
    io("Threshold1B", job.thresholds.threshold1B);
    io("Threshold2A", job.thresholds.threshold2A);
    io("Threshold2B", job.thresholds.threshold2B);
    io.Millimetres("ThresholdStart", job.thresholds.start);
}

void CylinderLines(auto& io, auto& cylinder) {
    io("Automatic", cylinder.automatic);
    io("CylType", cylinder.type);
    io.Millimetres("CylFullLength", cylinder.fullLength);
    io.Millimetres("CylFaceLength", cylinder.faceLength);
    io.Millimetres("OperatingLength", cylinder.operatingLength);
    io.Millimetres("PreUnloadingLength", cylinder.preUnloadingLength);
    io.Millimetres("GripPositionDiameter", cylinder.gripPositionDiameter);
    io("Keyway", cylinder.keyway);
    io.Millimetres("StartKeywayPosition", cylinder.startKeywayPosition);
}

bool Fail(SMDClayError code, std::string_view information = "") {
    SMDClay_Error(code, information);
    return false;
}

bool LacksAFile(const SMDClayJob& job) {
    return ((job.headSet & layHead1) && job.heads[0].engravingFile.empty()) ||
           ((job.headSet & layHead2) && job.heads[1].engravingFile.empty());
}

bool Write(const SMDClay& layout, std::string_view path, std::string_view dosName) {
    Writer writer;
    writer.Line(layoutSection);
    writer.Line(dosName);
    writer(countKey, layout.jobs.size());
    for (std::size_t job = 0; job < layout.jobs.size(); ++job) {
        writer.Line("");
        writer.Line(JobSection(job));
        JobLines(writer, layout.jobs[job]);
    }
    writer.Line("");
    writer.Line(cylinderSection);
    CylinderLines(writer, layout.cylinder);
    return EngraverFiles_Save(path, writer.text) || Fail(layNotWritten, path);
}

using Lines = std::span<const std::string>;

// Takes the section off the lines.
bool ReadSection(Lines& lines, std::string_view heading, FunctionRef<void(Reader&)> read) {
    if (lines.empty() || lines[0] != heading) return false;
    for (lines = lines.subspan(1); !lines.empty() && !lines[0].starts_with('['); lines = lines.subspan(1)) {
        Reader reader;
        if (!reader.Split(lines[0])) return false;
        read(reader);
    }
    return true;
}

bool Read(Lines lines, SMDClay& layout) {
    Reader reader;
    std::int32_t count = 0;
    if (lines.size() < 4 || lines[0] != layoutSection || !reader.Split(lines[2]) ||
        !reader(countKey, count) || count == 0 || std::cmp_greater(count, SMDClay_mostJobs))
        return false;
    SMDClay_AssertJobs(layout, static_cast<std::size_t>(std::max(count, 0)));
    lines = lines.subspan(3);
    for (std::size_t job = 0; job < layout.jobs.size(); ++job) {
        if (!ReadSection(lines, JobSection(job), [&](Reader& line) { JobLines(line, layout.jobs[job]); }))
            return false;
    }
    return lines.empty() || lines[0] != cylinderSection ||
           ReadSection(lines, cylinderSection, [&](Reader& line) { CylinderLines(line, layout.cylinder); });
}

} // namespace

bool SMDClay_Save(const SMDClay& layout, std::string_view path, std::string_view finalPath) {
    SMDClay_error = layNone;
    if (layout.jobs.empty()) return Fail(layNoJobs);
    if (std::ranges::any_of(layout.jobs, LacksAFile)) return Fail(layNoEngravingFile);
    if (finalPath.empty()) finalPath = path;
    std::string dosName;
    if (!SUnixDos_UnixToDosPath(finalPath, dosName)) return Fail(layNoDosPath, finalPath);
    return Write(layout, path, dosName);
}

bool SMDClay_SaveNoCheck(const SMDClay& layout, std::string_view path) {
    SMDClay_error = layNone;
    return layout.jobs.empty() ? Fail(layNoJobs) : Write(layout, path, "DOSNAME");
}

std::optional<SMDClay> SMDClay_Load(std::string_view path) {
    SMDClay_error = layNone;
    std::vector<std::string> lines;
    if (!EngraverFiles_ReadLines(path, lines)) {
        SMDClay_error = layNotOpened;
        return std::nullopt;
    }
    std::erase(lines, "");
    if (SMDClay layout; Read(lines, layout)) return layout;
    SMDClay_error = layDamaged;
    return std::nullopt;
}

bool SMDClay_CopyLay(std::string_view source, std::string_view target, std::string_view dataDirectory,
                     FunctionRef<void(std::string& name, bool isCylinderName)> onName) {
    std::optional<SMDClay> layout = SMDClay_Load(source);
    if (!layout) return false;
    bool moved = true;
    for (std::size_t job = 0; job < layout->jobs.size(); ++job) {
        std::string name = SMDClay_GetLDFname(*layout, job, 0);
        onName(name, false);
        const ErrorLevel level;
        SMDClay_SetLDFpath(*layout, job, 0, DirAcces_IncludePath(dataDirectory, name));
        moved = moved && SMDClay_error == layNone;
    }
    const ErrorLevel level;
    return moved &&
           SMDClay_Save(*layout, target, DirAcces_IncludePath(dataDirectory, EngraverFiles_NameOf(target)));
}

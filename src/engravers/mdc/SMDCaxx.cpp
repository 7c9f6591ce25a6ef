#include "engravers/mdc/SMDCaxx.h"

#include "base/Owned.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "containers/text/SDataIOFields.h"
#include "engravers/EngraverFiles.h"
#include "engravers/SUnixDos.h"
#include "engravers/mdc/SMDCsvs.h"

constinit std::uint8_t SMDCaxx_error = axxNone;

namespace {

constinit Lasting<SMDCaxxParams> defaults;

void Fields(SDataIOFields& io, SMDCaxxParams& p) {
    io("DIRECTMODE", p.directMode);
    io("SCREEN", p.screen, SDTGScr_Parse, SDTGScr_Generate);
    io("GRADATION", p.gradation);
    io("SHARPEN", p.sharpen);
    io("HELICAL", p.helical);
}

bool Fail(SMDCaxxError code, std::string_view information = "") {
    SMDCaxx_Error(code, information);
    return false;
}

bool ToDos(std::string_view path, std::string& dosPath) {
    return SUnixDos_UnixToDosPath(path, dosPath) || Fail(axxNoDosPath, path);
}

bool Save(std::string_view path, std::string_view text) {
    return EngraverFiles_Save(path, text) || Fail(axxNotWritten, path);
}

int NumberOf(SDTGScrMDCAngle angle) {
    return static_cast<int>(angle) - static_cast<int>(SDTGScrMDCAngle::Angle0);
}

// ---- The parameter file ----

std::string Entry(std::string_view key, std::string_view value) {
    return value.empty() ? "" : SPrintf_Format("%s=%s\r\n;\r\n", key, value);
}

std::string ScreenEntries(const SMDCaxx& job) {
    const SDTGScrScreen& screen = job.params.screen;
    if (job.params.directMode) {
        return (job.copybaseMode ? "DTGdirect\r\n;\r\n" : Entry("Screen", "DHQ") + Entry("Angle", "DHQ")) +
               Entry("KindOfEngraving", job.params.helical ? "HELIX" : "RING");
    }
    if (screen.mdcAngle != SDTGScrMDCAngle::No)
        return Entry("Screen", screen.mdcScreen) + Entry("Angle", std::to_string(NumberOf(screen.mdcAngle)));
    return Entry("Screen", SPrintf_Format("%.6f", screen.frequency)) +
           Entry("Angle", SPrintf_Format("%.6f", screen.angle));
}

// ---- The engraving time ----

struct Pace {
    double frequency; // cells in a second
    double wait;      // cells lost in stepping from ring to ring
};

double BaseFrequency(double lines) {
    return lines < 48 ? 1600 : lines < 54 ? 1800 : lines < 70 ? 3600 : 4000;
}

Pace PaceOf(const SDTGScrScreen& screen) {
    using enum SDTGScrMDCAngle;
    if (screen.mdcAngle == No) return {BaseFrequency(screen.frequency), 1400};
    if (const SDTGScrStdScreen* standard = SDTGScr_LookupStdScreen(screen.engraverType, screen.mdcScreen)) {
        const SDTGScrStdScreen::Group& group =
            standard->groups[static_cast<std::size_t>(NumberOf(screen.mdcAngle))];
        const double step = screen.engraverType == SDTGScrEngraverType::GravoStar ? 1.0 : 4.16666666666667;
        const double frequency = group.engravingFrequency;
        return {frequency, frequency * group.columnPitch * 0.00075 * step * 1.5};
    }
    double lines = 70;
    std::string_view number = screen.mdcScreen.view().substr(screen.mdcScreen.empty() ? 0 : 1); // "R70"
    BConvert_StrToReal(number, lines);
    const bool shortStep =
        screen.mdcAngle == Angle1 || screen.mdcAngle == Angle2 || screen.mdcAngle == Angle4;
    return {BaseFrequency(lines), shortStep ? 1100.0 : 1400.0};
}

} // namespace

SMDCaxxParams SMDCaxx_GetDefaultParams() {
    return *defaults;
}

void SMDCaxx_RegisterDefaultParams(const SMDCaxxParams& params) {
    *defaults = params;
}

void SMDCaxx_GenerateParams(SIdPoolId key, const SMDCaxxParams& params) {
    SDataIO_Generate(key, params, Fields);
}

void SMDCaxx_ParseParams(SMDCaxxParams& params) {
    SDataIO_Parse(params, Fields);
}

bool SMDCaxx_EqualParams(const SMDCaxxParams& a, const SMDCaxxParams& b) {
    return a.directMode == b.directMode && SDTGScr_Equal(a.screen, b.screen) && a.gradation == b.gradation &&
           a.sharpen == b.sharpen && a.helical == b.helical;
}

void SMDCaxx_Error(SMDCaxxError code, std::string_view information) {
    SMDCaxx_error = code;
    if (!information.empty()) Messages_SupplyAdditionalInfo(information);
    Messages_Error("SMDCaxx", code);
}

void SMDCaxx_SetTIFFfile(SMDCaxx& job, std::string_view path) {
    SMDCaxx_error = axxNone;
    if (!job.copybaseMode) ToDos(path, job.jobFile);
}

void SMDCaxx_SetCopybase(SMDCaxx& job, std::string_view path) {
    SMDCaxx_error = axxNone;
    if (job.copybaseMode) ToDos(path, job.jobFile);
}

bool SMDCaxx_Save(const SMDCaxx& job, std::string_view path) {
    SMDCaxx_error = axxNone;
    if (job.jobFile.empty()) return Fail(job.copybaseMode ? axxNoCopybase : axxNothingToEngrave);

    std::string text = "; Start Gravure Parameter File\r\n;\r\n" + ScreenEntries(job);
    text += Entry("Infotext", job.infoText);
    if (!job.params.gradation.empty()) text += SPrintf_Format("; Gradation=%s\r\n", job.params.gradation);
    std::string gradation = EngraverFiles_NameOf(job.params.gradation);
    SFilMisc_StripAnySuffix(gradation);
    text += Entry("Gradation", gradation);
    text += Entry("Sharpen", std::to_string(job.params.sharpen));
    text += Entry("Circumference", "AUTO");
    text += Entry("Jobfile", job.jobFile);
    return Save(path, text + "; End Gravure Parameter File\r\n");
}

std::string SMDCaxx_GetSuffix(SDTGScrMDCAngle angle) {
    return angle == SDTGScrMDCAngle::No ? ".axx" : ".ax" + std::to_string(NumberOf(angle));
}

std::string SMDCaxx_GetCopybaseName(std::string_view parameterFile) {
    std::string name(parameterFile);
    const std::size_t suffix = SFilMisc_SuffixOf(parameterFile).size();
    if (suffix > 1) name[name.size() - suffix + 1] = 'x';
    return name;
}

bool SMDCaxx_WriteCopybase(std::string_view path, std::span<const std::string> engravingFiles) {
    SMDCaxx_error = axxNone;
    if (engravingFiles.empty()) return Fail(axxNothingToEngrave);
    if (engravingFiles.size() > SMDCaxx_copybaseSlots) return Fail(axxTooManyFiles, path);
    std::string text;
    for (std::size_t slot = 0; slot < SMDCaxx_copybaseSlots; ++slot) {
        std::string line = "?";
        if (slot < engravingFiles.size() && !ToDos(engravingFiles[slot], line)) return false;
        text += line + "\r\n";
    }
    return Save(path, text);
}

std::int32_t SMDCaxx_EstimateEngravingTime(std::string_view path, bool skipList, std::int32_t tracks,
                                           std::int32_t lines, double sizeX, double sizeY,
                                           const SMDCaxxParams& params) {
    SMDCaxx_error = axxNone;
    std::int32_t width = -1, height = -1; // as engraved; of an unknown screen only the file's own are known
    if (!params.directMode)
        SDTGScr_GetInputSize(params.helical, false, width, height, params.screen, sizeX, sizeY);
    if (width < 0 || height < 0) {
        width = tracks;
        height = lines;
    }
    const double scale = tracks > 0 ? static_cast<double>(width) / tracks : 0.0;
    const Pace pace = PaceOf(params.screen);

    double total = 45;
    const auto engrave = [&](double count) {
        total += 7.0 + 3.0 + count * scale * (height * 0.5 / pace.frequency);
        if (!params.helical) total += count * scale * pace.wait / (2 * pace.frequency);
    };
    double last = 0;
    if (skipList) {
        Owned<SMDCsvs> list =
            SMDCsvs_Open(EngraverFiles_WithSuffix(path, SMDCsvs_suffix), FileAccessMode::Read);
        for (SMDCAdvance skip; SMDCsvs_GetNextAdvance(list, skip); last = skip.to) {
            engrave(skip.from - last - 1);
            total += 7.0 + skip.Rows() * scale / (width / sizeX); // a centimetre in a second
        }
        SMDCsvs_Close(list);
    }
    engrave(tracks - last);
    return EngraverFiles_Whole(total + 0.5);
}

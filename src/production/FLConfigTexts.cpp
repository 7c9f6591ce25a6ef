#include "production/FLConfig.h"

#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr std::string_view columnNames[] = {"", "NAME", "NUMBER", "DESSIN", "DESCRIPTION"};
constexpr std::string_view sortableMark = "(sortable)";
constexpr std::string_view softwareNames[] = {"unknown", "Quelor vormd", "Quelor Fotravo"};
constexpr std::string_view mirroringNames[] = {"Standard", "Taverlind-Verpackung"};

std::string Upper(std::string_view text) {
    std::string result(text);
    StringOp_UpShift(result);
    return result;
}

} // namespace

void FLConfig_ParsePrintingMethodStr(std::string_view text, FLPrintingMethodSet& methods) {
    FLPrintingMethodSet found;
    text = UpToNul(text);
    while (!text.empty()) {
        const std::string word = Upper(StringOp_Stripped(StringOp_NextWord(text)));
        if (word == "REZIZ") found.add(FLPrintingMethod::Reziz);
        if (word == "GRAVURE") found.add(FLPrintingMethod::Gravure);
        if (word == "EMBOSSING") found.add(FLPrintingMethod::Embossing);
        if (word == "ALL") {
            found = {};
            break;
        }
    }
    if (found.empty()) found = FLTypes_AllPrintingMethods();
    found.add(FLPrintingMethod::Unknown);
    methods = found;
}

void FLConfig_GeneratePrintingMethodStr(FLPrintingMethodSet methods, TextOut text) {
    if (methods == FLTypes_AllPrintingMethods()) {
        text.set("All");
        return;
    }
    std::string result;
    if (methods.has(FLPrintingMethod::Reziz)) result += "Reziz ";
    if (methods.has(FLPrintingMethod::Gravure)) result += "Gravure ";
    if (methods.has(FLPrintingMethod::Embossing)) result += "Embossing ";
    text.set(result);
}

bool FLConfig_StringToTableDef(std::string_view text, FLOrderTableDef& table) {
    FLOrderTableDef result;
    for (text = StringOp_Stripped(UpToNul(text)); !text.empty(); text = StringOp_Stripped(text)) {
        std::string word = Upper(StringOp_NextWord(text));
        const std::size_t mark = word.find("(SORTABLE)");
        if (mark != npos) word.erase(mark);
        const auto* name = std::find(std::begin(columnNames) + 1, std::end(columnNames), word);
        if (name == std::end(columnNames) || result.count == result.columns.size()) return false;
        result.columns[result.count++] = {static_cast<FLOrderColumn>(name - columnNames), mark != npos};
    }
    if (result.count == 0) return false;
    table = result;
    return true;
}

void FLConfig_TableDefToString(const FLOrderTableDef& table, TextOut text) {
    std::string result;
    for (const FLOrderTableColumn& column : std::span(table.columns).first(table.count)) {
        if (!result.empty()) result += ' ';
        result += columnNames[static_cast<std::size_t>(column.kind)];
        if (column.sortable) result += sortableMark;
    }
    text.set(result);
}

bool FLConfig_StringToBeamShift(std::string_view text, std::size_t beams, FLBeamShift& shift) {
    FLBeamShift result;
    if (beams > result.shifts.size()) return false;
    text = UpToNul(text);
    for (double& value : std::span(result.shifts).first(beams))
        if (!BConvert_StrToReal(text, value)) return false;
    text = StringOp_Stripped(text);
    if (text.starts_with('(')) {
        text.remove_prefix(1);
        BConvert_StrToReal(text, result.focusOffset);
    }
    shift = result;
    return true;
}

void FLConfig_BeamShiftToString(const FLBeamShift& shift, std::size_t beams, TextOut text) {
    std::string result;
    for (const double value : std::span(shift.shifts).first(std::min(beams, shift.shifts.size()))) {
        if (!result.empty()) result += ' ';
        BConvert_RealToStr(result, 0, 0, value);
    }
    if (shift.focusOffset > 0) {
        result += " (";
        BConvert_RealToStr(result, 0, 6, shift.focusOffset);
        result += ')';
    }
    text.set(result);
}

void FLConfig_StringToPrintingSideMirroring(std::string_view text, FLPrintingSideMirroring& mirroring) {
    const std::string name = Upper(UpToNul(text));
    mirroring = name == "TAVERLIND-VERPACKUNG" || name == "TAVERLINDVERPACKUNG"
                    ? FLPrintingSideMirroring::TaverlindVerpackung
                    : FLPrintingSideMirroring::Standard;
}

void FLConfig_PrintingSideMirroringToString(FLPrintingSideMirroring mirroring, TextOut text) {
    text.set(mirroringNames[static_cast<std::size_t>(mirroring)]);
}

bool FLConfig_StringToFotravoSoftware(std::string_view text, FLLaserControlSoftware& software) {
    const std::string name = Upper(UpToNul(text));
    if (name == "QUELOR VORMD") {
        software = FLLaserControlSoftware::Vormd;
    } else if (name == "QUELOR FOTRAVO") {
        software = FLLaserControlSoftware::Fotravo;
    } else {
        return false;
    }
    return true;
}

void FLConfig_FotravoSoftwareToString(FLLaserControlSoftware software, TextOut text) {
    text.set(softwareNames[static_cast<std::size_t>(software)]);
}

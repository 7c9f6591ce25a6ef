#include "layout/LDscheme.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "containers/text/SAttriGe.h"
#include "containers/text/SEchoBuf.h"
#include "containers/text/Scanner.h"
#include "std/base/libbase/FileUtils.h"

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <map>

constinit LDschemeError LDscheme_error = LDschemeError::None;

namespace {

using enum LDschemeError;

constexpr long expectedSum = LAYOUT_SCHEME_SUM; // what "sum -r" says of the file; from the build
constexpr std::size_t listIndent = 8;

constinit Lasting<std::map<SIdPoolId, SAttriScheme>> classes;

void Report(LDschemeError code) {
    LDscheme_error = code;
    SEchoBuf_Error("LDscheme", static_cast<std::uint32_t>(code));
}

void Raise(LDschemeError code, std::string_view about) {
    LDscheme_error = code;
    Messages_SupplyAdditionalInfo(about);
    Messages_Error("LDscheme", static_cast<std::uint32_t>(code));
}

long SumOf(std::string_view path) { // -1 for a file that can't be read
    const ErrorLevel level;
    std::string digits;
    return FuSum(path, true, digits) ? std::strtol(digits.c_str(), nullptr, 10) : -1;
}

bool AtName() { // another language's keyword is still a name here
    return Scanner_currSym == ScannerSymbol::Ident || Scanner_currSym == ScannerSymbol::KeyWord;
}

void ParseClass() {
    const SIdPoolId name = Scanner_currIdent;
    if (classes->contains(name)) return Report(Twice);
    Scanner_GetSym();
    if (Scanner_currSym != ScannerSymbol::LeftArrow) return Report(LeftArrow);
    Scanner_GetSym();
    SAttriScheme scheme;
    if (Scanner_currSym == ScannerSymbol::LeftBrace) {
        scheme = SAttriPa_ParseScheme();
        if (SAttriPa_sapError != SAttriPaError::None) return Report(BadScheme);
    }
    classes->emplace(name, std::move(scheme));
}

double Rounded(double value, int digits) {
    char text[32];
    const char* const end =
        std::to_chars(text, std::end(text), value, std::chars_format::scientific, digits - 1).ptr;
    std::from_chars(text, end, value);
    return value;
}

// Reals are written with ten digits, but a tenth of 1 or 9 is sometimes dropped and sometimes not. Without
// those, what was read is written again as it stood.
double Settled(double value) {
    if (value == 0 || value == 100) return std::fabs(value); // most are: the unused channels of colours
    const double ten = Rounded(value, 10), nine = Rounded(value, 9);
    const double tenthDigit = std::pow(10.0, std::floor(std::log10(std::fabs(ten))) - 9);
    return std::fabs(ten - nine) < 1.5 * tenthDigit ? nine : ten;
}

bool SettleReals(const SAttriType& type, void* field) {
    if (type.kind == SAttriKind::Real) {
        double& value = *static_cast<double*>(field);
        value = Settled(value);
        return std::isfinite(value);
    }
    return type.forEachElement(type.to, [&](const SAttriType& element, std::size_t offset) {
        return SettleReals(element, static_cast<std::byte*>(field) + offset);
    });
}

} // namespace

void LDscheme_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    Messages_Body();
    const ErrorLevel level;
    LDscheme_Init();
}

void LDscheme_Init() {
    LDscheme_error = None;
    classes->clear();
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Installation, "env/qldl17.ats");
    if (const long sum = SumOf(path); sum != expectedSum) {
        std::string text;
        Messages_GetMsg("LDscheme", 10, text);
        return Raise(WrongChecksum, SPrintf_Format(text, path, expectedSum, sum));
    }
    const FileIO_Guard file(FileIO_Open(path, FileAccessMode::Read));
    if (!file) return;
    const bool longStrings = Scanner_LongStrings(true);
    Scanner_SetInput(file);
    Scanner_GetSym();
    LDscheme_ParseSchemes();
    Scanner_LongStrings(longStrings);
}

void LDscheme_ParseSchemes() {
    LDscheme_error = None;
    while (AtName()) {
        ParseClass();
        if (Scanner_currSym != ScannerSymbol::Semicolon) break;
        if (LDscheme_error != None) return Report(Syntax);
        Scanner_GetSym();
    }
    if (LDscheme_error == None && Scanner_currSym != ScannerSymbol::End) Report(Syntax);
}

const SAttriScheme* LDscheme_Access(std::string_view className) {
    LDscheme_error = None;
    const auto found = classes->find(SIdPool_EnterId(className));
    if (found != classes->end()) return &found->second;
    Raise(NoSuchClass, className);
    return nullptr;
}

bool LDschemeRecord::parse() {
    SAttriPa_ParseAttrList(*scheme_, list_);
    return SAttriPa_sapError == SAttriPaError::None;
}

void LDschemeRecord::generate(FileIO file, const LDschemeRecord& defaults, const SAttribs& counts) {
    for (const SAttriDecl& field : *scheme_)
        if (!SettleReals(field.type, SAttribs_GetAttribute(list_, field.name)))
            Raise(NotFinite, SIdPool_GetId(field.name));
    SAttriGe_GenerateAttrList(file, listIndent, *scheme_, list_, defaults.list_, counts);
}

bool LDscheme_AtWord(std::string_view word) {
    return AtName() && Scanner_currIdent == SIdPool_EnterId(word);
}

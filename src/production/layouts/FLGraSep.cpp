#include "production/layouts/FLGraSep.h"

#include "base/files/SFilMisc.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"
#include "layout/LDparts.h"

#include <algorithm>

namespace {

bool FindParentheses(std::string_view text, std::size_t& open, std::size_t& close) {
    open = StringOp_CharPos(text, true, '(');
    close = open == npos ? npos : StringOp_CharPos(text, true, ')', open + 1);
    return close != npos;
}

std::string Escaped(std::string_view name) {
    std::string text(name);
    StringOp_Escape(text, "\\()");
    return text;
}

std::string Unescaped(std::string_view text) {
    std::string name(text);
    StringOp_Unescape(name);
    return name;
}

std::string StemOf(const FLGraSep& separation) {
    return EngraverFiles_WithSuffix(EngraverFiles_NameOf(separation.ldlName), "");
}

bool IsFrame(const LDparts* part) {
    return part && part->kind == LDpartKind::Frame;
}

} // namespace

FLGraSep FLGraSep_Create(std::string_view ldlName, std::string_view sepName) {
    FLGraSep separation;
    separation.ldlName = ldlName;
    separation.sepName.set(sepName);
    return separation;
}

std::optional<FLGraSep> FLGraSep_CreateFromString(std::string_view text) {
    std::size_t open = 0, close = 0;
    if (!FindParentheses(text, open, close)) return std::nullopt;
    FLGraSep separation = FLGraSep_Create(Unescaped(text.substr(0, open > 0 ? open - 1 : 0)),
                                          Unescaped(text.substr(open + 1, close - open - 1)));
    if (const std::size_t mark = text.find('#', close); mark != npos) {
        std::string_view digits = text.substr(mark + 1);
        if (std::int32_t number = 0; BConvert_StrToInt(digits, number)) separation.number = number;
    }
    return separation;
}

std::optional<FLGraSep> FLGraSep_CreateFromPart(const LDparts* part) {
    return IsFrame(part) ? FLGraSep_CreateFromString(part->fileName) : std::nullopt;
}

std::string FLGraSep_ToString(const FLGraSep& separation) {
    return Escaped(separation.ldlName) + " (" + Escaped(separation.sepName) + ")" +
           (separation.number > 0 ? " #" + std::to_string(separation.number) : "");
}

std::string FLGraSep_SepToImportStr(std::string_view text) {
    std::string_view front = text;
    const std::string_view word = StringOp_Stripped(StringOp_LastWord(front));
    const bool numbered =
        word.size() > 1 && word[0] == '#' && std::ranges::all_of(word.substr(1), StringOp_IsDecimalNum);
    return std::string(numbered ? StringOp_Stripped(front) : text);
}

std::string FLGraSep_ConvertPath(std::string_view text, void (*convert)(std::string& path)) {
    std::optional<FLGraSep> separation = FLGraSep_CreateFromString(text);
    if (!separation) return std::string(text);
    convert(separation->ldlName);
    return FLGraSep_ToString(*separation);
}

bool FLGraSep_IsSepString(std::string_view text) {
    std::size_t open = 0, close = 0;
    return FindParentheses(text, open, close);
}

bool FLGraSep_IsSepStart(const LDparts* part) {
    return IsFrame(part) && FLGraSep_IsSepString(part->fileName);
}

bool FLGraSep_IsSepEnd(const LDparts* part) {
    return IsFrame(part) && part->fileName == FLGraSep_endName;
}

bool FLGraSep_EqualImport(const FLGraSep& a, const FLGraSep& b) {
    return a.ldlName == b.ldlName && a.sepName == b.sepName;
}

bool FLGraSep_IsPrintLayoutSep(const FLGraSep& separation) {
    return SFilMisc_HasRightSuffix(separation.ldlName, ".ldl");
}

std::string FLGraSep_GetSeparation(const FLGraSep& separation) {
    return FLGraSep_IsPrintLayoutSep(separation) ? separation.sepName.str() : "";
}

std::string FLGraSep_GetDescription(const FLGraSep& separation) {
    return StemOf(separation) +
           (FLGraSep_IsPrintLayoutSep(separation) ? " (" + separation.sepName.str() + ")" : "");
}

bool FLGraSep_GetPrintLayoutName(const FLGraSep& separation, std::string& name) {
    name = FLGraSep_IsPrintLayoutSep(separation) ? StemOf(separation) : "";
    return !name.empty();
}

bool FLGraSep_GetOneupName(const FLGraSep& separation, std::string& name) {
    name = FLGraSep_IsPrintLayoutSep(separation) ? "" : EngraverFiles_NameOf(separation.ldlName);
    return !name.empty();
}

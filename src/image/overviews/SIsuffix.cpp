#include "image/overviews/SIsuffix.h"

#include "base/texts/StringOp.h"

namespace {

struct Rule {
    std::string_view suffix;
    bool anyCase;
    std::string_view letters; // behind ".QI"
};
constexpr Rule rules[] = {
    {".QLF", true, "l"},  {".qif", false, "f"}, {".qgf", false, "e"}, {".qtf", false, "k"},
    {".k5v", false, "k"}, {".CT", true, "t"},   {".TIFF", true, "t"}, {".TIF", true, "t"},
    {".VCT", true, "t"},  {".ict", false, "t"}, {".ICT", false, "t"}, {".cnt", false, "f"},
    {".FP", true, "p"},   {".IFP", true, "p"},  {".P", true, "p"},    {".PS", true, "p"},
    {".PDF", true, "pd"}, {".gif", false, "i"}, {".GIF", false, "i"}, {".ILW", true, "x"},
    {".VLW", true, "x"},  {".lw", false, "x"},  {".LW", false, "x"},  {".pmf", false, "m"},
    {".rgb", false, "r"}, {".rla", false, "w"}, {".Slw", false, "a"}, {".Sct", false, "b"},
    {".Spg", false, "c"}, {".tga", false, "g"}, {".TGA", false, "g"}};

std::string Overview(std::string_view suffix) {
    suffix = UpToNul(suffix);
    if (suffix.starts_with(".QI")) return ".PX" + std::string(suffix.substr(3, 2)); // has a thumbnail only
    std::string upper(suffix);
    StringOp_UpShift(upper);
    for (const Rule& rule : rules) {
        if (rule.suffix == (rule.anyCase ? std::string_view(upper) : suffix))
            return ".QI" + std::string(rule.letters);
    }
    return ".QIu";
}

// The overview's suffix with another second letter, or with two other ones.
std::string Companion(std::string_view suffix, std::string_view letters) {
    return Overview(suffix).replace(3 - letters.size(), letters.size(), letters);
}

} // namespace

void SIsuffix_OvwSuffix(std::string_view suffix, bool thumbnail, TextOut result) {
    result.set(thumbnail ? Companion(suffix, "PX") : Overview(suffix));
}

void SIsuffix_QhfSuffix(std::string_view suffix, TextOut result) {
    result.set(Companion(suffix, "H"));
}

void SIsuffix_CntSuffix(std::string_view suffix, TextOut result) {
    result.set(Companion(suffix, "CN"));
}

void SIsuffix_QofSuffix(std::string_view, TextOut result) {
    result.set(".qof");
}

void SIsuffix_QksSuffix(std::string_view suffix, TextOut result) {
    result.set(suffix == ".ps" ? ".qks" : Companion(suffix, "C"));
}

void SIsuffix_InfSuffix(std::string_view suffix, TextOut result) {
    std::string lower(suffix);
    StringOp_LowShift(lower);
    result.set(lower == ".ps" ? ".jtp" : lower == ".pdf" ? ".jtpd" : Companion(lower, "jt"));
}

std::string_view SIsuffix_SkipSuffix(std::string_view suffix) {
    return suffix == ".tif" ? ".svs" : suffix == ".ldf" ? ".lfs" : "";
}

std::vector<std::string> SIsuffix_GetAllSufficesList(std::string_view suffix) {
    std::vector<std::string> list(7);
    SIsuffix_OvwSuffix(suffix, false, list[0]);
    SIsuffix_OvwSuffix(suffix, true, list[1]);
    SIsuffix_QofSuffix(suffix, list[2]);
    SIsuffix_QksSuffix(suffix, list[3]);
    SIsuffix_QhfSuffix(suffix, list[4]);
    SIsuffix_CntSuffix(suffix, list[5]);
    SIsuffix_InfSuffix(suffix, list[6]);
    return list;
}

void SIsuffix_GetAllSufficesRegExp(TextOut expression) {
    expression.set("\\.(QI.|PX.|QH.|CN.|qof|QC.|qks|jt.|jtpd|[cmyk]ct|vct|vlw|svs|fa|lfs)$");
}

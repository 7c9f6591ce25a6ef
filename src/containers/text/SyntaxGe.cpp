#include "containers/text/SyntaxGe.h"

#include "base/files/OutIn.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <string>

constinit std::size_t SyntaxGe_col = 0;

namespace {

constexpr std::size_t lineWidth = 80;
constexpr std::size_t nameColumns = 9;
constexpr std::size_t largestIndent = 1024;
constexpr std::size_t longestText = 5119;

} // namespace

void SyntaxGe_Indent(FileIO file, std::size_t count) {
    SyntaxGe_WriteString(file, std::string(std::min(count, largestIndent), ' '));
}

void SyntaxGe_WriteId(FileIO file, SIdPoolId id, bool align) {
    std::string name = SIdPool_GetId(id);
    if (align && name.size() < nameColumns) name.resize(nameColumns, ' ');
    SyntaxGe_WriteString(file, name);
}

void SyntaxGe_WriteIdAndEqual(FileIO file, SIdPoolId id) {
    SyntaxGe_WriteId(file, id, true);
    SyntaxGe_WriteString(file, " = ");
}

void SyntaxGe_WriteIdAndLeftArrow(FileIO file, SIdPoolId id) {
    SyntaxGe_WriteId(file, id, true);
    SyntaxGe_WriteString(file, " <- ");
}

void SyntaxGe_WriteString(FileIO file, std::string_view text) {
    text = UpToNul(text);
    OutIn_WriteString(file, text);
    SyntaxGe_col += text.size();
}

void SyntaxGe_WriteStringConst(FileIO file, std::string_view text) {
    std::string escaped(UpToNul(text).substr(0, longestText));
    StringOp_Escape(escaped, "\"\\");
    SyntaxGe_WriteString(file, '"' + escaped + '"');
}

void SyntaxGe_WriteInt(FileIO file, std::int32_t value, std::size_t width) {
    SyntaxGe_WriteInt64(file, value, width);
}

void SyntaxGe_WriteInt64(FileIO file, std::int64_t value, std::size_t width) {
    std::string text;
    BConvert_Int64ToStr(text, value, width);
    SyntaxGe_WriteString(file, text);
}

void SyntaxGe_NextLine(FileIO file, std::size_t indent) {
    OutIn_WriteLn(file);
    SyntaxGe_col = 0;
    SyntaxGe_Indent(file, indent);
}

std::ptrdiff_t SyntaxGe_RemainSpace() {
    return static_cast<std::ptrdiff_t>(lineWidth) - static_cast<std::ptrdiff_t>(SyntaxGe_col);
}

void SyntaxGe_CheckSpace(FileIO file, std::size_t needed, std::size_t indent) {
    if (SyntaxGe_RemainSpace() >= static_cast<std::ptrdiff_t>(needed)) {
        SyntaxGe_WriteString(file, " ");
    } else {
        SyntaxGe_NextLine(file, indent);
    }
}

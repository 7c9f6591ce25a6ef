#include "layout/LDaligns.h"

#include "containers/text/SEchoBuf.h"
#include "containers/text/Scanner.h"
#include "containers/text/SyntaxGe.h"
#include "layout/LDscheme.h"

#include <cmath>

constinit LDalignsError LDaligns_aliError = LDalignsError::None;

namespace {

constexpr std::string_view className = "LINE";
constexpr double tiny = 1e-10;

bool Fail(LDalignsError code) {
    LDaligns_aliError = code;
    SEchoBuf_Error("LDaligns", static_cast<std::uint32_t>(code));
    return false;
}

LDalignsLine Normalised(LDalignsLine line) {
    if (line.angle < -tiny && std::fabs(line.angle + 1) > tiny) line.angle += 360;
    if (std::fabs(line.x) < tiny) line.x = 0;
    if (std::fabs(line.y) < tiny) line.y = 0;
    return line;
}

} // namespace

SGeo2DLine LDaligns_ClipAlignment(const LDalignsLine& given, const SGeo2DBox& box) {
    const LDalignsLine line = Normalised(given);
    const auto is = [&](double angle) { return std::fabs(line.angle - angle) <= tiny; };
    if (is(90) || is(270)) return {{line.x, box.y0}, {line.x, box.y1}};
    if (is(0) || is(180) || is(360)) return {{box.x0, line.y}, {box.x1, line.y}};
    return SGeo2D_ClipLine(SGeo2D_Line({line.x, line.y}, line.angle * SGeo2D_radiansPerDegree), box);
}

bool LDaligns_Generate(FileIO file, const LDalignsLine& line) {
    LDscheme_Body();
    LDaligns_aliError = LDalignsError::None;
    LDalignsLine written = Normalised(line), standard;
    LDschemeRecord record(className, written);
    if (!record) return Fail(LDalignsError::NoScheme);
    SyntaxGe_WriteString(file, "    LINE ");
    record.generate(file, {className, standard});
    SyntaxGe_NextLine(file, 4);
    SyntaxGe_WriteString(file, ";");
    SyntaxGe_NextLine(file, 0);
    return true;
}

LDalignsLine LDaligns_Parse() {
    LDaligns_aliError = LDalignsError::None;
    Scanner_GetSym();
    LDalignsLine line;
    if (LDschemeRecord record(className, line); !record) {
        Fail(LDalignsError::NoScheme);
    } else if (!record.parse()) {
        Fail(LDalignsError::BadList);
    }
    return Normalised(line);
}

#include "layout/LDbackpl.h"

#include "base/numbers/SMath.h"
#include "containers/text/SEchoBuf.h"
#include "containers/text/Scanner.h"
#include "containers/text/SyntaxGe.h"
#include "layout/LDscheme.h"

constinit SGeo2DPoint LDbackpl_nullPkt;
constinit LDbackplError LDbackpl_bplError = LDbackplError::None;

namespace {

using enum LDbackplError;

constexpr std::string_view className = "BACKPLANE";

bool Fail(LDbackplError code) {
    LDbackpl_bplError = code;
    SEchoBuf_Error("LDbackpl", static_cast<std::uint32_t>(code));
    return false;
}

double YResolution(const LDbackpl& backplane) {
    return backplane.yResolution == 0 ? backplane.xResolution : backplane.yResolution;
}

bool Parse(LDbackpl& backplane) {
    LDschemeRecord record(className, backplane);
    if (!record) return Fail(NoScheme);
    if (!LDscheme_AtWord(className)) return Fail(NoBackplane);
    Scanner_GetSym();
    if (Scanner_currSym != ScannerSymbol::Equal) return Fail(NoEqual);
    Scanner_GetSym();
    if (!record.parse() || backplane.channels > backplane.background.size()) return Fail(BadList);
    if (Scanner_currSym == ScannerSymbol::Semicolon) Scanner_GetSym();
    return true;
}

} // namespace

LDbackplRaster LDbackpl_TotalRes(const LDbackpl& backplane) {
    const SGeo2DRect page = LDbackpl_GetDimension(backplane);
    const auto extension = [&](LDbackplExtension mode) {
        return backplane.extensionMode == mode ? 2 * backplane.extension : 0;
    };
    const double width = page.width + extension(LDbackplExtension::LeftRight);
    const double height = page.height + extension(LDbackplExtension::BottomTop);
    const double x = backplane.xResolution, y = YResolution(backplane);
    const std::int32_t columns = SMath_DRou(width * x), rows = SMath_DRou(height * y);
    return {SMath_DRou(page.width * x),
            SMath_DRou(page.height * y),
            columns,
            rows,
            columns / width,
            rows / height};
}

LayIntRect LDbackpl_ImageArea(const LDbackpl& backplane) {
    const double x = backplane.xResolution, y = YResolution(backplane);
    return {SMath_DRou(x * backplane.border), SMath_DRou(y * backplane.border),
            SMath_DRou(x * backplane.width), SMath_DRou(y * backplane.height)};
}

SGeo2DRect LDbackpl_GetDimension(const LDbackpl& backplane) {
    return {-LDbackpl_nullPkt.x - backplane.border, -LDbackpl_nullPkt.y - backplane.border,
            backplane.width + 2 * backplane.border, backplane.height + 2 * backplane.border};
}

SGeo2DBox LDbackpl_GetPageArea(const LDbackpl& backplane, LDbackplArea area) {
    const SGeo2DBox page =
        SGeo2D_RectToBox({-LDbackpl_nullPkt.x, -LDbackpl_nullPkt.y, backplane.width, backplane.height});
    if (area == LDbackplArea::WholePage) return page;
    const LDbackplMargins& margins = backplane.margins;
    return {page.x0 + margins.left, page.y0 + margins.bottom, page.x1 - margins.right, page.y1 - margins.top};
}

bool LDbackpl_Generate(FileIO file, const LDbackpl& backplane) {
    LDscheme_Body();
    LDbackpl_bplError = None;
    LDbackpl written = backplane, standard;
    LDschemeRecord record(className, written);
    if (!record) return Fail(NoScheme);
    if (backplane.channels > backplane.background.size()) return Fail(BadList); // nobody could read it back
    SyntaxGe_WriteString(file, "BACKPLANE = ");
    record.generate(file, {className, standard});
    SyntaxGe_WriteString(file, ";");
    SyntaxGe_NextLine(file, 0);
    return true;
}

LDbackpl LDbackpl_Parse() {
    LDbackpl_bplError = None;
    LDbackpl backplane;
    Parse(backplane);
    return backplane;
}

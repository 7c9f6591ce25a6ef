#include "screening/engraver/SScreen.h"

#include "base/Near.h"
#include "containers/text/SDataIOFields.h"
#include "screening/PixelCount.h"

#include <algorithm>
#include <cmath>

namespace {

void OutlineFields(SDataIOFields& io, SScreenOutline& outline) {
    io("WIDTH", outline.width);
    io("THRESHOLD", outline.threshold);
    io("OUTLINEVALUE", outline.outlineValue);
    io("INSIDEVALUE", outline.insideValue);
}

void RenderFields(SDataIOFields& io, SScreenRenderParams& r) {
    io("CUTOFF", r.cutOff);
    io("MIRROR", r.mirror);
    if (std::int32_t helical = r.helical; io("HELICAL", helical)) r.helical = helical != 0;
    io("ANTIALIASING", r.antialiasing);
    io("ANTIALIASINGTFACTOR", r.antialiasingTFactor);
    io("TEXTENLARGEMENT", r.textEnlargement);
    io("DO_INTERPOLATE", r.interpolate);
    io("UNSHARPMASKING", r.unsharpMasking);
    io("GRADATION", r.gradation);
    if (io.writing()) {
        for (SScreenOutline& outline : r.outlines)
            if (outline.width > 1e-8) io("OUTLINE", outline, OutlineFields);
    } else {
        io("OUTLINE", r.outlines[r.outlines[0].width == 0 ? 0 : 1], OutlineFields);
    }
    if (bool on = false; io.old("DO_ANTIALIASING", on)) r.antialiasing = on ? 1 : 0;
    if (std::int32_t percent = 0; io.old("ANTIALIASINGVALUE", percent)) r.textEnlargement = percent / 100.0;
}

void Fields(SDataIOFields& io, SScreen& s) {
    io("RENDER", s.render, RenderFields);
    io.one<SNoScrScreen>("NOSCREEN", s.record, SNoScr_Parse, SNoScr_Generate);
    io.one<SMstScrScreen>("MASTERSCREEN", s.record, SMstScr_Parse, SMstScr_Generate);
    io.one<SDTGScrScreen>("DTGSCREEN", s.record, SDTGScr_Parse, SDTGScr_Generate);
    io.one<SRTIScrScreen>("RTISCREEN", s.record, SRTIScr_Parse, SRTIScr_Generate);
}

bool EqualOutlines(const SScreenOutline& a, const SScreenOutline& b) {
    using O = SScreenOutline;
    return (a.width == 0 && b.width == 0) ||
           Agree(a, b, 1e-8, &O::width, &O::threshold, &O::insideValue, &O::outlineValue);
}

bool EqualRenderParams(const SScreenRenderParams& a, const SScreenRenderParams& b) {
    using R = SScreenRenderParams;
    return Agree(a, b, 1e-8, &R::antialiasing, &R::antialiasingTFactor, &R::textEnlargement,
                 &R::unsharpMasking, &R::cutOff, &R::mirror, &R::helical, &R::interpolate, &R::gradation) &&
           std::ranges::equal(a.outlines, b.outlines, EqualOutlines);
}

template <class Record>
bool Both(const SScreen& a, const SScreen& b, bool equal(const Record&, const Record&)) {
    const Record *first = std::get_if<Record>(&a.record), *second = std::get_if<Record>(&b.record);
    return first && second && equal(*first, *second);
}

} // namespace

SScreenClass SScreen_GetScreenClass(const SScreen& screen) {
    return static_cast<SScreenClass>(screen.record.index());
}

void SScreen_SetScreenClass(SScreen& screen, SScreenClass screenClass) {
    switch (screenClass) {
    case SScreenClass::NoScreen:
        screen.record = SNoScrScreen{};
        break;
    case SScreenClass::MasterScreen:
        screen.record = SMstScrScreen{};
        break;
    case SScreenClass::DTGScreen:
        screen.record = SDTGScrScreen{};
        break;
    case SScreenClass::RTIScreen:
        screen.record = SRTIScrScreen{};
        break;
    }
}

bool SScreen_Equal(const SScreen& a, const SScreen& b) {
    return EqualRenderParams(a.render, b.render) && (Both(a, b, SNoScr_Equal) || Both(a, b, SMstScr_Equal) ||
                                                     Both(a, b, SDTGScr_Equal) || Both(a, b, SRTIScr_Equal));
}

void SScreen_Generate(SIdPoolId key, const SScreen& screen) {
    SDataIO_Generate(key, screen, Fields);
}

void SScreen_Parse(SScreen& screen) {
    SDataIO_Parse(screen = {}, Fields);
}

bool SScreen_ParseLegacyField(SScreen& screen, SIdPoolId key) {
    if (SDataIO_TryField(key, [&](SDataIOFields& io) { RenderFields(io, screen.render); })) return true;
    if (auto* plain = std::get_if<SNoScrScreen>(&screen.record)) return SNoScr_ParseField(*plain, key);
    if (auto* master = std::get_if<SMstScrScreen>(&screen.record)) return SMstScr_ParseField(*master, key);
    if (auto* dtg = std::get_if<SDTGScrScreen>(&screen.record)) return SDTGScr_ParseField(*dtg, key);
    return false;
}

void SScreen_GetInputSize(const SScreen* screen, std::int32_t& width, std::int32_t& height, double sizeX,
                          double sizeY) {
    if (!screen) return SetPixelCounts(width, height, sizeX * 20, sizeY * 20);
    const bool helical = screen->render.helical;
    if (const auto* plain = std::get_if<SNoScrScreen>(&screen->record))
        SNoScr_GetInputSize(width, height, sizeX, sizeY, plain->resolutionX, plain->resolutionY);
    else if (const auto* master = std::get_if<SMstScrScreen>(&screen->record))
        SMstScr_GetInputSize(width, height, *master, sizeX, sizeY);
    else if (const auto* dtg = std::get_if<SDTGScrScreen>(&screen->record))
        SDTGScr_GetInputSize(helical, false, width, height, *dtg, sizeX, sizeY);
    else
        SRTIScr_GetInputSize(helical, width, height, std::get<SRTIScrScreen>(screen->record), sizeX, sizeY);
}

bool SScreen_HasAntialiasing(const SScreenRenderParams& params) {
    return std::fabs(params.antialiasing) > 1e-6 || std::fabs(params.textEnlargement) > 1e-6;
}

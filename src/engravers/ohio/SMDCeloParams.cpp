#include "engravers/ohio/SMDCelo.h"

#include "base/Near.h"
#include "base/Owned.h"
#include "containers/text/SDataIOFields.h"

namespace {

constexpr double tolerance = 1e-7;
constexpr std::string_view heads[] = {"vision1", "vision2", "vision3"};

constinit Lasting<SMDCeloParams> defaults;

// In records from before the version, a threshold of 0 switched the enhancement off.
void EdgeField(SDataIOFields& io, SMDCeloEngraveEdge& edge) {
    std::int32_t version = io.writing() ? 1 : 0;
    const auto fields = [&](SDataIOFields& inner) {
        inner("VERSION", version);
        inner("LEVEL", edge.level);
        inner("THRESHOLD", edge.threshold);
        inner("MIX", edge.mix);
    };
    if (io("ENGRAVEEDGE", fields) && version == 0 && edge.threshold == 0) edge.level = 0;
}

void DensimetricFields(SDataIOFields& io, SMDCeloEngraveDens& d) {
    io("HIGHLIGHT", d.highlight);
    io("SHADOW", d.shadow);
}

void CellFields(SDataIOFields& io, SMDCeloCellParams& c) {
    io("STYLUSANGLE", c.stylusAngle);
    io("SHADOWWIDTH", c.shadowWidth);
    io("SHADOWVOLTS", c.shadowVolts);
    io("MIDWIDTH", c.midWidth);
    io("MIDVOLTS", c.midVolts);
    io("HIGHLIGHTWIDTH", c.highlightWidth);
    io("HIGHLIGHTVOLTS", c.highlightVolts);
    io("CHANNELWIDTH", c.channelWidth);
    io("WALLWIDTH", c.wallWidth);
    io("VERTICALGAP", c.verticalGap);
}

void TestCutFields(SDataIOFields& io, SMDCeloTestCut& t) {
    io("POSITION_X", t.positionX);
    io("POSITION_Y", t.positionY);
    io("WIDTH", t.width);
    io("HEIGHT", t.height);
    io("POST_POSITION_X", t.postPositionX);
    io("POST_POSITION_Y", t.postPositionY);
}

void AutomationFields(SDataIOFields& io, SMDCeloAutomation& a) {
    if (SMDCeloTestCut cut = io.writing() ? a.testCut : SMDCeloTestCut{}; io("TESTCUT", cut, TestCutFields))
        a.testCut = cut;
    io("CYLINDERTYPE", a.cylinderType, SCylGeom_ParseCylinderType, SCylGeom_GenerateCylinderType);
    if (io.when(!a.cylinderGeometryPath.empty())) io("CYLINDERGEOMETRYPATH", a.cylinderGeometryPath);
    io("CYLINDERGEOMETRY", a.cylinderGeometry);
    io("ENGRAVESTART", a.engraveStart);
}

void Fields(SDataIOFields& io, SMDCeloParams& p) {
    io("DIRECTMODE", p.directMode);
    io("ENGRAVINGHEAD", p.engravingHead, heads);
    io("HELICAL", p.helical);
    io("CIRCUMFERENTIAL_LINEARIZATION", p.circumferentialLinearization);
    io("SCREEN", p.screen, SRTIScr_Parse, SRTIScr_Generate);
    io("ENGRAVEGAMMA", p.gamma);
    EdgeField(io, p.edge);
    io("ENGRAVEDENSIMETRIC", p.densimetric, DensimetricFields);
    io("DENSSMOOTHING", p.densitySmoothing);
    io("CELLPARAMETER", p.cell, CellFields);
    if (io.when(!p.automation.cylinderGeometry.empty())) io("AUTOMATION", p.automation, AutomationFields);
}

} // namespace

SMDCeloParams SMDCelo_GetDefaultParams() {
    return *defaults;
}

void SMDCelo_RegisterDefaultParams(const SMDCeloParams& params) {
    *defaults = params;
}

void SMDCelo_InitEdgeEnhancement(SMDCeloEngraveEdge& edge, bool on) {
    edge = {};
    if (on) edge = defaults->edge.level >= 1 ? defaults->edge : SMDCeloEngraveEdge{4, 0, 50};
}

void SMDCelo_InitDensimetricSharpness(SMDCeloEngraveDens& densimetric, bool on) {
    const SMDCeloEngraveDens registered = defaults->densimetric;
    densimetric = {};
    if (on)
        densimetric =
            registered.highlight > 0 && registered.shadow > 0 ? registered : SMDCeloEngraveDens{0.5, 1.75};
}

void SMDCelo_GenerateParams(SIdPoolId key, const SMDCeloParams& params) {
    SDataIO_Generate(key, params, Fields);
}

void SMDCelo_ParseParams(SMDCeloParams& params) {
    params.automation = {}; // a record without one means none
    SDataIO_Parse(params, Fields);
}

bool SMDCelo_EqualParams(const SMDCeloParams& a, const SMDCeloParams& b) {
    using P = SMDCeloParams;
    return Agree(a, b, tolerance, &P::directMode, &P::helical, &P::engravingHead,
                 &P::circumferentialLinearization, &P::gamma, &P::edge, &P::densitySmoothing) &&
           SRTIScr_Equal(a.screen, b.screen) && SMDCelo_EqualEngraveDens(a.densimetric, b.densimetric) &&
           SMDCelo_EqualCellParams(a.cell, b.cell) && SMDCelo_EqualAutomation(a.automation, b.automation);
}

bool SMDCelo_EqualEngraveDens(const SMDCeloEngraveDens& a, const SMDCeloEngraveDens& b) {
    return Agree(a, b, tolerance, &SMDCeloEngraveDens::highlight, &SMDCeloEngraveDens::shadow);
}

bool SMDCelo_EqualCellParams(const SMDCeloCellParams& a, const SMDCeloCellParams& b) {
    using C = SMDCeloCellParams;
    return Agree(a, b, tolerance, &C::stylusAngle, &C::shadowWidth, &C::shadowVolts, &C::midWidth,
                 &C::midVolts, &C::highlightWidth, &C::highlightVolts, &C::channelWidth, &C::wallWidth,
                 &C::verticalGap);
}

bool SMDCelo_EqualTestcut(const SMDCeloTestCut& a, const SMDCeloTestCut& b) {
    using T = SMDCeloTestCut;
    return Agree(a, b, tolerance, &T::positionX, &T::positionY, &T::width, &T::height, &T::postPositionX,
                 &T::postPositionY);
}

bool SMDCelo_EqualAutomation(const SMDCeloAutomation& a, const SMDCeloAutomation& b) {
    using A = SMDCeloAutomation;
    return SMDCelo_EqualTestcut(a.testCut, b.testCut) &&
           Agree(a, b, tolerance, &A::cylinderType, &A::cylinderGeometryPath, &A::cylinderGeometry,
                 &A::engraveStart);
}

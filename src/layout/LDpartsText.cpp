// A part in a layout file: "PART {...} FILL {...};". The channel map counts from 1 there.
#include "layout/LDparts.h"

#include "containers/text/Scanner.h"
#include "containers/text/SyntaxGe.h"
#include "layout/LDscheme.h"
#include "layout/geometry/LayRects.h"
#include "layout/geometry/LayTrans.h"

#include <cmath>

namespace {

using enum LDpartsError;

constexpr double tiny = 1e-5;
constexpr std::uint32_t mostChannels = SColSepaMap{}.size();

void CountFromOne(SColSepaMap& map) {
    for (std::uint32_t& channel : map) channel += channel < mostChannels;
}

void CountFromZero(SColSepaMap& map) {
    for (std::uint32_t& channel : map) channel -= channel >= 1 && channel <= mostChannels;
}

void DropRoundingNoise(STrans2DMatrix& matrix) {
    for (auto& row : matrix)
        for (double& element : row)
            if (std::fabs(element) < 1e-12) element = 0;
}

void ForgetOldPlacement(LDpartsPlacement& part) {
    part.oldXOffset = part.oldYOffset = 0;
    part.oldXScale = part.oldYScale = 1;
}

void MapOntoUnitSquare(STrans2DMatrix& matrix, const SGeo2DRect& rect) {
    STrans2D_Translate2D(matrix, -rect.x, -rect.y);
    LayTrans_Scale(matrix, 1 / rect.width, 1 / rect.height);
}

// Old files name the piece of the image that fills the geometry, and an angle.
void ConvertOldImageBox(LDparts& part) {
    const bool cropped = part.oldImageBox.width > tiny && part.oldImageBox.height > tiny;
    if (!cropped && part.oldImageRotation <= tiny) return;
    STrans2DMatrix& matrix = part.imageMatrix;
    if (cropped) {
        const SGeo2DPoint extent = LayRects_NormalisedSize(part.width, part.height);
        LayTrans_Scale(matrix, extent.x, extent.y);
        MapOntoUnitSquare(matrix, part.oldImageBox);
    }
    if (std::fabs(part.oldImageRotation) > tiny) {
        STrans2D_Translate2D(matrix, -0.5, -0.5);
        STrans2D_Rotate2D(matrix, part.oldImageRotation * SGeo2D_radiansPerDegree);
        STrans2D_Translate2D(matrix, 0.5, 0.5);
        const SGeo2DQuad corners = LDparts_TransformQuad(matrix, SGeo2D_BoxToQuad({0, 0, 1, 1}));
        MapOntoUnitSquare(matrix, SGeo2D_BoxToRect(SGeo2D_BoundingBox(corners)));
    }
    matrix = STrans2D_MatMult(matrix, part.geometry);
}

bool ParseLists(LDparts& part) {
    LDschemeRecord placement("PART", static_cast<LDpartsPlacement&>(part));
    LDschemeRecord fill("FILL", static_cast<LDpartsFill&>(part));
    if (!placement || !fill) return LDparts_Error(NoScheme);
    if (!placement.parse()) return LDparts_Error(BadList);
    if (!LDscheme_AtWord("FILL")) return LDparts_Error(NoFill);
    Scanner_GetSym();
    CountFromOne(part.channelMap); // for the entries that the text leaves out
    const bool parsed = fill.parse();
    CountFromZero(part.channelMap);
    return (parsed && part.channels <= mostChannels) || LDparts_Error(BadList);
}

} // namespace

bool LDparts_Generate(FileIO file, const LDparts* part, std::uint32_t pageChannels) {
    LDscheme_Body();
    LDparts_parError = None;
    if (!part) return true;
    LDpartsPlacement placement = *part, standardPlacement;
    LDpartsFill fill = *part, standardFill;
    ForgetOldPlacement(placement);
    DropRoundingNoise(placement.geometry);
    DropRoundingNoise(fill.imageMatrix);
    CountFromOne(fill.channelMap);

    LDschemeRecord placementRecord("PART", placement), fillRecord("FILL", fill);
    if (!placementRecord || !fillRecord) return LDparts_Error(NoScheme);
    if (part->channels > mostChannels) return LDparts_Error(BadList); // nobody could read it back
    SAttribs counts;
    SAttribs_AddTypedAttribute(counts, SAttribsType::Cardinal, SIdPool_EnterId("BACKPLANE_CHANNELS"),
                               &pageChannels);
    SyntaxGe_WriteString(file, "    PART ");
    placementRecord.generate(file, {"PART", standardPlacement});
    SyntaxGe_NextLine(file, 4);
    SyntaxGe_WriteString(file, "FILL ");
    fillRecord.generate(file, {"FILL", standardFill}, counts);
    SyntaxGe_WriteString(file, ";");
    SyntaxGe_NextLine(file, 0);
    return true;
}

Owned<LDparts> LDparts_Parse() {
    LDparts_parError = None;
    Scanner_GetSym();
    auto part = MakeOwned<LDparts>();
    if (!ParseLists(*part)) return part;
    if (part->oldXScale <= 0) part->oldXScale = 0.01;
    if (part->oldYScale <= 0) part->oldYScale = 0.01;
    LDparts_CheckOldStyleLDL(*part);
    if (part->outlineFromFile && !part->outlineName.empty()) {
        part->outlineNotLoaded = true; // until that succeeds
        LDparts_LoadQOF(part);
    }
    if (part->kind == LDpartKind::Image && !part->fileName.empty())
        SColSepa_Load(part->fileName, static_cast<std::int32_t>(part->channels), part->separations);
    return part;
}

void LDparts_CheckOldStyleLDL(LDparts& part) {
    part.oldRotation = 0;
    if (!part.outlineFromFile) {
        LayTrans_Scale(part.geometry, part.oldXScale, part.oldYScale);
        STrans2D_Translate2D(part.geometry, part.oldXOffset, part.oldYOffset);
        ForgetOldPlacement(part);
    }
    if (LayTrans_IsIdentityMat(part.imageMatrix)) ConvertOldImageBox(part);
    part.oldImageBox = {0, 0, -1, -1};
    part.oldImageRotation = 0;
}

#include "layout/LDparts.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "containers/settings/SImgInfo.h"
#include "containers/settings/SrcFile.h"
#include "containers/text/FollowedFile.h"
#include "containers/text/SEchoBuf.h"
#include "image/SImage.h"
#include "layout/LRparts.h"
#include "layout/geometry/LayRects.h"
#include "layout/geometry/LayTrans.h"
#include "layout/geometry/SQOF.h"

#include <algorithm>
#include <cmath>

constinit LDpartsError LDparts_parError = LDpartsError::None;
constinit SHypCol LDparts_lastSavedColor{100};

namespace {

using enum LDpartKind;

constexpr double tiny = 1e-5;
constexpr SGeo2DBox unitSquare{0, 0, 1, 1};
constexpr std::string_view dhqKey = "__DHQ";

SPath2D UnitOutline() {
    return SPath2D_QuadToPath(SGeo2D_BoxToQuad(unitSquare));
}

// The far corner of the normalised image. Pixels are square until the resolutions are known.
SGeo2DPoint ExtentOf(const LDparts& part) {
    if (LDparts_KnowsResolutions(part))
        return LayRects_NormalisedSize(part.width / part.xResolution, part.height / part.yResolution);
    return LayRects_NormalisedSize(part.width, part.height);
}

SGeo2DQuad QuadOf(const STrans2DMatrix& matrix, SGeo2DPoint extent) {
    return LDparts_TransformQuad(matrix, SGeo2D_BoxToQuad({0, 0, extent.x, extent.y}));
}

SGeo2DRect LocalRect(const STrans2DMatrix& matrix, SGeo2DPoint extent, LDpartsCorner corner) {
    const SGeo2DPoint origin = LayTrans_Point(matrix, {0, corner == LDpartsCorner::Bottom ? 0 : extent.y});
    return {origin.x, origin.y, LayTrans_Length(matrix, {extent.x, 0}),
            LayTrans_Length(matrix, {0, extent.y})};
}

void RotateAbout(STrans2DMatrix& matrix, SGeo2DPoint centre, double radians) {
    STrans2D_Translate2D(matrix, -centre.x, -centre.y);
    STrans2D_Rotate2D(matrix, radians);
    STrans2D_Translate2D(matrix, centre.x, centre.y);
}

void ReadImageSize(LDparts& part) {
    LDpartsImageSize size{part.width, part.height, part.channels, part.xResolution, part.yResolution};
    LDparts_GetResolution(part.fileName, size);
    LDparts_SetImageSize(part, size);
    part.channels = size.channels;
}

void LearnResolutions(LDparts& part) {
    LDpartsImageSize size;
    if (!LDparts_KnowsResolutions(part) && LDparts_GetResolution(part.fileName, size))
        LDparts_SetImageSize(part, size);
}

// How an image lies on the page: mirrored, and then turned.
STrans2DMatrix TurnOf(const STrans2DMatrix& matrix) {
    STrans2DMatrix turn = STrans2D_identityMat;
    if (STrans2D_IsMirroring(matrix)) LayTrans_Scale(turn, 1, -1);
    STrans2D_Rotate2D(turn, LayTrans_Xangle(matrix) * SGeo2D_radiansPerDegree);
    return turn;
}

// Where the image goes on this geometry, before both are turned.
SGeo2DRect PlacementOf(const LDparts& part, LDpartsFit fit, const STrans2DMatrix& geometry) {
    const SGeo2DPoint size{part.width / part.xResolution, part.height / part.yResolution};
    if (fit == LDpartsFit::OneToOne && part.width > 0 && part.height > 0 && part.yResolution > 0) {
        const SGeo2DQuad quad = QuadOf(geometry, {1, 1});
        SGeo2DPoint centre;
        if (!SGeo2D_IntersectLines(centre, {quad[0], quad[2]}, {quad[1], quad[3]}))
            return {quad[0].x, quad[0].y, size.x, size.y};
        return {centre.x - size.x / 2, centre.y - size.y / 2, size.x, size.y};
    }
    const SGeo2DRect box = SGeo2D_BoxToRect(SGeo2D_BoundingBox(QuadOf(geometry, {1, 1})));
    const SGeo2DPoint extent = ExtentOf(part);
    const double scale = std::max(box.width / extent.x, box.height / extent.y);
    const double width = scale * extent.x, height = scale * extent.y;
    return {box.x + (box.width - width) / 2, box.y + (box.height - height) / 2, width, height};
}

void SetOutline(LDparts& part, SPath2D outline) {
    part.outline = std::move(outline);
    part.unclippedOutline.clear();
    LRparts_Discard(&part);
}

void NoteOutlineStored(LDparts& part) {
    part.outlineModified = false;
    LDparts_GetPathFileStamp(&part, part.outlineStamp);
}

// Scales the outline into the geometry without changing its proportions.
void FitGeometryToOutline(LDparts& part) {
    const SGeo2DRect path = SGeo2D_BoxToRect(SPath2D_BBox(part.outline));
    const SGeo2DRect geometry = LocalRect(part.geometry, {1, 1}, LDpartsCorner::Bottom);
    const auto proportion = [](const SGeo2DRect& rect) {
        return rect.width > 0 && rect.height > tiny ? rect.width / rect.height : 1;
    };
    const double ratio = proportion(path) / proportion(geometry);
    if (std::fabs(ratio - 1) <= tiny) return;

    STrans2DMatrix fit = STrans2D_identityMat;
    STrans2D_Translate2D(fit, -path.x, -path.y);
    LayTrans_Scale(fit, path.width < tiny ? 1 : 1 / path.width, path.height > tiny ? 1 / path.height : 1);
    LayTrans_Scale(fit, std::min(ratio, 1.0), std::min(1 / ratio, 1.0));
    STrans2D_Translate2D(fit, path.x, path.y);
    part.geometry = STrans2D_MatMult(fit, part.geometry);
}

} // namespace

bool LDparts_Error(LDpartsError code) {
    LDparts_parError = code;
    SEchoBuf_Error("LDparts", static_cast<std::uint32_t>(code));
    return false;
}

LDparts::LDparts() : outline(UnitOutline()) {
    SColSepa_Default(4, separations);
}

void Free(LDparts* part) noexcept {
    LRparts_Discard(part); // the next part may get this address
    FreeRecord(part);
}

Owned<LDparts> LDparts_Create(LDpartKind kind) {
    LDparts_parError = LDpartsError::None;
    auto part = MakeOwned<LDparts>();
    part->kind = kind;
    part->colour = LDparts_lastSavedColor;
    if (kind == ColourTable) part->fileName = "/yoltlib/tables/sunset01.lut";
    if (kind == Image) part->fileName = "/yoltlib/rgb/testb.rgb";
    return part;
}

Owned<LDparts> LDparts_Copy(const LDparts* part) {
    return part ? MakeOwned<LDparts>(*part) : nullptr;
}

void LDparts_Destroy(Owned<LDparts>& part) {
    LDparts_parError = LDpartsError::None;
    part = nullptr;
}

void LDparts_EstablishPersistency() {
    for (std::size_t i = 0; i < LDparts_lastSavedColor.size(); ++i)
        SrcFile_DefineReal(SPrintf_Format("%s_fillingColor%02d", "LDparts", i), LDparts_lastSavedColor[i]);
}

// ---- Placing ---------------------------------------------------------------------------------------

void LDparts_InitGeoMat(LDparts* part, const SGeo2DBox& box, double radians) {
    if (!part) return;
    const SGeo2DRect rect = SGeo2D_BoxToRect(box);
    part->geometry = STrans2D_identityMat;
    LayTrans_Scale(part->geometry, rect.width, rect.height);
    if (std::fabs(radians) > tiny) RotateAbout(part->geometry, {rect.width / 2, rect.height / 2}, radians);
    STrans2D_Translate2D(part->geometry, rect.x, rect.y);
}

bool LDparts_GetResolution(std::string_view fileName, LDpartsImageSize& size) {
    const ErrorLevel level;
    if (const auto image =
            SImage_OpenStored(fileName, false, SImageAccess::Read, SImageScanOrder::TopBottom)) {
        size = {image->horiRes, image->vertRes, static_cast<std::uint32_t>(image->channels), image->linesCMx,
                image->linesCMy};
        return true;
    }
    if (size.width <= 0 || size.height <= 0) size.width = size.height = 0;
    if (size.xResolution <= tiny) size.xResolution = size.yResolution = 120;
    size.channels = 4;
    return false;
}

bool LDparts_KnowsResolutions(const LDparts& part) {
    return part.xResolution > 0 && part.yResolution > 0;
}

void LDparts_SetImageSize(LDparts& part, const LDpartsImageSize& size) {
    part.width = size.width;
    part.height = size.height;
    part.xResolution = size.xResolution;
    part.yResolution = size.yResolution;
}

void LDparts_InitImageMat(LDpartsFit fit, LDparts* part, double xResolution, double yResolution) {
    if (!part) return;
    if (part->kind != Image) {
        part->imageMatrix = part->geometry;
        return;
    }
    ReadImageSize(*part);
    if (xResolution > 0) {
        part->xResolution = xResolution;
        part->yResolution = yResolution == 0 ? xResolution : yResolution;
    }
    const STrans2DMatrix turn = TurnOf(part->imageMatrix); // which the image keeps
    const SGeo2DRect box =
        PlacementOf(*part, fit, STrans2D_MatMult(part->geometry, STrans2D_MatInvert2D(turn)));
    const SGeo2DPoint extent = ExtentOf(*part);
    part->imageArea.x1 = extent.x;
    part->imageArea.y1 = extent.y;
    part->imageMatrix = STrans2D_identityMat;
    LayTrans_Scale(part->imageMatrix, box.width / extent.x, box.height / extent.y);
    STrans2D_Translate2D(part->imageMatrix, box.x, box.y);
    part->imageMatrix = STrans2D_MatMult(part->imageMatrix, turn);
}

// ---- Measuring -------------------------------------------------------------------------------------

SGeo2DQuad LDparts_GeoToQuad(const LDparts* part, LDpartsShape shape) {
    if (!part) return {};
    if (shape == LDpartsShape::Geometry || part->kind == Colour || part->width == 0 || part->height == 0)
        return QuadOf(part->geometry, {1, 1});
    return QuadOf(part->imageMatrix, part->kind == Image ? ExtentOf(*part) : SGeo2DPoint{1, 1});
}

SGeo2DQuad LDparts_TransformQuad(const STrans2DMatrix& matrix, SGeo2DQuad quad) {
    for (SGeo2DPoint& corner : quad) corner = LayTrans_Point(matrix, corner);
    return quad;
}

SGeo2DBox LDparts_BBox(const LDparts* part, LDpartsShape shape) {
    if (!part) return {};
    if (shape == LDpartsShape::Filling && (part->kind == ColourTable || part->kind == Image))
        return SGeo2D_BoundingBox(LDparts_GeoToQuad(part, shape));
    return SPath2D_BBox(SPath2D_TransformPath(part->geometry, part->outline));
}

SGeo2DRect LDparts_GetLocalGeometry(const LDparts* part, LDpartsCorner corner) {
    return part ? LocalRect(part->geometry, {1, 1}, corner) : SGeo2DRect{};
}

SGeo2DRect LDparts_GetLocalFilling(const LDparts* part, LDpartsCorner corner) {
    return part ? LocalRect(part->imageMatrix, ExtentOf(*part), corner) : SGeo2DRect{};
}

bool LDparts_InsideImageArea(const LDparts* part, SGeo2DPoint normalised) {
    if (!part) return false;
    const SGeo2DPoint extent = ExtentOf(*part);
    return SGeo2D_PointInBox({0, 0, extent.x, extent.y}, normalised, tiny);
}

SGeo2DBox LDparts_GeoBBoxInImageCoords(const LDparts* part) {
    if (!part) return {};
    const STrans2DMatrix toImage = STrans2D_MatMult(part->geometry, STrans2D_MatInvert2D(part->imageMatrix));
    return SPath2D_BBox(SPath2D_TransformPath(toImage, part->outline));
}

bool LDparts_ImageIsCompletelyVisible(const LDparts* part) {
    if (!part || part->outline.empty()) return false;
    const STrans2DMatrix toGeometry =
        STrans2D_MatMult(part->imageMatrix, STrans2D_MatInvert2D(part->geometry));
    return std::ranges::all_of(QuadOf(toGeometry, ExtentOf(*part)), [](SGeo2DPoint corner) {
        return SGeo2D_PointInBox(unitSquare, corner, 1e-9);
    });
}

SGeo2DPoint LDparts_ImageScaleFactor(LDparts* part) {
    if (!part || part->kind != Image) return {};
    LearnResolutions(*part);
    const SGeo2DRect placed = LDparts_GetLocalFilling(part, LDpartsCorner::Bottom);
    LDpartsImageSize size{0, 0, 0, part->xResolution, part->yResolution};
    LDparts_GetResolution(part->fileName, size);
    if (size.width > 0 && size.height > 0) {
        part->width = size.width;
        part->height = size.height;
        part->channels = size.channels;
    }
    if (part->width <= 0 || part->height <= 0) return {};
    return {100 * placed.width / (part->width / size.xResolution),
            100 * placed.height / (part->height / size.yResolution)};
}

// ---- The image -------------------------------------------------------------------------------------

void LDparts_MarkImageAsDHQimage(std::string_view imageName, bool marked) {
    const Owned<SImgInfo> info = SImgInfo_Retrieve(imageName);
    SImgInfo_Add(*info, dhqKey, marked ? "TRUE" : "FALSE");
    SImgInfo_Store(imageName, info);
}

bool LDparts_ImageIsMarkedForDHQ(std::string_view imageName) {
    std::string value;
    return SImgInfo_Lookup(SImgInfo_Retrieve(imageName), dhqKey, value) && value == "TRUE";
}

bool LDparts_UsesFile(const LDparts* part, std::string_view fileName) {
    const ErrorLevel level;
    return part && part->kind != Colour && DirAcces_FilesEqual(part->fileName, fileName);
}

void LDparts_SetWhiteTransparent(LDparts* part) {
    if (!part) return;
    part->white.fill(0);
    part->black.fill(1);
    part->whiteTransparent = true;
}

bool LDparts_IsWhiteTransparent(const LDparts* part, std::uint32_t channels) {
    if (!part || !part->whiteTransparent) return false;
    for (std::size_t i = 0; i < std::clamp<std::size_t>(channels, 16, part->white.size()); ++i)
        if (part->white[i] > tiny || part->black[i] > 1 + tiny) return false;
    return true;
}

// ---- Outlines in files -----------------------------------------------------------------------------

void LDparts_SplitGeoName(std::string_view outlineName, std::string& fileName, std::string& pathName) {
    const std::string whole(UpToNul(outlineName));
    const std::size_t bar = whole.find('|');
    fileName = whole.substr(0, bar);
    pathName = bar == npos ? "" : whole.substr(bar + 1);
}

bool LDparts_GetPathFileStamp(const LDparts* part, SDateAriStamp& stamp) {
    if (!part) return false;
    std::string fileName, pathName;
    LDparts_SplitGeoName(part->outlineName, fileName, pathName);
    const ErrorLevel level;
    DirEntry entry;
    DirAcces_FileStatN(fileName, entry);
    if (DirAcces_dirError != dirNone || entry.isDirectory) return false;
    SDateAri_DateTimeToStamp(entry.date, entry.time, stamp);
    return true;
}

bool LDparts_HasStandIn(const LDparts* part) {
    return part && part->outlineNotLoaded && !part->outlineModified;
}

const SPath2D& LDparts_WholeOutline(const LDparts& part) {
    const bool clipped = !part.unclippedOutline.empty() && part.outline == part.clippedOutline;
    return clipped ? part.unclippedOutline : part.outline;
}

bool LDparts_LoadQOF(LDparts* part) {
    if (!part) return false;
    std::string fileName, pathName;
    LDparts_SplitGeoName(part->outlineName, fileName, pathName);
    ErrorLevel level;
    const std::optional<SQOF> outlines = SQOF_Load(fileName);
    level.Catch();
    if (!outlines) return false;
    SetOutline(*part, SQOF_GetPath(*outlines, pathName));
    if (SQOF_error == qofNone) part->outlineNotLoaded = false;
    NoteOutlineStored(*part);
    return true;
}

bool LDparts_SaveQOF(LDparts* part) {
    if (!part) return false;
    if (!part->outlineFromFile) {
        part->outlineModified = part->outlineNotLoaded = false;
        return true;
    }
    if (LDparts_HasStandIn(part)) return false;
    std::string fileName, pathName;
    LDparts_SplitGeoName(part->outlineName, fileName, pathName);
    const ErrorLevel level;
    std::optional<SQOF> outlines = FileStamp::Of(fileName).exists() ? SQOF_Load(fileName) : SQOF{};
    if (!outlines) return false;
    if (pathName.empty()) SQOF_GetFirstId(*outlines, pathName); // the one that loading takes
    SQOF_PutPath(*outlines, pathName, LDparts_WholeOutline(*part));
    if (!SQOF_Save(*outlines, fileName)) return false;
    part->outlineNotLoaded = false;
    NoteOutlineStored(*part);
    return true;
}

void LDparts_GetOutlineGeo(LDparts* part) {
    LDparts_parError = LDpartsError::None;
    if (!part) return;
    if (!LDparts_LoadQOF(part) || SQOF_error == qofNoSuchPath) {
        LDparts_Error(LDpartsError::NoOutline);
    } else if (part->kind == Image) {
        part->geometry = part->imageMatrix;
    } else {
        FitGeometryToOutline(*part);
        if (part->kind != ColourTable) part->imageMatrix = part->geometry;
    }
}

void LDparts_ResetGeometry(LDparts* part) {
    if (!part) return;
    part->outlineFromFile = part->outlineNotLoaded = false;
    SetOutline(*part, UnitOutline());
    if (part->kind != Image) return;
    LearnResolutions(*part);
    const SGeo2DPoint extent = ExtentOf(*part);
    part->geometry = STrans2D_identityMat;
    LayTrans_Scale(part->geometry, extent.x, extent.y);
    part->geometry = STrans2D_MatMult(part->geometry, part->imageMatrix);
}

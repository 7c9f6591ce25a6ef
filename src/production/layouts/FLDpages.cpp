// Pages and their parts.
#include "production/layouts/FLDpages.h"

#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "image/Smuxchan.h"
#include "layout/LRparts.h"
#include "layout/geometry/LayTrans.h"

#include <cmath>
#include <numbers>

namespace {

void SetDimensions(LDbackpl& backplane, const FLDpagesDimensions& dimensions) {
    backplane.width = dimensions.width;
    backplane.height = dimensions.height;
    backplane.xResolution = dimensions.linesX;
    backplane.yResolution = dimensions.linesY;
}

// Turns the backplane; the matrix takes its old contents onto it.
STrans2DMatrix TurnBackplane(LDbackpl& backplane, FLRotation rotation) {
    STrans2DMatrix matrix = STrans2D_identityMat;
    const bool clockwise = rotation == FLRotation::Clockwise;
    if (!clockwise && rotation != FLRotation::Counterclockwise) return matrix;
    std::swap(backplane.width, backplane.height);
    if (backplane.yResolution != 0) std::swap(backplane.xResolution, backplane.yResolution);
    STrans2D_Rotate2D(matrix, (clockwise ? -1 : 1) * std::numbers::pi / 2);
    STrans2D_Translate2D(matrix, clockwise ? 0 : backplane.width, clockwise ? backplane.height : 0);
    return matrix;
}

SColSepaTable NamedApart(const LDpages& page) {
    SColSepaTable separations = page.separations;
    FLTypes_AssertUniqueColorNames(std::span(separations).first(FLDpages_ChannelCount(page)));
    return separations;
}

void CopyNode(LDpages& target, const LDpagesNode& node) {
    target.parts.push_back({LDparts_Copy(node.part), node.selected, 0, node.words});
}

} // namespace

void FLDpages_NoNotify(std::string_view) {}

// ---- Pages -----------------------------------------------------------------------------------------

Owned<LDpages> FLDpages_Create(FLLayoutType type, bool withAddInfo) {
    Owned<LDpages> page = LDpages_Create();
    LDbackpl& backplane = page->backplane;
    backplane.border = 0;
    backplane.margins = {0, 0, 0, 0};
    backplane.xResolution = backplane.yResolution = 1000;
    backplane.channels = type == FLLayoutType::Cylinder ? 1 : 4;
    backplane.fileName = "./noname.qif";
    SColSepa_Default(static_cast<std::int32_t>(backplane.channels), page->separations);
    if (withAddInfo) FLDpages_SetAddInfo(*page, FLAddInf_Create(*page, type));
    return page;
}

Owned<LDpages> FLDpages_CreatePrintLayout(std::string_view name, const FLOrderParams& order,
                                          const FLPrnLayoutParams& layout) {
    Owned<LDpages> page = FLDpages_Create(FLLayoutType::Print, false);
    page->fileName = name;
    SetDimensions(page->backplane, {layout.gravureWidth / 10, layout.gravureHeight / 10,
                                    10 * layout.gravureLinesX, 10 * layout.gravureLinesY});
    page->backplane.channels =
        std::min(static_cast<std::uint32_t>(std::max(layout.gravureColors, 0)), FLGraInf_maxChannels);
    page->separations = layout.separations;
    FLDpages_SetAddInfo(*page, FLAddInf_CreatePrintlayout(*page, order.printingMethod, order.oneupVersion));
    return page;
}

Owned<LDpages> FLDpages_CreateFromOneup(std::string_view image, FLRotation rotation) {
    Owned<LDparts> part = LDparts_Create(LDpartKind::Image);
    LDpartsImageSize size;
    if (!FLDpages_SetFileName(*part, image) || !LDparts_GetResolution(image, size) ||
        !(size.xResolution > 0 && size.yResolution > 0))
        return nullptr;
    {
        const ErrorLevel level;
        SColSepa_Load(image, static_cast<std::int32_t>(size.channels), part->separations);
        if (SColSepa_error != sepNone) return nullptr;
    }
    const double width = size.width / size.xResolution, height = size.height / size.yResolution;
    LDparts_InitGeoMat(part, {0, 0, width, height}, 0);
    LDparts_InitImageMat(LDpartsFit::OneToOne, part, size.xResolution, size.yResolution);

    Owned<LDpages> page = FLDpages_Create(FLLayoutType::Print, false);
    SetDimensions(page->backplane, {width, height, size.xResolution, size.yResolution});
    page->backplane.channels = size.channels;
    page->separations = part->separations;
    LDpages_Add(*page, std::move(part));
    FLDpages_RotateLDL(*page, rotation, false, false);
    return page;
}

Owned<LDpages> FLDpages_CreateCylinderLayout(std::string_view name,
                                             const std::optional<FLPlatesVacuumCylinder>& vacuumCylinder,
                                             const std::optional<FLPlatesPlate>& plate,
                                             const FLDpagesDimensions& dimensions) {
    Owned<LDpages> page = FLDpages_Create(FLLayoutType::Cylinder, false);
    page->fileName = name;
    SetDimensions(page->backplane, dimensions);
    FLAddInf* info = FLDpages_SetAddInfo(*page, FLAddInf_Create(*page, FLLayoutType::Cylinder));
    FLAddInf_SetPlate(info, plate);
    FLAddInf_SetVacuumCylinder(info, vacuumCylinder);
    return page;
}

FLAddInf* FLDpages_GetAddInfo(LDpages* page) {
    return page ? std::any_cast<FLAddInf>(&page->addon) : nullptr;
}

const FLAddInf* FLDpages_GetAddInfo(const LDpages* page) {
    return page ? std::any_cast<FLAddInf>(&page->addon) : nullptr;
}

FLAddInf* FLDpages_SetAddInfo(LDpages& page, FLAddInf info) {
    return &page.addon.emplace<FLAddInf>(std::move(info));
}

FLScreenResolution FLDpages_GetResolution(const LDpages& page) {
    const LDbackpl& backplane = page.backplane;
    return {backplane.xResolution,
            backplane.yResolution == 0 ? backplane.xResolution : backplane.yResolution};
}

std::uint32_t FLDpages_ChannelCount(const LDpages& page) {
    return std::min(page.backplane.channels, FLGraInf_maxChannels);
}

std::string FLDpages_ChannelName(const LDpages& page, std::uint32_t channel) {
    return NamedApart(page)[channel].name.str();
}

std::optional<std::uint32_t> FLDpages_FindChannel(const LDpages& page, std::string_view name) {
    const SColSepaTable separations = NamedApart(page);
    // A page that was made anew may say "CYAN" in place of "Cyan", or "Gelb" in place of "Yellow". Black is
    // called the same in all of them.
    const SColSepaKind ink = SColSepa_KindOf(name);
    std::optional<std::uint32_t> alike, sameInk;
    for (std::uint32_t channel = 0; channel < FLDpages_ChannelCount(page); ++channel) {
        const SColSepaChannel& own = separations[channel];
        if (own.name == name) return channel;
        if (!alike && StringOp_CompareStrIgnoreCase(own.name, name) == 0) alike = channel;
        if (!sameInk && ink < SColSepaKind::Black && own.kind == ink) sameInk = channel;
    }
    return alike ? alike : sameInk;
}

Owned<LDpages> FLDpages_ExtractLDL(const LDpages* page, const FLRasterArea& area) {
    if (!page) return nullptr;
    Owned<LDpages> extract = LDpages_Create();
    extract->fileName = page->fileName;
    extract->backplane = page->backplane;
    extract->separations = page->separations;
    extract->alignments = page->alignments;
    for (auto node = page->parts.begin(); node != page->parts.end();) {
        const std::optional<FLGraSep> separation = FLGraSep_CreateFromPart(node->part);
        if (separation && std::ranges::count(area.subAreas, separation, &FLSubArea::separation) > 0) {
            for (const auto behind = FLDpages_BehindSeparation(*page, node); node != behind; ++node)
                CopyNode(*extract, *node);
            continue;
        }
        const SGeo2DRect own = SGeo2D_BoxToRect(LDparts_BBox(node->part, LDpartsShape::Geometry));
        if (SGeo2DRect common; !separation && SGeo2D_Intersect(own, area.rect, common))
            CopyNode(*extract, *node);
        ++node;
    }
    return extract;
}

void FLDpages_RotateLDL(LDpages& page, FLRotation rotation, bool mirrorX, bool mirrorY) {
    STrans2DMatrix matrix = TurnBackplane(page.backplane, rotation);
    LayTrans_Scale(matrix, mirrorX ? -1 : 1, mirrorY ? -1 : 1);
    STrans2D_Translate2D(matrix, mirrorX ? page.backplane.width : 0, mirrorY ? page.backplane.height : 0);
    for (LDpagesNode& node : page.parts) FLDpages_TransformPart(node, matrix);
    for (LDpagesAlignment& alignment : page.alignments) {
        LDalignsLine& line = alignment.line;
        const SGeo2DPoint point = LayTrans_Point(matrix, {line.x, line.y});
        line.x = point.x;
        line.y = point.y;
        if (rotation == FLRotation::Clockwise) line.angle -= 90;
        if (rotation == FLRotation::Counterclockwise) line.angle += 90;
    }
}

// ---- Parts -----------------------------------------------------------------------------------------

LDpagesNode& FLDpages_AddPart(LDpages& page, Owned<LDparts> part, bool atEnd) {
    return atEnd ? LDpages_Add(page, std::move(part)) : LDpages_Insert(page, nullptr, std::move(part));
}

bool FLDpages_SetFileName(LDparts& part, std::string_view name) {
    return name.size() <= part.fileName.capacity && part.fileName.set(name);
}

void FLDpages_Map(LDpages* page, FunctionRef<void(LDpagesNode& node)> visit, bool destroy) {
    if (!page) return;
    for (LDpagesNode& node : page->parts) {
        node.selected = false;
        visit(node);
    }
    if (destroy) LDpages_DestroyParts(*page, LDpagesRemoval::Destroy);
}

void FLDpages_SelectIt(LDpagesNode& node) {
    node.selected = true;
}

void FLDpages_TransformPart(LDpagesNode& node, const STrans2DMatrix& matrix) {
    node.part->geometry = STrans2D_MatMult(node.part->geometry, matrix);
    node.part->imageMatrix = STrans2D_MatMult(node.part->imageMatrix, matrix);
}

void FLDpages_ApplyMux(LDpagesNode& node, const SColSepaMap& map) {
    LDparts& part = *node.part;
    if (part.whiteTransparent) {
        const SHypCol white = part.white, black = part.black;
        part.white.fill(0);
        part.black.fill(100);
        for (std::size_t i = 0; i < white.size(); ++i) {
            if (const std::uint32_t source = part.channelMap[i]; source < white.size()) {
                part.white[source] = white[i];
                part.black[source] = black[i];
            }
        }
    }
    if (part.kind == LDpartKind::Colour) { // its values are those of the page's channels, and move with them
        const SHypCol colour = part.colour;
        for (std::size_t i = 0; i < colour.size(); ++i)
            part.colour[i] = map[i] < colour.size() ? colour[map[i]] : 0;
    }
    part.channelMap = Smuxchan_Cascade(part.channelMap, map);
    if (FLPartAddn* addon = FLPartAddn_Of(part)) FLPartAddn_SetPageChannels(*addon, std::span(map).first(1));
}

void FLDpages_ReplaceInvisible(LDpagesNode& node) {
    LDparts& part = *node.part;
    if (part.channelMap[0] == SColSepa_whiteWithoutSource) node.selected = true;
    if (part.channelMap[0] == Smuxchan_white && !part.whiteTransparent) {
        part.kind = LDpartKind::Colour;
        part.colour[0] = 0;
        part.fileName = "";
    }
}

void FLDpages_ClipPart(LDparts& part, const SGeo2DBox& box) {
    const STrans2DMatrix toOutline = STrans2D_MatInvert2D(part.geometry);
    if (!std::isfinite(toOutline[0][0])) return; // it has no area
    part.unclippedOutline = LDparts_WholeOutline(part);
    if (!SPath2D_ClipPathAtRect(toOutline, part.outline, box, part.unclippedOutline))
        part.unclippedOutline.clear();
    part.clippedOutline = part.outline;
    LRparts_Discard(&part);
}

void FLDpages_ClipAllParts(LDpages& page, const SGeo2DBox& box) {
    for (LDpagesNode& node : page.parts)
        if (!node.part->locked) FLDpages_ClipPart(*node.part, box);
}

void FLDpages_ClipAllPartsAccordingly(LDpages* page) {
    if (!page) return;
    SGeo2DBox box;
    FLDpages_VisitParts(*page, [&](LDparts& part, const std::optional<FLGraSep>& separation) {
        if (!separation) return;
        if (FLGraSep_IsSepStart(&part)) {
            const FLCropValues crop = FLAddInf_GetCropValues(FLDpages_GetAddInfo(page), *separation);
            const SGeo2DPoint a = LayTrans_Point(part.geometry, {0, 0}),
                              b = LayTrans_Point(part.geometry, {1, 1});
            box = {std::min(a.x, b.x) + crop.left, std::min(a.y, b.y) + crop.bottom,
                   std::max(a.x, b.x) - crop.right, std::max(a.y, b.y) - crop.top};
        }
        FLDpages_ClipPart(part, box);
    });
}

// What the frames of a cylinder tell about its separations.
#include "production/layouts/FLDpages.h"

#include "base/numbers/SMath.h"
#include "layout/geometry/LayTrans.h"

namespace {

constexpr double slack = 0.0001;

FLTurn QuarterOf(SGeo2DPoint direction) {
    const double degrees = SMath_Angle(direction.x, direction.y) * SGeo2D_degreesPerRadian;
    if (!(degrees >= 45 && degrees < 315)) return 0;
    return degrees < 135 ? 1 : degrees < 225 ? 2 : 3;
}

bool IsCylinder(const LDpages* page) {
    return FLAddInf_IsCylinderLayout(FLDpages_GetAddInfo(page));
}

std::vector<const LDparts*> StartFrames(const LDpages& page) {
    std::vector<const LDparts*> frames;
    for (const LDpagesNode& node : page.parts)
        if (FLGraSep_IsSepStart(node.part)) frames.push_back(node.part);
    return frames;
}

bool GoesAround(const LDpages& page, const LDparts* frame) {
    const SGeo2DBox box = LDparts_BBox(frame, LDpartsShape::Geometry);
    return box.y0 <= slack && box.y1 + slack >= page.backplane.height;
}

} // namespace

LDpagesNode* FLDpages_FindSeparationStart(LDpages* page, const FLGraSep& separation) {
    if (!page) return nullptr;
    for (LDpagesNode& node : page->parts)
        if (FLGraSep_CreateFromPart(node.part) == separation) return &node;
    return nullptr;
}

void FLDpages_VisitParts(const LDpages& page,
                         FunctionRef<void(LDparts& part, const std::optional<FLGraSep>& separation)> visit) {
    std::optional<FLGraSep> current;
    for (const LDpagesNode& node : page.parts) {
        if (FLGraSep_IsSepStart(node.part)) current = FLGraSep_CreateFromPart(node.part);
        visit(*node.part, current);
        if (FLGraSep_IsSepEnd(node.part)) current.reset();
    }
}

FLDpagesRotation FLDpages_GetRotation(const STrans2DMatrix& matrix) {
    const FLTurn ofX = QuarterOf(LayTrans_Vector(matrix, {1, 0})),
                 ofY = QuarterOf(LayTrans_Vector(matrix, {0, 1}));
    if (FLAddInf_SubtractRotations(ofY, ofX) != 3) return {ofX, false, false};
    if (ofX == 0) return {0, false, true};
    return {ofX == 2 ? FLTurn{0} : ofX, true, false};
}

FLDpagesRotation FLDpages_GetSeparationRotation(const LDparts* frame) {
    return frame ? FLDpages_GetRotation(frame->geometry) : FLDpagesRotation{};
}

SGeo2DRect FLDpages_GetSeparationGeometry(const LDparts& frame) {
    const FLDpagesRotation rotation = FLDpages_GetRotation(frame.geometry);
    const SGeo2DRect own =
        LDparts_GetLocalGeometry(&frame, rotation.mirrorY ? LDpartsCorner::Top : LDpartsCorner::Bottom);
    return rotation.turn % 2 == 0 ? own : SGeo2DRect{own.y, own.x, own.height, own.width};
}

STrans2DMatrix FLDpages_GetSeparationTrans(const LDparts& frame, const FLCropValues& crop) {
    const auto [turn, mirrorX, mirrorY] = FLDpages_GetRotation(frame.geometry);
    const SGeo2DRect size = FLDpages_GetSeparationGeometry(frame);
    const SGeo2DBox cropped = LDparts_BBox(&frame, LDpartsShape::Geometry);

    STrans2DMatrix matrix = STrans2D_identityMat; // each step ends with the lower left corner at the origin
    STrans2D_Rotate2D(matrix, FLAddInf_RotationAngle(turn));
    STrans2D_Translate2D(matrix, turn == 1 || turn == 2 ? size.width : 0, turn >= 2 ? size.height : 0);
    LayTrans_Scale(matrix, mirrorX ? -1 : 1, mirrorY ? -1 : 1);
    STrans2D_Translate2D(matrix, mirrorX ? size.width : 0, mirrorY ? size.height : 0);

    STrans2D_Translate2D(matrix, cropped.x0 - crop.left, cropped.y0 - crop.bottom);
    return matrix;
}

void FLDpages_UpdateSelected(LDpages* page) {
    if (!IsCylinder(page)) return;
    const auto end = page->parts.end();
    for (auto node = page->parts.begin(), start = end; node != end;) {
        if (FLGraSep_IsSepStart(node->part)) start = node;
        if (node->selected && start != end) {
            node = FLDpages_BehindSeparation(*page, start);
            std::for_each(std::exchange(start, end), node, FLDpages_SelectIt);
        } else if (FLGraSep_IsSepEnd((node++)->part)) {
            start = end;
        }
    }
}

std::optional<FLGraSep> FLDpages_SelectedGravureSep(const LDpages* page) {
    if (!page) return std::nullopt;
    std::optional<FLGraSep> only;
    for (const LDpagesNode& node : page->parts) {
        if (!node.selected || !FLGraSep_IsSepStart(node.part)) continue;
        if (only) return std::nullopt;
        only = FLGraSep_CreateFromPart(node.part);
    }
    return only;
}

bool FLDpages_OnePrintlayoutSepSelected(const LDpages* page, const LDparts*& frame) {
    frame = nullptr;
    if (!page) return false;
    const auto start = std::ranges::find_if(page->parts, &LDpagesNode::selected);
    if (start == page->parts.end() || !FLGraSep_IsSepStart(start->part)) return false;
    frame = start->part;
    return std::ranges::none_of(FLDpages_BehindSeparation(*page, start), page->parts.end(),
                                &LDpagesNode::selected);
}

bool FLDpages_SeamlessEngraving(const LDpages* page) {
    return page && !FLAddInf_IsPrintLayout(FLDpages_GetAddInfo(page)) &&
           std::ranges::any_of(StartFrames(*page),
                               [&](const LDparts* frame) { return GoesAround(*page, frame); });
}

bool FLDpages_HasSingleSeparation(const LDpages* page) {
    if (!IsCylinder(page)) return page && page->backplane.channels == 1;
    const std::vector<const LDparts*> frames = StartFrames(*page);
    if (frames.size() != 1 || !GoesAround(*page, frames[0])) return false;
    const SGeo2DBox box = LDparts_BBox(frames[0], LDpartsShape::Geometry);
    return box.x0 <= slack && box.x1 + slack >= page->backplane.width;
}

double FLDpages_EngravingWidth(const LDpages* page) {
    if (!page) return 0;
    const double width = page->backplane.width;
    if (!IsCylinder(page)) return std::max(width, 0.0);
    double left = width, right = 0;
    for (const LDparts* frame : StartFrames(*page)) {
        const FLScreen* screen =
            FLAddInf_GetSeparationScreenRef(FLDpages_GetAddInfo(page), FLGraSep_CreateFromPart(frame));
        const double expand = screen ? FLScreen_AreaExpand(*screen) : 0;
        const SGeo2DBox box = LDparts_BBox(frame, LDpartsShape::Geometry);
        left = std::min(left, std::max(box.x0 - expand, 0.0));
        right = std::max(right, std::min(width, box.x1 + expand));
    }
    return std::max(right - left, 0.0);
}

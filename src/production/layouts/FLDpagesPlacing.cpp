// From print layouts to a cylinder, and back.
#include "production/layouts/FLDpages.h"

#include "base/Near.h"
#include "base/files/DirAcces.h"
#include "containers/lists/SwitchBd.h"
#include "image/Smuxchan.h"
#include "layout/LDIO.h"
#include "layout/geometry/LayTrans.h"
#include "production/layouts/FLDIO.h"
#include "production/layouts/FLDpagesTexts.h"

#include <cmath>

namespace {

using enum FLDpagesText;
using Node = LDpagesNodes::iterator;

Node NodeOf(LDpages& page, const LDpagesNode* wanted) {
    return std::ranges::find(page.parts, wanted, [](const LDpagesNode& node) { return &node; });
}

Owned<LDparts> FrameOf(const LDbackpl& backplane, std::string_view name) {
    Owned<LDparts> frame = LDparts_Create(LDpartKind::Frame);
    LayTrans_Scale(frame->geometry, backplane.width, backplane.height);
    if (!FLDpages_SetFileName(*frame, name)) return nullptr;
    return frame;
}

SColSepaMap OnlyChannel(std::uint32_t channel) {
    SColSepaMap map;
    map.fill(Smuxchan_white);
    map[0] = channel;
    return map;
}

void SetBruttoSize(FLCropValues& crop, const LDbackpl& print, FLTurn turn) {
    crop.bruttoWidth = turn % 2 == 0 ? print.width : print.height;
    crop.bruttoHeight = turn % 2 == 0 ? print.height : print.width;
}

// ---- Scaling ---------------------------------------------------------------------------------------

void Transform(Node first, Node end, const STrans2DMatrix& matrix) {
    for (; first != end; ++first) FLDpages_TransformPart(*first, matrix);
}

double ScaleNodes(Node first, Node end, STransAxis axis, double factor) { // gives what it has taken
    if (Near(factor, 1, 1e-8)) return 1;
    STrans2DMatrix matrix = STrans2D_identityMat;
    STrans2D_Scale2D(axis, matrix, factor);
    Transform(first, end, matrix);
    return factor;
}

double& ExtentOf(LDpages& page, STransAxis axis) {
    return axis == STransAxis::X ? page.backplane.width : page.backplane.height;
}

double ScalePage(LDpages& page, STransAxis axis, double factor) {
    const double taken = ScaleNodes(page.parts.begin(), page.parts.end(), axis, factor);
    ExtentOf(page, axis) *= taken;
    return taken;
}

// Gives what it has done to the separation.
STrans2DMatrix AdjustSize(LDpages& cylinder, Node start, const FLGraSep& separation, FLDpagesNotify notify) {
    STrans2DMatrix matrix = STrans2D_identityMat;
    FLAddInf* info = FLDpages_GetAddInfo(&cylinder);
    FLScaleValues scale = FLAddInf_GetScaleValues(info, separation);
    const FLCropValues crop = FLAddInf_GetCropValues(info, separation);
    const double height = FLDpages_GetSeparationGeometry(*start->part).height;
    if (scale.autoYScale == FLAutoYScale::None || !(crop.bruttoHeight > 0 && height > 0)) return matrix;

    double target = crop.bruttoHeight;
    if (scale.autoYScale == FLAutoYScale::ToCylinder) {
        target = cylinder.backplane.height;
        if (!FLDpages_CheckScale(notify, separation, target / crop.bruttoHeight, scale.maxDistortion))
            return matrix;
    } else if (scale.autoYScale == FLAutoYScale::ToPlate) {
        target *= FLPlates_DistortionY(FLAddInf_GetPlate(info), cylinder.backplane.height);
    }
    const double bottom = SGeo2D_BoundingBox(LDparts_GeoToQuad(start->part, LDpartsShape::Geometry)).y0;
    SGeo2DBox shown = LDparts_BBox(start->part, LDpartsShape::Geometry);
    STrans2D_Translate2D(matrix, 0, -bottom);
    LayTrans_Scale(matrix, 1, target / height);
    STrans2D_Translate2D(matrix, 0, bottom);
    const Node behind = FLDpages_BehindSeparation(cylinder, start);
    Transform(start, behind, matrix);
    if (!Near(shown.y1 - shown.y0, height, 1e-6)) { // it is cropped, and the margins aren't scaled
        shown.y1 += target - height;
        std::for_each(start, behind, [&](LDpagesNode& node) { FLDpages_ClipPart(*node.part, shown); });
    }
    scale.scaleY = target / crop.bruttoHeight;
    FLAddInf_SetScaleValues(info, separation, scale);
    return matrix;
}

// ---- Between the two layouts -----------------------------------------------------------------------

// The engraving shift and the pass position.
void CarryPositions(const FLAddInf* from, std::uint32_t fromChannel, FLAddInf* to, std::uint32_t toChannel,
                    FunctionRef<double(double y)> convert, FLDpagesUnset unset = FLDpagesUnset::Clears) {
    const auto carry = [&](auto get, auto set) {
        double y = 0;
        y = get(from, fromChannel, y) ? convert(y) : FLAddInf_notSet;
        if (FLAddInf_IsSet(y) || unset == FLDpagesUnset::Clears) set(to, toChannel, y);
    };
    carry(FLAddInf_GetEngravingShift, FLAddInf_SetEngravingShift);
    carry(FLAddInf_GetPassPosition, FLAddInf_SetPassPosition);
}

void ImportValues(FLAddInf* cylinder, const FLGraSep& separation, FLAddInf* print, std::uint32_t channel,
                  const STrans2DMatrix& matrix, double scaleY, bool& changed) {
    FLAddInf_SetAddInfo(cylinder, separation, print, channel, changed);
    CarryPositions(print, channel, cylinder, 0,
                   [&](double y) { return FLDpages_CalcOffsetY(matrix, false, y, scaleY); });
}

// From a print layout as it is, for a matrix that begins with the scaled one.
STrans2DMatrix FromUnscaled(const STrans2DMatrix& matrix, double scaleY) {
    STrans2DMatrix whole = STrans2D_identityMat;
    LayTrans_Scale(whole, 1, scaleY);
    return STrans2D_MatMult(whole, matrix);
}

// Gives the reason when it can't be used.
std::optional<FLDpagesText> LoadPrintLayout(std::string_view name, Owned<LDpages>& page,
                                            FLDpagesText ifCylinder) {
    if (FLDIO_Load(name, true, page)) {
        const FLAddInf* info = FLDpages_GetAddInfo(page);
        if (!FLAddInf_IsPrintLayout(info)) return ifCylinder;
        return FLAddInf_IsDamaged(info) ? std::optional(InfoDamaged) : std::nullopt;
    }
    if (LDIO_lioError != lioNone) return LDIO_lioError == lioNotOpened ? NoPrintLayout : PageDamaged;
    if (FLAddInf_error == FLAddInfError::NotOpened) return NoInfo;
    return FLAddInf_error == FLAddInfError::WrongType ? InfoDamaged : NotLoaded;
}

// Gives the reason when the old nodes stay.
std::optional<FLDpagesText> TryReplace(LDpages& cylinder, FLAddInf* info, const FLGraSep& separation,
                                       Node start, Node behind, FLDpagesNotify notify) {
    Owned<LDpages> print;
    if (const auto reason = LoadPrintLayout(separation.ldlName, print, NoPrintLayout)) return reason;
    const std::optional<std::uint32_t> channel = FLDpages_FindChannel(*print, separation.sepName);
    if (!channel) return NoSuchSeparation;

    const FLDpagesRotation rotation = FLDpages_GetSeparationRotation(start->part);
    FLScaleValues scale = FLAddInf_GetScaleValues(info, separation);
    FLCropValues crop = FLAddInf_GetCropValues(info, separation);
    SetBruttoSize(crop, print->backplane, rotation.turn);
    const STrans2DMatrix matrix = FLDpages_GetSeparationTrans(*start->part, crop);
    scale.scaleY =
        FLDpages_ScaleAllParts(print, separation, rotation.turn, notify, cylinder.backplane.height, scale);

    FLCropValues margins = crop; // the placement, undone from its end
    FLAddInf_MirrorCropValues(margins, rotation.mirrorX, rotation.mirrorY);
    FLAddInf_RotateCropValues(margins, FLAddInf_InverseRotation(rotation.turn));
    if (!FLDpages_InsertLDL(cylinder, matrix, OnlyChannel(*channel), false, separation, *print, &*start,
                            nullptr, margins))
        return NotLoaded;
    LDpages_Unselect(cylinder);
    std::for_each(start, behind, FLDpages_SelectIt);
    LDpages_LockParts(cylinder, false);
    LDpages_DestroyParts(cylinder, LDpagesRemoval::Destroy);

    FLAddInf* printInfo = FLDpages_GetAddInfo(print);
    bool changed = false;
    ImportValues(info, separation, printInfo, *channel, FromUnscaled(matrix, scale.scaleY), 1, changed);
    if (changed) FLAddInf_SaveChanges(separation.ldlName, *printInfo);
    FLAddInf_SetCropValues(info, separation, crop);
    FLAddInf_SetScaleValues(info, separation, scale);
    return std::nullopt;
}

void ExportValues(LDpages& cylinder, const FLAddInf* info, const FLGraSep& separation, LDpages& print,
                  std::uint32_t channel, FLDpagesUnset unset) {
    FLAddInf* printInfo = FLDpages_GetAddInfo(&print);
    FLAddInf_Reexport(info, separation, printInfo, channel);
    // The cylinder's positions are a separation's only where that has it all to itself.
    const LDpagesNode* start = FLDpages_HasSingleSeparation(&cylinder)
                                   ? FLDpages_FindSeparationStart(&cylinder, separation)
                                   : nullptr;
    const auto toPrint = [&](double y) {
        if (!start) return FLAddInf_notSet;
        const FLCropValues crop = FLAddInf_GetCropValues(info, separation);
        const double height = FLDpages_GetSeparationGeometry(*start->part).height;
        const double scaleY = crop.bruttoHeight > 0 ? FLAddInf_GetScaleValues(info, separation).scaleY
                                                    : height / print.backplane.height;
        const STrans2DMatrix matrix = FLDpages_GetSeparationTrans(*start->part, crop);
        return FLDpages_CalcOffsetY(FromUnscaled(matrix, scaleY), true, y, 1);
    };
    CarryPositions(info, 0, printInfo, channel, toPrint, unset);
}

bool SameFile(std::string_view a, std::string_view b) { // also one that is missing
    return a == b || DirAcces_FilesEqual(a, b);
}

} // namespace

bool FLDpages_InsertLDL(LDpages& target, const STrans2DMatrix& matrix, const SColSepaMap& map, bool select,
                        const FLGraSep& separation, LDpages& source, const LDpagesNode* before,
                        const SwitchBd* board, const FLCropValues& margins) {
    const LDbackpl& backplane = source.backplane;
    Owned<LDparts> startFrame = FrameOf(backplane, FLGraSep_ToString(separation));
    if (!startFrame) return false;
    LDpages_Unlock(source);
    FLDpages_AddPart(source, std::move(startFrame), false);
    FLDpages_AddPart(source, FrameOf(backplane, FLGraSep_endName), true);
    FLDpages_ClipAllParts(source, {margins.left, margins.bottom, backplane.width - margins.right,
                                   backplane.height - margins.top});
    const auto place = [&](LDpagesNode& node) {
        FLDpages_TransformPart(node, matrix);
        FLDpages_ApplyMux(node, map);
        FLDpages_ReplaceInvisible(node);
        node.part->addonNumber = -1; // it was one of the source's table
    };
    FLDpages_Map(&source, place, true);
    if (select) FLDpages_Map(&source, FLDpages_SelectIt, false);

    std::vector<LDparts*> moved;
    for (const LDpagesNode& node : source.parts) moved.push_back(node.part);
    target.parts.splice(NodeOf(target, before), source.parts);
    if (board)
        for (LDparts* part : moved) SwitchBd_WallMessage(board, part);
    return true;
}

std::optional<FLGraSep> FLDpages_InsertPrnLayoutSep(LDpages* cylinder, LDpages* print, std::uint32_t channel,
                                                    const STrans2DMatrix& matrix, bool& changed,
                                                    const FLScaleValues& scale) {
    changed = false;
    if (!cylinder || !print) return std::nullopt;
    FLAddInf* info = FLDpages_GetAddInfo(cylinder);
    FLAddInf* printInfo = FLDpages_GetAddInfo(print);
    if (!FLAddInf_Cylinder(info) || !FLAddInf_GetScreenRef(printInfo, channel) ||
        FLAddInf_IsDamaged(printInfo))
        return std::nullopt;

    const std::string name = FLDpages_ChannelName(*print, channel);
    FLGraSep separation = FLGraSep_Create(print->fileName, name);
    while (FLDpages_FindSeparationStart(cylinder, separation)) ++separation.number;
    FLCropValues crop;
    SetBruttoSize(crop, print->backplane, FLDpages_GetRotation(matrix).turn);
    if (!FLDpages_InsertLDL(*cylinder, matrix, OnlyChannel(channel), true, separation, *print, nullptr,
                            nullptr, crop))
        return std::nullopt;
    FLScaleValues taken = scale;
    taken.scaleY = FLDpages_ScaleSeparation(cylinder, separation, FLDpages_NoNotify, scale);

    ImportValues(info, separation, printInfo, channel, matrix, taken.scaleY, changed);
    FLAddInf_SetCropValues(info, separation, crop);
    FLAddInf_SetScaleValues(info, separation, taken);
    if (info->description.empty()) {
        info->description = printInfo->description;
        if (!name.empty() && print->backplane.channels > 1) info->description.append(" (" + name + ")");
    }
    return separation;
}

bool FLDpages_CheckScale(FLDpagesNotify notify, const std::optional<FLGraSep>& separation, double factor,
                         double tolerance) {
    if (std::abs(factor - 1) <= tolerance + 0.0001) return true;
    if (std::string layout; !separation) {
        notify(FLDpages_Text(Distorted));
    } else if (FLGraSep_GetPrintLayoutName(*separation, layout)) {
        notify(FLDpages_Text(DistortedSeparation, layout, separation->sepName));
    } else {
        notify(FLDpages_Text(DistortedOneup, FLGraSep_GetDescription(*separation)));
    }
    return false;
}

double FLDpages_ScaleAllParts(LDpages* page, const std::optional<FLGraSep>& separation, FLTurn turn,
                              FLDpagesNotify notify, double height, const FLScaleValues& scale) {
    if (!page) return 1;
    const STransAxis along = turn % 2 == 0 ? STransAxis::X : STransAxis::Y;
    const STransAxis around = turn % 2 == 0 ? STransAxis::Y : STransAxis::X;
    ScalePage(*page, along, scale.scaleX);
    if (scale.autoYScale != FLAutoYScale::ToCylinder) return ScalePage(*page, around, scale.scaleY);
    const double factor = height / ExtentOf(*page, around);
    if (!FLDpages_CheckScale(notify, separation, factor, scale.maxDistortion)) return 1;
    const double taken = ScalePage(*page, around, factor);
    ExtentOf(*page, around) = height; // exactly, or there would be a seam
    return taken;
}

double FLDpages_ScaleSeparation(LDpages* cylinder, const FLGraSep& separation, FLDpagesNotify notify,
                                const FLScaleValues& scale) {
    const LDpagesNode* frame = FLDpages_FindSeparationStart(cylinder, separation);
    if (!frame) return 1;
    const Node start = NodeOf(*cylinder, frame), behind = FLDpages_BehindSeparation(*cylinder, start);
    ScaleNodes(start, behind, STransAxis::X, scale.scaleX);
    double factor = scale.scaleY;
    if (scale.autoYScale == FLAutoYScale::ToCylinder) {
        const SGeo2DBox box = LDparts_BBox(frame->part, LDpartsShape::Geometry);
        factor = cylinder->backplane.height / (box.y1 - box.y0);
        if (!FLDpages_CheckScale(notify, separation, factor, scale.maxDistortion)) return 1;
    }
    return ScaleNodes(start, behind, STransAxis::Y, factor);
}

void FLDpages_AdjustSizes(LDpages* cylinder, FLDpagesNotify notify) {
    FLAddInf* info = FLDpages_GetAddInfo(cylinder);
    if (!FLAddInf_IsCylinderLayout(info)) return;
    std::optional<STrans2DMatrix> ofPrintLayout, ofOneup; // what was done to the last one
    for (Node node = cylinder->parts.begin(); node != cylinder->parts.end(); ++node)
        if (const auto separation = FLGraSep_CreateFromPart(node->part))
            (FLGraSep_IsPrintLayoutSep(*separation) ? ofPrintLayout : ofOneup) =
                AdjustSize(*cylinder, node, *separation, notify);
    // The cylinder's positions are lines of the last print layout, as after a re-import.
    if (const auto& matrix = ofPrintLayout ? ofPrintLayout : ofOneup)
        CarryPositions(info, 0, info, 0, [&](double y) { return LayTrans_Point(*matrix, {0, y}).y; });
}

double FLDpages_CalcOffsetY(const STrans2DMatrix& matrix, bool inverse, double y, double scaleY) {
    if (!FLAddInf_IsSet(y) || FLDpages_GetRotation(matrix).turn % 2 == 1) return FLAddInf_notSet;
    STrans2DMatrix scaled = matrix;
    LayTrans_Scale(scaled, 1, scaleY);
    return LayTrans_Point(inverse ? STrans2D_MatInvert2D(scaled) : scaled, {0, y}).y;
}

void FLDpages_Reimport(LDpages& cylinder, FLAddInf* info, FLDpagesNotify notify) {
    if (!FLAddInf_Cylinder(info)) return;
    FLDpages_ClipAllPartsAccordingly(&cylinder); // a crop may be new
    for (Node node = cylinder.parts.begin(); node != cylinder.parts.end();) {
        const Node start = node;
        const std::optional<FLGraSep> separation = FLGraSep_CreateFromPart(start->part);
        node = separation ? FLDpages_BehindSeparation(cylinder, start) : std::next(start);
        if (!separation || !FLGraSep_IsPrintLayoutSep(*separation)) continue;
        if (const auto reason = TryReplace(cylinder, info, *separation, start, node, notify))
            notify(FLDpages_Text(ReimportFailed, start->part->fileName, FLDpages_Text(*reason)));
    }
}

void FLDpages_Reexport(LDpages& cylinder, const FLAddInf* info, FLDpagesNotify notify, FLDpagesUnset unset) {
    const FLCylInf* values = FLAddInf_Cylinder(info);
    if (!values) return;
    if (FLAddInf_IsDamaged(info))
        return notify(FLDpages_Text(NothingReexported, cylinder.fileName, FLDpages_Text(InfoDamaged)));
    FLDpages_ClipAllPartsAccordingly(&cylinder);
    const auto failed = [&](std::string_view what, FLDpagesText reason) {
        notify(FLDpages_Text(ReexportFailed, what, FLDpages_Text(reason)));
    };
    const std::vector<FLGraSep> separations = FLCylInf_Separations(*values);
    std::vector<std::string> files;
    for (const FLGraSep& separation : separations) {
        const auto isIts = [&](const std::string& file) { return SameFile(file, separation.ldlName); };
        if (FLGraSep_IsPrintLayoutSep(separation) && std::ranges::none_of(files, isIts))
            files.insert(files.begin(), separation.ldlName);
    }

    for (const std::string& file : files) {
        Owned<LDpages> print;
        if (const auto reason = LoadPrintLayout(file, print, IsCylinder)) {
            failed(file, *reason);
            continue;
        }
        bool changed = false;
        for (const FLGraSep& separation : separations) {
            if (!SameFile(file, separation.ldlName)) continue;
            if (const auto channel = FLDpages_FindChannel(*print, separation.sepName)) {
                ExportValues(cylinder, info, separation, *print, *channel, unset);
                changed = true;
            } else {
                failed(FLGraSep_GetDescription(separation), NoSuchSeparation);
            }
        }
        if (!changed) continue;
        FLDpages_AdoptAllPartScreens(print);
        if (!FLAddInf_SaveChanges(file, *FLDpages_GetAddInfo(print))) failed(file, NotSaved);
    }
}

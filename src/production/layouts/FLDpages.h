// Production layouts: pages with their information.
//
// A print layout holds the separations of one job. A cylinder's layout is a page of one channel, its width
// along the cylinder and its height around it, on which such separations are placed. Each is a run of parts
// from a frame that names it (FLGraSep) to an end frame. Lengths are in centimetres, y runs upwards.
#pragma once

#include "base/FunctionRef.h"
#include "layout/LDpages.h"
#include "production/layouts/FLAddInf.h"

#include <algorithm>

struct SwitchBd;

// Hears, in the user's language, of each failure of an operation that goes on with the rest.
using FLDpagesNotify = FunctionRef<void(std::string_view message)>;
void FLDpages_NoNotify(std::string_view message);

// ---- Pages -----------------------------------------------------------------------------------------

Owned<LDpages> FLDpages_Create(FLLayoutType type, bool withAddInfo);
Owned<LDpages> FLDpages_CreatePrintLayout(std::string_view name, const FLOrderParams& order,
                                          const FLPrnLayoutParams& layout);
// A print layout of the image's size, still without information. Null when the image has no size, or its
// colours can't be read.
Owned<LDpages> FLDpages_CreateFromOneup(std::string_view image, FLRotation rotation);

struct FLDpagesDimensions {
    double width = 0, height = 0;
    double linesX = 1000, linesY = 1000;
};
Owned<LDpages> FLDpages_CreateCylinderLayout(std::string_view name,
                                             const std::optional<FLPlatesVacuumCylinder>& vacuumCylinder,
                                             const std::optional<FLPlatesPlate>& plate,
                                             const FLDpagesDimensions& dimensions);

FLAddInf* FLDpages_GetAddInfo(LDpages* page); // or null
const FLAddInf* FLDpages_GetAddInfo(const LDpages* page);
inline FLAddInf* FLDpages_GetAddInfo(const Owned<LDpages>& page) {
    return FLDpages_GetAddInfo(page.get());
}
FLAddInf* FLDpages_SetAddInfo(LDpages& page, FLAddInf info); // in place of its old one

FLScreenResolution FLDpages_GetResolution(const LDpages& page);
std::uint32_t FLDpages_ChannelCount(const LDpages& page); // 128 at most
// By which cylinders refer to it. Colours that share a name, as those without one do, are numbered.
std::string FLDpages_ChannelName(const LDpages& page, std::uint32_t channel);
std::optional<std::uint32_t> FLDpages_FindChannel(const LDpages& page, std::string_view name);

// The separations of the area, and the other parts that reach into it; without information.
Owned<LDpages> FLDpages_ExtractLDL(const LDpages* page, const FLRasterArea& area);
void FLDpages_RotateLDL(LDpages& page, FLRotation rotation, bool mirrorX, bool mirrorY); // in this order

// ---- Parts -----------------------------------------------------------------------------------------

LDpagesNode& FLDpages_AddPart(LDpages& page, Owned<LDparts> part, bool atEnd);
bool FLDpages_SetFileName(LDparts& part, std::string_view name); // one that is too long is refused

// Each node is unselected before its visit. With "destroy", what is selected and unlocked afterwards goes.
void FLDpages_Map(LDpages* page, FunctionRef<void(LDpagesNode& node)> visit, bool destroy);
void FLDpages_SelectIt(LDpagesNode& node);
void FLDpages_TransformPart(LDpagesNode& node, const STrans2DMatrix& matrix); // its outline and its image

// The map names the old channel of the page for each new one. A part that then gives the first channel
// nothing becomes blank, or is selected for removal where the map says so.
void FLDpages_ApplyMux(LDpagesNode& node, const SColSepaMap& map);
void FLDpages_ReplaceInvisible(LDpagesNode& node);

// Always from the outline as it was before any clipping.
void FLDpages_ClipPart(LDparts& part, const SGeo2DBox& box);
void FLDpages_ClipAllParts(LDpages& page, const SGeo2DBox& box); // but the locked ones
void FLDpages_ClipAllPartsAccordingly(LDpages* page);            // each separation at its crop

// ---- Separations on a cylinder ---------------------------------------------------------------------

// From a start frame to the node behind its end frame, or to the end.
template <class Node> Node FLDpages_BehindSeparation(auto& page, Node start) {
    const Node end = page.parts.end();
    const Node last =
        std::find_if(start, end, [](const LDpagesNode& node) { return FLGraSep_IsSepEnd(node.part); });
    return last == end ? end : std::next(last);
}
LDpagesNode* FLDpages_FindSeparationStart(LDpages* page, const FLGraSep& separation);

// Each part with the separation in which it lies. Both frames lie in theirs.
void FLDpages_VisitParts(const LDpages& page,
                         FunctionRef<void(LDparts& part, const std::optional<FLGraSep>& separation)> visit);

struct FLDpagesRotation { // first turned, then mirrored
    FLTurn turn = 0;
    bool mirrorX = false, mirrorY = false;
    bool operator==(const FLDpagesRotation&) const = default;
};
FLDpagesRotation FLDpages_GetRotation(const STrans2DMatrix& matrix); // to the nearest quarter
FLDpagesRotation FLDpages_GetSeparationRotation(const LDparts* frame);

// Width and height on the cylinder, before cropping. The origin's x and y are exchanged for an odd turn.
SGeo2DRect FLDpages_GetSeparationGeometry(const LDparts& frame);
// From the scaled print layout onto the cylinder. The frame is clipped at this crop.
STrans2DMatrix FLDpages_GetSeparationTrans(const LDparts& frame, const FLCropValues& crop);

void FLDpages_UpdateSelected(LDpages* page); // whoever has a part of a separation selected has all of it
std::optional<FLGraSep> FLDpages_SelectedGravureSep(const LDpages* page);            // if it is only one
bool FLDpages_OnePrintlayoutSepSelected(const LDpages* page, const LDparts*& frame); // and nothing else

bool FLDpages_SeamlessEngraving(const LDpages* page);   // a separation goes all around
bool FLDpages_HasSingleSeparation(const LDpages* page); // on a cylinder one that covers it
double FLDpages_EngravingWidth(const LDpages* page);

// ---- Placing ---------------------------------------------------------------------------------------

// Frames the source's parts, clips them at the margins (in the source's coordinates), and moves them in
// front of a node of the target, or to its end. The board hears of each part. FALSE, and nothing moved, when
// the reference is too long for a frame.
bool FLDpages_InsertLDL(LDpages& target, const STrans2DMatrix& matrix, const SColSepaMap& map, bool select,
                        const FLGraSep& separation, LDpages& source, const LDpagesNode* before,
                        const SwitchBd* board, const FLCropValues& margins);

// Takes the print layout's parts, and gives the separation that they have become. "changed" tells that the
// print layout's information took the cylinder's engine class, and wants saving.
std::optional<FLGraSep> FLDpages_InsertPrnLayoutSep(LDpages* cylinder, LDpages* print, std::uint32_t channel,
                                                    const STrans2DMatrix& matrix, bool& changed,
                                                    const FLScaleValues& scale);

// An automatic scale that would distort too much is notified, and left out.
bool FLDpages_CheckScale(FLDpagesNotify notify, const std::optional<FLGraSep>& separation, double factor,
                         double tolerance);
// These two give the scale that they have taken around the cylinder. The first is for a print layout that is
// about to be turned onto a cylinder of this height, the second scales about the page's origin.
double FLDpages_ScaleAllParts(LDpages* page, const std::optional<FLGraSep>& separation, FLTurn turn,
                              FLDpagesNotify notify, double height, const FLScaleValues& scale);
double FLDpages_ScaleSeparation(LDpages* cylinder, const FLGraSep& separation, FLDpagesNotify notify,
                                const FLScaleValues& scale);
// The automatic ones; lower edges stay. Engraving shift and pass position move with the last separation.
void FLDpages_AdjustSizes(LDpages* cylinder, FLDpagesNotify notify);

// A height in the print layout on the cylinder, or back. It is scaled behind the matrix. FLAddInf_notSet for
// an odd turn.
double FLDpages_CalcOffsetY(const STrans2DMatrix& matrix, bool inverse, double y, double scaleY);

// Replaces each separation by what its print layout holds now; one that fails stays as it is.
void FLDpages_Reimport(LDpages& cylinder, FLAddInf* info, FLDpagesNotify notify);
// Saves the screens, outlines and the engine class of the separations in their print layouts. Only one that
// covers the cylinder brings its engraving shift and pass position along. What isn't set there clears the
// print layout's own, or keeps it.
enum class FLDpagesUnset : std::uint8_t { Clears, Keeps };
void FLDpages_Reexport(LDpages& cylinder, const FLAddInf* info, FLDpagesNotify notify,
                       FLDpagesUnset unset = FLDpagesUnset::Clears);

// ---- Before the export -----------------------------------------------------------------------------

bool FLDpages_HasPartScreen(const LDpages* page);
void FLDpages_AdoptAllPartScreens(LDpages* page);

bool FLDpages_AllPartsOkay(const LDpages* page, std::string& message); // of the first image that isn't
// Gives the first file that is missing, and the highest output resolution around the cylinder.
bool FLDpages_AllScreensOkay(const LDpages* page, std::string& missing, bool& isGradation,
                             double& maxResolution);

// Images may exist twice: in the pool, and at high resolution in the gravure pool or in a companion file.
enum class FLDpagesHRdata : std::uint8_t { None = 0, Some = 1, All = 2 };
FLDpagesHRdata FLDpages_HRdata(const LDpages* page);         // which images have the companion
bool FLDpages_ConvertToHRpage(LDpages* page);                // FALSE: a name would be too long, and stays
Owned<LDpages> FLDpages_CreateHRpage(const LDpages* page);   // null then
bool FLDpages_CorrectHRctResolution(std::string_view image); // so that both have the same size

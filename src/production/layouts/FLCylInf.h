// What a cylinder's layout knows beyond its page: how each placed separation is cropped, scaled and screened,
// and on which engraver, with which partners, the cylinder is made.
//
// Failures are thrown in section "FLCylInf" (FLExcept) and left in FLCylInf_error.
#pragma once

#include "containers/tables/StrTable.h"
#include "engravers/SEngCtrl.h"
#include "production/layouts/FLRArea.h"
#include "production/machines/FLEngCls.h"
#include "production/machines/FLPlates.h"

struct FLAddInf;

enum class FLCylInfError : std::uint8_t { None = 0, NoRecord = 1, NoPrintLayout = 2, NoSeparation = 3 };
extern FLCylInfError FLCylInf_error;
void FLCylInf_Error(FLCylInfError code);

struct FLCylInfSeparation {
    FLCropValues crop;
    FLScaleValues scale;
    SOutline2Parameter outline;
};

struct FLCylInfScreen { // all placements of a separation share it
    FLScreen screen;
    std::uint32_t useCount = 1;
};

struct FLCylInf : FLEngravingPositions {
    StrTable<FLCylInfSeparation> separations{1024}; // by the texts of their references
    StrTable<FLCylInfScreen> screens{1024};         // by those without the number
    std::optional<FLRArea> rasterAreas;             // of the page as it was last seen
    std::optional<FLPlatesPlate> plate;
    std::optional<FLPlatesVacuumCylinder> vacuumCylinder;
    FLEngClassRef engineClass;
    std::optional<SEngCtrl> engineControl; // where the class has one
    std::vector<FLEngravingPartner> partners;
    std::vector<std::string> cylinderNumbers;

    FLCursor<std::string> lastSeparation, lastScreen;
    FLCursor<std::size_t> nextPartner;
};

// With the site's default class, and the screens of the print layouts that the page's frames name.
FLCylInf FLCylInf_Create(const LDpages& page);
void FLCylInf_PageModified(FLCylInf& info, const LDpages& page); // this, and new raster areas
void FLCylInf_CheckRemoved(FLCylInf& info, const LDpages& page); // forgets separations without a frame

// ---- Separations -----------------------------------------------------------------------------------

FLCylInfScreen& FLCylInf_AddSeparation(FLCylInf& info, std::string_view text); // with default values
std::vector<FLGraSep> FLCylInf_Separations(const FLCylInf& info);

// Of one that it doesn't have: null, and the default values.
FLCylInfSeparation* FLCylInf_FindSeparation(FLCylInf& info, const FLGraSep& separation);
FLCylInfSeparation FLCylInf_GetSeparation(const FLCylInf& info, const FLGraSep& separation);

// There may be a screen for no separation, too. The first setter adds what is missing, the second doesn't.
const FLScreen* FLCylInf_GetSeparationScreenRef(const FLCylInf& info,
                                                const std::optional<FLGraSep>& separation);
void FLCylInf_SetSeparationScreen(FLCylInf& info, const std::optional<FLGraSep>& separation, FLScreen screen);
void FLCylInf_SetScreenById(FLCylInf& info, const FLGraSep& separation, FLScreen screen);

// Takes the screen and the outline of a print layout's channel. Their engine classes become one: the
// cylinder's, if other separations depend on it, and then the print layout has changed.
void FLCylInf_SetAddInfo(FLCylInf& info, const FLGraSep& separation, FLAddInf* print, std::uint32_t channel,
                         bool& changed);

// For callers; nothing else moves these walks.
bool FLCylInf_IterateId(FLCylInf& info, bool first, std::optional<FLGraSep>& separation);
bool FLCylInf_IterateScreen(FLCylInf& info, bool first, std::optional<FLGraSep>& separation,
                            FLScreen*& screen);

bool FLCylInf_GetImportedOrder(const FLCylInf& info, std::string& order); // FALSE: none, or several
bool FLCylInf_GradationUsed(const FLCylInf& info, std::string_view name);

// ---- The engraver ----------------------------------------------------------------------------------

void FLCylInf_SetEngineClassID(FLCylInf& info, const FLEngClassRef& id); // with the next two
void FLCylInf_SetAllScreenTypes(FLCylInf& info, FLScreenType type);      // master screens lose the outlines
void FLCylInf_EnsureEnginetypeConsistency(FLCylInf& info);
void FLCylInf_SetEngineControl(FLCylInf& info, const SEngCtrl& control); // only one of its class's type

void FLCylInf_AppendPartner(FLCylInf& info, const FLEngravingPartner& partner); // only one with a name
void FLCylInf_DeletePartner(FLCylInf& info, std::string_view name);
bool FLCylInf_IteratePartner(FLCylInf& info, bool first, FLEngravingPartner& partner);
std::string FLCylInf_GetMasterPartner(const FLCylInf& info); // empty: this cylinder leads
void FLCylInf_SetMasterPartner(FLCylInf& info, std::string_view name);

// ---- The text form; paths may be stored relative to the orders' directory --------------------------

void FLCylInf_Parse2(FLCylInf& info, bool completePaths);
void FLCylInf_Generate2(SIdPoolId key, const FLCylInf& info, bool clipPaths);

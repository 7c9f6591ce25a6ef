// A layout's information: what the production adds to the geometry of a page. It is the page's add-on, and
// is kept beside the page's file as ".fldl". FLDIO loads and saves the two together.
//
// Failures are thrown in section "FLAddInf" (FLExcept) and left in FLAddInf_error. Null, and a layout of the
// other type, are such failures unless an operation says otherwise; it then answers its default.
#pragma once

#include "production/layouts/FLAddonTab.h"
#include "production/layouts/FLCylInf.h"
#include "production/layouts/FLGraInf.h"

#include <variant>

enum class FLAddInfError : std::uint8_t {
    None = 0,
    NotOpened = 1,
    NotWritten = 2,
    WrongType = 3,
    NoRecord = 4
};
extern FLAddInfError FLAddInf_error; // loading and saving clear it
void FLAddInf_Error(FLAddInfError code, std::string_view text);

struct FLAddInf {
    std::variant<std::monostate, FLCylInf, FLGraInf> layout; // with neither it counts as a cylinder's
    Text<128> description;
    Text<128> projectNumber;
    FLPrintingMethod printingMethod = FLPrintingMethod::Unknown;
    std::string ldlName;
    std::optional<FLAddonTab> partAddons;
    bool damaged = false; // see FLAddInf_IsDamaged
};

// Its file holds more than could be read, and defaults stand in for what is lost. So nothing is made from it,
// and nothing written over, until the user saves it with FLDIO_Save. Takes null.
bool FLAddInf_IsDamaged(const FLAddInf* info);

// These number the page's add-ons, but don't give the record to the page.
FLAddInf FLAddInf_Create(LDpages& page, FLLayoutType type);
FLAddInf FLAddInf_CreatePrintlayout(LDpages& page, FLPrintingMethod method, FLOneupVersion version);

// A one-up of one channel is screened already: halftone screens pass it on, at its resolution as it is
// scaled.
FLAddInf FLAddInf_CreatePrintlayoutFromOneup(LDpages& page, FLPrintingMethod method, FLOneupVersion version,
                                             std::string_view oneup, double factorX, double factorY);
bool FLAddInf_GetImageInfos(std::string_view image, std::int32_t& channels, FLScreenResolution& resolution);

// ---- The file. Names are those of the page. --------------------------------------------------------

std::string FLAddInf_FileName(std::string_view ldlName);

// Or the old file stays. The page is saved when the new one is whole, and before it takes its place.
bool FLAddInf_Save(
    std::string_view ldlName, const FLAddInf* info, bool clipPaths,
    FunctionRef<bool()> savePage = [] { return true; });

// For saves that no user has asked for: throws nothing, and refuses damaged information.
bool FLAddInf_SaveChanges(std::string_view ldlName, const FLAddInf& info);

// A damaged file gives what stands in front of the damage. The second form makes the record the page's own,
// and fits the two together; for that the file must at least tell the layout's type.
std::optional<FLAddInf> FLAddInf_LoadByName(std::string_view ldlName, bool completePaths);
FLAddInf* FLAddInf_Load(LDpages& page, bool completePaths);

// For lists. Only the head of the file is read, and only when it has changed. Empty without a file.
struct FLAddInfCacheEntry {
    std::string description;
    std::string projectNumber;
};
const FLAddInfCacheEntry& FLAddInf_GetCacheEntry(std::string_view ldlName);
std::string FLAddInf_LoadDescription(std::string_view ldlName);
std::string FLAddInf_LoadProjectNumber(std::string_view ldlName);

// ---- Both types. A cylinder has no channels, and ignores their numbers. ----------------------------

FLLayoutType FLAddInf_LayoutType(const FLAddInf* info);
bool FLAddInf_CheckType(const FLAddInf* info, FLLayoutType type);

// These take null.
bool FLAddInf_IsPrintLayout(const FLAddInf* info);
bool FLAddInf_IsCylinderLayout(const FLAddInf* info);
bool FLAddInf_GradationUsed(const FLAddInf* info, std::string_view name);
FLEngraveKindSet FLAddInf_EngraveKindSet(const FLAddInf* info);
bool FLAddInf_GetImportedOrder(const FLAddInf* info, std::string& order);

void FLAddInf_PageModified(FLAddInf* info, const LDpages& page);
void FLAddInf_UpdatePartAddons(FLAddInf* info, LDpages& page);

FLEngClassRef FLAddInf_GetEngineClassID(const FLAddInf* info, std::uint32_t channel);
void FLAddInf_SetEngineClassID(FLAddInf* info, std::uint32_t channel, const FLEngClassRef& id);
const FLEngineClass* FLAddInf_GetEngineClass(const FLAddInf* info, std::uint32_t channel);
void FLAddInf_SetEngineClass(FLAddInf* info, std::uint32_t channel, const FLEngineClass* engineClass);

// FALSE when it is FLAddInf_notSet.
bool FLAddInf_GetEngravingShift(const FLAddInf* info, std::uint32_t channel, double& shift);
bool FLAddInf_GetPassPosition(const FLAddInf* info, std::uint32_t channel, double& position);
void FLAddInf_SetEngravingShift(FLAddInf* info, std::uint32_t channel, double shift);
void FLAddInf_SetPassPosition(FLAddInf* info, std::uint32_t channel, double position);

// ---- Print layouts; see FLGraInf -------------------------------------------------------------------

std::uint32_t FLAddInf_NumberOfChannels(const FLAddInf* info);
std::string FLAddInf_GetSeparationName(const FLAddInf* info, std::uint32_t channel);

FLScreen* FLAddInf_GetScreenRef(FLAddInf* info, std::uint32_t channel);
const FLScreen* FLAddInf_GetScreenRef(const FLAddInf* info, std::uint32_t channel);
void FLAddInf_SetScreen(FLAddInf* info, std::uint32_t channel, const FLScreen& screen);

SOutline2Parameter FLAddInf_GetOutline(const FLAddInf* info, std::uint32_t channel);
void FLAddInf_SetOutline(FLAddInf* info, std::uint32_t channel, const SOutline2Parameter& outline);

bool FLAddInf_GetRepeatValues(const FLAddInf* info, FLGraInfRepeatValues& values);
void FLAddInf_SetRepeatValues(FLAddInf* info, const FLGraInfRepeatValues& values);
bool FLAddInf_SetResolution(FLAddInf* info);

// ---- Cylinders; see FLCylInf -----------------------------------------------------------------------

FLCylInf* FLAddInf_Cylinder(FLAddInf* info);
const FLCylInf* FLAddInf_Cylinder(const FLAddInf* info);

// From a print layout's channel to a separation, with the printing method; and back.
void FLAddInf_SetAddInfo(FLAddInf* cylinder, const FLGraSep& separation, FLAddInf* print,
                         std::uint32_t channel, bool& changed);
void FLAddInf_Reexport(const FLAddInf* cylinder, const FLGraSep& separation, FLAddInf* print,
                       std::uint32_t channel);

bool FLAddInf_IterateId(FLAddInf* info, bool first, std::optional<FLGraSep>& separation);
bool FLAddInf_IterateScreen(FLAddInf* info, bool first, std::optional<FLGraSep>& separation,
                            FLScreen*& screen);

FLScreen* FLAddInf_GetSeparationScreenRef(FLAddInf* info, const std::optional<FLGraSep>& separation);
const FLScreen* FLAddInf_GetSeparationScreenRef(const FLAddInf* info,
                                                const std::optional<FLGraSep>& separation);
void FLAddInf_SetSeparationScreen(FLAddInf* info, const std::optional<FLGraSep>& separation,
                                  const FLScreen& screen);
void FLAddInf_SetScreenById(FLAddInf* info, const FLGraSep& separation, const FLScreen& screen);

// A separation that the cylinder doesn't have has the defaults, and keeps them.
FLCropValues FLAddInf_GetCropValues(const FLAddInf* info, const FLGraSep& separation);
FLScaleValues FLAddInf_GetScaleValues(const FLAddInf* info, const FLGraSep& separation);
SOutline2Parameter FLAddInf_GetSeparationOutline(const FLAddInf* info, const FLGraSep& separation);
void FLAddInf_SetCropValues(FLAddInf* info, const FLGraSep& separation, const FLCropValues& values);
void FLAddInf_SetScaleValues(FLAddInf* info, const FLGraSep& separation, const FLScaleValues& values);
void FLAddInf_SetSeparationOutline(FLAddInf* info, const FLGraSep& separation,
                                   const SOutline2Parameter& outline);

std::optional<FLPlatesPlate> FLAddInf_GetPlate(const FLAddInf* info);
std::optional<FLPlatesVacuumCylinder> FLAddInf_GetVacuumCylinder(const FLAddInf* info);
std::vector<std::string> FLAddInf_GetCylinderNumbers(const FLAddInf* info);
SEngCtrl* FLAddInf_GetEngineControl(FLAddInf* info);
void FLAddInf_SetPlate(FLAddInf* info, const std::optional<FLPlatesPlate>& plate);
void FLAddInf_SetVacuumCylinder(FLAddInf* info, const std::optional<FLPlatesVacuumCylinder>& vacuumCylinder);
void FLAddInf_SetCylinderNumbers(FLAddInf* info, std::vector<std::string> numbers);
void FLAddInf_SetEngineControl(FLAddInf* info, const SEngCtrl& control);

bool FLAddInf_IteratePartner(FLAddInf* info, bool first, FLEngravingPartner& partner);
void FLAddInf_AppendPartner(FLAddInf* info, const FLEngravingPartner& partner);
void FLAddInf_DeletePartner(FLAddInf* info, std::string_view name);
std::string FLAddInf_GetMasterPartner(const FLAddInf* info);
void FLAddInf_SetMasterPartner(FLAddInf* info, std::string_view name);

// See FLRArea. The areas are those of the page as it was loaded, or last said to be modified.
bool FLAddInf_GetFirstRasterArea(FLAddInf* info, FLRasterArea& area);
bool FLAddInf_GetNextRasterArea(FLAddInf* info, FLRasterArea& area);
void FLAddInf_SetCurrRasterAreaAddon(FLAddInf* info, void* addon);
FLSubAreaList FLAddInf_GetSubAreaList(FLAddInf* info, const FLGraSep& separation);
bool FLAddInf_GetSingleRasterArea(const FLAddInf* info, FLRasterArea& area);
bool FLAddInf_IntersectingRasterAreas(const FLAddInf* info);
bool FLAddInf_GetResolution(const FLAddInf* info, FLScreenResolution& output);

// The kinds of engravers that a site feeds, from rezizEngineClasses.cfg along YOLTENV. The file is read once,
// by the first question outside a parse. Without it there is one class, of our own laser.
#pragma once

#include "base/EnumSet.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"
#include "containers/tables/SIdPool.h"
#include "engravers/SEngCtrl.h"
#include "production/FLTypes.h"
#include "production/machines/FLEngCtrl.h"
#include "production/machines/FLServer.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::string_view FLEngCls_cfgFile = "rezizEngineClasses.cfg";

enum class FLEngClsError : std::uint8_t { None = 0, NoReference = 1, NotConfigured = 2, Damaged = 3 };
extern FLEngClsError FLEngCls_error; // of the last question; none is a failure

enum class FLEngClassType : std::uint8_t {
    DrovenkaLaser = 0,
    Pelgast = 1,
    MDCElectromechanical = 2,
    MDCLaser = 3,
    MDCrti = 4,
    Ohio = 5
};
bool FLEngCls_ConvertEngineType(SEngCtrlEngineType engineType, FLEngClassType& type); // FALSE for None
SEngCtrlEngineType FLEngCls_ClassToEngineType(FLEngClassType type); // None without an engine control
bool FLEngCls_EngineCtrlSupported(SEngCtrlEngineType engineType);

// How layouts name a class.
struct FLEngClassID {
    FLEngClassType type = FLEngClassType::DrovenkaLaser;
    Text<128> identifier;
    bool operator==(const FLEngClassID&) const = default;
};
using FLEngClassRef = std::optional<FLEngClassID>; // none: the default class of high resolution
void FLEngCls_ParseEngineClassID(FLEngClassRef& id);
void FLEngCls_GenerateEngineClassID(SIdPoolId key,
                                    const FLEngClassRef& id); // not in the default configuration

struct FLFileProof {
    std::string targetFolder; // empty: no proof
    Text<128> dataFormat = ".tif";
    Text<128> specialOptions;
    double dpi = 300;
};

struct FLEngineClass { // the initial values are those of our own laser
    FLEngClassID id;
    bool enabled = true; // in a list for choosing
    Text<128> description;
    FLOneupVersion oneupVersion = FLOneupVersion::HighResolution;
    FLScreenType screenType = FLScreenType::Halftone;
    FLSeamlessDivisor seamlessDivisor;
    FLRotation rotation = FLRotation::Counterclockwise;
    bool mirrorY = true;
    Text<128> dataFormat = ".qgf";
    Text<128> specialOptions1Bit;
    Text<128> specialOptions8Bit;
    bool isDefault = false;
    Text<128> defaultForImport; // in capitals
    bool dosFilenames = false;
    bool singleDataFile = false;
    bool parameterEditable = true;
    bool controlFileRequired = false;
    bool distortByAdaptingResolution = true; // around the cylinder; stays on with another type
    bool sendCombinedEnabled = false;
    bool recycleEloNumber = false;
    std::string dataNameScheme;
    FLFileProof fileProof;
    std::vector<FLServer> servers;
};
using FLEngineClassList = std::vector<FLEngineClass>;

void FLEngCls_SetDataDefaults(FLEngineClass& engineClass); // those of its type
void FLEngCls_SetSpecialOpts(FLEngineClass& engineClass);  // where its type needs some, and it has none
std::string FLEngCls_GetEngineClassInfo(const FLEngineClass& engineClass); // for the user

// These give null when there is none. Without a description: the first server.
const FLServer* FLEngCls_GetNthServerRef(const FLEngineClass* engineClass, std::size_t n);
const FLServer* FLEngCls_GetServerRef(const FLEngineClass* engineClass, std::string_view description);
const FLEngineClass* FLEngCls_GetNthEngineClass(const FLEngineClassList& list, std::size_t n);
const FLEngineClass* FLEngCls_SearchForID(const FLEngineClassList& list, const FLEngClassRef& id);

// ---- The configuration ---------------------------------------------------------------------------

void FLEngCls_Init();
void FLEngCls_RegisterDefaultEngineCtrl(); // the customer's standards become the defaults of their families

// The last class of the file comes first. FALSE without a file. The dump, which may be null, hears of faults.
// The error is Damaged when there is a file, but not all of it could be read.
bool FLEngCls_LoadConfiguration(FLEngineClassList& list, BFileIO dump);
void FLEngCls_DumpConfiguration(BFileIO dump);

// In the file's order; enabled are those that can take such one-ups, and whose parameters can be set.
FLEngineClassList FLEngCls_CreateEngineClassList(FLOneupVersion version);

bool FLEngCls_DefaultConfiguration(); // one class, of our own laser
// FALSE for a class that was renamed or given up, or may stand where the file is damaged: what layouts hold
// for it is left alone. In the default configuration all of them are our own laser.
bool FLEngCls_Known(const FLEngClassRef& id);
std::size_t FLEngCls_NumberOfEngineClasses();
FLOneupVersion FLEngCls_PossibleOneupVersions();
bool FLEngCls_OneupVersionValid(FLOneupVersion version);
FLScreenTypeSet FLEngCls_PossibleScreenTypes();
bool FLEngCls_EngineTypePossible(SEngCtrlEngineType engineType);
bool FLEngCls_DrovenkaLaserPossible();
bool FLEngCls_DGImportPossible();
std::string FLEngCls_RtiExportDir();

FLEngClassRef FLEngCls_DefaultClassIDByVersion(FLOneupVersion version); // Both: the one marked as the default
FLEngClassRef FLEngCls_DefaultClassID();
// By its name; without one by the kind of import, else by the type.
FLEngClassRef FLEngCls_ClassIDForImport(std::string_view name, SIdPoolId importKind,
                                        SEngCtrlEngineType engineType);

// ---- One class -----------------------------------------------------------------------------------

// What isn't configured is made up, with the defaults of its type. Null only without a reference and a
// default.
const FLEngineClass* FLEngCls_GetEngineClass(const FLEngClassRef& id);

std::string FLEngCls_GetExportFormat(const FLEngClassRef& id); // a suffix
std::string FLEngCls_GetExportSpecialOpts(const FLEngClassRef& id, bool eightBit);
std::string FLEngCls_GetExportOptions(const FLEngClassRef& id, bool eightBit); // of the export tools
FLRotation FLEngCls_GetExportRotation(const FLEngClassRef& id);
bool FLEngCls_GetExportMirrorY(const FLEngClassRef& id);
std::string FLEngCls_GetExportNamescheme(const FLEngClassRef& id);
bool FLEngCls_ExportDosNames(const FLEngClassRef& id);
bool FLEngCls_ParameterEditable(const FLEngClassRef& id);
bool FLEngCls_ControlFileRequired(const FLEngClassRef& id);
bool FLEngCls_DistortByAdaptingResolution(const FLEngClassRef& id);
bool FLEngCls_RecycleEloNumber(const FLEngClassRef& id);
FLScreenType FLEngCls_GetScreenType(const FLEngClassRef& id);
FLOneupVersion FLEngCls_GetOneupVersion(const FLEngClassRef& id);
bool FLEngCls_DirectConnection(const FLEngClassRef& id);
bool FLEngCls_SendCombinedEnabled(const FLEngClassRef& id);
SEngCtrlEngineType FLEngCls_GetEngineType(const FLEngClassRef& id);
FLSeamlessDivisor FLEngCls_GetSeamlessDivisor(const FLEngClassRef& id);
bool FLEngCls_SingleDataFile(const FLEngClassRef& id);
bool FLEngCls_FileProofAtExport(const FLEngClassRef& id, FLFileProof& proof);

std::string FLEngCls_GetDataFilename(const FLEngClassRef& id, std::string_view cylinder, std::int32_t number);
std::string FLEngCls_GetFastAdvanceFilename(const FLEngClassRef& id,
                                            std::string_view name); // empty: has none

// Empty for a class without control files. The second gives an RTI layout a new number when it needs one.
std::string FLEngCls_GetControlFilename(const FLEngClassRef& id, std::string_view dataFile);
std::string FLEngCls_BuildControlFilename(const FLEngClassRef& id, std::string_view dataFile,
                                          const FLEngCtrlEloOwner& owner);

// The sides, 1 to 4, and the two axes are the front-end's.
void FLEngCls_PrintingSideToMirroring(const FLEngClassRef& id, std::int32_t side, bool& first, bool& second);

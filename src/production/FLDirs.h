// Where the production data lie, and how their directories and files are named:
//
//     ROOT/flexorders/AB12/{data,tmp,pool,gravurepool,pspool}    data/ has info.qif and AB12_03.ldl
//     ROOT/flexcyls/AB12_Z2/AB12_Z2.ldl                          and the data files for the engraver
//     ROOT/flexbatch/night/night.qbj
//     ROOT/flexdat/{gradations,screens,dotshapes,engines,snapshot}
//
// Nothing is raised.
#pragma once

#include "base/FunctionRef.h"
#include "base/Text.h"
#include "containers/numbers/SDateAri.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct RenameScheme;

void FLDirs_Body(); // makes the directories below the default root

inline constexpr std::string_view FLDirs_configFile = "reziz.conf"; // in the customer directory

// ---- The root and its directories ----------------------------------------------------------------

// The empty text stands for the default root, the projects' directory. FALSE: a directory can't be made.
bool FLDirs_SetDataRoot(std::string_view root);
std::string FLDirs_GetDataRoot();

std::string FLDirs_GetOrderDir();
std::string FLDirs_GetCylinderDir();
std::string FLDirs_GetBatchDir();
std::string FLDirs_GetDataDir();
std::string FLDirs_GetGradaDir();
std::string FLDirs_GetLaserGradaDir();
std::string FLDirs_GetScreenDir();
std::string FLDirs_GetDotShapeDir();
std::string FLDirs_GetSnapshotDir();
std::string FLDirs_GetEngineDir(std::string_view name);    // names are stored with backslashes
std::string FLDirs_GetHotfolderDir(std::string_view name); // never made here

// Nothing is made.
void FLDirs_ChangeOrderDir(std::string_view path);
void FLDirs_ChangeCylinderDir(std::string_view path);
void FLDirs_ChangeBatchDir(std::string_view path);

// ---- Paths ---------------------------------------------------------------------------------------

std::string FLDirs_OrderPath(std::string_view order);
std::string FLDirs_PoolPath(std::string_view order);
std::string FLDirs_GravurePoolPath(std::string_view order); // images of high resolution
std::string FLDirs_PsPoolPath(std::string_view order);
std::string FLDirs_OrderDataPath(std::string_view order);
std::string FLDirs_OrderTmpPath(std::string_view order);
std::string FLDirs_PrintLayoutPath(std::string_view order); // their directory
std::string FLDirs_OrderInfoPath(std::string_view order);
std::string FLDirs_DefaultColorSemantics(std::string_view order);
std::string FLDirs_CylinderPath(std::string_view cylinder);
std::string FLDirs_CylinderFullName(std::string_view cylinder); // its layout
std::string FLDirs_CylinderLastSendStamp(std::string_view cylinder);
std::string FLDirs_CylinderLastSyncStamp(std::string_view cylinder);
std::string FLDirs_BatchPath(std::string_view batch);
std::string FLDirs_BatchFullName(std::string_view batch);

void FLDirs_ConvertToHRpath(std::string& path); // from the pool to the gravure pool

// Layouts store their paths relative to a base, the orders' directory.
void FLDirs_CompletePath(std::string& path, std::string_view base);
void FLDirs_ClipPath(std::string& path, std::string_view base);
void FLDirs_CompletePrintlayoutPath(std::string& path);
void FLDirs_ClipPrintlayoutPath(std::string& path);
void FLDirs_CompleteOneupPath(std::string& path);
void FLDirs_ClipOneupPath(std::string& path);

bool FLDirs_PathStartsWith(std::string_view path, std::string_view prefix); // as texts
bool FLDirs_IsOrderLocal(std::string_view path);
bool FLDirs_IsCylinderLocal(std::string_view path);
std::string FLDirs_OrderName(std::string_view path); // of a file in a pool or in data/; else empty
void FLDirs_NukeTrailingSlash(std::string& path);

// ---- Names ---------------------------------------------------------------------------------------

void FLDirs_Init(); // takes the longest order name from the settings, once; the checks call it

// At least 2 characters: letters, digits, "-", "." and "_". The reason is a text for the user.
bool FLDirs_NameOK(std::string_view name, std::size_t longest, TextOut reason);
bool FLDirs_OrderNameOK(std::string_view name, TextOut reason);
bool FLDirs_CylinderNameOK(std::string_view name, TextOut reason);
bool FLDirs_BatchNameOK(std::string_view name, TextOut reason);
bool FLDirs_OneupNameOK(std::string_view name, TextOut reason);
bool FLDirs_PrintLayoutNameOK(std::string_view name, TextOut reason);
bool FLDirs_LetterDigitAllowedChar(char c);
bool FLDirs_InRange(char low, char c, char high);
bool FLDirs_IsDecimalNum(std::string_view text, std::size_t start); // from there to its end

void FLDirs_BuildValidName(std::string& name, std::size_t shortest, std::size_t longest);
void FLDirs_BuildValidOrderName(std::string& name);
void FLDirs_BuildValidOneupName(std::string& name);

// Print layouts: AB12_03.ldl, AB12_3b.ldl.
struct FLPrintLayoutNumber {
    std::int32_t number = 1;
    std::int32_t letter = -1; // none; 1 is "a"
};
bool FLDirs_EqualPrintLayoutNumber(FLPrintLayoutNumber a, FLPrintLayoutNumber b);
std::string FLDirs_BuildPrintLayoutName(std::string_view order, FLPrintLayoutNumber number);
bool FLDirs_SplitPrintLayoutName(std::string_view path, std::string& order, FLPrintLayoutNumber& number);
std::string FLDirs_OrderFromLDLName(std::string_view path); // empty: no print layout
std::string FLDirs_PrintLayoutFromLDLName(std::string_view path);

// Layouts of cylinders: the order's name, "_Z" and the cylinder's number, as in AB12_Z2.ldl.
std::string FLDirs_BuildCylinderLayoutName(std::string_view name, std::int32_t number); // the whole path
bool FLDirs_SplitCylinderLayoutName(std::string_view path, std::string& name, std::int32_t& number);
bool FLDirs_OrderFromCylinderName(std::string_view name, std::string& order); // AB12_Z2, AB12_03_Z2
std::string FLDirs_CylinderFromLDLName(std::string_view path);

// ---- Data files for the engraver -----------------------------------------------------------------

// Of layout job.ldl: job_1.qgf, job_2.qgf. A scheme (see SRename) may give them other names. Old systems
// want at most 8 characters in front of the suffix: the numbers of the cylinder and the file, and what fits
// of the name.
std::string FLDirs_GravDataFileName(std::string_view layout, std::string_view suffix, std::int32_t number,
                                    bool dosName = false, std::string_view scheme = "");
bool FLDirs_SplitGravDataFileName(std::string_view path, std::string& cylinder, std::int32_t& cylinderNumber,
                                  std::int32_t& number);
std::string FLDirs_GravDataFileCounter(std::string_view layout); // a file that holds the last number

RenameScheme* FLDirs_GetNameScheme(std::string_view name); // loaded once; null when it can't be read

// ---- Directories, files and stamps ---------------------------------------------------------------

bool FLDirs_MkDir(std::string_view path);      // open to everybody; TRUE also when it was there
void FLDirs_RmDir(std::string_view path);      // with all that it holds
bool FLDirs_RemoveFile(std::string_view path); // TRUE also when there was none
bool FLDirs_OnSameFilesystem(std::string_view a, std::string_view b);
SDateAriStamp FLDirs_LastModified(std::string_view path); // local time; zero when it can't be read

// These do nothing for a name that fails its check.
bool FLDirs_MkOrderDirs(std::string_view order);
bool FLDirs_MkCylinderDir(std::string_view cylinder);
bool FLDirs_MkBatchDir(std::string_view batch);
void FLDirs_RemoveOrder(std::string_view order);
void FLDirs_RemoveCylinder(std::string_view cylinder);
void FLDirs_RemoveBatch(std::string_view batch);

void FLDirs_AssertPsPool(std::string_view order);

// The working directory. Each change that succeeded wants its return.
bool FLDirs_ChangeToOrder(std::string_view order);
bool FLDirs_ChangeToPrintLayoutPath(std::string_view order);
bool FLDirs_ChangeToCylinder(std::string_view cylinder);
void FLDirs_ReturnToCurrent();

void FLDirs_TouchStamp(std::string_view path);
void FLDirs_TouchLastEngravingStamp(std::string_view file); // in that file's directory

// An image with its overviews, its separations, its list of skipped rows and, if asked for, its data of high
// resolution. The destination takes the source's suffix, and loses what an older image has left there. Inks
// that another image uses, too, stay, and who moves takes a copy. A source that is missing is no failure.
bool FLDirs_LinkImage(std::string_view source, std::string_view destination, bool withQhf);
bool FLDirs_MoveImage(std::string_view source, std::string_view destination, bool withQhf);
bool FLDirs_CopyImage(std::string_view source, std::string_view destination, bool withQhf);
bool FLDirs_RemoveImage(std::string_view image, bool withQhf);
bool FLDirs_ImageFileOp(std::string_view source, std::string_view destination, bool withQhf,
                        FunctionRef<bool(std::string_view source, std::string_view destination)> operation);
std::string FLDirs_QhfName(std::string_view image);

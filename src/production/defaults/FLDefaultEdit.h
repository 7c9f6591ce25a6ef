// The customer's defaults as an editor sees them: a list of named elements for each class.
//
// An editor changes elements in place, marks them as changed and their class as modified, saves, and cleans
// up. Saving keeps what other programs have saved meanwhile. Editing never loads the file; elements stay
// where they are until a question or a save finds that somebody else has changed it.
#pragma once

#include "containers/text/FollowedFile.h"
#include "production/defaults/FLDefault.h"

#include <list>
#include <variant>

enum class FLDefaultClass : std::uint8_t {
    CylinderValues = 0,
    MaxDistortion,
    Gradation,
    ScreenGroup,
    GravureParameters,
    Screen,
    ScreenAngle,
    MasterScreen,
    MDCLaserControl,
    MDCrtiControl,
    AlignmentLines,
    GreyLevelRanges,
    BatchJobParameters,
    LaserPowerGradation,
    LayeredEngravingParameters
};
inline constexpr std::size_t FLDefault_classCount = 15;
bool FLDefault_OnlyOneEntryPossible(FLDefaultClass elementClass); // a hint; nothing enforces it

struct FLDefaultScreen { // one for all channels
    FLPrintingMethod method = FLPrintingMethod::Reziz;
    FLScreen screen;
};
struct FLDefaultLaserGradation {
    std::string file;
};
struct FLDefaultLayerParams {
    bool reverseLayers = false;
};

struct FLDefaultElement {
    Text<127> name;
    FLDefaultClass elementClass = FLDefaultClass::CylinderValues;
    bool selected = false;
    bool isStandard = false;
    bool changed = false; // wins over what others have saved
    std::variant<FLDefaultCylValues, FLDefaultMaxDistortion, FLDefaultGradation, FLDefaultScreenGroup,
                 FLEngraveParams, FLDefaultScreen, FLDefaultAngleGroup, SEngCtrl, FLDefaultAlignColor,
                 FLDefaultGreyLevels, FLDefaultBatchParams, FLDefaultLaserGradation, FLDefaultLayerParams>
        values; // the kind of its class
};
using FLDefaultList = std::list<FLDefaultElement>; // descending by name; a name may occur several times

// ---- Elements and lists --------------------------------------------------------------------------

FLDefaultElement FLDefault_CreateElement(std::string_view name, FLDefaultClass elementClass);
bool FLDefault_Different(const FLDefaultElement& a, const FLDefaultElement& b); // of one class

FLDefaultElementInfo FLDefault_SetDefaultElementInfo(); // with the site's printing method
FLDefaultElementInfo FLDefault_GetElementInfo(const FLDefaultElement& element);
bool FLDefault_EqualInfos(FLDefaultClass elementClass, const FLDefaultElementInfo& a,
                          const FLDefaultElementInfo& b);

FLDefaultElement& FLDefault_SortedInsert(FLDefaultList& list,
                                         FLDefaultElement element); // behind its namesakes
void FLDefault_SetFirstStandard(FLDefaultList& list, const FLDefaultElementInfo& info);
void FLDefault_UnsetStandard(FLDefaultList& list, const FLDefaultElementInfo& info);
void FLDefault_Unselect(FLDefaultList& list);

// The first one, or null.
FLDefaultElement* FLDefault_SearchName(FLDefaultList& list, std::string_view name);
FLDefaultElement* FLDefault_SearchStandard(FLDefaultList& list, const FLDefaultElementInfo& info);
FLDefaultElement* FLDefault_Selected(FLDefaultList& list);

// ---- Screens of elements -------------------------------------------------------------------------

FLDefaultScreen FLDefault_SetDefaultScreen(const FLDefaultElementInfo& info); // the built-in one
FLDefaultScreenGroup FLDefault_SetScreenGroup(const FLDefaultScreen& one, const FLDefaultElementInfo& info);
void FLDefault_UpdateScreenGroup(FLDefaultScreenGroup& group, const FLDefaultElementInfo& info);

// ---- Stores --------------------------------------------------------------------------------------

struct FLDefaultLists {
    FileStamp stamp; // of the file that it was read from or written to
    EnumSet<FLDefaultClass, std::uint16_t> modified;
    std::array<FLDefaultList, FLDefault_classCount> lists;
    FLDefaultList removed; // so that merging doesn't bring them back

    FLDefaultList& operator[](FLDefaultClass elementClass) {
        return lists[static_cast<std::size_t>(elementClass)];
    }
};

bool FLDefault_Load(FLDefaultLists& store); // a missing file is an empty one
bool FLDefault_ConfigFileChanged(const FLDefaultLists& store);
void FLDefault_MergeChanges(FLDefaultLists& current, FLDefaultLists loaded);
bool FLDefault_MySave(FLDefaultLists& store); // whatever the file holds

// ---- The program's own store ---------------------------------------------------------------------

FLDefaultList* FLDefault_GetList(FLDefaultClass elementClass, bool reloadIfChanged); // null: that failed
bool FLDefault_ElementConfigured(FLDefaultClass elementClass);

// These mark the class as modified. An element becomes the standard where there is none.
FLDefaultElement& FLDefault_AddElement(FLDefaultClass elementClass, std::string_view name, bool selected);
void FLDefault_RemoveElement(const FLDefaultElement& element);
void FLDefault_UpdateElement(FLDefaultElement& element,
                             const FLDefaultElementInfo& info); // its values follow

void FLDefault_SetModified(FLDefaultClass elementClass, bool modified);
bool FLDefault_ClassModified(FLDefaultClass elementClass);
bool FLDefault_SomethingModified();

// Never over a file that can't be read, nor in a process that could not read reziz.cfg when it first asked.
bool FLDefault_Save();
void FLDefault_Cleanup(bool reload);  // ends the editing; reloading discards what wasn't saved
bool FLDefault_LoadConfigFile();      // the old contents stay when it fails
void FLDefault_AssertConfigEntries(); // adds and saves what the site's engravers and imports need

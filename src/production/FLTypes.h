// Small values that the whole production model and the engraving jobs share.
#pragma once

#include "base/EnumSet.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "colour/SColSepa.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

// What is engraved.
enum class FLEngraveKind : std::uint8_t {
    Kind2D = 0,
    Kind3D = 1,
    Kind3DGradation = 2,
    Kind3DScreen = 3,
    Kind3DMasterScreen = 4,
    Kind3DOutline = 5,
    LayeredScreen = 6
};
using FLEngraveKindSet = EnumSet<FLEngraveKind>;
bool FLTypes_FindEngraveKind(std::string_view name, FLEngraveKind& kind);
void FLTypes_StringToEngraveKindSet(std::string_view text, FLEngraveKindSet& kinds); // skips unknown names
void FLTypes_EngraveKindSetToString(FLEngraveKindSet kinds, TextOut text);           // "2D,3D+Gradation"

enum class FLBrushMode : std::uint8_t { Off = 0, Advance = 1, Return = 2, Both = 3 };

struct FLBrushParams {
    FLBrushMode brushMode = FLBrushMode::Off;
    bool slowBrushing = false;
};
void FLTypes_InitBrushParams(FLBrushParams& params);
bool FLTypes_EqualBrushParams(const FLBrushParams& a, const FLBrushParams& b);

// A layered engraving runs the whole job once for each layer. Layers count from 1, layer n is layers[n - 1].
struct FLLayer {
    FLBrushMode brushMode = FLBrushMode::Off;
};
inline constexpr std::int32_t FLTypes_maxLayers = 256;

struct FLLayerParams {
    std::int32_t layerCount = 0; // what exceeds maxLayers counts, but has no entry in layers
    std::int32_t firstLayer = 0;
    std::int32_t lastLayer = 0;
    std::int32_t interruptAfter = 0;    // every so many layers; 0: never
    std::int32_t extraPassInterval = 0; // likewise
    double focusAdjust = 0;             // micrometres for each layer
    double extraPassFocusOffset = 0;
    FLBrushMode extraPassBrushMode = FLBrushMode::Off;
    bool alternateDirection = false;
    bool cleanExhauster = false;
    bool reverseLayers = false;
    bool returnFocusOnInterrupt = false;
    FLLayer layers[FLTypes_maxLayers];
};
void FLTypes_InitLayerParams(FLLayerParams& params);
bool FLTypes_EqualLayerParams(const FLLayerParams& a, const FLLayerParams& b);
void FLTypes_InitLayer(FLLayer& layer);
bool FLTypes_EqualLayers(const FLLayer& a, const FLLayer& b);

// Passes, extra ones included. The numbers may come from outside: computed, never counted.
std::int32_t FLTypes_EffectiveLayerCount(const FLLayerParams& params);

enum class FLPrintingMethod : std::uint8_t { Unknown = 0, Reziz = 1, Gravure = 2, Embossing = 3 };
inline constexpr std::string_view FLTypes_printingMethods[] = {"unknown", "reziz", "gravure", "embossing"};
using FLPrintingMethodSet = EnumSet<FLPrintingMethod, std::uint32_t>;
FLPrintingMethodSet FLTypes_AllPrintingMethods();
FLPrintingMethod FLTypes_FirstPrintingMethod(FLPrintingMethodSet methods);

enum class FLScreenType : std::uint8_t { None = 0, Halftone = 1, Master = 2 };
inline constexpr std::string_view FLTypes_screenTypes[] = {"no_screen", "halftone_screen", "master_screen"};
using FLScreenTypeSet = EnumSet<FLScreenType>;

// By a quarter. The files spell the last one so.
enum class FLRotation : std::uint8_t { None = 0, Clockwise = 1, Counterclockwise = 2 };
inline constexpr std::string_view FLTypes_rotations[] = {"no_rotation", "clockwise", "conterclockwise"};

enum class FLLayoutType : std::uint8_t { Cylinder = 0, Print = 1 };

// Whether an engraver takes one-ups of high resolution. Both: of a site, never of one engraver.
enum class FLOneupVersion : std::uint8_t { HighResolution = 0, Normal = 1, Both = 2 };

// Automation interfaces. Names are read in any case; what isn't known is None.
enum class FLImportMode : std::uint8_t { None = 0, Taverlind = 1, Taverlind2 = 2 };
enum class FLImportSource : std::uint8_t { None = 0, IFS = 1, SAP = 2 };
enum class FLProofExportMode : std::uint8_t { None = 0, GMG = 1 };
enum class FLMISExportMode : std::uint8_t { None = 0, GodX = 1 };
FLImportMode FLTypes_StringToImportMode(std::string_view text);
void FLTypes_ImportModeToString(FLImportMode mode, TextOut text);
bool FLTypes_StringToImportSource(std::string_view text, FLImportSource& source);
void FLTypes_ImportSourceToString(FLImportSource source, TextOut text);
FLProofExportMode FLTypes_StringToProofExportMode(std::string_view text);
void FLTypes_ProofExportModeToString(FLProofExportMode mode, TextOut text);
FLMISExportMode FLTypes_StringToMISExportMode(std::string_view text);
void FLTypes_MISExportModeToString(FLMISExportMode mode, TextOut text);

// Lists: each record owns the next one, the empty list is null. Lend `const T*` to look through one.
struct FLNameEntry;
void Free(FLNameEntry* list) noexcept;
using FLNamelist = Owned<FLNameEntry>;

struct FLNameEntry {
    FLNamelist next;
    bool flags[2] = {};
    Text<128> name;
    Text<128> description;
    Text<128> texts[2];
    Text<128> elementName; // in the customer's defaults
    Text<1024> longText;
    std::uint8_t lastFlag = 0;
    void* addInfo = nullptr; // belongs to whoever filled the list
};
FLNamelist FLTypes_NNew();
void FLTypes_NDispose(FLNamelist& entry); // with what follows it
std::size_t FLTypes_CountEntries(const FLNameEntry* list);
void FLTypes_DestroyNamelist(FLNamelist& list);
void FLTypes_DestroyNamelistAndAddInfo(FLNamelist& list, void (*disposer)(void*& addInfo));

struct FLItem;
void Free(FLItem* list) noexcept;
using FLItemlist = Owned<FLItem>;

struct FLItem {
    FLItemlist next;
    bool enabled = true;
    Text<128> info; // shown: "description:  name", or the name alone
    Text<128> name; // searched
};
FLItemlist FLTypes_CreateItem(std::string_view name, std::string_view info);
FLItemlist FLTypes_CopyNameToItemList(const FLNameEntry* list);
FLItemlist FLTypes_CopyItemlist(const FLItem* list);
std::size_t FLTypes_CountItems(const FLItem* list);
void FLTypes_DestroyItemlist(FLItemlist& list);
FLItem* FLTypes_GetFirstEnabledItem(FLItem* list);
FLItem* FLTypes_GetNthItem(FLItem* list, std::size_t n); // from 0
FLItem* FLTypes_SearchItem(FLItem* list, std::string_view name);
void FLTypes_SplitItemInfo(std::string_view info, TextOut description, TextOut name);
FLItemlist
FLTypes_CreateEnginelist(); // the customer's engine files; copies the default one when there is none

enum class FLFileType : std::uint8_t { Unknown = 0, Data = 1, Control = 2, FastAdvance = 3 };
struct FLFile;
void Free(FLFile* list) noexcept;
using FLFilelist = Owned<FLFile>;

struct FLFile {
    FLFilelist next;
    FLFileType type = FLFileType::Unknown;
    Text<1024> path;
    Text<128> texts[2];
};
FLFilelist FLTypes_CreateFile(std::string_view path, std::string_view text1, std::string_view text2,
                              FLFileType type);
FLFile* FLTypes_SearchFile(FLFile* list, std::string_view path);
void FLTypes_DestroyFilelist(FLFilelist& list);
void FLTypes_FileTypeToString(FLFileType type, TextOut text);
bool FLTypes_StringToFileType(std::string_view text, FLFileType& type);

struct FLImageInfo {
    std::uint8_t kind = 0;
    std::int32_t width = 0; // pixels
    std::int32_t height = 0;
    double horizontalResolution = -1.0; // unknown
    double verticalResolution = -1.0;
    std::int32_t value1 = 0;
    std::int32_t value2 = 8;
    bool flag = false;
};
void FLTypes_SetDefaultImageInfo(FLImageInfo& info);
bool FLTypes_EqualImageInfos(const FLImageInfo& a, const FLImageInfo& b);
bool FLTypes_EqualImageSizes(const FLImageInfo& a, const FLImageInfo& b); // the same size on paper

struct FLOutputInfo {
    std::uint8_t kind = 0;
    double values[2] = {};
    bool flag = false;
};
void FLTypes_SetDefaultOutputInfo(FLOutputInfo& info);

struct FLOrderParams {
    Text<128> orderName;
    Text<128> orderNumber;
    Text<128> orderInfo;
    Text<128> customer;
    Text<128> dessin;
    Text<128> operatorName;
    Text<5120> remarks;
    FLOneupVersion oneupVersion = FLOneupVersion::HighResolution;
    FLPrintingMethod printingMethod = FLPrintingMethod::Unknown;
    double linesMechanical = 20.0;
};
void FLTypes_InitOrderParams(FLOrderParams& params);
bool FLTypes_EqualOrderParams(const FLOrderParams& a, const FLOrderParams& b);

struct FLPrnLayoutParams {
    double gravureWidth = 0; // mm
    double gravureHeight = 0;
    double gravureLinesX = 100.0; // for each mm
    double gravureLinesY = 100.0;
    std::int32_t gravureColors = 4;
    SColSepaTable separations;
    Text<512> texts[2];
};
void FLTypes_InitPrnLayoutParams(FLPrnLayoutParams& params);
bool FLTypes_EqualPrnLayoutParams(const FLPrnLayoutParams& a, const FLPrnLayoutParams& b);

struct FLCylLayoutParams {
    double values[4] = {0, 0, 100.0, 100.0};
};
void FLTypes_InitCylLayoutParams(FLCylLayoutParams& params);
bool FLTypes_EqualCylLayoutParams(const FLCylLayoutParams& a, const FLCylLayoutParams& b);

struct FLRipParams {
    double resolution = 0;
    bool flags[2] = {};
};
void FLTypes_InitRipParams(FLRipParams& params, std::uint8_t kind);

struct FLSeamlessDivisor {
    std::int32_t divisor1Bit = 1;
    std::int32_t divisor8Bit = 1;
};
void FLTypes_InitSeamlessDivisor(FLSeamlessDivisor& divisor);

struct FLFileAttributes {
    std::int32_t values[3] = {-1, -1, -1};
};
void FLTypes_InitFileAttributes(FLFileAttributes& attributes);
bool FLTypes_EqualFileAttributes(const FLFileAttributes& a, const FLFileAttributes& b, bool compareSecond);

// A pixel of one ink in the colours of a preview; hues count from 1 to 9.
std::array<std::uint8_t, 3> FLTypes_InkPixel(std::uint8_t pixel, std::uint8_t hue);

// "Cyan", "Cyan #2", "Cyan #3"; a process colour that gets a number becomes a spot colour.
void FLTypes_AssertUniqueColorNames(std::span<SColSepaChannel> channels);

bool FLTypes_EnableInverted3DWithGradation(); // a customer's switch, read once
inline constexpr std::string_view FLTypes_batchSuffix = ".qbj";

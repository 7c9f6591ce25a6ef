// The site's standard parameters, from reziz.conf in the customer directory. Nothing is ever raised.
//
// Each question follows changes of the file. Without a file, without a standard, or after a damage, the
// answers are the built-in defaults. Editors work on the lists of FLDefaultEdit.h.
#pragma once

#include "base/Text.h"
#include "engravers/SEngCtrl.h"
#include "production/FLTypes.h"
#include "production/defaults/FLScreen.h"
#include "server/ruz/FLEngrPrm.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// FALSE when the file can't be read, and without "always" when it hasn't changed. Unsaved changes are lost.
bool FLDefault_Reload(bool always);

template <class Values> struct FLDefaultNamed {
    std::string name;
    Values values;
};

// ---- Engraving -----------------------------------------------------------------------------------

void FLDefault_LoadEngraveParams(FLEngraveParams& params);
void FLDefault_LoadLaserGradation(TextOut file); // empty: none

struct FLDefaultGradation {
    std::string file;
    std::string dotGainFile; // only where the settings allow it
};
FLDefaultGradation FLDefault_LoadGradation();

// Null without a standard. It belongs to the store, and lasts until the next question.
SEngCtrl* FLDefault_LoadEngineCtrl(SEngCtrlEngineType type);

// These and the next ones tell whether there is a standard.
bool FLDefault_LoadLayerParams(FLEngraveKindSet kinds, bool& reverseLayers);

// ---- Layouts -------------------------------------------------------------------------------------

struct FLDefaultCylValues {
    double width = 1000;
    double height = 300;
    double linesX = 100;
    double linesY = 100;
};
bool FLDefault_LoadCylValues(FLDefaultCylValues& values);
std::vector<FLDefaultNamed<FLDefaultCylValues>> FLDefault_LoadCylValuesList(); // ascending
void FLDefault_SwapCylValues(FLDefaultCylValues& values);                      // x and y

struct FLDefaultMaxDistortion {
    double width = 0.01;
    double height = 0.01;
};
void FLDefault_LoadMaxDistortion(FLDefaultMaxDistortion& values);

enum class FLDefaultPlacement : std::uint8_t { Free = 0, AlignLeft = 1, SideBySide = 2 };
struct FLDefaultBatchParams {
    FLDefaultPlacement placement = FLDefaultPlacement::AlignLeft;
    double maxDistortionY = 0;
    double laserIntensity = 50;
    double focusOffset = 1;
};
bool FLDefault_LoadBatchParams(FLDefaultBatchParams& params);

enum class FLDefaultAlignColor : std::uint8_t { Red = 0, Green, Blue, Cyan, Magenta, Yellow, White, Black };
bool FLDefault_LoadAlignmentColor(FLDefaultAlignColor& colour);
std::string_view FLDefault_AlignColorToString(FLDefaultAlignColor colour);
FLDefaultAlignColor FLDefault_StringToAlignColor(std::string_view text); // English or German; else black

// ---- Ranges of grey levels: "1-2:1,250:3" --------------------------------------------------------

struct FLDefaultGreyRange {
    std::uint8_t from = 0;
    std::uint8_t to = 0;
    std::uint8_t value = 0; // a digit
    bool operator==(const FLDefaultGreyRange&) const = default;
};
using FLDefaultGreyRangeList = std::vector<FLDefaultGreyRange>; // ascending

// Others make room; the next one then begins right behind it.
void FLDefault_InsertGreyRange(FLDefaultGreyRangeList& list, FLDefaultGreyRange range);
FLDefaultGreyRangeList FLDefault_StringToRangeList(std::string_view text); // as far as it reads
std::string FLDefault_RangeListToString(const FLDefaultGreyRangeList& list);

struct FLDefaultGreyLevels {
    std::int32_t minLevels = 6;
    FLDefaultGreyRangeList ranges = {{1, 2, 1}, {250, 251, 3}, {252, 253, 7}, {254, 255, 5}};
};
FLDefaultGreyLevels FLDefault_LoadGreyRanges(std::string_view name);
std::vector<std::string> FLDefault_LoadGreyRangesList(); // their names, the standards first

// ---- Screens -------------------------------------------------------------------------------------

inline constexpr std::uint32_t FLDefault_maxChannels = 128;

// Screens and angles have a standard for each of these.
struct FLDefaultElementInfo {
    FLScreenType screenType = FLScreenType::Halftone;
    std::uint32_t channels = 4;
    FLPrintingMethod method = FLPrintingMethod::Reziz;
    bool operator==(const FLDefaultElementInfo&) const = default;
};

struct FLDefaultAngleGroup {
    FLDefaultElementInfo info;
    std::array<double, FLDefault_maxChannels> angles{}; // degrees
};
FLDefaultAngleGroup FLDefault_LoadScreenAngle(const FLDefaultElementInfo& info);

struct FLDefaultScreenGroup {
    FLDefaultElementInfo info;
    bool builtIn = false;
    std::vector<FLScreen> screens; // for each channel; fewer where the file has fewer
};

// The standard group, else the standard screen at the standard angles, else the built-in one. The first two
// get the standard gradations where they name none.
FLDefaultScreenGroup FLDefault_LoadScreens(const FLDefaultElementInfo& info);

// A group of each single screen for this printing method, ascending.
std::vector<FLDefaultNamed<FLDefaultScreenGroup>> FLDefault_LoadScreenList(const FLDefaultElementInfo& info);

// The built-in ones.
void FLDefault_GetDefaultDescriptions(FLPrintingMethod method, SHlfScrSetDescriptor& set,
                                      SHlfScrDescriptor& range);
FLDefaultAngleGroup FLDefault_SetDefaultScreenAngle(const FLDefaultElementInfo& info);
FLDefaultScreenGroup
FLDefault_SetDefaultScreenGroup(const FLDefaultElementInfo& info); // at the standard angles

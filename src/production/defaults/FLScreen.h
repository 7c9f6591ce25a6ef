// The screen of a separation, a part or a default: none, a halftone set, or a gravure engraver's master
// screen.
//
// It keeps all three, so that a change of the type can be taken back; only that of its type counts.
#pragma once

#include "base/Text.h"
#include "containers/tables/SIdPool.h"
#include "production/FLTypes.h"
#include "production/defaults/FLNoScr.h"
#include "screening/engraver/SScreen.h"
#include "screening/sets/SHlfScr.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

class SDataIOFields;

// Sets screening up as the site wants it, and reads the engine classes and the customer's defaults. Call it
// before parsing a file that holds screens; inside a parse it does nothing.
void FLScreen_Body();
void FLScreen_InitSettings();

struct FLScreenResolution { // lines per centimetre
    double x = 0;
    double y = 0;
};

// What the channel of a print layout tells its screen.
struct FLScreenPageValues {
    std::uint32_t channelCount = 1;
    std::uint32_t channelIndex = 1;            // from 0
    FLScreenResolution resolution{1000, 1000}; // in the screen's directions: x is the page's y
    double linesMechanical = 200;              // per centimetre
    FLPrintingMethod printingMethod = FLPrintingMethod::Reziz;
    FLOneupVersion oneupVersion = FLOneupVersion::HighResolution;
};

struct FLScreen {
    Text<127> name;
    bool inPrintLayout = false; // takes its defaults from the customer's
    FLScreenType type = FLScreenType::None;
    SHlfScr halftone;
    std::optional<SScreen> master;
    std::optional<FLNoScrDescriptor> noScreen;
    std::optional<FLScreenPageValues> pageValues;
};
FLScreen FLScreen_Create(bool inPrintLayout);

// ---- Changing ------------------------------------------------------------------------------------

void FLScreen_SetName(FLScreen& screen, std::string_view name);       // the set's, too
void FLScreen_SetInPrintLayout(FLScreen& screen, bool inPrintLayout); // a change drops the page values

// These set the type.
void FLScreen_SetHalftoneScreen(FLScreen& screen, SHlfScr set);
void FLScreen_SetMasterScreen(FLScreen& screen, const SScreen& master);
void FLScreen_SetNoScreen(FLScreen& screen, const FLNoScrDescriptor& descriptor);
void FLScreen_SetScreenType(FLScreen& screen,
                            FLScreenType type); // with a default, if it has none of that type

// For its type; without "replace" only when it has none.
void FLScreen_SetDefaultScreen(FLScreen& screen, bool fromCustomerDefaults, bool replace);

// These do nothing to a screen of another type.
void FLScreen_SetHalftoneSetValues(FLScreen& screen, const SHlfScrSetDescriptor& descriptor);
std::int32_t FLScreen_SetHalftoneValues(FLScreen& screen, std::int32_t first, std::int32_t last,
                                        const SHlfScrDescriptor& descriptor); // the range's index, or -1
void FLScreen_SetRenderValues(FLScreen& screen, const SScreenRenderParams& params);
void FLScreen_SetMasterScreenValues(FLScreen& screen, const SMstScrScreen& record);
void FLScreen_SetNoScreenValues(FLScreen& screen, const FLNoScrDescriptor& descriptor);
void FLScreen_SetResolution(FLScreen& screen, FLScreenResolution resolution,
                            double outputResolution); // no master

// ---- Asking --------------------------------------------------------------------------------------

bool FLScreen_GetHalftoneSetValues(const FLScreen& screen,
                                   SHlfScrSetDescriptor& descriptor); // else the default
std::int32_t FLScreen_ScreenCount(const FLScreen& screen);            // its ranges
bool FLScreen_IsScreening(const FLScreen& screen);
bool FLScreen_SeamlessScreen(const FLScreen& screen);
std::int32_t FLScreen_LayerCount(const FLScreen& screen);
double FLScreen_AreaExpand(const FLScreen& screen); // cm by which screened 3D dots reach beyond their area
FLEngraveKindSet FLScreen_EngraveKindSet(const FLScreen& screen);
bool FLScreen_GradationUsed(const FLScreen& screen, std::string_view name);
bool FLScreen_EqualScreens(const FLScreen& a, const FLScreen& b);

enum class FLScreenOperation : std::uint8_t { Screen = 0, ThresholdZero = 1, Threshold = 2, GreyValue = 3 };
FLScreenOperation FLScreen_HlfDescToOperation(const SHlfScrDescriptor& descriptor);

// For an area in centimetres. The divisors count for seamless sets, and if asked for also for those that
// don't screen. FALSE, and zeros, when no resolution fits.
bool FLScreen_QueryResolution(const FLScreen& screen, bool divideUnscreened, FLSeamlessDivisor divisors,
                              FLScreenResolution& resolution, FLScreenResolution& outputResolution,
                              double width, double height);

// Which of an editor's three settings for the resolution apply to this set.
void FLScreen_GetResolutionEnable(const SHlfScr& set, bool& first, bool& second, bool& third);

// ---- What needs the screen's files; nothing is raised ----------------------------------------------

bool FLScreen_WhiteStaysWhite(const FLScreen& screen);
bool FLScreen_IsGravureScreen(const FLScreen& screen);
bool FLScreen_ScreenOkay(const FLScreen& screen, std::string& missing,
                         bool& isGradation); // else a screen file

// Orders and cylinders keep copies of the site's gradations. FALSE when the original can't be found.
bool FLScreen_GetGlobalGradationName(std::string_view name, std::string& globalName);
bool FLScreen_IsDefaultGlobalGradationName(std::string_view name); // gradation_12.grd among the site's

// ---- Text form: fields inside the record of the screen's owner -------------------------------------

void FLScreen_Fields(SDataIOFields& io, FLScreen& screen); // its name, and the record of its type
bool FLScreen_KnownID(SIdPoolId field);
void FLScreen_Parse(FLScreen& screen, SIdPoolId field); // one of these fields

// As a channel it has no name, and its set is a CHANNEL in a print layout, else a RASTER. Those two are read
// by the owner.
void FLScreen_Generate(const FLScreen& screen, bool asChannel);

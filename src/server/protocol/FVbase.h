// Small records that the front-end link, the main loop and the engraving job share.
#pragma once

#include "base/EnumSet.h"
#include "base/Text.h"
#include "server/ruz/FLNTF.h"

#include <cstdint>
#include <string_view>

enum class FVstatusCode : std::uint8_t {
    Idle = 0,
    Preparing = 1,
    Running = 2,
    Suspended = 3,
    Cancelling = 4,
    Interrupting = 5,
    Calibrating = 6,
    Error = 7,
    DirectAccess = 8,
    Initializing = 9
};
void FVbase_StatusToString(FVstatusCode status, TextOut name); // as the front-end gets it

struct FVengravingStatus {
    Text<256> description;
    std::uint32_t areaNumber = 0; // from 1
    std::uint32_t areaCount = 0;
    double areaDonePercent = 0;
    double timeLeft = 0; // seconds
};
void FVbase_InitEngravingStatus(FVengravingStatus& status);

// One pass over an area. Lengths are micrometres.
struct FVengravingParams {
    double advancePosition = 0;
    double advanceForerun = 0;
    double circumferentialPosition = 0;
    double focusPosition = 0;
    double laserIntensity = 0;
    double rotations = 0; // per minute
    FLBrushMode brushMode = FLBrushMode::Off;
    bool cleanExhauster = false;
    bool mirrorImage = false;
    std::int32_t lutEntry = -1;
    std::int32_t areaIndex = -1;
    std::int32_t layerIndex = -1;
    std::int32_t repeatIndex = 0;
    std::int32_t repeatCount = 1;
    FLNTFParams job; // as the area changes them
};
void FVbase_InitEngravingParams(FVengravingParams& params); // job: the customer's defaults

enum class FVdrive : std::uint8_t { Advance = 0, Focus = 1, Roller = 2 };
using FVdriveSet = EnumSet<FVdrive>;
bool FVbase_ParseDriveEnumSet(std::string_view text, FVdriveSet& drives); // "[ADVANCE,FOCUS]"

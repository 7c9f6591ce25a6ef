// The engraving parameters that a customer keeps as defaults, and their form in reziz.conf.
#pragma once

#include "base/Text.h"
#include "containers/tables/SIdPool.h"

#include <cstdint>

void FLEngrPrm_Body();

enum class FLAdvanceMode : std::uint8_t { Helix = 0, Block = 1 };
enum class FLReturnMode : std::uint8_t { None = 0, ToStart = 1, ToOrigin = 2, ToImagingStart = 3 };

struct FLEngraveParams {
    double RotationSpeed = 600.0;   // revolutions per minute
    double SurfaceSpeed = 0;        // 0: none
    double LaserIntensity = 50.0;   // per cent
    double LaserLampCurrent = 20.0; // A
    double BeamWidth = 10.0;        // micrometres
    double FocusOffset = 10.0;
    bool NotInverse = true;
    bool CheckVacuum = true;
    bool DoBalance = true;
    bool WeekendMode = false;
    bool NoFastAdvance = false;
    bool HelixCompensation = false;
    bool RandomizeHelixComp = false;
    FLAdvanceMode AdvanceMode = FLAdvanceMode::Helix;
    FLReturnMode ReturnMode = FLReturnMode::ToOrigin;
    std::uint8_t MultiChannel = 0; // beams used together; 0 counts as 1
    std::int32_t TrackRepeat = 1;
};
void FLEngrPrm_Init(FLEngraveParams& params);
void FLEngrPrm_ReturnModeToString(FLReturnMode mode, TextOut text);

// In seconds; -1 when the drum stands still.
double FLEngrPrm_TimeEstimation(const FLEngraveParams& params, std::int32_t tracks, bool repeatByMultiBeam);

// One conversion, its own inverse; with the flag it follows BLACKLASERS3D of reziz.cfg.
void FLEngrPrm_InverseToBlackLasers(bool inverse, bool flag, bool& blackLasers);
void FLEngrPrm_BlackLasersToInverse(bool blackLasers, bool flag, bool& inverse);

// The record as VALUES = { ... }; of the generic text records. Parse reads from the reader's position.
void FLEngrPrm_Parse(FLEngraveParams& params);
void FLEngrPrm_Generate(SIdPoolId key, const FLEngraveParams& params);

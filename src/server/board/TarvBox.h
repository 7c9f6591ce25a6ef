// The server's only way to the engraving board, or to a simulator of it (board/TarvInterface.h says what the
// board itself does).
//
// Lengths and positions are micrometres, measured from the origins that calibration found; the
// configuration's step sizes turn them into steps at each call. A null box is accepted by every operation but
// the two drives' status reads, and gives a neutral answer.
//
// After a FALSE the caller fetches the reason with TarvBox_GetLastError. Operations without a result, and
// queries, log their failures themselves. A simulator's failures are logged by its client and are never a
// last error.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "board/TarvInterface.h"

#include <cstdint>
#include <optional>
#include <string_view>

struct FVmessage;
struct FVrecordDef;
struct FVstepperConfig;

void TarvBox_Body();

// Records. The board's own ones are in its interface; these are their values before anything is known.

struct TarvBoxStatus {
    TarvStatus tarv;
    AxialStatus advance; // positions count from the origin
    FocusStatus focus;
};

// The image that the buffers of one pass over an area form; debug images show it.
struct ImageParameters {
    std::uint32_t pixelX = 0; // around the drum
    std::uint32_t pixelY = 0;
    double linesCMx = 1000.0;
    double linesCMy = 1000.0;
    double advancePerRotation = 10.0;
    std::uint32_t beamCount = 1;
    std::uint32_t interleave = 1;
    bool separateFiles = false; // one image for each beam
    bool reverseBeamOrder = false;
    bool twinHeadMode = false;
    std::int32_t areaIndex = 0;
    std::int32_t repeatIndex = -1;                                     // the area is engraved once
    std::int32_t beamMapping[TarvNumBeams] = {0, 1, 2, 3, 4, 5, 6, 7}; // negative: not engraved
    Text<128> qgfName;
};

void TarvBox_InitTarvStatus(TarvStatus& status);
void TarvBox_InitTarvPlotState(TarvPlotState& state);
void TarvBox_InitAxialStatus(AxialStatus& status);
void TarvBox_InitFocusStatus(FocusStatus& status);
void TarvBox_InitTarvBoxStatus(TarvBoxStatus& status);
void TarvBox_InitTarvEngraveParameters(TarvEngraveParameters& parameters);
void TarvBox_InitImageParameters(ImageParameters& parameters);

// Values of axialState and focusState that somebody asks for.
enum : std::uint8_t { driveIdle = 0, driveReference = 1, axialBlockTo0 = 7, axialBlockFrom0 = 8 };
void TarvBox_AxialStatusToString(std::uint8_t state, TextOut name);
void TarvBox_FocusStatusToString(std::uint8_t state, TextOut name);
bool TarvBox_IsDriveMoving(std::uint8_t state); // also to its origin; the same states for both drives
bool TarvBox_IsAxialErrorState(std::uint8_t state);
bool TarvBox_IsFocusErrorState(std::uint8_t state);
bool TarvBox_IsPausedPlotState(std::uint8_t state);

// A drive that isn't calibrated or has failed; no engraving may run then. The message says which.
bool TarvBox_HasError(const TarvBoxStatus& status, Owned<FVmessage>& message);

// How the records travel to a simulator.
extern FVrecordDef* TarvBox_tarvStatusDef;
extern FVrecordDef* TarvBox_tarvPlotStateDef;
extern FVrecordDef* TarvBox_axialStatusDef;
extern FVrecordDef* TarvBox_focusStatusDef;
extern FVrecordDef* TarvBox_tarvEngraveParametersDef;
extern FVrecordDef* TarvBox_imageParametersDef;
void TarvBox_InitDefs();

// The box.

struct TarvBox;
void Free(TarvBox* box) noexcept;

// Sends the configuration, too. Null on failure; without a message when no simulator answers.
Owned<TarvBox> TarvBox_Open(bool simulate, std::string_view simulatorHost, std::string_view driverLog,
                            Owned<FVmessage>& message);
void TarvBox_Close(Owned<TarvBox>& box, bool reboot);

Owned<FVmessage> TarvBox_GetLastError(const TarvBox* box); // null when there is none
void TarvBox_GetLastDeviceError(TextOut text);
void TarvBox_UpdateLastError(TarvBox* box, std::string_view operation); // from what the board says
void TarvBox_SetLastError(TarvBox* box, std::string_view operation, std::string_view reason);
void TarvBox_LogError(TarvBox* box, std::string_view operation);

std::uint32_t TarvBox_FirmwareVersion(TarvBox* box);
void TarvBox_GetFirmwareVersion(TarvBox* box, TextOut version); // "1.2.3"
std::uint32_t TarvBox_SerialNumber(TarvBox* box);
bool TarvBox_SetNumEncoderTicks(TarvBox* box, std::uint32_t ticks);

// Status. The board repeats what it last knew unless it is asked for a fresh reading. What can't be read of
// the drives and the plot is asked for once more, as the first failure may be an earlier command's; only then
// is a drive's record left as "not calibrated", which stops a running engraving, and the answer FALSE.
enum class StatusReading : std::uint8_t { Last, Fresh };
void TarvBox_GetStatus(TarvBox* box, TarvStatus& status);
bool TarvBox_GetAxialStatus(TarvBox* box, StatusReading reading, AxialStatus& status);
bool TarvBox_GetFocusStatus(TarvBox* box, StatusReading reading, FocusStatus& status);
void TarvBox_GetPlotState(TarvBox* box, StatusReading reading, TarvPlotState& state);

// Engraving: prepare, skip to the start, fill buffers (one for each rotation), start, signal the end, and
// wait until all are plotted.
bool TarvBox_PrepareEngraving(TarvBox* box, const TarvEngraveParameters& parameters);
void TarvBox_PrepareImageStoring(TarvBox* box, const ImageParameters& parameters); // debug images, if wanted
void TarvBox_GetDebugImageFilename(const TarvBox* box, TextOut name);              // empty: none are written
std::uint32_t TarvBox_GetBufferSize(TarvBox* box);                                 // bytes
std::uint32_t TarvBox_GetTotalBuffers(TarvBox* box);
std::uint32_t TarvBox_GetFreeBuffers(TarvBox* box); // 0 also when the box didn't say
// For whoever takes "none free" for "full". A simulator's last count is lowered by each buffer it is given.
std::optional<std::uint32_t> TarvBox_CountFreeBuffers(TarvBox* box, StatusReading reading);
std::uint32_t TarvBox_GetPlottedBuffers(TarvBox* box);
bool TarvBox_SkipToEngravingPosition(TarvBox* box, double position); // FALSE below 0
bool TarvBox_FillNextBuffer(TarvBox* box, BytesIn buffer, bool blockDone);
void TarvBox_SignalEndOfDownloads(TarvBox* box);
// TRUE for null. `failed` is set when that can't be any more, as a rotation is missing on the drum.
bool TarvBox_AllBuffersPlotted(TarvBox* box, bool* failed = nullptr);
bool TarvBox_StartEngraving(TarvBox* box);
bool TarvBox_PauseEngraving(TarvBox* box);
bool TarvBox_ResumeEngraving(TarvBox* box);
bool TarvBox_StopEngraving(TarvBox* box);       // beams off; also removes the debug images
bool TarvBox_HasStopFailed(const TarvBox* box); // the last one: the beams may still burn
void TarvBox_CutBeams(TarvBox* box); // in a crash: needs no sound heap, and leaves the rest to a stop

// Drives. Absolute moves need a calibrated drive and a target between 0 and the configured limit.
enum class DriveSpeed : std::uint8_t { Normal, Slow };
enum class DriveStop : std::uint8_t { Normal, Emergency };
bool TarvBox_AxialMove(TarvBox* box, DriveSpeed speed, double distance);
bool TarvBox_FocusMove(TarvBox* box, DriveSpeed speed, double distance);
bool TarvBox_AxialMoveAbsolute(TarvBox* box, DriveSpeed speed, double position);
bool TarvBox_FocusMoveAbsolute(TarvBox* box, DriveSpeed speed, double position);
void TarvBox_AxialStop(TarvBox* box, DriveStop stop);
void TarvBox_FocusStop(TarvBox* box, DriveStop stop);
bool TarvBox_AxialReset(TarvBox* box);
bool TarvBox_FocusReset(TarvBox* box);
bool TarvBox_AxialReference(TarvBox* box);
bool TarvBox_FocusReference(TarvBox* box);
void TarvBox_LogDriveRefusals(TarvBox* box); // of what was sent before: the board answers late
void TarvBox_SetAxialOffset(TarvBox* box, std::uint32_t steps); // the origin, for all positions from now on
void TarvBox_SetFocusOffset(TarvBox* box, std::uint32_t steps);
bool TarvBox_SetAxialSignalPolarities(TarvBox* box, std::uint32_t polarities);
bool TarvBox_SetFocusSignalPolarities(TarvBox* box, std::uint32_t polarities);
bool TarvBox_SetAxialConfig(TarvBox* box, const FVstepperConfig& config);
bool TarvBox_SetFocusConfig(TarvBox* box, const FVstepperConfig& config);
bool TarvBox_CheckStepperConfig(const FVstepperConfig& config, TextOut reason);

// Direct beams, levels from 0 to 1.
bool TarvBox_EnableDirectAccess(TarvBox* box, bool enable);
bool TarvBox_SetBeamToLevel(TarvBox* box, std::uint32_t beam, double level);

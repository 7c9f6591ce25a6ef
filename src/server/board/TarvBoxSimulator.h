// The board simulator on port 4005 of this machine: the facade's operations as requests.
//
// Commands are not answered and count as done, whatever became of them; queries wait up to 3 seconds for an
// answer of the same name. A lost connection is built again by the next request. Failures are logged here.
// A null client is accepted, except for filling and skipping.
#pragma once

#include "server/board/TarvBox.h"

struct TarvBoxSimulator;
void Free(TarvBoxSimulator* client) noexcept;

Owned<TarvBoxSimulator> TarvBoxSimulator_Open(std::string_view host); // null when nobody listens
void TarvBoxSimulator_Close(Owned<TarvBoxSimulator>& client);

// Queries.
std::uint32_t TarvBoxSimulator_FirmwareVersion(TarvBoxSimulator* client);
std::uint32_t TarvBoxSimulator_SerialNumber(TarvBoxSimulator* client);
std::uint32_t TarvBoxSimulator_GetBufferSize(TarvBoxSimulator* client); // asked once for each engraving
std::uint32_t TarvBoxSimulator_GetTotalBuffers(TarvBoxSimulator* client);
std::uint32_t TarvBoxSimulator_GetFreeBuffers(TarvBoxSimulator* client); // counted down here, asked at 0
std::optional<std::uint32_t> TarvBoxSimulator_CountFreeBuffers(TarvBoxSimulator* client,
                                                               StatusReading reading);
std::uint32_t TarvBoxSimulator_GetPlottedBuffers(TarvBoxSimulator* client);
bool TarvBoxSimulator_AllBuffersPlotted(TarvBoxSimulator* client);
void TarvBoxSimulator_GetStatus(TarvBoxSimulator* client, TarvStatus& status);
void TarvBoxSimulator_GetPlotState(TarvBoxSimulator* client, StatusReading reading, TarvPlotState& state);
void TarvBoxSimulator_GetAxialStatus(TarvBoxSimulator* client, StatusReading reading, AxialStatus& status);
void TarvBoxSimulator_GetFocusStatus(TarvBoxSimulator* client, StatusReading reading, FocusStatus& status);

// Commands. Positions and distances are steps.
bool TarvBoxSimulator_PrepareEngraving(TarvBoxSimulator* client, const TarvEngraveParameters& parameters);
void TarvBoxSimulator_PrepareImageStoring(TarvBoxSimulator* client, const ImageParameters& parameters);
void TarvBoxSimulator_FillNextBuffer(TarvBoxSimulator& client, BytesIn buffer, bool blockDone);
void TarvBoxSimulator_SkipToEngravingPosition(TarvBoxSimulator& client, std::int32_t position);
void TarvBoxSimulator_SignalEndOfDownloads(TarvBoxSimulator* client);
bool TarvBoxSimulator_StartEngraving(TarvBoxSimulator* client);
bool TarvBoxSimulator_StopEngraving(TarvBoxSimulator* client);
bool TarvBoxSimulator_PauseEngraving(TarvBoxSimulator* client);
bool TarvBoxSimulator_ResumeEngraving(TarvBoxSimulator* client);
bool TarvBoxSimulator_AxialMove(TarvBoxSimulator* client, DriveSpeed speed, std::int32_t steps);
bool TarvBoxSimulator_FocusMove(TarvBoxSimulator* client, DriveSpeed speed, std::int32_t steps);
bool TarvBoxSimulator_AxialMoveAbsolute(TarvBoxSimulator* client, DriveSpeed speed, std::uint32_t position);
bool TarvBoxSimulator_FocusMoveAbsolute(TarvBoxSimulator* client, DriveSpeed speed, std::uint32_t position);
void TarvBoxSimulator_AxialStop(TarvBoxSimulator* client, DriveStop stop);
void TarvBoxSimulator_FocusStop(TarvBoxSimulator* client, DriveStop stop);
bool TarvBoxSimulator_AxialReset(TarvBoxSimulator* client);
bool TarvBoxSimulator_FocusReset(TarvBoxSimulator* client);
bool TarvBoxSimulator_AxialReference(TarvBoxSimulator* client);
bool TarvBoxSimulator_FocusReference(TarvBoxSimulator* client);
bool TarvBoxSimulator_SetNumEncoderTicks(TarvBoxSimulator* client, std::uint32_t ticks);
bool TarvBoxSimulator_SetAxialConfig(TarvBoxSimulator* client, const FVstepperConfig& config);
bool TarvBoxSimulator_SetFocusConfig(TarvBoxSimulator* client, const FVstepperConfig& config);
bool TarvBoxSimulator_SetAxialSignalPolarities(TarvBoxSimulator* client, std::uint32_t polarities);
bool TarvBoxSimulator_SetFocusSignalPolarities(TarvBoxSimulator* client, std::uint32_t polarities);
bool TarvBoxSimulator_EnableDirectAccess(TarvBoxSimulator* client, bool enable);
bool TarvBoxSimulator_SetBeamToLevel(TarvBoxSimulator* client, std::uint32_t beam, double level);

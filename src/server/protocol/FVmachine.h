// The link to the front-end, the operator's program, on port 4004. One front-end at a time.
//
// The server sends status, messages, tasks and signals; nothing is answered directly. Without a front-end the
// operations do nothing: a null link, a missing client and a broken connection are all the same to callers.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "server/board/TarvBox.h"
#include "server/protocol/FVbase.h"

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <utility>

struct FVmessage;
struct FVparameter;
struct FVrequest;

void FVmachine_Body();
void FVmachine_InitDefs();
void FVmachine_InitOutSignals();

struct FVmachineStatus {
    TarvBoxStatus box;
    FVstatusCode status = FVstatusCode::Idle;
    double rotations = 0; // of the drum, per minute
    FVengravingStatus engraving;
};
void FVmachine_InitStatus(FVmachineStatus& status);

// What every wait of the server calls in each of its passes, at most every 100 ms: it reads the machine's
// status into the caller's record, sends it, and serves the front-end's requests. So it may change the job,
// pause it with waits of its own that yield again, or cancel it; whoever yields looks afterwards whether it
// may go on. Records and messages are locals of their operation, never a module's variables.
using FVyield = void (*)(FVmachineStatus& status);

struct FVmachine;
void Free(FVmachine* machine) noexcept;

inline constexpr std::string_view FVmachine_peerName = "Fotravo"; // serves what is sent here

Owned<FVmachine> FVmachine_Create(Owned<FVmessage>& message);
void FVmachine_Destroy(Owned<FVmachine>& machine);

// A front-end that has closed, or whose computer hasn't answered for ten seconds, is lost.
bool FVmachine_IsConnected(const FVmachine* machine);
std::uint32_t FVmachine_FrontEndNumber(const FVmachine* machine); // counted from 1; 0: none is connected

// TRUE with one request that has arrived whole; never waits. Parts of a request are kept until the next call.
// What was sent before the front-end closed is still served. A frame length out of bounds ends the
// connection. In a flood of requests it answers FALSE once in a while, so that the caller's other work goes
// on.
bool FVmachine_ReceiveRequest(FVmachine* machine, Owned<FVrequest>& request);

bool FVmachine_SendRequest(FVmachine* machine, const FVrequest* request, bool flush); // FALSE: not sent
void FVmachine_SendStatus(FVmachine* machine, const FVmachineStatus& status);         // only what has changed
void FVmachine_SendMessage(FVmachine* machine, const FVmessage* message);             // without logging it
void FVmachine_SetLaserLampCurrent(FVmachine* machine, double current);
void FVmachine_SetRotations(FVmachine* machine, double rotations);

// Signals of the machine. They are collected until a front-end has got them; of one that is set twice, the
// newest value counts.
enum class FVsignal : std::uint8_t {
    LaserStart = 24,
    LaserStartPump = 25,
    LaserPower = 26,
    LaserStandby = 27,
    LaserStop = 29,
    LaserOpenShutter = 30,
    LaserCloseShutter = 31,
    MachineLockCover = 32,
    Signal42 = 42, // nameless; on after a failed job
    TowerGreen = 51,
    TowerYellow = 53,
    TowerRed = 55
};
void FVmachine_SetSignal(FVmachine* machine, FVsignal signal, bool value);
void FVmachine_SendSignals(FVmachine* machine, std::initializer_list<std::pair<FVsignal, bool>> more = {});

// The front-end's engraving log.
void FVmachine_LogEngravingStart(FVmachine* machine, TarvBox* box, const FLNTFParams& job,
                                 std::uint32_t areaCount, std::string_view mode);
void FVmachine_LogAreaParameter(FVmachine* machine, std::int32_t axialPixel, std::int32_t interleave,
                                std::int32_t beamCount, bool twinHeadMode, const FVengravingParams& area,
                                const TarvEngraveParameters& board);
void FVmachine_LogEngravingEnd(FVmachine* machine, bool successful);

// Its lines, "label = value", added to a dynamic array.
void FVmachine_AddStringParameter(FVparameter* lines, std::string_view label, std::string_view value);
void FVmachine_AddBoolParameter(FVparameter* lines, std::string_view label, bool value); // "on", "off"
void FVmachine_AddIntParameter(FVparameter* lines, std::string_view label, std::int32_t value);
void FVmachine_AddRealParameter(FVparameter* lines, std::string_view label, std::string_view unit,
                                double value);
void FVmachine_AddRealParameter2(FVparameter* lines, std::string_view label, std::string_view unit1,
                                 std::string_view unit2, double value1, double value2);
void FVmachine_AddRealArrayParameter(FVparameter* lines, std::string_view label,
                                     std::span<const double> values, std::string_view unit);

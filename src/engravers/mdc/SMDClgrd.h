// Gradations of MDC laser engravers: key points that give the laser's power for a tone, their file, the
// curves made of them, and their correction from measured densities.
//
// Failures are left in SMDClgrd_error, never raised.
#pragma once

#include "base/Owned.h"
#include "colour/SRGrada.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum SMDClgrdError : std::uint8_t {
    lgrdNone = 0,
    lgrdNotWritten = 1,
    lgrdNotOpened = 2,
    lgrdNoKeyPoints = 3,
    lgrdBadKeyPoint = 4, // lacks a number, or is one too many
    lgrdUnknownFiber = 5
};
extern std::uint8_t SMDClgrd_error;
extern std::int32_t SMDClgrd_errorLine; // -1 when it belongs to none

enum class SMDClgrdFiberType : std::uint8_t { CC = 0, HC = 1, XXX = 2, SHC = 3 };
std::string_view SMDClgrd_FiberTypeToStr(SMDClgrdFiberType type);
SMDClgrdFiberType SMDClgrd_StrToFiberType(std::string_view text);

struct SMDClgrdKeyPoint {
    double tone = 0; // per cent
    double density = 0;
    double power1 = 0; // watts
    double power2 = 0;
    double eta = 0; // the laser's efficiency
    bool operator==(const SMDClgrdKeyPoint&) const = default;
};

struct SMDClgrd {
    std::string fileName;
    SMDClgrdFiberType fiberType = SMDClgrdFiberType::CC;
    std::array<double, 4> magnifications = {}; // at 35 kHz of both heads, then at 70 kHz
    std::int32_t frequency = -1;               // is read, never written
    std::uint8_t mode = 0;
    std::vector<SMDClgrdKeyPoint> keyPoints;
    double leastPower = 777; // of the first head: the range of the curves
    double mostPower = 0;
};

void SMDClgrd_InitKPs(SMDClgrd& gradation); // from 0 to 290 watts

// Of a damaged file it gives what stood in front of the damage: test the error before engraving with it.
std::optional<SMDClgrd> SMDClgrd_Load(std::string_view path);
bool SMDClgrd_Save(SMDClgrd& gradation, std::string_view path); // it takes the name

SMDClgrd SMDClgrd_SubtractGrds(const SMDClgrd& a, const SMDClgrd& b); // key point by key point

// ---- Curves ----------------------------------------------------------------------------------------

enum class SMDClgrdCurve : std::uint8_t {
    Tone = 0,      // power over tone
    Efficiency = 1 // efficiency over power
};

// The straight line when there are no key points, or all have the same power.
Owned<SRGrada> SMDClgrd_CvtLGrdSRGrada(const SMDClgrd& gradation, SMDClgrdCurve kind);
SRGradaRanges SMDClgrd_GetRanges(const SMDClgrd& gradation, SMDClgrdCurve kind);
SRGradaRanges SMDClgrd_GetGrdRanges(const SRGrada& curve);
void SMDClgrd_ComputeSlope(const SMDClgrd& gradation, SMDClgrdCurve kind); // prints them

// After the tone curve was edited: new key points, and new points of the efficiency curve, at its points.
void SMDClgrd_UpdateLGrd(SMDClgrd& gradation, SRGrada& tone, const SRGrada& efficiency);
void SMDClgrd_ActualizeETAGrd(const SMDClgrd& gradation, SRGrada& tone, Owned<SRGrada>& efficiency);

// ---- Calibration -----------------------------------------------------------------------------------

struct SMDClgrdDensity {
    double tone = 0;
    double target = 0;
    double measured = 0;
    std::array<bool, 4> flags = {false, false, false, true}; // for the caller
};
using SMDClgrdDensList = std::vector<SMDClgrdDensity>; // by tone

// Takes the place of an entry whose tone is up to 0.001 above.
void SMDClgrd_CreateAndAddDlEntry(SMDClgrdDensList& list, double tone, double target, double measured);
void SMDClgrd_DestroyDlEntry(SMDClgrdDensList& list, std::size_t index);
SMDClgrdDensList SMDClgrd_LoadDensList(std::string_view path); // empty when it is missing or damaged
bool SMDClgrd_SaveDensList(std::string_view path, const SMDClgrdDensList& list);

// Gives each tone the power that was measured to reach its target density. FALSE, and all as it was, when the
// list is empty, the measured densities fall somewhere, or a target lies outside them.
bool SMDClgrd_ComputeNewLGrd(const SMDClgrdDensList& list, Owned<SRGrada>& tone, Owned<SRGrada>& efficiency,
                             SMDClgrd& gradation);

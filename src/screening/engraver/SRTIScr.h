// The screen of Ohio engravers. Lengths are centimetres, also for imperial engravers.
#pragma once

#include "containers/tables/SIdPool.h"

#include <cstdint>

enum class SRTIScrStandardAngle : std::uint8_t { Free = 0, Angle0, Angle1, Angle2, Angle3, Angle4 };
enum class SRTIScrEngraverType : std::uint8_t { Metric = 0, Imperial = 1 };

struct SRTIScrScreen {
    SRTIScrStandardAngle standardAngle = SRTIScrStandardAngle::Free;
    double frequency = 60;
    double angle = 30; // of a free screen
    SRTIScrEngraverType engraverType = SRTIScrEngraverType::Metric;
};

void SRTIScr_Generate(SIdPoolId key, const SRTIScrScreen& screen);
void SRTIScr_Parse(SRTIScrScreen& screen);
bool SRTIScr_ParseField(SRTIScrScreen& screen, SIdPoolId key); // FALSE, and nothing read, for a foreign one
bool SRTIScr_Equal(const SRTIScrScreen& a, const SRTIScrScreen& b);

double SRTIScr_PulsesPerMM();

// What is engraved: the cells of the standard angles are whole steps of 0.4 micrometres.
void SRTIScr_CalcEffectiveScreen(double& frequency, double& angle, const SRTIScrScreen& screen);

// The engraver's two numbers for a circumference. FALSE, and zeros, for a screen that it can't engrave.
bool SRTIScr_CalcNumbers(bool helical, double& cellValue, std::int32_t& lineCount, double sizeY,
                         const SRTIScrScreen& screen);
void SRTIScr_GetInputSize(bool helical, std::int32_t& width, std::int32_t& height,
                          const SRTIScrScreen& screen, double sizeX, double sizeY); // 0 x 0 then

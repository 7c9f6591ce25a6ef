// The master screen of MDC laser engravers, and its geometry. Lengths are centimetres.
#pragma once

#include "containers/tables/SIdPool.h"

#include <cstdint>

enum class SMstScrAngleType : std::uint8_t { Deg30 = 0, Deg45 = 1, Deg60 = 2, Deg90 = 3 };
enum class SMstScrEdgeMode : std::uint8_t { Raw = 0, Outline = 1, Enhance = 2 };

struct SMstScrScreen {
    double frequency = 120;
    double elongation = 0; // turns the nominal angle
    SMstScrAngleType angleType = SMstScrAngleType::Deg30;
    std::uint8_t screenType = 0; // the engraver's number, 0 to 10: fixes cell factor and line multiple
    SMstScrEdgeMode edgeMode = SMstScrEdgeMode::Raw;
    std::uint8_t outlineThreshold = 1;
    std::uint8_t outlineLevel = 127; // not stored
    std::uint8_t outlineValue = 0;
    bool secure = false;
};

void SMstScr_Generate(SIdPoolId key, const SMstScrScreen& screen);
void SMstScr_Parse(SMstScrScreen& screen);
bool SMstScr_ParseField(SMstScrScreen& screen, SIdPoolId key); // FALSE, and nothing read, for a foreign one
bool SMstScr_Equal(const SMstScrScreen& a, const SMstScrScreen& b);

double SMstScr_Deg(double radians);
double SMstScr_Rad(double degrees);
SMstScrAngleType SMstScr_GetAngleType(double degrees);
double SMstScr_CalcResultingAngle(SMstScrAngleType type, double elongation); // in degrees
double SMstScr_CalcElongation(SMstScrAngleType type, double degrees);

bool SMstScr_ScreentypePossible(std::uint8_t screenType, SMstScrAngleType type);
std::uint8_t SMstScr_DefaultScreentype(SMstScrAngleType type);
double SMstScr_GetMasterScreenFactor(std::uint8_t screenType);
double SMstScr_CalcResolution(std::uint8_t screenType, double frequency);
void SMstScr_CalcNeededResolution(SMstScrAngleType type, double& resolutionX, double& resolutionY,
                                  double elongation, double baseResolution);

// The pixels that an area needs; 0 x 0 when there is no such number. The raw width is not made even, and
// doesn't follow the rounded height.
void SMstScr_GetInputSize(std::int32_t& width, std::int32_t& height, const SMstScrScreen& screen,
                          double sizeX, double sizeY);
void SMstScr_GetInputSizeXRaw(std::int32_t& width, std::int32_t& height, const SMstScrScreen& screen,
                              double sizeX, double sizeY);

// From the n x m cells of a layout file to the a x b pixels of the engraving file.
void SMstScr_LDFtoTIFFpixel(SMstScrAngleType type, std::int32_t n, std::int32_t m, std::int32_t& a,
                            std::int32_t& b);

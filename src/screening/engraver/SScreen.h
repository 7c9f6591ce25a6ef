// How an engraver screens and renders a separation: what all engravers share, and the record of one class.
//
// A screen is a value. Assigning a class's record to `record` sets the class; std::get_if asks for it.
#pragma once

#include "base/Text.h"
#include "containers/tables/SIdPool.h"
#include "screening/engraver/SDTGScr.h"
#include "screening/engraver/SMstScr.h"
#include "screening/engraver/SNoScr.h"
#include "screening/engraver/SRTIScr.h"

#include <array>
#include <cstdint>
#include <variant>

struct SScreenOutline {
    double width = 0; // 0: unused
    std::uint8_t threshold = 0;
    std::uint8_t insideValue = 3;
    std::uint8_t outlineValue = 0;
};

struct SScreenRenderParams {
    double antialiasing = 1;
    std::int32_t antialiasingTFactor = 4;
    double textEnlargement = 0;
    double unsharpMasking = 0;
    std::uint8_t cutOff = 255;
    bool mirror = false;
    bool helical = false;
    bool interpolate = true;
    Text<5120> gradation;
    std::array<SScreenOutline, 2> outlines;
};

enum class SScreenClass : std::uint8_t { NoScreen = 0, MasterScreen = 1, DTGScreen = 2, RTIScreen = 3 };

struct SScreen {
    SScreenRenderParams render;
    std::variant<SNoScrScreen, SMstScrScreen, SDTGScrScreen, SRTIScrScreen> record = SMstScrScreen{};
};

SScreenClass SScreen_GetScreenClass(const SScreen& screen);
void SScreen_SetScreenClass(SScreen& screen, SScreenClass screenClass); // with that class's default record
bool SScreen_Equal(const SScreen& a, const SScreen& b);

void SScreen_Generate(SIdPoolId key, const SScreen& screen);
void SScreen_Parse(SScreen& screen);

// For older records, which hold the render fields and those of the screen's class themselves. FALSE, and
// nothing read, for any other field.
bool SScreen_ParseLegacyField(SScreen& screen, SIdPoolId key);

// The pixels that an area, in centimetres, needs; without a screen 20 for each centimetre. What can't be
// engraved gives sizes that are not above 0.
void SScreen_GetInputSize(const SScreen* screen, std::int32_t& width, std::int32_t& height, double sizeX,
                          double sizeY);
bool SScreen_HasAntialiasing(const SScreenRenderParams& params);

// The screen of electromechanical cylinder engravers: one of the engraver's standard screens, or a free one.
#pragma once

#include "base/Text.h"
#include "containers/tables/SIdPool.h"

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

enum class SDTGScrMDCAngle : std::uint8_t { No = 0, Angle0, Angle1, Angle2, Angle3, Angle4 };
enum class SDTGScrEngraverType : std::uint8_t { Helioklischograph = 0, GravoStar = 1 };

struct SDTGScrScreen {
    SDTGScrMDCAngle mdcAngle = SDTGScrMDCAngle::Angle0; // No: a free screen
    Text<128> mdcScreen = "R70";
    double angle = 30; // these two are the free screen's
    double frequency = 125;
    SDTGScrEngraverType engraverType = SDTGScrEngraverType::GravoStar;
};

struct SDTGScrStdScreen {
    struct Group {
        std::int32_t engravingFrequency = 0;
        double cellLength = 0;  // around the cylinder, in millimetres
        double columnPitch = 0; // in the engraver's steps
    };
    Text<128> name;
    std::array<Group, 5> groups; // of Angle0 to Angle4
};
using SDTGScrStdScreens = std::vector<SDTGScrStdScreen>;

void SDTGScr_Generate(SIdPoolId key, const SDTGScrScreen& screen);
void SDTGScr_Parse(SDTGScrScreen& screen);
bool SDTGScr_ParseField(SDTGScrScreen& screen, SIdPoolId key); // FALSE, and nothing read, for a foreign one
bool SDTGScr_Equal(const SDTGScrScreen& a, const SDTGScrScreen& b);

SDTGScrMDCAngle SDTGScr_GetMDCAngle(double value);

// The lists are the site's, found along YOLTENV. One that was found is kept to the program's end.
SDTGScrStdScreens SDTGScr_LoadStdScreens(std::string_view fileName);
const SDTGScrStdScreens& SDTGScr_GetStdScreens(SDTGScrEngraverType type);
const SDTGScrStdScreen* SDTGScr_LookupStdScreen(SDTGScrEngraverType type, std::string_view name);

// Pixels around the cylinder, in groups of 30; -1 when there is no such number.
std::int32_t SDTGScr_PixelsFromWu(bool helical, double length, double cellLength);

// Of an area in centimetres; -1 x -1 for an unknown or impossible screen.
void SDTGScr_GetInputSize(bool helical, bool roundWidth, std::int32_t& width, std::int32_t& height,
                          const SDTGScrScreen& screen, double sizeX, double sizeY);

// Jobs for Ohio engravers behind the MDC RTI front-end: the parameters kept for such a machine, and the
// export of an engraving image as a layout file ".elo" with its fast-advance list. Lengths are in
// centimetres.
//
// Failures are raised in section "SMDCelo" and left in SMDCelo_error.
#pragma once

#include "base/FunctionRef.h"
#include "base/Text.h"
#include "containers/tables/SIdPool.h"
#include "engravers/SCylGeom.h"
#include "screening/engraver/SRTIScr.h"

#include <cstdint>
#include <string>
#include <string_view>

// ---- Parameters ------------------------------------------------------------------------------------

enum class SMDCeloEngravingHead : std::uint8_t { Vision1 = 0, Vision2 = 1, Vision3 = 2 };

struct SMDCeloEngraveEdge {
    std::int32_t level = 0; // 0: off
    std::int32_t threshold = 0;
    std::int32_t mix = 0; // per cent
    bool operator==(const SMDCeloEngraveEdge&) const = default;
};

struct SMDCeloEngraveDens {
    double highlight = 0;
    double shadow = 0;
};

struct SMDCeloCellParams {
    double stylusAngle = 120;
    std::int32_t shadowWidth = 138;
    double shadowVolts = 10;
    std::int32_t midWidth = 82;
    double midVolts = 5;
    std::int32_t highlightWidth = 41;
    double highlightVolts = 2.5;
    std::int32_t channelWidth = 16;
    std::int32_t wallWidth = 1;
    std::int32_t verticalGap = 0;
};

struct SMDCeloTestCut {
    double positionX = 0;
    double positionY = 0;
    double width = 0;
    double height = 0;
    double postPositionX = 0;
    double postPositionY = 0;
};

// Is used, and saved, only when it names a cylinder.
struct SMDCeloAutomation {
    SMDCeloTestCut testCut;
    SCylGeomType cylinderType = SCylGeomType::Unknown;
    std::string cylinderGeometryPath; // the directory of the list
    Text<128> cylinderGeometry;
    double engraveStart = 0;
};

struct SMDCeloParams {
    bool directMode = false;
    bool helical = true;
    SMDCeloEngravingHead engravingHead = SMDCeloEngravingHead::Vision1;
    std::int32_t circumferentialLinearization = 0; // 0: off
    SRTIScrScreen screen;
    std::string gamma; // an Ohio gamma file (".gam"), or a gradation file
    SMDCeloEngraveEdge edge;
    SMDCeloEngraveDens densimetric;
    double densitySmoothing = 0;
    SMDCeloCellParams cell;
    SMDCeloAutomation automation;
};

SMDCeloParams SMDCelo_GetDefaultParams(); // the built-in ones until others are registered
void SMDCelo_RegisterDefaultParams(const SMDCeloParams& params);

// Switched on, they get the registered values if those are switched on, too.
void SMDCelo_InitEdgeEnhancement(SMDCeloEngraveEdge& edge, bool on);
void SMDCelo_InitDensimetricSharpness(SMDCeloEngraveDens& densimetric, bool on);

void SMDCelo_GenerateParams(SIdPoolId key, const SMDCeloParams& params);
void SMDCelo_ParseParams(SMDCeloParams& params); // what the record doesn't name stays, except the automation
bool SMDCelo_EqualParams(const SMDCeloParams& a, const SMDCeloParams& b);
bool SMDCelo_EqualEngraveDens(const SMDCeloEngraveDens& a, const SMDCeloEngraveDens& b);
bool SMDCelo_EqualCellParams(const SMDCeloCellParams& a, const SMDCeloCellParams& b);
bool SMDCelo_EqualTestcut(const SMDCeloTestCut& a, const SMDCeloTestCut& b);
bool SMDCelo_EqualAutomation(const SMDCeloAutomation& a, const SMDCeloAutomation& b);

// ---- Export ----------------------------------------------------------------------------------------

enum SMDCeloError : std::uint8_t {
    eloNone = 0,
    eloNoImage = 2,
    eloNoSize = 3,
    eloNotWritten = 4,
    eloNoGamma = 5,
    eloNoCylinder = 6,
    eloBadScreen = 7
};
extern std::uint8_t SMDCelo_error;
void SMDCelo_Error(SMDCeloError code, std::string_view information);

struct SMDCelo {
    std::string engravingImage; // the file ".oct"
    SMDCeloParams params = SMDCelo_GetDefaultParams();
    Text<127> jobName;
    Text<127> cylinderName;
    Text<127> colourName;
    double width = 0;
    double height = 0;
};

void SMDCelo_SetJobinfos(SMDCelo& job, std::string_view jobName, std::string_view cylinderName,
                         std::string_view colourName, double width, double height);

// The image's fast-advance list is copied beside the layout. After a failure both files are as they were.
bool SMDCelo_Save(const SMDCelo& job, std::string_view path);

// For a layout that will be used from the layout directory, with its images in the data directory. The
// procedure hears their names and the cylinder's, which it may change. Raises nothing.
bool SMDCelo_CopyElo(std::string_view source, std::string_view target, std::string_view layoutDirectory,
                     std::string_view dataDirectory,
                     FunctionRef<void(std::string& name, bool isCylinderName)> onName);
bool SMDCelo_RemoveElo(std::string_view path); // with its list; TRUE also when there was none

std::string SMDCelo_BuildRelativePath(std::string_view target,
                                      std::string_view base); // from one file to another
std::string SMDCelo_GetFastAdvFile(std::string_view path);
bool SMDCelo_CopyFile(std::string_view source, std::string_view target);
bool SMDCelo_RemoveFile(std::string_view path);

// Seconds. The list is the one beside the file.
std::int32_t SMDCelo_EstimateEngravingTime(std::string_view path, bool fastAdvance, SMDCeloEngravingHead head,
                                           double width, double height, const SRTIScrScreen& screen);

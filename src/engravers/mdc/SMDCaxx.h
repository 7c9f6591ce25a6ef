// Jobs for DTG engravers behind the MDC front-end: the parameters kept for such a machine, the parameter file
// ".axx", and the copybase file that gathers several engraving files into one job.
//
// Failures are raised in section "SMDCaxx" and left in SMDCaxx_error.
#pragma once

#include "base/Text.h"
#include "containers/tables/SIdPool.h"
#include "screening/engraver/SDTGScr.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

struct SMDCaxxParams {
    bool directMode = false;
    SDTGScrScreen screen;
    std::string gradation;
    std::int32_t sharpen = 50;
    bool helical = true;
};

SMDCaxxParams SMDCaxx_GetDefaultParams(); // the built-in ones until others are registered
void SMDCaxx_RegisterDefaultParams(const SMDCaxxParams& params);
void SMDCaxx_GenerateParams(SIdPoolId key, const SMDCaxxParams& params);
void SMDCaxx_ParseParams(SMDCaxxParams& params); // what the record doesn't name stays
bool SMDCaxx_EqualParams(const SMDCaxxParams& a, const SMDCaxxParams& b);

enum SMDCaxxError : std::uint8_t {
    axxNone = 0,
    axxNoDosPath = 2,
    axxNothingToEngrave = 3,
    axxNotWritten = 4,
    axxNoCopybase = 5,
    axxTooManyFiles = 6 // for a copybase
};
extern std::uint8_t SMDCaxx_error;
void SMDCaxx_Error(SMDCaxxError code, std::string_view information);

struct SMDCaxx {
    bool copybaseMode = false;
    std::string jobFile; // a DOS path: of the copybase file in that mode, else of the engraving file
    SMDCaxxParams params = SMDCaxx_GetDefaultParams();
    Text<127> infoText;
};

// Both take Unix paths, and do nothing in the other mode.
void SMDCaxx_SetTIFFfile(SMDCaxx& job, std::string_view path);
void SMDCaxx_SetCopybase(SMDCaxx& job, std::string_view path);
bool SMDCaxx_Save(const SMDCaxx& job, std::string_view path);

std::string SMDCaxx_GetSuffix(SDTGScrMDCAngle angle); // ".axx" without one, else ".ax0" to ".ax4"
std::string SMDCaxx_GetCopybaseName(std::string_view parameterFile); // "job.ax2" has "job.xx2"

inline constexpr std::size_t SMDCaxx_copybaseSlots = 14;
bool SMDCaxx_WriteCopybase(std::string_view path, std::span<const std::string> engravingFiles);

// Seconds; sizes in centimetres. The skip list is the one beside the file.
std::int32_t SMDCaxx_EstimateEngravingTime(std::string_view path, bool skipList, std::int32_t tracks,
                                           std::int32_t lines, double sizeX, double sizeY,
                                           const SMDCaxxParams& params);

// Layouts for MDC laser engravers: the parameters kept for such a machine, the jobs on a cylinder, and the
// file ".lay" that the engraver reads.
//
// Jobs and heads are numbered from 0. A layout holds DOS paths; its operations take Unix paths (SUnixDos).
// Failures are raised in section "SMDClay" and left in SMDClay_error.
#pragma once

#include "base/FunctionRef.h"
#include "base/Text.h"
#include "base/process/Utility.h"
#include "containers/tables/SIdPool.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// ---- Parameters; lengths in centimetres ------------------------------------------------------------

enum class SMDClayFrequency : std::uint8_t { KHz35 = 0, KHz70 = 1, KHz140 = 2, None = 3 };
enum class SMDClayFiberType : std::uint8_t {
    Conventional = 0,
    HalfAutotypical = 1,
    HalfAutotypicalPlus = 2,
    SuperHalfAutotypical = 3
};
enum class SMDClayCylType : std::uint8_t { Shaft = 0, Shaftless = 1, Sleeve = 2 };

struct SMDClayThresholdParams {
    bool measurement = false;
    double threshold1A = 1;
    double threshold1B = 1;
    double threshold2A = 1;
    double threshold2B = 1;
    double start = 0;
};

struct SMDClayCylinderParams {
    bool automatic = false;
    SMDClayCylType type = SMDClayCylType::Shaft;
    double fullLength = 0;
    double faceLength = 0;
    double operatingLength = 0;
    double preUnloadingLength = 0;
    double gripPositionDiameter = 0;
    bool keyway = false;
    double startKeywayPosition = 0;
};

struct SMDClayParams {
    std::string gradation;
    double horizontalOffset = 0; // where the engraving starts along the cylinder
    double verticalOffset = 0;
    double magnification = 1;
    SMDClayFrequency frequency = SMDClayFrequency::KHz70;
    SMDClayFiberType fiberType = SMDClayFiberType::Conventional;
    bool seamless = false;
    SMDClayThresholdParams thresholds;
    SMDClayCylinderParams cylinder;
};

SMDClayParams SMDClay_GetDefaultParams(); // the built-in ones until others are registered
void SMDClay_RegisterDefaultParams(const SMDClayParams& params);
void SMDClay_GenerateParams(SIdPoolId key, const SMDClayParams& params);
void SMDClay_ParseParams(SMDClayParams& params); // what the record doesn't name stays
bool SMDClay_EqualParams(const SMDClayParams& a, const SMDClayParams& b);
bool SMDClay_EqualThresholdParams(const SMDClayThresholdParams& a, const SMDClayThresholdParams& b);
bool SMDClay_EqualCylinderParams(const SMDClayCylinderParams& a, const SMDClayCylinderParams& b);

double SMDClay_FrequencyToReal(SMDClayFrequency frequency); // kHz; 0 for None
SMDClayFrequency SMDClay_RealToFrequency(double kHz);

// As the layout file has them. What is unknown reads as the first kind.
std::int32_t SMDClay_FiberTypeToInt(SMDClayFiberType type);
SMDClayFiberType SMDClay_IntToFiberType(std::int32_t number);
std::string_view SMDClay_CylTypeToString(SMDClayCylType type);
SMDClayCylType SMDClay_StringToCylType(std::string_view text);

// ---- Layouts ---------------------------------------------------------------------------------------

enum SMDClayError : std::uint8_t {
    layNone = 0,
    layNoJobs = 1,
    layNoSuchNumber = 2, // of a job or a head
    layNoDosPath = 3,
    layNoEngravingFile = 4,
    layNoTIFF = 5,
    layNotOpened = 6, // only left, not raised
    layNotWritten = 7,
    layDamaged = 8, // likewise
    layBadHeads = 9,
    layNoUnixPath = 10
};
extern std::uint8_t SMDClay_error;
void SMDClay_Error(SMDClayError code, std::string_view information);

inline constexpr std::size_t SMDClay_mostJobs = 128;

enum class SMDClayStatus : std::uint8_t { Free = 0, Locked = 1 };
enum SMDClayHeadSet : std::int32_t { layHead1 = 1, layHead2 = 2, layBothHeads = 3 };

struct SMDClayHead {
    std::string engravingFile;
    double imageWidth = 0; // pixels
    double imageLength = 0;
    double magnification = 0.5699;
    Text<64> date; // of the engraving file; the engraver checks both
    Text<63> checksum;
};

struct SMDClayJob {
    SMDClayStatus status = SMDClayStatus::Free;
    std::string gradationFile;
    SMDClayThresholdParams thresholds;
    double startPosition = 0; // millimetres
    std::int32_t screenInputMode = 1;
    double cellScreen = 0;   // lines per centimetre
    double cellDiameter = 0; // micrometres
    double angle = 0;
    double distortionFactor = 0;
    double frequency = 70; // kHz
    SMDClayFiberType fiberType = SMDClayFiberType::Conventional;
    double pictureOffset = 0; // millimetres
    bool seamless = false;
    std::int32_t sharpFactor = 50;
    double gradCutoff = 0; // per cent
    bool copyFileToLocal = true;
    std::int32_t headSet = layHead1;
    double a1 = 0; // micrometres for each pixel, in x and y
    double a2 = 0;
    bool sharpProcedure = false;
    double lineWidth = 1;
    double elongation = 0;
    double areaScreen = 0;
    bool helix = false;
    double head1ToHead2Distance = 410;
    std::array<SMDClayHead, 2> heads;
    std::int32_t engravingTime = 0; // seconds
};

struct SMDClay {
    std::vector<SMDClayJob> jobs;
    SMDClayCylinderParams cylinder; // one for all jobs
};

bool SMDClay_Check(std::size_t job); // clears the error; may a job have this number?
void SMDClay_AssertJobs(SMDClay& layout, std::size_t count);

// Each setter first makes the jobs up to this one. Test the error after setting parameters or a gradation:
// one that the engraver can't reach is left out, and the layout can be saved all the same.
void SMDClay_SetParams(SMDClay& layout, std::size_t job, std::size_t head, const SMDClayParams& params);
void SMDClay_SetStatus(SMDClay& layout, std::size_t job, SMDClayStatus status);
void SMDClay_SetGradation(SMDClay& layout, std::size_t job, std::string_view path);
void SMDClay_SetStartPosition(SMDClay& layout, std::size_t job, double millimetres);
void SMDClay_SetPictureOffset(SMDClay& layout, std::size_t job, double millimetres);
void SMDClay_SetGradCutoff(SMDClay& layout, std::size_t job, double percent);
void SMDClay_SetFrequency(SMDClay& layout, std::size_t job, SMDClayFrequency frequency);
void SMDClay_SetFrequencyByNumber(SMDClay& layout, std::size_t job, std::int32_t kHz);
void SMDClay_SetFiberType(SMDClay& layout, std::size_t job, SMDClayFiberType type);
void SMDClay_SetSeamless(SMDClay& layout, std::size_t job, bool seamless);
void SMDClay_SetSharpFactor(SMDClay& layout, std::size_t job, std::int32_t factor);
void SMDClay_SetNoOfHeads(SMDClay& layout, std::size_t job, std::int32_t count);
void SMDClay_SetHeads(SMDClay& layout, std::size_t job, std::int32_t set);
void SMDClay_SetHead1ToHead2Distance(SMDClay& layout, std::size_t job, double distance);
void SMDClay_SetMagnification(SMDClay& layout, std::size_t job, std::size_t head, double magnification);
void SMDClay_SetThresholdMeasurement(SMDClay& layout, std::size_t job,
                                     const SMDClayThresholdParams& thresholds);
void SMDClay_SetThresholdStart(SMDClay& layout, std::size_t job, double millimetres);

// The first also takes sizes, screen and engraving time from the file, so heads and frequency come before it.
void SMDClay_SetLDFfile(SMDClay& layout, std::size_t job, std::size_t head, std::string_view path);
void SMDClay_SetLDFpath(SMDClay& layout, std::size_t job, std::size_t head, std::string_view path);

void SMDClay_SetMTimeAndChecksum(SMDClay& layout, std::size_t job, std::size_t head, std::int64_t modified,
                                 std::string_view checksum);       // a negative time: no date
void SMDClay_SetDateAndChecksum(SMDClay& layout, std::size_t job); // of both heads, from their files

// Of a job that exists.
SMDClayStatus SMDClay_GetStatus(const SMDClay& layout, std::size_t job);
double SMDClay_GetStartPosition(const SMDClay& layout, std::size_t job);
std::string SMDClay_GetLDFname(const SMDClay& layout, std::size_t job, std::size_t head); // without directory
void SMDClay_GetDateAndChecksum(const SMDClay& layout, std::size_t job, std::size_t head, TextOut date,
                                TextOut checksum);

// What an engraving file, a TIFF image with the screen's angle in a tag, says of itself.
struct SMDClayLDFInfo {
    std::string name;
    double angle = 0;
    double width = 0;
    double length = 0;
    double cellScreen = 0;
    double cellDiameter = 0;
    double areaScreen = 0;
    double a1 = 0;
    double a2 = 0;
};
bool SMDClay_GetLDFinfo(std::string_view path, SMDClayLDFInfo& info);
void SMDClay_SetLDFinfo(SMDClayJob& job, std::size_t head, const SMDClayLDFInfo& info);

// Seconds. The fast skips are those of the list beside the engraving file.
std::int32_t SMDClay_EstimateEngravingTime(std::string_view path, bool fastSkips, double lines, double pixels,
                                           double kHz);
std::string SMDClay_DateTimeToStr(const DateRec& date, const TimeRec& time);

// ---- Files -----------------------------------------------------------------------------------------

// A file names the place where the engraver finds it: that of the second path, or when that is empty its own.
bool SMDClay_Save(const SMDClay& layout, std::string_view path, std::string_view finalPath);
bool SMDClay_SaveNoCheck(const SMDClay& layout, std::string_view path); // names none, and needs no files
std::optional<SMDClay> SMDClay_Load(std::string_view path);

// For engraving files (of the first head) that move into the data directory; the procedure hears their names.
bool SMDClay_CopyLay(std::string_view source, std::string_view target, std::string_view dataDirectory,
                     FunctionRef<void(std::string& name, bool isCylinderName)> onName);

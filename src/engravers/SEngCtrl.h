// Engine controls: which other maker's engraver a machine or a cylinder is prepared for, with that family's
// parameters; and the control file that hands an engraving file over to it.
#pragma once

#include "engravers/mdc/SMDCaxx.h"
#include "engravers/mdc/SMDClay.h"
#include "engravers/ohio/SMDCelo.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>

enum class SEngCtrlEngineType : std::uint8_t { None = 0, MDCLaser = 1, MDCdtg = 2, Foreign = 3, MDCrti = 4 };

struct SEngCtrlForeign {};

// Changed through the setters, which keep the direct mode and that of the parameters the same.
struct SEngCtrl {
    bool directMode = false;
    std::variant<std::monostate, SMDClayParams, SMDCaxxParams, SEngCtrlForeign, SMDCeloParams>
        params; // in the order of the types
};

SEngCtrlEngineType SEngCtrl_GetEngineType(const SEngCtrl& control);

// With the type's default parameters, unless it has this type and mode already. A laser is always direct.
void SEngCtrl_SetEngineType(SEngCtrl& control, SEngCtrlEngineType type, bool directMode);

void SEngCtrl_SetMDCLaserParams(SEngCtrl& control, const SMDClayParams& params);
void SEngCtrl_SetMDCdtgParams(SEngCtrl& control, const SMDCaxxParams& params);
void SEngCtrl_SetMDCrtiParams(SEngCtrl& control, const SMDCeloParams& params);

// FALSE, and the parameters as they were, for a control of another type.
bool SEngCtrl_GetMDCLaserParams(const SEngCtrl& control, SMDClayParams& params);
bool SEngCtrl_GetMDCdtgParams(const SEngCtrl& control, SMDCaxxParams& params);
bool SEngCtrl_GetMDCrtiParams(const SEngCtrl& control, SMDCeloParams& params);

SMDClayParams SEngCtrl_GetDefaultMDCLaserParams();
SMDCaxxParams SEngCtrl_GetDefaultMDCdtgParams(bool directMode); // when not direct: a free screen, in rings
SMDCeloParams SEngCtrl_GetDefaultMDCrtiParams(bool directMode);
void SEngCtrl_RegisterDefaultParams(const SEngCtrl& control); // as those of its family

void SEngCtrl_Generate(SIdPoolId key, const SEngCtrl& control);
void SEngCtrl_Parse(SEngCtrl& control);
bool SEngCtrl_Equal(const SEngCtrl& a, const SEngCtrl& b);

void SEngCtrl_SetGradation(SEngCtrl& control, std::string_view path);
bool SEngCtrl_CheckGradation(const SEngCtrl& control, std::string& path); // none, or one that exists
bool SEngCtrl_CheckStartPos(const SEngCtrl& control, std::string& message);
double SEngCtrl_CenterEngraving(SEngCtrl& control, double total, double used); // sets and gives the start

bool SEngCtrl_Supported(SEngCtrlEngineType type); // has it control files?
bool SEngCtrl_ChecksumSupported(SEngCtrlEngineType type);
std::string SEngCtrl_GetSuffix(SEngCtrlEngineType type, SDTGScrMDCAngle angle = {}); // the angle is for DTG

// ---- Control files ---------------------------------------------------------------------------------
//
// Their names get the family's suffix. Failures are raised by its module, and leave no control file: an
// earlier one would describe other data.

struct SEngCtrlJobInfo {
    Text<128> jobName;
    Text<128> cylinderName;
    Text<128> colourName;
    double width = 0; // centimetres
    double height = 0;
    double pictureOffset = 0;
    double gradCutoff = -1; // per cent; negative: none
};

enum class SEngCtrlChecksumMode : std::uint8_t { None = 0, Compute = 1, Stored = 2 };

bool SEngCtrl_WriteControlFile(const SEngCtrl& control, std::string_view path, std::string_view dataFile,
                               SEngCtrlChecksumMode checksum, const SEngCtrlJobInfo& info);

struct SEngCtrlMultiJob {
    std::string dataFile;
    SEngCtrlJobInfo info;
};
bool SEngCtrl_WriteControlFilesMulti(const SEngCtrl& control, std::string_view path,
                                     std::span<const SEngCtrlMultiJob> jobs); // DTG only

// Layouts only; see SMDClay_CopyLay and SMDCelo_CopyElo.
bool SEngCtrl_CopyControlFile(std::string_view source, std::string_view target,
                              std::string_view layoutDirectory, std::string_view dataDirectory,
                              FunctionRef<void(std::string& name, bool isCylinderName)> onName);

// A data file's checksum is kept in a hidden file beside it, and holds as long as its time of change does.
// These raise nothing.
std::string SEngCtrl_GetChecksumFilename(std::string_view dataFile);
bool SEngCtrl_SaveCheckSum(std::string_view dataFile, std::string_view checksum, std::int64_t modified);
bool SEngCtrl_LoadCheckSum(std::string_view dataFile, std::string& checksum, std::int64_t& modified);
bool SEngCtrl_CalcAndSaveChecksum(std::string_view dataFile, std::string& checksum, std::int64_t& modified);
bool SEngCtrl_StoreChecksum(std::string_view dataFile, SEngCtrlEngineType type); // if that type uses one

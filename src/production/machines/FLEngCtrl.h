// What MDC engravers need beside the data of a cylinder: their control files. Nothing is raised.
//
// Before the data of a laser are rendered, its frequency must be settled: see FLEngCtrlFrequency.h.
#pragma once

#include "engravers/SEngCtrl.h"
#include "production/FLError.h"

struct FLAddInf;
struct LDpages;

// Do cylinders for this type carry an engine control? Can they be engraved in groups?
inline bool FLEngCtrl_Supported(SEngCtrlEngineType type) {
    return type == SEngCtrlEngineType::MDCLaser || type == SEngCtrlEngineType::MDCrti;
}
inline bool FLEngCtrl_PartnerSupported(SEngCtrlEngineType type) {
    return type == SEngCtrlEngineType::MDCLaser;
}

// The workflow's number for a kind of export. Only one of them makes a difference here.
enum class FLEngCtrlKind : std::uint8_t { Plain = 0, ByCylinderNumber = 2 };

// Partners share one file, their master's. While one of them has no data there is none, which is no failure.
// A group that can't be written gives FALSE without an error.
bool FLEngCtrl_WriteControlFile(const LDpages& page, FLAddInf* info, FLEngCtrlKind kind,
                                std::string_view dataFile, SEngCtrlChecksumMode checksum,
                                std::optional<FLError>& error);

// ---- The numbered layouts of RTI engravers. A hidden file beside a data file remembers its own. ------

struct FLEngCtrlEloOwner {
    bool remote = false; // the copy on a server
    FLEngCtrlKind kind = FLEngCtrlKind::Plain;
    std::string cylinderName, cylinderNumber, orderName;
};

std::string FLEngCtrl_GetEloRefFilename(std::string_view dataFile);
std::string FLEngCtrl_LoadLocalEloFilename(std::string_view dataFile); // empty: none, like the next
std::string FLEngCtrl_LoadRemoteEloFilename(std::string_view dataFile, std::string_view cylinderNumber,
                                            FLEngCtrlKind kind);
void FLEngCtrl_SaveEloFilename(std::string_view dataFile, std::string_view name,
                               const FLEngCtrlEloOwner& owner);
void FLEngCtrl_CopyEloRefFile(std::string_view dataFile, std::string_view fromDirectory,
                              std::string_view toDirectory, bool move);

// Numbers go round. A name may be used again while no other cylinder has taken it.
bool FLEngCtrl_RecyclableEloFilename(std::string_view candidate, std::string_view exportDirectory,
                                     const FLEngCtrlEloOwner& owner);

// /d/job.tif and ".freq" give /d/.job.freq.
std::string FLEngCtrl_HiddenBeside(std::string_view path, std::string_view suffix);

// The frequency at which an MDC laser engraves a cylinder, and the elongation of its screen that goes with
// it.
//
// Finding them renders the layout, so the result is kept in a hidden file ".freq" beside it, and holds while
// the layouts, the gradation's name and the screen stay the same and no picture or outline is newer. Nothing
// is raised.
#pragma once

#include "base/Owned.h"
#include "production/machines/FLEngCtrl.h"

// Doesn't ask for the pictures. The error is an action's: 9 for a laser without a gradation, else 4 without a
// result and 5 for one that is outdated.
bool FLEngCtrl_ValidFreqComputation(std::string_view fileName, const FLAddInf* info,
                                    std::optional<FLError>& error);

// Before an export. Where a result is due it is computed, applied to the page's information, and saved.
bool FLEngCtrl_AssertFreqComputation(std::string_view fileName, LDpages& page, std::optional<FLError>& error);

std::string FLEngCtrl_ResultFilename(std::string_view fileName);

// ---- Step by step, for a dialogue: compute, accept, apply, save. All take null. -----------------------

struct FLEngCtrlComp;
void Free(FLEngCtrlComp* computation) noexcept;

// Null unless it is a cylinder's. It begins with the kept result, if that holds. A null page is loaded later.
Owned<FLEngCtrlComp> FLEngCtrl_CreateComp(const FLAddInf* info, const LDpages* page,
                                          std::string_view fileName);
void FLEngCtrl_DestroyComp(Owned<FLEngCtrlComp>& computation);

// For a single separation with a master screen, and with a gradation.
bool FLEngCtrl_ComputationPossible(const FLEngCtrlComp* computation, const SMDClayParams& params);
bool FLEngCtrl_ComputationNecessary(const FLEngCtrlComp* computation);
bool FLEngCtrl_ComputeFrequency(FLEngCtrlComp* computation, const SMDClayParams& params);
std::string FLEngCtrl_GetLastError(const FLEngCtrlComp* computation);

bool FLEngCtrl_LastResultValid(const FLEngCtrlComp* computation);
bool FLEngCtrl_GetLastResult(const FLEngCtrlComp* computation, SMDClayFrequency& frequency,
                             double& elongation); // -1: the site's tables have none
void FLEngCtrl_AcceptLastResult(FLEngCtrlComp* computation);
void FLEngCtrl_InvalidateLastResult(FLEngCtrlComp* computation);
void FLEngCtrl_SaveLastResult(const FLEngCtrlComp* computation); // only one that was accepted

// Of the computation's own screen. One that was set by hand doesn't outdate the result.
bool FLEngCtrl_GetElongation(const FLEngCtrlComp* computation, double& elongation);
void FLEngCtrl_SetElongation(FLEngCtrlComp* computation, double elongation);
void FLEngCtrl_SetDefaultElongation(FLEngCtrlComp* computation, SMDClayFrequency frequency);
bool FLEngCtrl_UseElongation(const FLEngCtrlComp* computation,
                             FLAddInf* info); // TRUE: its screen has changed

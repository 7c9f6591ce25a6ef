// Critical regions, in which a signal is noted and sent again on leaving. They nest.
#pragma once

#include "base/process/Processe.h"

void SCipcSig_Body();

void SCipcSig_EnterCriticalRegion();
void SCipcSig_LeaveCriticalRegion();
void SCipcSig_SignalReceived(QLsignal signal); // handlers call it instead of acting
bool SCipcSig_AreWeInACriticalRegion();

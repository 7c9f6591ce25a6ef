// The control files of MDC engravers.
#pragma once

#include "engravers/SEngCtrl.h"

// Do cylinders for this type carry an engine control?
inline bool FLEngCtrl_Supported(SEngCtrlEngineType type) {
    return type == SEngCtrlEngineType::MDCLaser || type == SEngCtrlEngineType::MDCrti;
}
